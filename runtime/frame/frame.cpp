#include "runtime/frame/frame.h"

#include "runtime/audio/audio.h"
#include "runtime/core/run_loop.h"
#include "runtime/devices/cdrom/cdrom.h"
#include "runtime/frame/cadence.h"
#include "runtime/frame/load_probe.h"
#include "runtime/frame/present_local.h"
#include "runtime/gpu/display.h"
#include "runtime/host/events.h"
#include "runtime/host/session.h"
#include "runtime/input/input.h"
#include "runtime/present/frame_pacer.h"
#include "runtime/state/rewind.h"
#include "runtime/state/self_check.h"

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

// The order is part of how the console feels. Comments keep the places of what isn't here yet. Returns whether a picture
// was shown.
static bool host_frame() {
    begin_frame();
    fps_telemetry_tick();
    // Overlay capture, requests for another disc
    if (!g_headless && !drain_host_events()) return false;
    psx_rewind_note_frame();
    // Menus and pauses
    if (!g_headless) recover_disconnected_controllers();
    input_frame();
    update_controller_rumble();
    psx_selfcheck_finish_frame();
    if (psx_selfcheck_resim_active()) return false; // it was seen and heard the first time
    if (!psx_selfcheck_enabled()) cdrom_savestate_boost_vblank();
    // Hurried loads, skipped movies
    audio_frame(i32(g_frame_count), false, false);
    // Frame hooks of mods, aspect and widescreen projection
    if (g_headless) return false;
    refresh_host_display_cadence(false);
    // Fast-forward: leaves out waits and whole pictures
    wait_for_frame_time();
    input_sample_again();
    if (gpu_depth24_present_hold_tick()) return false;
    present_frame();
    return true;
}

void sdl_vblank_present() {
    sync_guest_cadence_to_video_standard();
    const bool reached = host_frame();
    post_load_probe_on_vblank(false, reached);
    if (session_quit_requested()) psx_stop_guest(); // and so doesn't come back
}

void present_session_reset() {
    s_frame_pacer = 0;
    fps_telemetry_reset();
    present_reset();
    audio_cancel_fade_in();
}
