// Proves that guest time is exact: a stretch of frames runs twice from the same state with the same input, and after
// every frame the machine has to be the same, byte by byte. Where it isn't, something of the host has leaked into it.
#pragma once

#include "common/types.h"

// --- Start-up ---
// PSX_SELFCHECK=N switches it on, with N frames to a stretch; PSX_SELFCHECK_MASH=1 presses buttons meanwhile.
void psx_selfcheck_init();
void psx_selfcheck_start(int frames);
bool psx_selfcheck_enabled();

// --- Once per guest frame ---
// Call when this frame's input is in the serial port.
void psx_selfcheck_finish_frame();
// True while a stretch runs for the second time. The player has already seen and heard these frames, so they aren't shown,
// played or waited for.
bool psx_selfcheck_resim_active();
// Whether recorded input replaces the host's. Locked: the host mustn't change the input later in the frame, either.
inline bool psx_selfcheck_replay_input() { return psx_selfcheck_resim_active(); }
inline bool psx_selfcheck_input_locked() { return psx_selfcheck_enabled(); }
// Sets the buttons for the first port. Returns false if none have to be pressed.
bool psx_selfcheck_mash_override(u16* buttons);

// --- Result ---
struct SelfCheckResult {
    u64 frames; // that were compared
    u64 differing;
    u64 first_frame;     // number of the first one that differed, since power-on
    const char* section; // in which part of the machine the first difference was
    u32 offset;          // and how far in
};
const SelfCheckResult& psx_selfcheck_result();
