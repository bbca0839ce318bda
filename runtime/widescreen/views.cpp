// Decides which part of a scrolling background is visible in the extra columns.
#include "runtime/widescreen/views_local.h"

#include "runtime/gpu/state.h"
#include "runtime/memory/memory.h"
#include "runtime/render/backend.h"
#include "runtime/widescreen/primitives.h"
#include "runtime/widescreen/widescreen_local.h"

#include <algorithm>

Bg2dState g_bg2d;
bool g_ws_host_packets;

namespace {

struct {
    u32 camera = 0, min = 0, max = 0, active = 0;
    bool has_bounds = false;
    i32 bounds_min = 0, bounds_max = 0;
    bool is_manual = false;
} s_view;

i32 signed_half(u32 address) { return i16(psx_guest_read_half(address)); }
bool is_recent(u32 stamp) { return ws_frame() - stamp <= 1; }

WidescreenView default_view() {
    const i32 offset = ws_nw_offset();
    return {offset, offset, 0, 0, 0};
}

} // namespace

// --- The camera ---

bool ws_view_is_configured() { return s_view.is_manual || s_view.camera; }

static bool has_view() { return s_view.is_manual || (s_view.camera && s_view.min && s_view.max && s_view.active); }
static bool layout_fits() { return ws_native_wide_active() && ws_disp_w() <= WIDEST_LAYOUT; }
int ws_view_enabled() { return has_view() && layout_fits(); }

void gpu_ws_set_view_anchor(u32 camera, u32 min, u32 max, u32 active) {
    if (g_ws_is_locked()) return;
    s_view = {.camera = camera, .min = min, .max = max, .active = active};
    g_ws_seen.view_frame = NO_FRAME;
    gr_wide_set_view(0, 0, 0, 0);
}

int gpu_ws_set_view_bounds_override(int on, int min, int max) {
    s_view.bounds_min = min;
    s_view.bounds_max = max;
    return s_view.has_bounds = on && min <= max;
}

void gpu_ws_set_manual_view_anchor(int on, int anchor) {
    if (g_ws_is_locked()) return;
    const bool was_manual = s_view.is_manual;
    s_view.is_manual = on != 0;
    if (on) {
        const i32 offset = ws_nw_configured_offset(), shift = std::min(std::max(anchor, -offset), offset);
        g_ws_seen.view = {offset + shift, offset - shift, shift, 0, 0};
        g_ws_seen.view_frame = ws_frame();
        gr_wide_set_view(layout_fits(), shift, 0, 0);
    } else if (was_manual && !s_view.camera) {
        g_ws_seen.view_frame = NO_FRAME;
        gr_wide_set_view(0, 0, 0, 0);
    }
}

static WidescreenView view_between(i32 camera, i32 min, i32 max) {
    const i32 offset = ws_nw_configured_offset(), all = 2 * offset;
    if (offset <= 0 || max < min || camera < min || camera > max) return {offset, offset, 0, 0, 0};
    WidescreenView v = {};
    v.right = std::min(max - camera, all - std::min(camera - min, offset));
    v.left = std::min(camera - min, all - v.right);
    const i32 slack = all - v.left - v.right;
    v.pad_left = slack / 2;
    v.pad_right = slack - v.pad_left;
    v.shift = v.left + v.pad_left - offset;
    return v;
}

void ws_view_sample() {
    const i32 max = s_view.has_bounds ? s_view.bounds_max : signed_half(s_view.max);
    const i32 min = s_view.has_bounds ? s_view.bounds_min : signed_half(s_view.min);
    g_ws_seen.view = {};
    if (ws_native_wide_active())
        g_ws_seen.view =
            psx_guest_read_byte(s_view.active) ? view_between(signed_half(s_view.camera), min, max) : default_view();
    g_ws_seen.view_frame = ws_frame();
}

void ws_view_refresh() {
    if (!s_view.is_manual && ws_view_enabled()) ws_view_sample();
}

WidescreenView ws_view_current() {
    return ws_view_enabled() && is_recent(g_ws_seen.view_frame) ? g_ws_seen.view : default_view();
}

// --- Packets with a view of their own ---

void gpu_ws_bg2d_set_host_arena(u32 base, u32 size) {
    if (g_ws_is_locked()) return;
    g_bg2d.host_base = physical_address(base);
    g_bg2d.host_size = size < 32 || base % 32 ? 0 : size;
    g_ws_host_packets = g_bg2d.host_size != 0;
    g_ws_full_x = false;
}

static constexpr u32 MARK = 'K' << 24 | 'V' << 16 | 'B' << 8 | 'G', MARK_MASK = 0x7FFFFFFF;

u32 ws_bg2d_host_packet() {
    const u32 source = physical_address(g_gpu.gp0_cmd_source_addr), node = source - 4, at = node - g_bg2d.host_base;
    if (!g_bg2d.host_size || g_gpu.gp0_cmd_source_addr == NO_SOURCE || source < g_bg2d.host_base + 4) return 0;
    if (at % 32 || at > g_bg2d.host_size - 32) return 0;
    const u32 mark = psx_guest_read_word(source + 24) & MARK_MASK;
    return mark == MARK || mark == MARK + 1 ? node : 0;
}

