// From a guest address to host execution: call vectors, hooks, translated code, and the interpreter for the
// rest.
#pragma once

#include "runtime/include/bios_backend.h"
#include "runtime/include/dispatch_tables.h"

// --- Start-up ---
// Sets the translated code that the dispatcher uses; null, the default, means that everything is interpreted.
// Call before the BIOS is activated.
void psx_use_code_tables(const PsxCodeTables* tables);
// The BIOS that the tables belong to, or one without translated code.
const PsxBiosBackend* psx_builtin_bios();
// Call when a program has been copied to RAM, before it runs. Its translated code is used if the tables were made from exactly
// this text; otherwise the program is interpreted.
void psx_program_loaded(u32 load_address, const u8* bytes, u32 size);
bool psx_program_is_translated(u32 load_address, const u8* bytes, u32 size); // whether there is such code
// The lowest address at which programs load further code; 0: right after their translated text.
void psx_set_overlay_region_floor(u32 address);

// --- Watching the guest from the host ---
// Calls `reached` each time the guest is about to run the instruction at `address` (any segment), unless it
// is in a delay slot. The callback may look at and change the guest, and may leave for good
// (runtime/core/run_loop.h). Costs nothing at other addresses.
using PsxStopCallback = void (*)(CPUState* ctx, void* user);
void dispatch_call_at(u32 address, PsxStopCallback reached, void* user);
void dispatch_cancel_call_at(u32 address, PsxStopCallback reached, void* user);
// Like dispatch_call_at, for the callback of one of 8 slots. Replaces the slot's previous one; address 0 only removes it.
void psx_set_stop_address(u32 slot, u32 address, PsxStopCallback reached, void* user);

// Host code that stands in for guest functions: returns nonzero when it did the work, and the guest continues at ra. Asked at
// the call vectors (HLE hook only) and at addresses announced with dispatch_watch_address.
using PsxDispatchHook = int (*)(CPUState* ctx, u32 physical);
extern PsxDispatchHook g_psx_bios_hle_hook;
extern PsxDispatchHook g_psx_func_override_hook;
extern PsxDispatchHook g_psx_mod_hook; // called before the other two

// The guest can't run the instruction at a watched address without passing the dispatcher. Each watch needs its
// unwatch.
void dispatch_watch_address(u32 address);
void dispatch_unwatch_address(u32 address);
bool dispatch_watches_range(u32 physical, u32 size);
// Every call of a guest function passes the dispatcher: translated functions no longer call each other by themselves.
void dispatch_see_calls(bool on);
extern bool g_dispatch_sees_calls;
// For the interpreter while it runs: whether it has to return to the dispatcher at this address, because that is watched or has
// translated code.
bool dispatch_wants_address(const CPUState* ctx, u32 address);
// Like dispatch_wants_address, but ignores translated code.
bool dispatch_must_see_address(u32 address);

// Whether a loop that runs the guest continues at pc. At address 0 the run ends; at return_pc (0: none) the host's call may be
// over, which the dispatcher decides.
inline bool goes_on(u32 pc, u32 return_pc) { return pc != 0 && pc != return_pc; }

// --- The translated program ---
int psx_game_address_in_text(u32 address);
int psx_game_is_function_entry(u32 address);

// --- Statistics, and where the guest is ---
extern int g_psx_dispatch_depth;   // active dispatcher frames
extern u64 g_dispatch_static_hits; // how often the dispatcher has run translated code of the BIOS

// Where the guest is, for reports. Restored after an interrupt's handler.
struct GuestPlace {
    u32 function;     // the translated one, or where the interpreter took over
    bool interpreted; // there is no translated code for it
    u32 pc;           // the latest instruction that only the interpreter's slow path runs, such as an access to a device
    u32 moves;        // how often `pc` has changed to another place
    u32 loop;         // the watched address that a loop just went back to: no function is called there; 0: none
};
extern GuestPlace g_guest_place;
// Returns `function` if the game has loaded it later on; 0 if it belongs to the game's main program or the BIOS.
u32 loaded_function(u32 function);
inline void note_odd_instruction(u32 pc) {
    enum : u32 { NEARBY = 256 }; // bytes: a waiting loop counts as one place
    if (pc - g_guest_place.pc + NEARBY < 2 * NEARBY) return;
    g_guest_place.pc = pc;
    g_guest_place.moves++;
}
