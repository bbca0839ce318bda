// The model of the widescreen engine: the aspect ratio, the mode, and the margin that follows from them.
#include "runtime/widescreen/widescreen_local.h"

#include "runtime/gpu/gpu.h"
#include "runtime/gpu/precise.h"
#include "runtime/gte/enhancements.h"
#include "runtime/include/plugin_api.h"
#include "runtime/memory/memory.h"
#include "runtime/widescreen/primitives.h"
#include "runtime/widescreen/views_local.h"

#include <algorithm>
#include <numeric>

WidescreenModel g_ws;
WidescreenSeen g_ws_seen;
bool g_ws_on;

void gpu_ws_configure(int num, int den, u32 anchor_addr, int hud_sprt, int mode) {
    WidescreenModel& w = g_ws;
    w.mode = mode;
    w.cfg_num = num > 0 ? num : 4;
    w.cfg_den = den > 0 ? den : 3;
    w.xnum = w.xden = 1;
    if (mode == WS_RATIO) {
        const int divisor = std::gcd(4 * w.cfg_den, 3 * w.cfg_num);
        w.xnum = 4 * w.cfg_den / divisor;
        w.xden = 3 * w.cfg_num / divisor;
    }
    w.anchor_addr = anchor_addr;
    w.hud_sprt = hud_sprt != 0;
    g_ws_on = mode != WS_OFF;
    g_ws_full_x = false;
    gte_watch_scenes(g_ws_on);
    ws_sites_changed();
    ws_nw_sync_target();
}

void StateGate::set(u32 new_address, const u32* new_values, int new_count) {
    count = new_values ? std::clamp(new_count, 0, 16) : 0;
    address = count ? new_address : 0;
    std::copy_n(new_values, count, values);
}

bool StateGate::matches() const {
    return is_set() && std::find(values, values + count, psx_guest_read_word(address)) != values + count;
}

bool WidescreenSeen::is_display_base(int x) const { return std::find(fb_base, fb_base + fb_count, x) != fb_base + fb_count; }

int ws_squeeze(int x, int anchor) { return anchor + int(ws_divide(i64(x - anchor) * g_ws.xnum, g_ws.xden)); }

// --- Margins ---

int ws_nw_configured_offset() {
    const WidescreenModel& w = g_ws;
    if (!w.is_native_wide()) return 0;
    if (LocalViewport half; ws_local_viewport_layout(&half)) return half.extra;
    const i64 width = ws_disp_w();
    const i64 wanted = ((i64(w.cfg_num) * 3 - i64(w.cfg_den) * 4) * width + w.cfg_den * 4) / (i64(w.cfg_den) * 8);
    return int(std::min<i64>(wanted, (VRAM_W - width) / 2)); // renderers have no wider surfaces
}

int ws_native_wide_active() { return g_ws.mode == WS_NATIVE_WIDE && !gpu_ws_present_native_43(); }
int ws_nw_offset() { return ws_native_wide_active() ? ws_nw_configured_offset() : 0; }
int ws_nw_extra() { return 2 * ws_nw_offset(); }
int gpu_ws_display_width() { return ws_disp_w(); }

int ws_nw_present_width() {
    if (LocalViewport half; ws_local_viewport_layout(&half)) return half.width;
    return ws_disp_w() + ws_nw_extra();
}

int psx_ws_x_margin() {
    const WidescreenModel& w = g_ws;
    if (w.local_view_only && !w.local_view_scope) return 0;
    if (w.margin_override >= 0) return w.margin_override;
    // If a scrolling background ends on one side, all of the extra columns may be on the other side.
    if (w.is_native_wide()) return ws_nw_configured_offset() * (ws_view_is_configured() ? 2 : 1) + w.cull_guard_pixels;
    if (!ws_ratio_active()) return 0;
    return ((w.xden - w.xnum) * 160 + w.xnum / 2) / w.xnum + w.cull_guard_pixels;
}

int psx_ws_activation_margin() {
    const int margin = psx_ws_x_margin();
    return margin > 0 ? margin + g_ws.activation_guard_pixels : 0;
}

void gpu_ws_set_margin_override(int pixels) {
    g_ws.margin_override = std::min(pixels, 1024); // VRAM has no more columns
    ws_sites_changed();
}
void gpu_ws_set_cull_guard_pixels(int pixels) { g_ws.cull_guard_pixels = std::clamp(pixels, 0, 256); }
void gpu_ws_set_activation_guard_pixels(int pixels) { g_ws.activation_guard_pixels = std::clamp(pixels, 0, 256); }
void ws_widen_only_local_view(bool on) { g_ws.local_view_only = on; }
void gpu_ws_set_local_view_scope(int on) { g_ws.local_view_scope = on != 0; }
int gpu_ws_local_view_only() { return g_ws.local_view_only; }

// --- Precise positions ---

void gpu_ws_set_precise_nclip(int on) {
    g_ws.precise_nclip_cfg = on != 0;
    gpu_pgxp_rederive_enable();
}
int gpu_ws_precise_nclip_wanted() { return g_ws.precise_nclip_cfg; }
int gpu_ws_precise_nclip_enabled() { return g_ws.precise_nclip_cfg && psx_ws_x_margin() > 0; }

void psx_mod_set_native_wide_projection_correction(int on) {
    g_ws.projection_correction = on != 0;
    g_ws.corrected_vertices = 0;
    gpu_projection_tracking_update();
}
int gpu_ws_native_wide_projection_correction(u64* corrected) {
    if (corrected) *corrected = g_ws.corrected_vertices;
    return g_ws.projection_correction;
}
void gpu_ws_note_projection_corrected() { g_ws.corrected_vertices++; }
