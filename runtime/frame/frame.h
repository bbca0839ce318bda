// The host's work for each guest frame. The program has no other main loop: the guest's vertical blank calls
// sdl_vblank_present(), and the guest continues when that function returns.
#pragma once

// Runs the host's frame. Pass this function to gpu_set_vblank_callback().
void sdl_vblank_present();

// Resets pacing, reports and presentation. Call when a session begins, after a pause, and after a savestate was loaded.
void present_session_reset();
