#include "runtime/frame/frame.h"

#include "common/host_spans.h"
#include "common/log.h"
#include "platform/clock.h"
#include "runtime/audio/audio.h"
#include "runtime/core/events.h"
#include "runtime/core/interrupts.h"
#include "runtime/core/run_loop.h"
#include "runtime/devices/cdrom/cdrom.h"
#include "runtime/devices/memcard/memcard.h"
#include "runtime/devices/sio/sio.h"
#include "runtime/diagnostics/latency_ring.h"
#include "runtime/frame/admission.h"
#include "runtime/frame/events.h"
#include "runtime/frame/fps_readout.h"
#include "runtime/frame/frame_pacer.h"
#include "runtime/frame/load_probe.h"
#include "runtime/frame/loading.h"
#include "runtime/frame/pause.h"
#include "runtime/frame/work_reports.h"
#include "runtime/gpu/display.h"
#include "runtime/include/plugin_api.h"
#include "runtime/input/input.h"
#include "runtime/interpreter/interpreter.h"
#include "runtime/menu/disc_tray.h"
#include "runtime/menu/hotkeys.h"
#include "runtime/menu/menu.h"
#include "runtime/mods/disc_content.h"
#include "runtime/mods/mod_video.h"
#include "runtime/netplay/netplay.h"
#include "runtime/netplay/rollback.h"
#include "runtime/netplay/session.h"
#include "runtime/netplay/start_trace.h"
#include "runtime/openxr/ready_file.h"
#include "runtime/overlay/overlay.h"
#include "runtime/render/features.h"
#include "runtime/reports/quit.h"
#include "runtime/resolution/resolution.h"
#include "runtime/state/rewind.h"
#include "runtime/state/savestate.h"
#include "runtime/state/self_check.h"
#include "runtime/window/cadence.h"
#include "runtime/window/osd.h"
#include "runtime/window/picture.h"
#include "runtime/window/window.h"
#include "textures/textures.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

static u64 s_frame_pacer; // when the next frame is due
static int s_hurried_frames;
static std::vector<void (*)()> s_mod_hooks;

void mod_register_frame_hook(void (*hook)()) {
    if (hook) s_mod_hooks.push_back(hook);
}

static void wait_for(double period_ms) {
    const u64 start = monotonic_ns();
    const GpuInterpolation* interpolation = gr_features().interpolation;
    // The interpolation has paced the previous frames, so the schedule starts again.
    if (interpolation && interpolation->owns_cadence()) s_frame_pacer = 0;
    frame_pacer_wait(&s_frame_pacer, period_ms);
    const u64 waited = monotonic_ns() - start;
    dynres_note_wait(waited);
    note_work(WORK_WAIT, waited);
}

// Changes discs if a mod reports that the game is waiting for another one.
static void serve_disc_requests() {
    constexpr int SHOWN_MS = 5000;
    u32 flags = 0;
    const int disc = PSXTovelV4::mod_runtime_disc_request(&flags);
    if (psx_disc_tray_auto_poll(disc, flags != 0) > DISC_TRAY_OK)
        host_osd_push("Disc unavailable. Open game menu to choose another.", SHOWN_MS);
}

static void warn_about_texture_dumps() {
    constexpr int SHOWN_MS = 5000;
    if (gpu_hd_textures_take_dump_failure()) host_osd_warn("Texture dumping stopped: a file can't be written.", SHOWN_MS);
}

// While a plugin runs a guest function, no savestate can be saved or loaded, and the function may run for as long as the game.
static void warn_about_waiting_states() {
    constexpr int PATIENCE_FRAMES = 60, SHOWN_MS = 5000;
    static int s_frames;
    s_frames = savestate_pending() && psx_snapshot_host_call_depth() ? s_frames + 1 : 0;
    if (s_frames == PATIENCE_FRAMES) host_osd_warn("The save state has to wait until a mod has finished.", SHOWN_MS);
}

