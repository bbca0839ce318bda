#include "runtime/frame/admission.h"

#include "common/log.h"
#include "platform/clock.h"
#include "platform/environment.h"
#include "runtime/devices/mdec/mdec.h"
#include "runtime/frame/events.h"
#include "runtime/frame/pause.h"
#include "runtime/input/capture.h"
#include "runtime/input/input_guard.h"
#include "runtime/input/pad_resolve.h"
#include "runtime/menu/menu.h"
#include "runtime/menu/slots_input.h"
#include "runtime/mods/controllers.h"
#include "runtime/mods/local_mouse.h"
#include "runtime/netplay/netplay.h"
#include "runtime/netplay/rollback.h"
#include "runtime/netplay/session.h"
#include "runtime/netplay/start_trace.h"
#include "runtime/reports/freeze_watch.h"
#include "runtime/reports/quit.h"
#include "runtime/window/cadence.h"
#include "runtime/window/osd.h"
#include "runtime/window/picture.h"
#include "runtime/window/window.h"

#include <SDL3/SDL.h>
#include <algorithm>
#include <cmath>

static int number_within(const char* name, int lowest, int highest, int otherwise) {
    const int value = env_number(name, otherwise);
    return value >= lowest && value <= highest ? value : otherwise;
}

// --- Timing ---

static struct {
    u32 frames, repeated, gap_count;
    u64 guest_ns, admit_ns, admitted_at, last_present_ms;
    u32 gaps[128];
} s_timing;

static bool times() {
    static const bool wanted = env_on("PSX_NETPLAY_TIMING");
    return wanted;
}

void netplay_note_present() {
    if (!psx_netplay_active() || !times()) return;
    const u64 now = psx_host_mono_ms();
    if (s_timing.last_present_ms && s_timing.gap_count < std::size(s_timing.gaps))
        s_timing.gaps[s_timing.gap_count++] = u32(now - s_timing.last_present_ms);
    s_timing.last_present_ms = now;
}

bool netplay_take_timing(NetplayTiming* timing) {
    if (!s_timing.frames) return false;
    const u32 n = s_timing.gap_count;
    std::sort(s_timing.gaps, s_timing.gaps + n);
    const double frames = s_timing.frames;
    *timing = {s_timing.frames,
               double(s_timing.guest_ns) / 1e6 / frames,
               double(s_timing.admit_ns) / 1e6 / frames,
               100 * s_timing.repeated / frames,
               n ? s_timing.gaps[(n * 95 - 95) / 100] : 0,
               n ? s_timing.gaps[n - 1] : 0};
    s_timing.frames = s_timing.repeated = s_timing.gap_count = 0;
    s_timing.guest_ns = s_timing.admit_ns = 0;
    return true;
}

// --- What is shown ---

static bool movie_frame_is_left_out() {
    static const int one_in = number_within("PSX_NET_FMV_PRESENT_DIV", 1, 8, 2);
    static int s_left_out;
    GpuDisplayInfo d;
    gpu_get_display_info(&d);
    if (!d.is_24bit || !mdec_recently_active(8) || ++s_left_out >= one_in) s_left_out = 0;
    return s_left_out != 0;
}

// Returns whether to show a frame that runs again. Usually such frames aren't shown. If there are many, a few are shown, so
// that the player sees that something is happening.
static bool shows_repeated_frame() {
    constexpr int LONG_WAY = 25;
    constexpr u64 PAUSE_MS = 150;
    static u64 s_last;
    if (psx_netplay_rb_fmv_media_active() || psx_netplay_rb_confirmed_remaining() < LONG_WAY) return false;
    const u64 now = psx_host_mono_ms();
    if (now - s_last < PAUSE_MS) return false;
    s_last = now;
    return true;
}

bool netplay_shows_frame() {
    static i32 s_newest; // the latest tick that was shown
    if (movie_frame_is_left_out()) return false;
    const i32 tick = i32(psx_netplay_sim_tick());
    // A session that has fallen behind also runs new frames before it has caught up.
    const bool is_new = tick > s_newest && !psx_netplay_rb_fmv_media_active();
    if (psx_netplay_is_resimulating() && !is_new) return shows_repeated_frame();
    s_newest = tick;
    return true;
}

// --- The wait ---

