// Tells the renderer about the wide surface, and decides where the guest's primitives are drawn on it.
#include "runtime/widescreen/surface.h"

#include "runtime/memory/memory.h"
#include "runtime/render/backend.h"
#include "runtime/render/wide_rules.h"
#include "runtime/widescreen/backdrops.h"
#include "runtime/widescreen/tags.h"
#include "runtime/widescreen/ui_groups.h"
#include "runtime/widescreen/views_local.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <iterator>
#include <span>
#include <utility>

namespace {

bool s_hud_tag_rects, s_backdrop;
struct {
    u32 lo, hi; // physical addresses
} s_left_hud;

bool draw_target(int* x, bool for_sync) {
    const i32 left = i32(g_gpu.draw_area_left);
    if (ws_local_viewport_draw_target(x)) return true;
    if (for_sync && g_ws.local_viewport_cfg) return false;
    if (ws_display_viewport_draw_target(x)) return true;
    *x = left;
    return g_ws_seen.is_display_base(left);
}

} // namespace

void gpu_ws_set_nw_hud_corners(int on) { g_ws_ui.corners = on != 0; }
int gpu_ws_set_nw_hud_tag_rects(int on) { return s_hud_tag_rects = on != 0; }
void gpu_ws_set_nw_left_hud_packet_range(u32 lo, u32 hi) { s_left_hud = {physical_address(lo), physical_address(hi)}; }
void gpu_ws_set_nw_backdrop(int on) { s_backdrop = on != 0; }

bool ws_is_left_hud() {
    const u32 source = physical_address(g_gpu.gp0_cmd_source_addr);
    return ws_has_source() && source >= s_left_hud.lo && source < s_left_hud.hi;
}

// --- Configuring the renderer ---

void ws_nw_sync_target() {
    if (!ws_native_wide_active()) {
        gr_wide_set_view(0, 0, 0, 0);
        gr_wide_disable_target();
        return;
    }
    const int offset = ws_nw_configured_offset();
    LocalViewport half;
    gr_wide_configure(ws_local_viewport_layout(&half) ? half.width : ws_disp_w() + 2 * offset, offset);
    ws_note_drawn_picture();
    int x;
    if (draw_target(&x, true))
        gr_wide_set_target(x);
    else
        gr_wide_disable_target();
}

void ws_display_starts_at(i32 x) {
    WidescreenSeen& seen = g_ws_seen;
    if (g_ws_on) ws_judge_painting(); // has to happen before the next picture begins
    x = ws_drawn_picture_at(x);
    constexpr int MOST = std::size(WidescreenSeen().fb_base);
    if (seen.is_display_base(x)) return;
    if (seen.fb_count == MOST) std::move(seen.fb_base + 1, seen.fb_base + MOST, seen.fb_base);
    seen.fb_count = std::min(seen.fb_count + 1, MOST);
    seen.fb_base[seen.fb_count - 1] = x;
}

void draw_area_host_x_bounds(i32* left, i32* right) {
    *left = i32(g_gpu.draw_area_left);
    *right = i32(g_gpu.draw_area_right);
    const i32 extra = g_ws.mode == WS_NATIVE_WIDE ? ws_nw_offset() : 0;
    int target;
    if (extra < 1 || !draw_target(&target, false)) return;
    const i32 base = *left, shift = ws_view_packet().shift;
    *left = std::min(*left, base - extra - std::max(shift, 0));
    *right = std::max(*right, base + ws_disp_w() + extra - 1 - std::min(shift, 0));
}

// Returns true if the middle of the wide surface differs from VRAM. Games copy their picture or read it back, so shapes keep
// their places in VRAM, and are only moved on the wide surface.
bool ws_nw_has_own_middle() {
    const bool has_hud = g_ws_ui.corners || s_left_hud.lo < s_left_hud.hi;
    LocalViewport half; // the bar beside it is only in VRAM
    return g_ws.is_native_wide() && (has_hud || s_backdrop || g_ws_tags.moved_used || ws_local_viewport_layout(&half));
}

