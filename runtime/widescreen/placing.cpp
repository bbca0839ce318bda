// Applies the rules of the widescreen engine to each drawing command, before the GPU executes it.
#include "runtime/render/backend.h"
#include "runtime/render/wide_rules.h"
#include "runtime/widescreen/backdrops.h"
#include "runtime/widescreen/surface.h"
#include "runtime/widescreen/tags.h"
#include "runtime/widescreen/ui_groups.h"
#include "runtime/widescreen/views_local.h"

#include <utility>

namespace {

bool is_polygon() { return gpu_opcode() >> 5 == 1; }
bool is_rectangle() { return gpu_opcode() >> 5 == 3; }
bool is_drawing() { return gpu_opcode() >= 0x20 && gpu_opcode() < 0x80; }

// Notes polygons that reach beyond the console's picture, which are a sign of a 3D scene.
void note_overhang() {
    constexpr i32 SLACK = 24, ENOUGH = 3;
    const WidescreenShape shape = ws_shape_of(g_gpu.gp0_cmd_buf);
    const i32 x = shape.x - ws_disp_x();
    if (x >= -SLACK && x + shape.width <= ws_disp_w() + SLACK) return;
    WidescreenSeen& seen = g_ws_seen;
    const u32 now = ws_frame();
    if (seen.ovh_frame != now) {
        seen.prev_ovh_count = seen.ovh_frame + 1 == now ? seen.ovh_count : 0;
        seen.ovh_count = 0;
        seen.ovh_frame = now;
    }
    if (++seen.ovh_count <= ENOUGH || seen.last_ovh_stamp == i32(now)) return;
    if (seen.last_ovh_stamp + 1 == i32(now)) seen.sust_ovh_stamp = i32(now);
    seen.last_ovh_stamp = i32(now);
}

void note_columns() {
    const bool textured = gpu_opcode() & 4;
    if (textured && !psx_ws_prim_is_tagged() && (psx_ws_prim_in_backdrop() || ws_bg2d_host_packet())) return;
    const WidescreenShape shape = ws_shape_of(g_gpu.gp0_cmd_buf);
    ws_note_backdrop_columns(shape.x, shape.y, shape.width, shape.height);
}

// --- The view ---

// Clears the margins once for each picture. Otherwise they would still show the last picture wherever nothing is drawn into
// them.
void clear_margins_once() {
    const GpuState& g = g_gpu;
    if (g.draw_area_top >= VRAM_H || !g_ws_seen.is_display_base(i32(g.draw_area_left))) return;
    const u32 stamp = g_bg2d.host_size ? g_ws_seen.host_generation + 1 : ws_frame() + 1;
    if (g_ws_seen.cleared[g.draw_area_top] == stamp) return;
    g_ws_seen.cleared[g.draw_area_top] = stamp;
    gr_wide_clear_margins(int(g.draw_area_left), int(g.draw_area_top), int(g.draw_area_bottom - g.draw_area_top + 1), 0, 3);
}

bool is_hud() {
    i32 anchor;
    const WidescreenPrimRole* role = ws_role();
    return (role && role->hud) || ws_explicit_hud_anchor(&anchor) || ws_is_left_hud();
}

void choose_view() {
    if (!ws_view_is_configured() && !g_bg2d.host_size) return;
    const bool fits = ws_native_wide_active() && ws_disp_w() <= WIDEST_LAYOUT;
    const bool enabled = fits && (ws_view_enabled() || g_bg2d.host_size);
    if (enabled && is_drawing()) clear_margins_once();
    const WidescreenView view = enabled && !is_hud() ? ws_view_packet() : WidescreenView();
    gr_wide_set_view(enabled, view.shift, view.pad_left, view.pad_right);
}

void set_wide_rules() {
    WideRules& rules = g_wide_rules;
    const bool textured = (is_polygon() || is_rectangle()) && (gpu_opcode() & 4);
    rules.tagged = psx_ws_prim_is_tagged();
    rules.backdrop = u8(psx_ws_prim_in_backdrop());
    if (gpu_ws_nw_flat_backdrop_enabled() && !textured) rules.backdrop = 1;
    ws_count_backdrop(rules.backdrop != 0);
}

} // namespace