namespace {

struct Wait {
    u64 began = psx_host_mono_ms(), progressed = began, told = began;
    bool is_running = false, told_desync = false;
    char stall[64] = "";
    u32 sim = 0;
    i32 lead = 0;
};

void update_wait(Wait& wait, u64 now) {
    wait.is_running = psx_netplay_is_running() != 0;
    const u32 before = wait.sim;
    psx_netplay_admit_wait_info(wait.stall, sizeof wait.stall, &wait.sim, &wait.lead);
    if (!wait.is_running || wait.sim != before) wait.progressed = now;
}

void end_stalled(const Wait& wait, const char* what, const char* reason) {
    log_error("netplay %s timeout sim=%u stall=%s lead=%d — returning to lobby", what, wait.sim, wait.stall, wait.lead);
    netplay_soft_exit(reason);
}

void end_if_failed(const Wait& wait, u64 now) {
    constexpr int MISMATCH_MS = 3000;
    constexpr u64 CONNECTING_MS = 89'999;
    static const u64 stall_ms = u64(number_within("PSX_NET_ADMIT_STALL_MS", 2000, 600000, 20000));
    const int mismatch = psx_netplay_rb_boot_dig0_mismatch_since_ms();
    if (psx_netplay_peer_disconnected()) return netplay_soft_exit("netplay_peer_disconnect");
    if (mismatch >= MISMATCH_MS) {
        log_error("netplay boot digest mismatch held %d ms — returning to lobby", mismatch);
        return netplay_soft_exit("netplay_boot_mismatch");
    }
    if (psx_netplay_consume_load_apply_failed()) return netplay_soft_exit("netplay_load_failed");
    if (psx_netplay_in_load_barrier()) {
        if (now - wait.began > CONNECTING_MS) end_stalled(wait, "state barrier", "netplay_load_stall");
    } else if (!wait.is_running) {
        if (now - wait.began > CONNECTING_MS) end_stalled(wait, "link stall", "netplay_link_stall");
    } else if (now - wait.progressed > stall_ms) {
        end_stalled(wait, "admit stall", "netplay_admit_stall");
    }
}

void report_wait(Wait& wait, u64 now) {
    constexpr u64 INTERVAL_MS = 2000;
    if (now - wait.told < INTERVAL_MS) return;
    wait.told = now;
    host_osd_push("Waiting for the other players. Press Escape to leave.", int(INTERVAL_MS));
    log_error("netplay admit waiting sim=%u stall=%s lead=%d (%llums%s)", wait.sim, wait.stall, wait.lead,
              (unsigned long long)(now - wait.began), wait.is_running ? "" : ", linking");
    if (wait.is_running) return;
    char link[128] = "";
    psx_netplay_link_diag(link, sizeof link);
    log_error("netplay link not up: %s", link);
}

bool has_desynced(Wait& wait) {
    u32 tick = 0, local = 0, remote = 0;
    if (!psx_netplay_input_desync(&tick, &local, &remote)) return false;
    if (!wait.told_desync) log_error("netplay INPUT desync tick=%u local=%08x remote=%08x — stalled", tick, local, remote);
    return wait.told_desync = true;
}

// Stages the pad of the player whose devices are sent, or the other player's if that player has no pad.
void stage_local_pad() {
    const int player = psx_netplay_input_player() == 1;
    const bool menu_has_input = psx_host_ui_capture_active() || slots_are_open() || input_guard_is_holding();
    PsxNetPad pad;
    if (!pad_ext_resolve(player, menu_has_input, &pad) && !pad_ext_resolve(!player, menu_has_input, &pad)) pad = {};
    psx_netplay_normalize_pad(&pad);
    psx_netplay_stage_local(&pad);
    if (psx_start_bisect_spin_log())
        psx_start_bisect_log("admit", psx_netplay_sim_tick(), netplay_sdl_start_held(player), !(pad.buttons & PAD_START), -1,
                             -1, 0, psx_netplay_rb_tip_holding(), psx_netplay_is_resimulating());
}

// Handles events during the wait. Escape opens the menu. Once the player has been told about the wait, Escape leaves the
// session instead.
void take_events(const Wait& wait) {
    SDL_Event event;
    while (psx_netplay_active() && SDL_PollEvent(&event)) {
        if (host_pause_event(event)) continue;
        const bool is_escape = event.type == SDL_EVENT_KEY_DOWN && event.key.key == SDLK_ESCAPE;
        if (is_escape && wait.told != wait.began && !psx_host_ui_capture_active() && !slots_are_open())
            netplay_soft_exit("netplay_barrier_escape");
        else
            take_host_event(event);
    }
    if (!psx_start_bisect_no_gc_update_in_admit()) SDL_UpdateGamepads();
}

// Keeps the window and its menu responsive while the game waits.
void hold_last_picture() {
    static u64 s_last;
    const u64 period = u64(std::clamp(std::lround(g_frame_period_ms), 8L, 33L)), now = psx_host_mono_ms();
    if (now - s_last < period) return;
    s_last = now;
    host_pause_service();
    if (g_host_pause_round) g_host_pause_round();
    present_again();
    netplay_note_present();
}

// Returns true if the guest can continue, or if the session has ended. Otherwise, the caller has to keep waiting.
bool try_to_go_on(Wait& wait) {
    const u64 now = psx_host_mono_ms();
    update_wait(wait, now);
    psx_netplay_pump();
    end_if_failed(wait, now);
    if (!psx_netplay_active()) return true;
    report_wait(wait, now);
    constexpr u64 PARTED_NS = 16'000'000;
    if (has_desynced(wait)) {
        sleep_ns(PARTED_NS);
        return false;
    }
    const bool refreshes = psx_netplay_rb_tip_holding() && !psx_start_bisect_no_tiphold_capture();
    if (psx_netplay_needs_local_sample() || refreshes) stage_local_pad();
    return psx_netplay_poll_admit();
}

} // namespace

void netplay_barrier_admit() {
    const u64 start = monotonic_ns();
    Wait wait;
    freeze_heartbeat_set_paused(true);
    mod_controller_source_begin_frame();
    psx_local_mouse_begin(g_sdl_window, false); // the mouse would turn the view on this machine only
    psx_netplay_touch_peer_liveness();
    while (!try_to_go_on(wait)) {
        if (!g_headless) take_events(wait);
        if (!psx_netplay_active() || session_quit_requested()) break;
        if (!g_headless) hold_last_picture();
        psx_netplay_wait_recv(1);
    }
    freeze_heartbeat_set_paused(false);
    if (!times()) return;
    s_timing.frames++;
    s_timing.repeated += psx_netplay_is_resimulating();
    if (s_timing.admitted_at) s_timing.guest_ns += start - s_timing.admitted_at;
    s_timing.admitted_at = monotonic_ns();
    s_timing.admit_ns += s_timing.admitted_at - start;
}
