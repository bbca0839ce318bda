// What the host does once per guest frame. There is no other main loop: the guest's vertical blank calls it, and the
// guest goes on when it returns.
#pragma once

#include "common/types.h"

void sdl_vblank_present(); // for gpu_set_vblank_callback

extern bool g_headless; // no window, no input, no waiting

// The latest frame is hurried through: the player wants that, a load runs, or a movie is skipped. What is measured now says
// nothing about play, and nobody looks closely.
bool psx_presentation_fast_forward();

// For mods: called in every frame, before its picture is shown, until the program ends.
void mod_register_frame_hook(void (*hook)());

bool fps_readout_toggle(); // returns whether it's there now

// Pacing, reports and presentation start afresh: another session begins, or a long pause ended.
void present_session_reset();
