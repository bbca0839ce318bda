// Places the HUD in squeezed pictures: each piece is squeezed toward an edge or the middle, so that it has the right shape when
// the whole picture is stretched.
#include "runtime/widescreen/surface.h"
#include "runtime/widescreen/ui_groups.h"

#include <algorithm>
#include <bit>
#include <cmath>

WideSqueeze g_ws_squeeze;
u64 g_ws_ui_transforms;
int g_ws_ui_copy = -1;
static bool s_proportional;

void gpu_ws_set_auto_ui_squash(int on) {
    g_ws_ui.squash = on != 0;
    g_ws_ui_transforms = 0;
    ws_forget_ui_groups();
}
void gpu_ws_set_auto_ui_in_place(int on) { g_ws_ui.in_place = on != 0; }
void gpu_ws_set_auto_ui_proportional(int on) { s_proportional = on != 0; }

// Converts a position to 16.16 fixed point. It is clamped because plugins may pass any position, and the drawing offset has yet
// to be added.
static i32 fixed_point(double at) { return i32(lround(std::clamp(at, -16384.0, 16384.0) * 65536)); }
i32 WideSqueeze::x16(i32 x) const { return fixed_point(to_x + (x - from_x) * width); }
i32 WideSqueeze::y16(i32 y) const { return fixed_point(from_y + (y - from_y) * height); }

static double ratio() { return double(g_ws.xnum) / g_ws.xden; }
i32 ws_squeeze_piece(i32 x, i32 anchor) {
    g_ws_squeeze = {.is_on = true, .from_x = double(anchor), .to_x = double(anchor), .width = ratio()};
    return ws_squeeze(x, anchor);
}
void ws_squeeze_piece(i32* x, i32* w, i32 anchor) {
    const i32 right = ws_squeeze(*x + *w, anchor);
    *x = ws_squeeze_piece(*x, anchor);
    *w = std::max(1, right - *x);
}

static i32 anchor_point(i32 anchor) { return ws_disp_x() + (anchor + 1) * ws_disp_w() / 2; }

bool ws_is_upright(const i32 x[], const i32 y[], int corners) {
    const auto [left, right] = std::minmax_element(x, x + corners);
    const auto [top, bottom] = std::minmax_element(y, y + corners);
    u32 places = 0; // one bit for each corner of the bounding box
    for (int i = 0; i < corners; i++) {
        if ((x[i] != *left && x[i] != *right) || (y[i] != *top && y[i] != *bottom)) return false;
        places |= 1 << ((x[i] == *right) + 2 * (y[i] == *bottom));
    }
    return std::popcount(places) == corners;
}

// --- Where a piece goes ---

namespace {

struct Place {
    enum Kind { STAYS, TO_ANCHOR, TO_ITEM } kind = STAYS;
    i32 x = 0, y = 0;
    double shrink = 1; // factor for both directions, for pictures wider than 16:9
    i32 aside = 0;     // distance by which the piece moves into one player's half

    i32 move_x(i32 at) const {
        if (shrink == 1) return ws_squeeze(at, x) + aside;
        return x + i32(lround(double(at - x) * g_ws.xnum / g_ws.xden * shrink)) + aside;
    }
    i32 move_y(i32 at) const { return shrink == 1 ? at : y + i32(lround((at - y) * shrink)); }
};

Place find_place() {
    i32 anchor;
    const bool is_anchored = ws_explicit_hud_anchor(&anchor);
    if (is_anchored && ws_ratio_active()) return {Place::TO_ANCHOR, anchor_point(anchor)};
    if ((is_anchored && g_ws.mode == WS_NATIVE_WIDE) || psx_ws_prim_is_tagged()) return {};
    const WidescreenUiItem* item = ws_ratio_active() ? ws_auto_ui_item() : nullptr;
    if (!item || item->part == WS_UI_PAINTED || ws_is_squeezed_already()) return {};
    Place place = {Place::TO_ITEM, item->anchor_x, item->anchor_y};
    const double s = g_ws.xnum * 4. / 3 / g_ws.xden;
    if (s_proportional && s < 1 - 1e-9) place.shrink = sqrt(s);
    const i32 width = ws_disp_w();
    if (g_ws_ui_copy >= 0) place.aside = (g_ws_ui_copy ? 3 * width / 4 : width / 4) - width / 2;
    g_ws_ui_transforms++;
    return place;
}

Place place_of_packet() {
    const Place p = find_place();
    if (p.kind != Place::STAYS)
        g_ws_squeeze = {true, double(p.x), double(p.x + p.aside), double(p.y), ratio() * p.shrink, p.shrink};
    return p;
}

void move_corners(const Place& place, i32 x[], i32 y[], int count) {
    if (place.kind == Place::STAYS) return;
    for (int i = 0; i < count; i++) {
        x[i] = place.move_x(x[i]);
        y[i] = place.move_y(y[i]);
    }
}

} // namespace

// --- The shapes ---

bool ws_auto_ui_transform_rect(i32* x, i32* y, i32* w, i32* h) {
    const Place place = place_of_packet();
    if (place.kind == Place::STAYS) return false;
    const i32 right = *x + *w, bottom = *y + *h;
    *x = place.move_x(*x);
    *w = std::max(1, place.move_x(right) - *x);
    *y = place.move_y(*y);
    *h = std::max(1, place.move_y(bottom) - *y);
    return true;
}

void ws_auto_ui_transform_line(i32 x[2], i32 y[2]) { move_corners(find_place(), x, y, 2); }

void ws_auto_ui_transform_part(i32 x[3], i32 y[3]) { move_corners(place_of_packet(), x, y, 3); }

void ws_auto_ui_transform_quad(i32 x[4], i32 y[4]) { move_corners(place_of_packet(), x, y, 4); }

i32 ws_sprt_fixed_transform(i32* x, i32* y, i32 w, i32* h) {
    if (!ws_ratio_active()) return 0;
    i32 anchor, width = w;
    if (!ws_explicit_hud_anchor(&anchor) && ws_tagged_anchor(&anchor)) {
        ws_squeeze_piece(x, &width, anchor);
        return width;
    }
    if (ws_auto_ui_transform_rect(x, y, &width, h)) return width;
    if (!g_ws.hud_sprt) return 0;
    // The sprite goes to an edge or the middle, depending on the third of the screen that it is in.
    const i32 left = ws_disp_x(), across = ws_disp_w(), middle = 3 * (2 * (*x - left) + w);
    ws_squeeze_piece(x, &width, left + (middle < 2 * across ? 0 : middle <= 4 * across ? across / 2 : across));
    return width;
}

void ws_screen_transform_quad(i32 x[4]) {
    const WidescreenPrimTag* tag = ws_screen_tag();
    if (!tag) return;
    if (tag->x0 >= tag->x1) {
        for (int i = 0; i < 4; i++) x[i] = ws_squeeze_piece(x[i], tag->anchor);
        return;
    }
    const i32 left = ws_squeeze(tag->x0, tag->anchor_left), right = ws_squeeze(tag->x1, tag->anchor_right);
    const i32 span = tag->x1 - tag->x0;
    for (int i = 0; i < 4; i++) x[i] = left + i32(ws_divide(i64(x[i] - tag->x0) * (right - left), span));
    const double true_left = tag->anchor_left + (tag->x0 - tag->anchor_left) * ratio();
    const double true_right = tag->anchor_right + (tag->x1 - tag->anchor_right) * ratio();
    g_ws_squeeze = {.is_on = true, .from_x = double(tag->x0), .to_x = true_left, .width = (true_right - true_left) / span};
}
