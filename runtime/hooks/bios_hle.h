// Work that the host does for the guest's kernel: the event calls of table B, and skipping what the console shows at power-on.
// Everything else is left to the kernel itself.
#pragma once

#include "runtime/include/cpu_state.h"

// --- Start-up ---
struct BiosHleRequest {
    bool calls_wanted, calls_forbidden, fast_boot_wanted, fast_boot_forbidden;
};
struct BiosHlePlan {
    bool call_hle, boot_skip;
    bool call_hle_refused, boot_skip_refused; // set if the feature was wanted, but is forbidden
};
BiosHlePlan psx_bios_hle_plan(const BiosHleRequest& request);
// Turns kernel calls on the host and the shorter boot on or off. Both depend on the BIOS image. It has to provide the entry of
// its shell, and an address to which event handlers return. Call this after psx_bios_activate, which turns both off.
void psx_bios_hle_configure(int call_hle, int boot_skip);

// --- What is active ---
int psx_bios_hle_boot_skip_enabled();
// Returns whether the console is still booting, as fast as possible. This ends when the game starts.
int psx_bios_hle_boot_turbo_active();
const char* psx_bios_hle_backend_name();

// --- Kernel calls, recorded while armed ---
enum BiosCallKind : u8 { BIOS_CALL_GUEST, BIOS_CALL_HOST, BIOS_CALL_BOOT_SKIP };
struct BiosCall {
    u64 sequence, cycle, cycle_last;
    u32 vector, function, a0, a1, a2, a3, ra;
    u32 v0; // value of v0 before the call
    u32 thread;
    u32 caller, frame; // `caller` is the guest function that ran, as in GuestPlace
    u32 repeat;        // how many more times the same call was made
    u8 kind, in_exception;
};
enum : u32 { BIOS_CALL_RECORDS = 16384 };
void psx_hle_ring_arm();
u64 psx_hle_ring_seq();
// Returns null if the ring doesn't contain this call.
const BiosCall* psx_hle_ring_entry(u64 sequence);