WideSprite ws_host_sprite() {
    const u32 node = ws_bg2d_host_packet();
    if (!node) return {};
    const u32 mark = psx_guest_read_word(node + 28);
    const bool has_short_x = (mark & MARK_MASK) == MARK + 1;
    return {mark >> 31 != 0, has_short_x ? psx_guest_read_word(node + 16) >> 16 : 0};
}

static WidescreenView view_of_host_packet(u32 node) {
    const auto word = [&](u32 offset) { return i32(psx_guest_read_word(node + 4 + offset)); };
    const bool has_short_x = (u32(word(24)) & MARK_MASK) == MARK + 1;
    const i32 offset = ws_nw_offset(); // 0 if the frame is shown as 4:3
    WidescreenView v = {0, 0, has_short_x ? i16(word(12)) : word(12), word(16), word(20)};
    v.left = v.shift + offset - v.pad_left;
    v.right = 2 * offset - v.left - v.pad_left - v.pad_right;
    return v;
}

WidescreenView ws_view_packet() {
    if (const u32 node = ws_bg2d_host_packet()) return view_of_host_packet(node);
    if (!ws_view_enabled()) return ws_view_current();
    const u32 source = physical_address(g_gpu.gp0_cmd_source_addr);
    for (const WidescreenViewLayer& layer : g_ws_seen.layers)
        if (is_recent(layer.stamp) && layer.begin <= source && source < layer.end) return layer.view;
    return ws_view_current();
}

// --- Layers ---

void gpu_ws_bg2d_configure(const Bg2dLayout& layout) {
    g_bg2d.layout = layout;
    g_bg2d.layout.layer_count = std::min(layout.layer_count, u32(std::size(g_ws_seen.layers)));
}
int gpu_ws_bg2d_set_parent_links(int on) {
    if (!g_ws_is_locked()) g_bg2d.parent_links = on != 0;
    return g_bg2d.parent_links;
}

void gpu_ws_bg2d_begin_view_layer(u32 layer, u32 address, u32 independent_mask) {
    if (g_bg2d.host_size) {
        ws_view_refresh();
        g_ws_seen.host_generation += layer == 0;
    }
    if (!ws_view_enabled() || layer > 7) return;
    g_ws_seen.layer = i32(layer);
    g_ws_seen.independent_layers = independent_mask;
    WidescreenViewLayer& l = g_ws_seen.layers[layer];
    l.begin = l.end = physical_address(address);
    l.stamp = ws_frame();
}

void gpu_ws_bg2d_end_view_layer(u32 layer, u32 address) {
    if (!ws_view_enabled() || layer > 7) return;
    g_ws_seen.layers[layer].end = physical_address(address);
    g_ws_seen.layers[layer].view = ws_bg2d_layer_view(layer);
    g_ws_seen.layer = -1;
}

Bg2dLayer ws_bg2d_read_layer(u32 layer) {
    const u32 record = g_bg2d.layout.layer_base + layer * g_bg2d.layout.layer_struct_stride;
    return {signed_half(record + 10), signed_half(record + 14), psx_guest_read_byte(record + 77),
            psx_guest_read_byte(record + 78), psx_guest_read_byte(record + 82)};
}

WidescreenView ws_bg2d_layer_view(u32 layer) {
    enum : u32 { HAS_OWN_CAMERA = 0x80, PAGE = 256 };
    WidescreenView view = ws_view_current();
    if (!ws_view_enabled() || layer > 7 || !(g_ws_seen.independent_layers >> layer & 1)) return view;
    const Bg2dLayer l = ws_bg2d_read_layer(layer);
    if (!(l.parent & HAS_OWN_CAMERA)) return view;
    const i32 lo = i32(l.first * PAGE), hi = i32((l.last + 1) * PAGE), width = ws_disp_w();
    const i32 offset = ws_nw_configured_offset(), all = width + 2 * offset;
    if (all > hi - lo) { // the layer is too narrow to fill the picture
        if (!g_bg2d.host_size || l.first > l.last) return view;
        const i32 slack = all - (hi - lo);
        view.pad_left = slack / 2;
        view.pad_right = slack - view.pad_left;
        view.left = std::max(l.x - lo, 0);
        view.right = std::max(hi - l.x - width, 0);
        view.shift = view.pad_left + (l.x - lo) - offset;
    } else if (lo <= l.x && l.x + width <= hi) {
        view.left = std::max(std::min(l.x - lo, view.shift + offset), all - (hi - l.x));
        view.right = 2 * offset - view.left;
        view.shift = view.left - offset;
    }
    return view;
}

int gpu_ws_bg2d_get_view(u32 layer, WidescreenView* out) {
    if (!out || !layout_fits()) return 0;
    *out = ws_bg2d_layer_view(layer);
    return ws_disp_w();
}
