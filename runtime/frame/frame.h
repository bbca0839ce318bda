// What the host does once per guest frame. There is no other main loop: the guest's vertical blank calls it, and the guest
// continues when it returns.
#pragma once

void sdl_vblank_present(); // for gpu_set_vblank_callback

// For mods: called in every frame, before its picture is shown, until the program ends.
void mod_register_frame_hook(void (*hook)());

// Resets pacing, reports and presentation, when another session begins or after a long pause.
void present_session_reset();
