#include "runtime/frame/frame.h"

#include "runtime/audio/audio.h"
#include "runtime/core/run_loop.h"
#include "runtime/frame/cadence.h"
#include "runtime/frame/present_local.h"
#include "runtime/gpu/display.h"
#include "runtime/host/events.h"
#include "runtime/host/session.h"
#include "runtime/present/frame_pacer.h"

u64 g_frame_count;
bool g_headless;
static u64 s_frame_pacer; // when the next frame is due

static void begin_frame() {
    psx_scheduler_top_level_resume_clear();
    g_frame_count++;
}

static void wait_for_frame_time() {
    if (g_frame_period_ms > 0) frame_pacer_wait(&s_frame_pacer, g_frame_period_ms);
}

// The order matters: pads are read before sound and picture, and again after the wait; skipped frames skip the wait.
// Places of what isn't here yet:
//   reports
//     overlay capture, code providers, disc requests
//   events of the desktop
//     menus, hotkeys, rewind, pauses
//     pads into the serial port, rumble
//     load acceleration, movie skipping
//   sound
//     hooks of mods, aspect, widescreen projection
//     fast-forward
//   waiting for the frame's time
//     pads once more
//   picture
static void host_frame() {
    begin_frame();
    fps_telemetry_tick();
    if (!g_headless && !drain_host_events()) return;
    audio_frame(i32(g_frame_count), false, false);
    if (g_headless) return;
    refresh_host_display_cadence(false);
    wait_for_frame_time();
    if (!gpu_depth24_present_hold_tick()) present_frame();
}

void sdl_vblank_present() {
    sync_guest_cadence_to_video_standard();
    host_frame();
    if (session_quit_requested()) psx_stop_guest(); // doesn't come back
}

void present_session_reset() {
    s_frame_pacer = 0;
    fps_telemetry_reset();
    present_reset();
    audio_cancel_fade_in();
}