// Tells the player that a part of the disc can't be read. Games only treat a damaged disc like an empty drive, or hang.
static void warn_about_damaged_disc() {
    constexpr int SHOWN_MS = 10000;
    static bool s_told;
    // If the player quits while the game waits for a missing disc, the read fails, but the disc isn't damaged.
    if (session_quit_requested()) return;
    if (std::exchange(s_told, cdrom_found_damage()) || !s_told) return;
    log_warn("the game needs a part of the disc that can't be read, at sector %d", cdrom_get_setloc_lba());
    host_osd_warn("Part of this disc can't be read.\nIts image is incomplete or damaged.", SHOWN_MS);
}

// Tells the player which memory card can't be written. Few games say more than that saving failed.
static void warn_about_unsaved_cards() {
    constexpr int SHOWN_MS = 10000;
    static i32 s_results[CARD_SLOTS];
    for (int slot = 0; slot < int(CARD_SLOTS); slot++) {
        const i32 result = memcard_last_flush_result(slot);
        if (std::exchange(s_results[slot], result) == result) continue;
        const char* warning = slot ? "Can't save to memory card 2" : "Can't save to memory card 1";
        if (result == CARD_FLUSH_OK) host_osd_retract(warning);
        if (result == CARD_FLUSH_FAILED || result == CARD_FLUSH_REFUSED) host_osd_warn(warning, SHOWN_MS);
    }
}

// Returns false if the player wants to quit.
static bool serve_menus() {
    host_pause_service();
    hotkeys_poll();
    psx_rewind_present_tick(psx_host_mono_ms());
    return host_pause_loops();
}

// Returns whether to show this frame. While the game runs faster than normal, only some of the frames are shown.
static bool frame_is_shown(bool hurried, bool skips_movie) {
    constexpr int USUALLY = 30, FASTEST = 4;
    int one_in = hurried || skips_movie ? USUALLY : 1;
    if (const double speed = g_fast_forward_speed) one_in = speed < 0 ? FASTEST : int(std::ceil(speed));
    return one_in == 1 || ++s_hurried_frames % one_in == 0;
}

// Returns how long the frame lasts, in milliseconds, or 0 for no wait. A frame that isn't shown needn't wait, unless a speed
// has been chosen.
static double frame_time_ms(bool shown, bool hurried) {
    if (const double speed = g_fast_forward_speed) return speed > 0 ? g_frame_period_ms / speed : 0;
    const int speed = hurried ? std::max(g_turbo_load_wall_multiplier, 1) : 1;
    return shown || speed > 1 ? g_frame_period_ms / speed : 0;
}

static void take_input() {
    if (psx_netplay_active()) {
        // Netplay has already taken the input, while it waited for the other players.
        psx_netplay_finish_frame();
        if (!psx_netplay_is_resimulating()) update_controller_rumble();
        return;
    }
    input_frame();
    update_controller_rumble();
    psx_selfcheck_finish_frame();
}

static void tend_native_code() {
    const u64 start = monotonic_ns();
    native_overlays_capture();
    const u64 captured = monotonic_ns();
    native_overlays_compile();
    note_work(WORK_CAPTURE, captured - start);
    note_work(WORK_COMPILE, monotonic_ns() - captured);
}

static void stamp_frame() {
    if (!host_spans_are_armed()) return;
    host_frame_stamp(u32(interrupts_vblank_count()), u32(g_dirty_ram_insns_run), u32(overlay_loader_get_counters().found));
}

