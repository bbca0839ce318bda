// Checks that guest time is exact. A stretch of frames runs twice, from the same state and with the same input. The machine has
// to be the same after every frame, byte by byte. If it isn't, something of the host has leaked into it.
#pragma once

#include "common/types.h"

// --- Start-up ---
// Starts the check if PSX_SELFCHECK=N is set. N is the number of frames in a stretch. PSX_SELFCHECK_MASH=1 also presses
// buttons.
void psx_selfcheck_init();
void psx_selfcheck_start(int frames);
bool psx_selfcheck_enabled();

// --- Once per guest frame ---
// Must be called when this frame's input is in the serial port.
void psx_selfcheck_finish_frame();
// Returns true while a stretch runs for the second time. The player has already seen and heard these frames, so they must not
// be shown, played or waited for.
bool psx_selfcheck_resim_active();
// The first function returns true if recorded input replaces the host's. The second one returns true if the host must not
// change the input later in the frame, either.
inline bool psx_selfcheck_replay_input() { return psx_selfcheck_resim_active(); }
inline bool psx_selfcheck_input_locked() { return psx_selfcheck_enabled(); }
// Sets the buttons of the first port. Returns false if there are none to press.
bool psx_selfcheck_mash_override(u16* buttons);

// --- Result ---
struct SelfCheckResult {
    u64 frames; // number of frames that were compared
    u64 differing;
    u64 first_frame;     // number of the first frame that differed, counted since power-on
    const char* section; // section of the state that contains the first difference
    u32 offset;          // position of the difference within the section
};
const SelfCheckResult& psx_selfcheck_result();