// --- The HUD moves to the new edges ---

// The corners of a polyline arrive one by one, and all of them have to move to the same edge.
static i32 side_of_left_hud(i32 x, i32 width) {
    if (ws_is_polyline(g_gpu.gp0_cmd_buf)) {
        u32 words[256];
        for (u32 i = 0; i < std::size(words); i++) words[i] = psx_guest_read_word(g_gpu.gp0_cmd_source_addr + 4 * i);
        WidescreenShape shape = ws_shape_of(words);
        ws_add_polyline(shape, words, ws_command_length(words, std::size(words)));
        x = shape.x, width = shape.width;
    }
    return ws_ui_side(x - ws_disp_x(), width, ws_disp_w());
}

i32 ws_nw_hud_shift(i32 x, i32 width) {
    if (!ws_native_wide_active()) return 0;
    const WidescreenPrimRole* role = ws_role();
    if (g_bg2d.host_size && role && role->world) return 0;
    const i32 offset = ws_nw_configured_offset();
    if (offset <= 0) return 0;
    if (role && role->hud) return offset * role->hud - (ws_view_enabled() ? ws_view_current().shift : 0);
    i32 anchor;
    if (ws_explicit_hud_anchor(&anchor)) return offset * anchor;
    if (g_ws.anchor_addr && !s_hud_tag_rects && psx_ws_prim_is_tagged()) return 0;
    if (ws_is_left_hud()) return offset * side_of_left_hud(x, width);
    const WidescreenUiItem* item = ws_auto_ui_item();
    return item ? offset * item->side : 0;
}

i32 ws_nw_hud_shift_vertices(const i32 x[], int count) {
    i32 anchor;
    if (ws_native_wide_active() && ws_explicit_hud_anchor(&anchor)) return std::max(ws_nw_offset(), 0) * anchor;
    if (g_ws.anchor_addr) return 0;
    const auto [left, right] = std::minmax_element(x, x + count);
    return ws_nw_hud_shift(*left, *right - *left);
}

// --- What covers the screen covers the whole picture ---

void ws_nw_backdrop_stretch_quad(const i32 x[4], const i32 y[4]) {
    constexpr i32 SLACK = 24, LEAST_HEIGHT = 64;
    i32 anchor;
    if (!s_backdrop || !ws_native_wide_active() || ws_nw_extra() < 1 || ws_explicit_hud_anchor(&anchor)) return;
    const auto [left, right] = std::minmax({x[0], x[1], x[2], x[3]});
    const auto [top, bottom] = std::minmax({y[0], y[1], y[2], y[3]});
    const i32 screen = ws_disp_x();
    if (left > screen + SLACK || right < screen + ws_disp_w() - SLACK || bottom - top < LEAST_HEIGHT) return;
    for (int i = 0; i < 4; i++)
        if (std::min(x[i] - left, right - x[i]) > SLACK || std::min(y[i] - top, bottom - y[i]) > SLACK) return;
    g_wide_rules.backdrop = 1;
}

static bool is_even_along_rows(const i32 y[], int corners) {
    const u32* words = g_gpu.gp0_cmd_buf;
    if (!(words[0] >> 28 & 1)) return true;
    for (int i = 0; i < corners; i++)
        for (int k = 0; k < i; k++)
            if (y[i] == y[k] && (words[2 * i] ^ words[2 * k]) & 0xFFFFFF) return false;
    return true;
}

// Returns true if a shape between `left` and `right` covers the screen. Some games shake the screen by changing their drawing
// offset, so that such a shape misses a few columns. A television hides these columns, but in a wide picture they are far from
// the edge. The function therefore extends the shape.
bool ws_covers_screen(i32* left, i32* right) {
    constexpr i32 FARTHEST = 16;
    const i32 screen = ws_disp_x(), end = screen + ws_disp_w();
    if (*left > screen || *right < end) return false;
    const i32 aside = g_gpu.draw_offset_x - i32(g_gpu.draw_area_left) + screen;
    LocalViewport half; // only this player's half would be extended, but the players' VRAM must stay the same
    if (std::abs(aside) > FARTHEST || ws_local_viewport_layout(&half)) return true;
    *left = std::min(*left, screen - aside);
    *right = std::max(*right, end - aside);
    return true;
}