// Runs the host's part of a frame. The order of the steps affects how the game feels to play. Returns whether a picture was
// shown.
static bool host_frame(bool& hurried) {
    g_frame_count++;
    stamp_frame();
    work_reports_frame_begins();
    openxr_ready_report_tick(g_frame_count);
    fps_telemetry_tick();
    if (!psx_netplay_is_resimulating()) tend_native_code();
    serve_disc_requests();
    warn_about_texture_dumps();
    warn_about_waiting_states();
    warn_about_unsaved_cards();
    warn_about_damaged_disc();
    if (!g_headless && !drain_host_events()) return false;
    if (!psx_netplay_active()) psx_rewind_note_frame();
    if (!g_headless && !serve_menus()) return false;
    if (!g_headless) recover_disconnected_controllers();
    latency_ring_frame_begin();
    take_input();
    // The self-check runs this frame a second time. Its picture and sound were already output the first time.
    if (psx_selfcheck_resim_active()) return false;
    if (!psx_selfcheck_enabled() && !psx_netplay_active()) cdrom_savestate_boost_vblank();
    hurried = load_is_hurried();
    const bool skips_movie = movie_is_skipped();
    g_is_fast_forwarded = hurried || skips_movie || g_fast_forward_speed != 0;
    if (!psx_netplay_is_resimulating()) audio_frame(skips_movie, hurried);
    for (void (*hook)() : s_mod_hooks) hook();
    if (!g_headless) adapt_display_aspect();
    refresh_widescreen_projection();
    if (g_headless) return false;
    refresh_host_display_cadence(false);
    const bool shown = psx_netplay_active() ? netplay_shows_frame() : frame_is_shown(hurried, skips_movie);
    // In netplay the wait is at the end of the frame, in wait_for_session().
    const double time_ms = psx_netplay_active() ? 0 : frame_time_ms(shown, hurried);
    if (time_ms > 0) wait_for(time_ms);
    if (!shown) return false;
    latency_ring_mark(LATENCY_PACED);
    input_sample_again();
    // If the X server has gone away, drivers crash when a picture is shown.
    if (session_quit_requested()) return false;
    if (gpu_depth24_present_hold_tick()) return false;
    const u64 start = host_span_begin();
    present_frame();
    host_span_end(SPAN_FRAME_PRESENT, start, 0);
    netplay_note_present();
    return true;
}

// Waits until all players of a netplay session may begin the next frame.
static void wait_for_session() {
    if (session_quit_requested()) return;
    netplay_barrier_admit();
    psx_netplay_rb_flush_resume();
    if (g_headless || session_quit_requested() || psx_netplay_is_resimulating() || psx_netplay_rb_tip_holding()) return;
    if (psx_netplay_catchup_budget() > 0 && !psx_start_bisect_no_catchup()) return psx_netplay_catchup_consume_frame();
    if (g_frame_period_ms > 0) wait_for(g_frame_period_ms);
}

// Returns whether the player has quit and the guest can be stopped.
//
// Games warn against switching off the console while they save. So after the player has quit, the guest continues, unseen and
// as fast as it can, until it has saved. A savestate that was just requested is also finished first.
static bool guest_may_end() {
    // In frames. The wait needs a limit, because a guest that hangs never reaches a point where a state can be made.
    constexpr int LONGEST = 3600;
    static int s_frames;
    if (!session_quit_requested()) {
        s_frames = 0;
        return false;
    }
    const bool waits = sio_guest_is_saving() || savestate_pending() || psx_selfcheck_resim_active();
    if (!waits || ++s_frames > LONGEST) return true;
    window_hide();
    return false;
}

void sdl_vblank_present() {
    sync_guest_cadence_to_video_standard();
    bool hurried = false;
    const bool reached = host_frame(hurried);
    if (const GpuThreads* threads = gr_features().threads; threads && !reached) threads->skip_picture();
    post_load_probe_on_vblank(hurried, reached);
    dynres_tick();
    work_reports_frame_ends();
    if (psx_netplay_active()) wait_for_session();
    if (guest_may_end()) psx_stop_guest(); // doesn't return
}

void present_session_reset() {
    s_frame_pacer = 0;
    s_hurried_frames = 0;
    loading_reset();
    fps_telemetry_reset();
    present_reset();
    audio_cancel_fade_in();
    dynres_pause(2);
}
