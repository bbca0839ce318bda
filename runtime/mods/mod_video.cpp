#include "runtime/mods/mod_video.h"

#include "common/log.h"
#include "platform/drives.h"
#include "runtime/core/game_start.h"
#include "runtime/gte/enhancements.h"
#include "runtime/gte/gte.h"
#include "runtime/mods/mod_runtime_local.h"
#include "runtime/mods/options.h"
#include "runtime/render/backend.h"
#include "runtime/render/features.h"
#include "runtime/widescreen/primitives.h"
#include "runtime/widescreen/widescreen.h"
#include "runtime/window/osd.h"
#include "runtime/window/picture.h"
#include "runtime/window/window.h"

#include <SDL3/SDL.h>
#include <algorithm>
#include <iterator>
#include <numeric>
#include <string>

bool g_mods_want_opengl;
int g_mod_texfilter = -1;

// --- Shape ---

static bool s_ws_adaptive_view;
static u32 s_ws_adaptive_max_num, s_ws_adaptive_max_den;

static bool is_wide_aspect(u32 num, u32 den) {
    constexpr u32 MOST = 99;
    return num >= 1 && den >= 1 && num <= MOST && den <= MOST && num * 3 >= den * 4;
}

static void set_aspect(int num, int den) {
    if (num == g_video_aspect_num && den == g_video_aspect_den) return;
    g_video_aspect_num = num;
    g_video_aspect_den = den;
    present_set_aspect();
}

int psx_mod_set_fixed_display_aspect(u32 num, u32 den) {
    if (!is_wide_aspect(num, den)) {
        log_error("mod rejected invalid display aspect %u:%u", num, den);
        return 0;
    }
    if (g_ws_is_locked()) return 0;
    s_ws_adaptive_view = false;
    const bool ultrawide = num * 9 == den * 21; // screens that are sold as 21:9 are somewhat wider
    set_aspect(ultrawide ? 64 : int(num), ultrawide ? 27 : int(den));
    log_info("mod selected fixed display aspect %u:%u", num, den);
    return 1;
}

int psx_mod_set_adaptive_display_aspect(u32 num, u32 den) {
    const bool unlimited = !num && !den;
    if (!unlimited && !is_wide_aspect(num, den)) {
        log_error("mod rejected invalid adaptive display aspect %u:%u", num, den);
        return 0;
    }
    if (g_ws_is_locked()) return 0;
    s_ws_adaptive_view = true;
    s_ws_adaptive_max_num = num;
    s_ws_adaptive_max_den = den;
    const int now_num = g_video_aspect_num, now_den = g_video_aspect_den;
    if (unlimited)
        log_info("mod selected adaptive display aspect (initial %d:%d, fit to window, no upper aspect limit)", now_num,
                 now_den);
    else
        log_info("mod selected adaptive display aspect (initial %d:%d, range 4:3 through %u:%u)", now_num, now_den, num, den);
    return 1;
}

void adapt_display_aspect() {
    int w = 0, h = 0;
    if (!s_ws_adaptive_view || !SDL_GetWindowSize(g_sdl_window, &w, &h) || w <= 0 || h <= 0) return;
    // A window that is wider by a single pixel still counts as 4:3.
    if (h * 4 >= (w - 1) * 3) return set_aspect(4, 3);
    const i64 most_num = s_ws_adaptive_max_num, most_den = s_ws_adaptive_max_den;
    if (most_num && w * most_den >= h * most_num) return set_aspect(int(most_num), int(most_den));
    const int divisor = std::gcd(w, h);
    int num = w / divisor, den = h / divisor;
    const GpuWindow* window = psx_ws_get_native_wide() ? gr_features().window : nullptr;
    if (window && window->fit_wide_aspect) window->fit_wide_aspect(gpu_ws_display_width(), &num, &den);
    set_aspect(num, den);
}

int psx_mod_set_widescreen_hud_size(u32 proportional) {
    if (proportional > 1 || g_ws_is_locked()) return 0;
    gpu_ws_set_auto_ui_proportional(int(proportional));
    return 1;
}

// --- Settings of the geometry engine and the widescreen engine ---

static u32 s_ws_anchor_addr;
static bool s_ws_hud_sprt;
static bool s_ws_native_wide;
constexpr int FOV_UNIT = 1000;
static int s_fov_scale = FOV_UNIT;

struct Projection {
    int fov_scale, mode, num, den;
    // Number of screens side by side in the guest's picture. The player sees one of them.
    int screens = 1;
    bool operator==(const Projection&) const = default;
};
static constexpr Projection NOT_CONFIGURED = {0, -1, 0, 0}, CONSOLE = {FOV_UNIT, WS_OFF, 4, 3};
static Projection s_projection = CONSOLE;

static Projection wanted_projection() {
    const int num = g_video_aspect_num, den = g_video_aspect_den;
    if (!game_has_started()) return CONSOLE;
    if (num * 3 == den * 4 || gpu_ws_local_view_only()) return {s_fov_scale, WS_OFF, num, den};
    const int own_half = gpu_ws_local_viewport_mode();
    const bool is_split = own_half != WS_OFF && gpu_last_frame_vertical_split_screen();
    const bool is_native = own_half == WS_OFF ? s_ws_native_wide : own_half == WS_NATIVE_WIDE && is_split;
    if (is_native) return {s_fov_scale, WS_NATIVE_WIDE, num, den};
    return {s_fov_scale, WS_RATIO, num, den, is_split && num * 3 > den * 4 ? 2 : 1};
}