// Widens a sky, a panel or a curtain that is drawn as a quad or as two triangles. The renderers do this for rectangles.
void ws_nw_fill_margins(i32 x[], const i32 y[], int corners) {
    const bool textured = g_gpu.gp0_cmd_buf[0] >> 26 & 1;
    i32 anchor;
    if (textured || !ws_is_upright(x, y, corners) || ws_nw_offset() < 1) return;
    const auto [first, last] = std::minmax_element(x, x + corners);
    const i32 left = *first;
    i32 new_left = left, new_right = *last;
    if (!ws_covers_screen(&new_left, &new_right) || ws_explicit_hud_anchor(&anchor)) return;
    const WidescreenPrimRole* role = ws_role();
    if ((role && role->world) || !is_even_along_rows(y, corners) || ws_polygon_is_projected()) return;
    for (int i = 0; i < corners; i++) x[i] = x[i] == left ? new_left : new_right;
    g_wide_rules.backdrop = 1;
}

bool ws_screen_mask_widens() {
    if (!g_ws_tags.used || !ws_native_wide_active() || !g_ws_tags.screen_masks.of_packet(ws_packet_key())) return false;
    g_wide_rules.backdrop = 1;
    return true;
}

bool ws_nw_radial_mask_transform(i32 x[4], i32 y[4]) {
    if (!g_ws_tags.used || !ws_native_wide_active() || psx_ws_x_margin() <= 0) return false;
    const ScaleTag* tag = g_ws_tags.radial_masks.of_packet(ws_packet_key());
    if (!tag) return false;
    LocalViewport half; // in a match, the mask's place must not depend on which half this player sees
    const i32 left = ws_local_viewport_layout(&half) ? i32(g_gpu.draw_area_left) - g_gpu.draw_offset_x : ws_disp_x();
    const double cx = left + ws_disp_w() / 2, cy = ws_disp_y() + ws_disp_h() / 2;
    for (int i = 0; i < 4; i++) {
        x[i] = i32(llround((x[i] - cx) * tag->scale + cx));
        y[i] = i32(llround((y[i] - cy) * tag->scale + cy));
    }
    return true;
}

// --- Sprites that continue in the margins ---

static void draw_part(GpuShape rect, i32 x, i32 from, i32 to) {
    GpuCorner &first = rect.corner[0], &beyond = rect.corner[1];
    const int u = first.u, step = g_gpu.texel_step_x();
    first.x = from, first.u = u + (from - x) * step;
    beyond.x = to, beyond.u = u + (to - x) * step;
    gr_draw(rect);
}

static void repeat_in_margins(const GpuShape& rect, i32 period) {
    constexpr i32 FARTHEST = 8192, MOST_SPANS = 128, WIDEST = 2048;
    const GpuState& g = g_gpu;
    const i32 extra = ws_nw_offset(), width = ws_disp_w(), left = i32(g.draw_area_left);
    const i32 rect_x = rect.corner[0].x, rect_w = rect.corner[1].x - rect_x;
    int target;
    if (extra < 1 || extra > WIDEST || !draw_target(&target, false) || i32(g.draw_area_right) - left + 1 != width) return;
    if (std::abs(rect_x) > FARTHEST || rect_w < 1 || rect.corner[0].u + rect_w > 256) return;
    struct {
        i32 x, from, to;
    } spans[MOST_SPANS];
    int count = 0;
    for (const i32 margin : {left - extra, left + width}) {
        const i32 first = rect_x + (margin - rect_w - rect_x) / period * period - period;
        for (i32 x = first; x < margin + extra; x += period) {
            const i32 from = std::max(x, margin), to = std::min(x + rect_w, margin + extra);
            if (from >= to) continue;
            if (count == MOST_SPANS) return;
            spans[count++] = {x, from, to};
        }
    }
    for (int i = 0; i < count; i++) draw_part(rect, spans[i].x, spans[i].from, spans[i].to);
}

