// Finds the console's picture on the screen, and pictures that are split between two players side by side. With netplay, each
// player sees only their own half, which is then as wide as the whole picture.
#include "runtime/widescreen/widescreen_local.h"

#include "runtime/gpu/state.h"
#include "runtime/widescreen/cull_local.h"
#include "runtime/widescreen/primitives.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace {

constexpr u8 RECENT = 8; // in frames

u32 s_width_sites[16];
int s_width_site_count;

bool is_usable(const GpuDisplayInfo& d) { return !d.is_24bit && !d.disabled && d.height > 0 && d.width % 2 == 0; }

} // namespace

// --- Which halves are being drawn ---

void split_trace_note_draw_area() {
    const GpuState& g = g_gpu;
    GpuDisplayInfo d;
    gpu_get_display_info(&d);
    const i32 left = i32(g.draw_area_left), right = i32(g.draw_area_right), height = std::min(d.height, VRAM_H);
    if (!is_usable(d) || d.width < 256 || height < 128 || d.x + d.width > VRAM_W) return;
    if (d.y + height > VRAM_H || left >= right || g.draw_area_top >= g.draw_area_bottom) return;
    const i32 slack = d.width >= 288 ? d.width / 32 : 8, middle = d.x + d.width / 2;
    SplitTrace& t = g_ws_seen.split;
    if (t.width && (t.width != d.width || t.height != height)) t.left = t.right = false;
    t.width = d.width;
    t.height = height;
    if (left <= d.x + slack && right >= middle - 1 - slack && right <= middle - 1 + slack) t.left = true;
    if (left >= middle - slack && left <= middle + slack && right >= d.x + d.width - 1 - slack) t.right = true;
}

void ws_split_vblank() {
    WidescreenSeen& seen = g_ws_seen;
    const SplitTrace& t = seen.split;
    if (t.width && (t.width != seen.split_width || t.height != seen.split_height)) {
        seen.left_age = seen.right_age = seen.NEVER;
        seen.split_width = t.width;
        seen.split_height = t.height;
    }
    const auto grow = [](u8& age, bool drawn) { age = drawn ? 0 : u8(std::min(age + 1, int(WidescreenSeen::NEVER))); };
    grow(seen.left_age, t.left);
    grow(seen.right_age, t.right);
    seen.split = {};
}

bool ws_split_is_live() {
    const StateGate& gate = g_ws.split_gate;
    return g_ws_seen.left_age <= RECENT && g_ws_seen.right_age <= RECENT && (!gate.is_set() || gate.matches());
}
int gpu_last_frame_vertical_split_screen() { return ws_split_is_live(); }

void gpu_vertical_split_debug(int* active, int* left_age, int* right_age) {
    if (active) *active = ws_split_is_live();
    if (left_age) *left_age = g_ws_seen.left_age;
    if (right_age) *right_age = g_ws_seen.right_age;
}

// --- Some games shake the screen by moving the displayed area some columns away from their picture ---

void ws_note_drawn_picture() {
    auto& [latest, other] = g_ws_seen.drawn_base;
    const i32 left = i32(g_gpu.draw_area_left), width = i32(g_gpu.draw_area_right) + 1 - left;
    if (width == ws_disp_w() && left != latest) other = std::exchange(latest, left);
}

int ws_drawn_picture_at(int x) {
    constexpr int FARTHEST = 16; // in columns
    for (const int base : g_ws_seen.drawn_base)
        if (base >= 0 && std::abs(x - base) <= FARTHEST) return base;
    return x;
}

// --- One player's half ---

bool ws_local_viewport_layout(LocalViewport* out) {
    const WidescreenModel& w = g_ws;
    if (!w.local_viewport_cfg || !w.is_native_wide() || !ws_split_is_live()) return false;
    GpuDisplayInfo d;
    gpu_get_display_info(&d);
    if (!is_usable(d) || d.width < 2) return false;
    const int half = d.width / 2;
    const int full = int((i64(w.cfg_num) * d.width * 3 + w.cfg_den * 2) / (i64(w.cfg_den) * 4));
    const int more = std::max(half, full) - half;
    *out = {d.x + half * w.local_viewport_slot, half, half + more / 2 * 2, more / 2};
    return more > 1;
}

// Returns whether the drawing offset is in the middle of the picture, where some games have their origin. The offset may be a
// little off, because games move it to shake the screen.
static bool is_middle(i32 origin, i32 size) { return std::abs(2 * origin - size) <= size / 4; }

