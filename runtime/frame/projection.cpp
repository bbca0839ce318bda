// What a picture wider than the console's asks of the geometry engine and of the widescreen engine.
#include "runtime/diagnostics/dispatch_trace.h"
#include "runtime/frame/mod_video.h"
#include "runtime/frame/present.h"
#include "runtime/gte/enhancements.h"
#include "runtime/gte/gte.h"
#include "runtime/widescreen/widescreen.h"

#include <algorithm>

static u32 s_ws_anchor_addr;
static bool s_ws_hud_sprt;
static bool s_ws_native_wide;
constexpr int FOV_UNIT = 1000;
static int s_fov_scale = FOV_UNIT;

struct Projection {
    int fov_scale, mode, num, den;
    int screens = 1; // side by side on the guest's, of which the player sees one
    bool operator==(const Projection&) const = default;
};
static constexpr Projection NOT_CONFIGURED = {0, -1, 0, 0}, CONSOLE = {FOV_UNIT, WS_OFF, 4, 3};
static Projection s_projection = CONSOLE;

static Projection wanted_projection() {
    const int num = g_video_aspect_num, den = g_video_aspect_den;
    if (!fntrace_is_game_started()) return CONSOLE;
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
    const bool squeezes = wanted.mode == WS_RATIO; // else what is drawn is as wide as what is shown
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
    s_ws_native_wide = on != 0;
    s_projection = NOT_CONFIGURED;
    refresh_widescreen_projection();
}
u32 psx_ws_get_native_wide() { return s_ws_native_wide; }
