#include "runtime/window/cadence.h"

#include "common/log.h"
#include "platform/clock.h"
#include "platform/environment.h"
#include "runtime/core/timers.h"
#include "runtime/window/picture_local.h"
#include "runtime/window/window.h"

#include <SDL3/SDL.h>
#include <algorithm>
#include <cmath>

constexpr double NTSC_PERIOD_MS = 1000 / 59.94, PAL_PERIOD_MS = 20;
constexpr double TOLERANCE = 0.02;

int g_video_vsync = VSYNC_ON;
double g_guest_frame_period_ms = NTSC_PERIOD_MS;
double g_frame_period_ms = NTSC_PERIOD_MS;
double g_host_refresh_hz;
double g_host_refresh_max_hz;
u32 g_present_slow_count;
bool g_present_vsync_disabled;
double g_fast_forward_speed;
bool g_is_fast_forwarded;
static bool s_is_fixed; // the rate was set by set_guest_cadence(), so the video standard is ignored

// --- The rules behind it ---

static double rate_hz(double period_ms) { return period_ms > 0 ? 1000 / period_ms : 0; }

bool panel_matches_guest(double guest_period_ms, double panel_hz) {
    const double guest_hz = rate_hz(guest_period_ms);
    return guest_hz > 0 && panel_hz > 0 && std::abs(panel_hz - guest_hz) <= TOLERANCE * guest_hz;
}

double paced_period_ms(double guest_period_ms, double panel_hz) {
    return panel_matches_guest(guest_period_ms, panel_hz) ? 1000 / panel_hz : guest_period_ms;
}

// Returns the swap interval for a display. It is 0 if the display is slower than the guest, because waiting for such a display
// would slow the game down.
int swap_interval_for(int vsync_mode, double period_ms, double panel_hz) {
    const bool wanted = vsync_mode == VSYNC_ON || vsync_mode == VSYNC_ADAPTIVE;
    if (!wanted || period_ms <= 0 || panel_hz <= 0) return 0;
    return panel_hz >= (1 - TOLERANCE) * rate_hz(period_ms) ? vsync_mode : 0;
}

int present_effective_swap_interval() {
    const bool unwanted = g_present_vsync_disabled || g_frame_interpolation;
    return unwanted ? 0 : swap_interval_for(g_video_vsync, g_frame_period_ms, g_host_refresh_hz);
}

int psx_present_vsync_owns_cadence() {
    const bool waits = g_video_vsync == VSYNC_ON || g_video_vsync == VSYNC_ADAPTIVE;
    return waits && !g_present_vsync_disabled && !g_frame_interpolation && g_frame_period_ms > 0 &&
           panel_matches_guest(g_guest_frame_period_ms, g_host_refresh_hz);
}

// --- The display ---

struct Panel {
    SDL_DisplayID display;
    double hz, max_hz;
};

static void replace_from_environment(const char* name, double& hz) {
    const double value = env_real(name, 0);
    if (value > 0 && std::isfinite(value)) hz = value;
}

static Panel probe_panel(SDL_DisplayID display) {
    Panel panel = {display, 0, 0};
    const SDL_DisplayMode* current = SDL_GetCurrentDisplayMode(display ? display : SDL_GetPrimaryDisplay());
    if (current) {
        panel.hz = panel.max_hz = std::max(0.0f, current->refresh_rate);
        const int w = current->w, h = current->h;
        SDL_DisplayMode** modes = SDL_GetFullscreenDisplayModes(current->displayID, nullptr);
        for (int i = 0; modes && modes[i]; i++)
            if (modes[i]->w == w && modes[i]->h == h) panel.max_hz = std::max<double>(panel.max_hz, modes[i]->refresh_rate);
        SDL_free(modes);
    }
    replace_from_environment("PSX_HOST_REFRESH_HZ", panel.hz);
    replace_from_environment("PSX_HOST_REFRESH_MAX_HZ", panel.max_hz);
    panel.max_hz = std::max(panel.hz, panel.max_hz);
    return panel;
}

static void log_pacing(double guest_hz) {
    if (g_host_refresh_hz <= 0)
        log_info("host refresh unknown; keeping %.2f Hz pacing", guest_hz);
    else if (panel_matches_guest(g_guest_frame_period_ms, g_host_refresh_hz))
        log_info("sync-to-host-refresh: pacing to %.1f Hz panel (%.4f ms/frame)", g_host_refresh_hz, g_frame_period_ms);
    else
        log_info("host panel %.1f Hz does not match guest cadence; keeping %.2f Hz pacing", g_host_refresh_hz, guest_hz);
}

void refresh_host_display_cadence(bool force) {
    static SDL_DisplayID s_display;
    static u64 s_next_probe_ms;
    const u64 now = psx_host_mono_ms();
    const SDL_DisplayID display = SDL_GetDisplayForWindow(g_sdl_window);
    if (!force && display == s_display && now < s_next_probe_ms) return;
    s_next_probe_ms = now + 1000;

    const Panel panel = probe_panel(display);
    g_host_refresh_max_hz = panel.max_hz;
    if (!force && display == s_display && std::abs(panel.hz - g_host_refresh_hz) <= 0.05) return;
    s_display = display;
    g_host_refresh_hz = panel.hz;
    g_frame_period_ms = paced_period_ms(g_guest_frame_period_ms, panel.hz);
    log_pacing(rate_hz(g_guest_frame_period_ms));
    apply_present_cadence();
}

// --- The guest ---

void sync_guest_cadence_to_video_standard() {
    static u32 s_generation;
    if (psx_video_timing_generation() == s_generation) return;
    s_generation = psx_video_timing_generation();
    if (s_is_fixed) return;
    const bool pal = psx_video_timing_is_pal();
    const double period = pal ? PAL_PERIOD_MS : NTSC_PERIOD_MS;
    if (period == g_guest_frame_period_ms) return;
    g_guest_frame_period_ms = g_frame_period_ms = period;
    log_info("guest video standard %s: pacing %.2f Hz", pal ? "PAL" : "NTSC", rate_hz(period));
    if (!g_sdl_window) return;
    refresh_host_display_cadence(true);
    log_present_cadence();
}

void set_guest_cadence(double period_ms) {
    s_is_fixed = true;
    g_guest_frame_period_ms = g_frame_period_ms = period_ms;
}

// --- The presenter ---

void apply_present_cadence() { present_set_swap_interval(present_effective_swap_interval()); }

void log_present_cadence() {
    const double period = g_frame_period_ms, panel = g_host_refresh_hz;
    if (period <= 0)
        log_info("present cadence: uncapped (no pacer, no vsync)");
    else if (g_video_vsync == VSYNC_OFF)
        log_info("present cadence: wall-clock pacer (%.4f ms/frame)", period);
    else if (psx_present_vsync_owns_cadence())
        log_info("present cadence: driver vsync (%.1f Hz panel; wall-clock cap %.4f ms/frame)", panel, period);
    else if (present_effective_swap_interval())
        log_info("present cadence: wall-clock pacer (%.4f ms/frame); synchronized swaps on %.0f Hz panel", period, panel);
    else if (panel > 0)
        log_info("present cadence: wall-clock pacer (%.4f ms/frame); driver vsync off on %.0f Hz panel", period, panel);
    else
        log_info("present cadence: wall-clock pacer (%.4f ms/frame); driver vsync off (host refresh unknown)", period);
}