bool g_ws_full_x;

void ws_command_begins() {
    const WidescreenPrimRole* role = ws_role();
    g_ws_full_x = (role && role->world && ws_native_wide_active()) || ws_bg2d_host_packet();
    ws_note_phase();
    if (g_ws_on) ws_note_painting();
    choose_view();
    // g_wide_rules.shows_vram has to be up to date for uploads and copies, too, not only for drawing commands.
    const bool shows_vram = !gpu_ws_background_requires_full_composite() && !ws_nw_has_own_middle();
    if (std::exchange(g_wide_rules.shows_vram, shows_vram) != shows_vram) ws_nw_sync_target();
    g_wide_rules.shift = 0;
    if (!is_drawing()) return;
    // Polylines are left out, because their corners arrive later.
    if (g_ws_census_on && g_gpu.gp0_words_needed > 1) ws_census_note();
    if (is_polygon() && !psx_ws_prim_is_tagged()) note_overhang();
    if (!ws_native_wide_active()) return;
    if (is_rectangle()) note_columns();
    set_wide_rules();
}

int ws_ui_copies() {
    const bool shared = g_ws.local_viewport_cfg && g_ws.mode == WS_RATIO && (is_rectangle() || (gpu_opcode() & 0xE8) == 0x28);
    return shared && g_ws.split_gate.matches() && ws_split_is_live() && ws_auto_ui_item() ? 2 : 1;
}
void ws_choose_ui_copy(int copy) { g_ws_ui_copy = copy; }

// --- Places ---

static void move_by(i32 shift) { g_wide_rules.shift = i16(shift); }

void ws_place_line(i32 x[2], i32 y[2]) {
    ws_auto_ui_transform_line(x, y);
    move_by(ws_nw_hud_shift_vertices(x, 2));
}

void ws_place_polygon(i32 x[], i32 y[], int corners) {
    g_ws_squeeze = {};
    if (corners == 3) {
        ws_auto_ui_transform_part(x, y);
        ws_nw_fill_margins(x, y, corners);
    } else if (!ws_screen_mask_widens() && !ws_nw_radial_mask_transform(x, y)) {
        i32 anchor;
        if (ws_screen_tag())
            ws_screen_transform_quad(x);
        else if (gpu_opcode() & 4 && ws_ratio_active() && ws_tagged_anchor(&anchor))
            for (int i = 0; i < 4; i++) x[i] = ws_squeeze_piece(x[i], anchor);
        else
            ws_auto_ui_transform_quad(x, y);
        ws_nw_backdrop_stretch_quad(x, y);
        ws_nw_fill_margins(x, y, corners);
    }
    move_by(ws_nw_hud_shift_vertices(x, corners));
}

WideRect ws_place_rect(WideRect r, bool textured, bool fixed_size) {
    g_ws_squeeze = {};
    if (ws_bg2d_host_packet()) return r;
    if (fixed_size) {
        if (const i32 width = ws_sprt_fixed_transform(&r.x, &r.y, r.w, &r.h)) r.w = width;
        move_by(ws_nw_hud_shift(r.x, r.w));
        return r;
    }
    if (i32 right = r.x + r.w; !textured && ws_native_wide_active() && ws_covers_screen(&r.x, &right)) r.w = right - r.x;
    if (ws_ratio_active()) {
        i32 anchor;
        const WidescreenPrimTag* tag = ws_screen_tag();
        if (tag || (textured && ws_tagged_anchor(&anchor)))
            ws_squeeze_piece(&r.x, &r.w, tag ? tag->anchor : anchor);
        else
            ws_auto_ui_transform_rect(&r.x, &r.y, &r.w, &r.h);
    }
    move_by(ws_nw_hud_shift(r.x, r.w));
    return r;
}
