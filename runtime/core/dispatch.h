// Runs the guest from an address on. Handles call vectors, hooks and translated code, and leaves the rest to the interpreter.
#pragma once

#include "runtime/include/bios_backend.h"
#include "runtime/include/dispatch_tables.h"

// --- Start-up ---
// Sets the translated code that the dispatcher uses. With null, which is the default, everything is interpreted. Call this
// before the BIOS is activated.
void psx_use_code_tables(const PsxCodeTables* tables);
// Returns the BIOS that the tables belong to, or one without translated code.
const PsxBiosBackend* psx_builtin_bios();
// Call this after a program was copied to RAM, before it runs. Its translated code is used if the tables were made from exactly
// this text; otherwise the program is interpreted.
void psx_program_loaded(u32 load_address, const u8* bytes, u32 size);
bool psx_program_is_translated(u32 load_address, const u8* bytes, u32 size); // true if the tables have its code
// Sets the lowest address at which programs load further code. 0 means right after their translated text.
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

// Host code that replaces guest functions. It returns nonzero if it has done the work; the guest then continues at ra. Hooks
// are called at addresses announced with dispatch_watch_address, and the HLE hook also at the call vectors.
using PsxDispatchHook = int (*)(CPUState* ctx, u32 physical);
extern PsxDispatchHook g_psx_bios_hle_hook;
extern PsxDispatchHook g_psx_func_override_hook;
extern PsxDispatchHook g_psx_mod_hook; // called before the other two

// Makes the guest pass the dispatcher whenever it is about to run the instruction at this address. Each call needs a matching
// call of dispatch_unwatch_address.
void dispatch_watch_address(u32 address);
void dispatch_unwatch_address(u32 address);
bool dispatch_watches_range(u32 physical, u32 size);
// Makes every call of a guest function pass the dispatcher. Translated functions then no longer call each other directly.
void dispatch_see_calls(bool on);
extern bool g_dispatch_sees_calls;
// Returns whether the interpreter has to return to the dispatcher here: the address is watched, or has translated code.
bool dispatch_wants_address(const CPUState* ctx, u32 address);
// Like dispatch_wants_address, but ignores translated code.
bool dispatch_must_see_address(u32 address);

// Returns whether a loop that runs the guest continues at pc. At address 0, the run ends. At return_pc, the host's call may be
// over, which the dispatcher decides; a return_pc of 0 means none.
inline bool goes_on(u32 pc, u32 return_pc) { return pc != 0 && pc != return_pc; }

// --- The translated program ---
int psx_game_address_in_text(u32 address);
int psx_game_is_function_entry(u32 address);

// --- Statistics, and where the guest is ---
extern int g_psx_dispatch_depth;   // active dispatcher frames
extern u64 g_dispatch_static_hits; // how often the dispatcher has run translated code of the BIOS

// Where the guest is, for reports. Restored after an interrupt's handler.
struct GuestPlace {
    u32 function;     // the translated function, or the address at which the interpreter took over
    bool interpreted; // `function` has no translated code
    u32 pc;           // the latest instruction that only the interpreter's slow path runs, such as an access to a device
    u32 moves;        // how often `pc` has changed to another place
    u32 loop;         // watched address to which a loop has just returned, which isn't a function call; 0 if none
};
extern GuestPlace g_guest_place;
// Returns `function` if the game has loaded it later on, or 0 if it belongs to the game's main program or the BIOS.
u32 loaded_function(u32 function);
inline void note_odd_instruction(u32 pc) {
    // Addresses that are less than this many bytes apart count as one place, because a waiting loop may use several.
    enum : u32 { NEARBY = 256 };
    if (pc - g_guest_place.pc + NEARBY < 2 * NEARBY) return;
    g_guest_place.pc = pc;
    g_guest_place.moves++;
}
