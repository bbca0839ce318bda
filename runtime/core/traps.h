// Handles SYSCALL, BREAK, overflows, misaligned accesses, and jumps to addresses without code. The functions that translated
// code calls are declared in runtime/include/guest_runtime.h.
#pragma once

#include "runtime/include/guest_runtime.h"

extern const CPUState* debug_cpu_ptr; // the guest's processor, for diagnostics; null before there is one

// --- Fatal errors ---
extern const char* g_psx_fatal_reason; // the first fatal event; null while the run is healthy
// The cause of a halt, which decides what the player is told.
enum HaltCause {
    HALT_GAME_CRASHED,
    HALT_GAME_ENDED, // the game's program has returned; a console would hang
    HALT_MOD_FAILED,
    HALT_UNSUPPORTED,    // the game or a mod exceeds what this program can do
    HALT_PROGRAM_FAILED, // a bug, or out of memory
};
// Reports the reason and ends the process with exit code 1.
[[noreturn]] void psx_fatal_halt(const char* message, HaltCause cause = HALT_GAME_CRASHED);
extern void (*g_psx_report_halt)(const char* reason); // called first with the reason; may be null
// Called next, if it is set. Ends the drawing threads: a driver that is still drawing crashes when the process exits.
extern void (*g_psx_stop_drawing)();
// Called last, if it is set. May block until the player has read the message.
extern void (*g_psx_show_halt)(HaltCause cause);

// Writes the text to psx_crash.txt and halts.
[[noreturn]] void trap_crash(const char* text, HaltCause cause = HALT_GAME_CRASHED);
[[noreturn]] __attribute__((format(printf, 1, 2))) void trap_crashf(const char* format, ...);
// Halts a guest that has jumped to address 0, usually by calling a function pointer that was never set.
[[noreturn]] void trap_jump_to_null(const CPUState* ctx);

// --- Exceptions ---
enum ExceptionCode : u32 {
    INTERRUPT = 0,
    ADDRESS_ERROR_LOAD = 4,
    ADDRESS_ERROR_STORE = 5,
    FETCH_ERROR = 6,
    SYSTEM_CALL = 8,
    BREAKPOINT = 9,
    UNKNOWN_INSTRUCTION = 10,
    NO_COPROCESSOR = 11,
    ARITHMETIC_OVERFLOW = 12
};
// Does what the processor does at an exception and returns the address of the guest's handler.
u32 psx_enter_exception(CPUState* ctx, ExceptionCode code, u32 epc, bool in_delay_slot);
u32 psx_enter_no_coprocessor(CPUState* ctx, u32 number, u32 epc, bool in_delay_slot);

// Returns whether the program handles faults itself. If not, the kernel would just hang, so the host reports the fault.
bool psx_program_handles_faults();
