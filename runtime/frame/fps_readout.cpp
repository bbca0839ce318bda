#include "runtime/frame/fps_readout.h"

#include "platform/clock.h"
#include "runtime/core/timers.h"
#include "runtime/frame/admission.h"
#include "runtime/gpu/gpu.h"
#include "runtime/menu/hotkeys.h"
#include "runtime/present/video_telemetry.h"
#include "runtime/render/features.h"
#include "runtime/window/cadence.h"
#include "runtime/window/osd.h"
#include "runtime/window/picture.h"
#include "runtime/window/window.h"

#include <SDL3/SDL.h>
#include <algorithm>
#include <cstdio>
#include <utility>

// Start of the current second of measurement.
static u64 s_start_ns, s_start_frame; // s_start_ns is 0 if no measurement has begun
static char s_base_title[256];

// Returns how many pictures per second the display shows if blending adds pictures. Otherwise, returns 0.
static double display_rate() {
    if (!g_frame_interpolation || !gr_features().interpolation) return 0;
    return g_frame_interpolation_fps >= 1 ? g_frame_interpolation_fps : std::max(g_host_refresh_hz, 0.0);
}

static void show_in_window(double fps, double speed) {
    char text[512], display[32] = "", display_title[32] = "";
    if (const double rate = display_rate(); rate > 0) {
        snprintf(display, sizeof display, " | Display %.0f FPS", rate);
        snprintf(display_title, sizeof display_title, " | Display %.0f fps", rate);
    }
    snprintf(text, sizeof text, "Game %.0f FPS  %.2fx%s", fps, speed, display);
    host_osd_set_status(text);

    VideoCadenceStats shown;
    psx_video_telemetry_cadence(1000, 0, &shown);
    snprintf(text, sizeof text, "%s  [Game %.0f fps %.2fx%s] [Present %.1f fps, %u hitch, max %u ms]", s_base_title, fps, speed,
             display_title, shown.fps, shown.hitches, shown.max_us / 1000);
    SDL_SetWindowTitle(g_sdl_window, text);
}

static void hide() {
    host_osd_set_status(nullptr);
    if (*s_base_title && g_sdl_window) SDL_SetWindowTitle(g_sdl_window, s_base_title);
    *s_base_title = 0;
    s_start_ns = 0;
}

void fps_telemetry_tick() {
    static bool s_was_wanted;
    const bool is_wanted = fps_readout_wanted();
    if (std::exchange(s_was_wanted, is_wanted) && !is_wanted) hide();
    if (!is_wanted) return;
    const u64 now = monotonic_ns();
    if (!s_start_ns) {
        s_start_ns = now;
        s_start_frame = g_frame_count;
        if (g_sdl_window && !*s_base_title) snprintf(s_base_title, sizeof s_base_title, "%s", SDL_GetWindowTitle(g_sdl_window));
        return;
    }
    const double seconds = double(now - s_start_ns) / 1e9;
    if (seconds < 1) return;
    const double fps = double(g_frame_count - s_start_frame) / seconds;
    const double speed = fps / (psx_video_timing_is_pal() ? 50 : 59.94);
    if (g_sdl_window) show_in_window(fps, speed);
    fprintf(stderr, "[FPS] game: %.1f fps (%.2fx) | frames: %llu", fps, speed, (unsigned long long)g_frame_count);
    if (NetplayTiming t; netplay_take_timing(&t))
        fprintf(stderr, " | guest=%.2f ms/f admit=%.2f ms/f replay=%.0f%% present_gap_p95=%u ms max=%u ms (n=%u)", t.guest_ms,
                t.admit_ms, t.repeated, t.gap_p95, t.gap_most, t.frames);
    fputc('\n', stderr);
    fflush(stderr);
    s_start_ns = now;
    s_start_frame = g_frame_count;
}

void fps_telemetry_reset() { s_start_ns = 0; }
