// The host's work for each guest frame. The program has no other main loop: the guest's vertical blank calls
// sdl_vblank_present(), and the guest continues when that function returns.
#pragma once

// Runs the host's frame. Pass this function to gpu_set_vblank_callback().
void sdl_vblank_present();

// Registers a function that is called in every frame, before its picture is shown, until the program ends. For mods.
void mod_register_frame_hook(void (*hook)());

// Resets pacing, reports and presentation. Call when a session begins, after a pause, and after a savestate was loaded.
void present_session_reset();
