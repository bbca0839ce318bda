// Kernel work done by the host: the event calls of table B, and skipping what the console shows at power-on.
// Everything else is left to the guest's kernel.
#pragma once

#include "runtime/include/cpu_state.h"

// --- Start-up ---
struct BiosHleRequest {
    bool calls_wanted, calls_forbidden, fast_boot_wanted, fast_boot_forbidden;
};
struct BiosHlePlan {
    bool call_hle, boot_skip;
    bool call_hle_refused, boot_skip_refused; // wanted, but forbidden
};
BiosHlePlan psx_bios_hle_plan(const BiosHleRequest& request);
// Both depend on the BIOS image, which has to name its shell's entry, and an address for event handlers to
// return to. So call this after psx_bios_activate, which turns both off.
void psx_bios_hle_configure(int call_hle, int boot_skip);

// --- What is active ---
int psx_bios_hle_boot_skip_enabled();
int psx_bios_hle_boot_turbo_active(); // the boot runs as fast as possible, until the game starts
const char* psx_bios_hle_backend_name();

// --- Kernel calls, recorded while armed ---
enum BiosCallKind : u8 { BIOS_CALL_GUEST, BIOS_CALL_HOST, BIOS_CALL_BOOT_SKIP };
struct BiosCall {
    u64 sequence, cycle, cycle_last;
    u32 vector, function, a0, a1, a2, a3, ra;
    u32 v0; // before the call
    u32 thread;
    u32 repeat; // how many more times the same call was made
    u8 kind, in_exception;
};
enum : u32 { BIOS_CALL_RECORDS = 16384 };
void psx_hle_ring_arm();
u64 psx_hle_ring_seq();
const BiosCall* psx_hle_ring_entry(u64 sequence); // null unless it is held