int ws_disp_x(i32 origin, i32 area_width) {
    const i32 width = ws_disp_w();
    if (is_middle(origin, width)) return -width / 2;
    // Some games draw each player's half from its own left edge.
    const bool has_own_edge = area_width == width && std::abs(origin) <= width / 8;
    return has_own_edge ? 0 : gpu_ws_netplay_local_viewport_base_x();
}
int ws_disp_y(i32 origin) {
    const i32 height = ws_disp_h();
    return is_middle(origin, height) ? -height / 2 : 0;
}
int ws_disp_x() {
    const i32 left = i32(g_gpu.draw_area_left), right = i32(g_gpu.draw_area_right);
    return ws_disp_x(g_gpu.draw_offset_x - left, right - left + 1);
}
int ws_disp_y() { return ws_disp_y(g_gpu.draw_offset_y - i32(g_gpu.draw_area_top)); }

int ws_disp_w() {
    if (LocalViewport half; ws_local_viewport_layout(&half)) return half.half;
    GpuDisplayInfo d;
    gpu_get_display_info(&d);
    return d.width ? d.width : 320;
}

int ws_disp_h() {
    GpuDisplayInfo d;
    gpu_get_display_info(&d);
    return d.height > 0 ? d.height : 240;
}

int gpu_ws_netplay_local_viewport_base_x() {
    LocalViewport half;
    return ws_local_viewport_layout(&half) ? half.x : 0;
}
int gpu_ws_netplay_local_viewport_width() {
    LocalViewport half;
    return ws_local_viewport_layout(&half) ? half.width : 0;
}

bool ws_crop_to_own_half(GpuDisplayInfo* picture) {
    if (!g_ws.local_viewport_cfg || !ws_split_is_live() || !is_usable(*picture)) return false;
    picture->width /= 2;
    picture->x += picture->width * g_ws.local_viewport_slot;
    return true;
}

void gpu_ws_set_netplay_local_viewport(int enabled, int port) {
    g_ws.local_viewport_cfg = enabled != 0;
    g_ws.local_viewport_slot = port == 1;
    ws_nw_sync_target();
}
void gpu_ws_set_local_viewport_native_wide(int on) { g_ws.local_viewport_native = on != 0; }
int gpu_ws_local_viewport_mode() {
    if (!g_ws.local_viewport_cfg) return WS_OFF;
    return g_ws.local_viewport_native ? WS_NATIVE_WIDE : WS_RATIO;
}
void gpu_ws_set_local_viewport_state_gate(u32 address, const u32* values, int count) {
    g_ws.split_gate.set(address, values, count);
}

// --- Sites where the game loads the half's width ---

void gpu_ws_set_local_viewport_width_sites(const u32* sites, int count) {
    s_width_site_count = sites ? std::clamp(count, 0, 16) : 0;
    std::transform(sites, sites + s_width_site_count, s_width_sites, [](u32 site) { return physical_address(site); });
    ws_sites_changed();
}

int psx_ws_is_local_viewport_width_site(u32 pc) {
    const auto* end = s_width_sites + s_width_site_count;
    return std::find((const u32*)s_width_sites, end, physical_address(pc)) != end;
}

void ws_each_width_site(void (*visit)(u32 address)) { std::for_each_n(s_width_sites, s_width_site_count, visit); }

u32 psx_ws_local_viewport_width(u32 width) {
    const WidescreenModel& w = g_ws;
    if (!w.local_viewport_cfg || w.mode != WS_RATIO || !ws_split_is_live()) return width;
    GpuDisplayInfo d;
    gpu_get_display_info(&d);
    if (i32(width) <= 0 || i64(width) * 2 != d.width) return width;
    return (width * u32(w.xden) + u32(w.xnum) - 1) / u32(w.xnum);
}

// --- Which surface the guest draws on ---

bool ws_local_viewport_draw_target(int* x) {
    const GpuState& g = g_gpu;
    LocalViewport half;
    if (!ws_local_viewport_layout(&half)) return false;
    if (half.x > i32(g.draw_area_right) || half.x + half.half <= i32(g.draw_area_left)) return false;
    if (g.draw_area_top > g.draw_area_bottom) return false;
    *x = half.x;
    return true;
}

bool ws_display_viewport_draw_target(int* x) {
    const GpuState& g = g_gpu;
    if (!ws_native_wide_active()) return false;
    GpuDisplayInfo d;
    gpu_get_display_info(&d);
    if (d.is_24bit || d.disabled || d.height <= 0) return false;
    const i32 height = std::min(d.height, VRAM_H), left = ws_drawn_picture_at(d.x);
    if (i32(g.draw_area_right) < left || left + d.width <= i32(g.draw_area_left)) return false;
    if (i32(g.draw_area_bottom) < d.y || d.y + height <= i32(g.draw_area_top)) return false;
    *x = left;
    return true;
}