void refresh_widescreen_projection() {
    const Projection wanted = wanted_projection();
    if (wanted == s_projection) return;
    s_projection = wanted;
    // In the other modes, the guest's picture already has the shape in which it is shown.
    const bool squeezes = wanted.mode == WS_RATIO;
    gte_set_display_aspect(squeezes ? wanted.num * wanted.screens : 4, squeezes ? wanted.den : 3);
    gte_set_fov_scale(FOV_UNIT, wanted.fov_scale);
    gpu_ws_configure(wanted.num, wanted.den, s_ws_anchor_addr, s_ws_hud_sprt, wanted.mode);
}

void projection_set_fov_scale(double scale) { s_fov_scale = std::max(1, int(scale * FOV_UNIT + 0.5)); }
void projection_start(u32 anchor_addr, bool hud_sprt) {
    s_ws_anchor_addr = anchor_addr;
    s_ws_hud_sprt = hud_sprt;
}

void psx_ws_set_native_wide(int on) {
    if (g_ws_is_locked()) return;
    s_ws_native_wide = on != 0;
    s_projection = NOT_CONFIGURED;
    refresh_widescreen_projection();
}
u32 psx_ws_get_native_wide() { return s_ws_native_wide; }

// --- Looks ---

static bool s_video_scanlines;
static float s_video_scanline_strength = 0.5f;

int psx_video_set_scanlines(int on, float strength) {
    s_video_scanlines = on != 0;
    if (strength >= 0 && strength <= 1) s_video_scanline_strength = strength;
    if (const GpuEffects* effects = gr_features().effects) effects->set_scanlines(s_video_scanlines, s_video_scanline_strength);
    return s_video_scanlines;
}

u32 psx_video_get_scanlines(float* strength) {
    if (strength) *strength = s_video_scanline_strength;
    return s_video_scanlines;
}

void psx_mod_set_texture_filter(u32 filter) {
    constexpr u32 LAST = 2;
    if (filter > LAST) return;
    g_mod_texfilter = int(filter);
    gr_set_texture_filter(int(filter));
}

static std::string s_bezel_path;

int psx_mod_set_bezel_artwork(const char* path) {
    if (!path || !*path) {
        log_error("mod rejected empty bezel artwork path");
        return 0;
    }
    drive_answers(path); // gives sleeping disks time to wake up
    s_bezel_path = path;
    g_mods_want_opengl = true;
    log_info("mod selected bezel artwork %s", path);
    return 1;
}

// --- Pace ---

static bool is_rate(u32 fps) { return fps == 0 || (fps >= 60 && fps <= 1000); }

static void force_vsync_off() {
    g_video_vsync = VSYNC_OFF;
    PSXTovelV4::mod_runtime_note_vsync_forced_off();
}

int psx_mod_set_native_vblank_rate(u32 fps) {
    if (!is_rate(fps)) {
        log_error("mod rejected invalid native VBlank rate %u FPS", fps);
        return 0;
    }
    const double period = fps ? 1000. / fps : 0;
    set_guest_cadence(period);
    if (fps != 60) force_vsync_off();
    if (fps)
        log_info("mod selected native guest VBlank pacing at %u FPS (%.4f ms/frame)", fps, period);
    else
        log_info("mod selected uncapped native guest VBlank pacing");
    return 1;
}

int psx_mod_set_frame_interpolation(u32 fps) {
    if (!is_rate(fps)) {
        log_error("mod rejected invalid interpolated frame rate %u FPS", fps);
        return 0;
    }
    g_mods_want_opengl = true;
    force_vsync_off();
    g_frame_interpolation = true;
    g_frame_interpolation_fps = int(fps);
    apply_present_cadence();
    constexpr char KIND[] = "presentation-only temporal blending", END[] = "guest timing remains stock (no motion vectors)";
    if (fps)
        log_info("mod selected %s at %u presents/s; %s", KIND, fps, END);
    else
        log_info("mod selected display-refresh %s; %s", KIND, END);
    return 1;
}

int psx_mod_set_frame_interpolation_blend(u32 kind) {
    static const char* const names[] = {"linear crossfade", "motion-adaptive clarity",
                                        "hold (render passes supply in-between frames)"};
    if (kind >= std::size(names)) {
        log_error("mod rejected invalid frame-interpolation blend %u", kind);
        return 0;
    }
    g_frame_interpolation_blend = int(kind);
    if (const GpuInterpolation* interpolation = gr_features().interpolation) interpolation->set_blend(int(kind));
    log_info("frame-interpolation blend = %s", names[kind]);
    return 1;
}

int psx_mod_set_frame_interpolation_source(u32 source) {
    if (source > 1) {
        log_error("mod rejected invalid frame-interpolation source %u", source);
        return 0;
    }
    g_frame_interpolation_source = int(source);
    if (const GpuInterpolation* interpolation = gr_features().interpolation) interpolation->set_source(int(source));
    log_info("frame-interpolation source = %s", source ? "guest frame flips" : "every guest VBlank");
    return 1;
}

// --- Start-up ---

void mod_video_start() {
    constexpr int MESSAGE_MS = 10000;
    const GpuEffects* effects = gr_features().effects;
    if (!effects || s_bezel_path.empty()) return;
    if (!drive_answers(s_bezel_path) || !effects->load_bezel(s_bezel_path.c_str()))
        host_osd_warn("The border artwork can't be read. Change it in the launcher, under Mods.", MESSAGE_MS);
}