static void show_other_buffer(const GpuShape& rect) {
    const int page_x = rect.texture.page_x(), sx = page_x + rect.corner[0].u, sy = rect.texture.page_y() + rect.corner[0].v;
    int key = page_x;
    for (const int base : std::span(g_ws_seen.fb_base, size_t(g_ws_seen.fb_count)))
        if (sx >= base && sx < base + ws_disp_w()) key = base;
    gr_wide_feedback_rect(key, sx, sy, rect);
}

void ws_draw_rect_margins(const GpuShape& rect) {
    if (!g_ws_tags.used || !ws_native_wide_active()) return;
    const u32 key = ws_packet_key();
    GpuShape moved = rect;
    const i32 shift = std::exchange(g_wide_rules.shift, i16(0)), y = rect.corner[0].y;
    for (GpuCorner& corner : moved.corner) corner.x += shift;
    if (const WidthTag* tag = g_ws_tags.repeat_rects.of_packet(key)) repeat_in_margins(moved, tag->width);
    if (g_ws_tags.feedback_rects.of_packet(key)) show_other_buffer(moved);
    if (g_ws_tags.reveal_clears.of_packet(key)) gr_wide_clear_margins(int(g_gpu.draw_area_left), y, rect.corner[1].y - y, 0, 3);
}

// Draws a repeating strip again, with as many tiles as fit on the squeezed screen. Returns false if the rectangle isn't such a
// strip.
bool ws_draw_tiled_rect(const GpuShape& rect) {
    constexpr i32 MOST_TILES = 128;
    const WidescreenPrimTag* tag = ws_screen_tag();
    if (!tag || !tag->period) return false;
    const i32 period = std::max(1, i32(ws_divide(i64(tag->period) * g_ws.xnum, g_ws.xden)));
    const i32 width = std::max(1, i32(ws_divide(i64(tag->tile_width) * g_ws.xnum, g_ws.xden)));
    const i32 left = i32(g_gpu.draw_area_left), right = i32(g_gpu.draw_area_right);
    GpuShape tile = rect;
    GpuCorner &first = tile.corner[0], &beyond = tile.corner[1];
    i32 x = ws_squeeze(first.x - g_gpu.draw_offset_x, tag->anchor) + g_gpu.draw_offset_x;
    x -= std::max(0, (x - left + period - 1) / period) * period;
    beyond.u = first.u + tag->tile_width * g_gpu.texel_step_x();
    for (i32 i = 0; i < MOST_TILES && x <= right; i++, x += period) {
        first.x = x, beyond.x = x + width;
        gr_draw(tile);
    }
    return true;
}

bool ws_draws_divider(i32 left, i32 top, i32 right, i32 bottom) {
    const u32 word = g_gpu.gp0_cmd_buf[0];
    LocalViewport half;
    if ((word & 0xF8F8F8) || (word >> 25 & 1) || !ws_native_wide_active() || !ws_local_viewport_layout(&half)) return false;
    GpuDisplayInfo d;
    gpu_get_display_info(&d);
    const i32 middle = d.x + d.width / 2, offset = g_gpu.draw_offset_x;
    return left + offset >= middle - 1 && right + offset <= middle + 1 && left < right && top <= 0 && bottom >= d.height;
}

void ws_fill(i32 x, i32 y, i32 h, u16 color) {
    int target;
    if (!ws_native_wide_active()) return;
    if (g_ws_seen.is_display_base(x) || (ws_local_viewport_draw_target(&target) && target == x)) gr_wide_clear(x, y, h, color);
}
