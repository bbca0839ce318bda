// What the host does once per guest frame. There is no other main loop: the guest's vertical blank calls it, and the guest
// continues when it returns.
#pragma once

#include "common/types.h"

void sdl_vblank_present(); // for gpu_set_vblank_callback

extern bool g_headless; // no window, no input, no waiting

// Whether the latest frame was fast-forwarded: by the player, during a load, or to skip a movie. Measurements then say nothing
// about normal play, and nobody looks at details.
bool psx_presentation_fast_forward();

// For mods: called in every frame, before its picture is shown, until the program ends.
void mod_register_frame_hook(void (*hook)());

bool fps_readout_toggle(); // returns whether it is on now

// Resets pacing, reports and presentation, when another session begins or after a long pause.
void present_session_reset();
