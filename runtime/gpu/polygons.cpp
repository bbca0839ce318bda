// Triangles and quads. All sixteen kinds have their words in the same order: for each corner its colour (when shaded;
// the first one is in the command word), its position, and its texel (when textured).
#include "runtime/gpu/diagnostics.h"
#include "runtime/gpu/gpu_local.h"
#include "runtime/gpu/precise.h"
#include "runtime/mods/texture_banks.h"

#include <algorithm>
#include <cmath>

namespace {

struct Corner {
    Vertex at;
    u32 word_index; // of its position
    u32 color;      // 24 bits
    int u, v;
    i32 x16, y16; // where it truly lies, when squeezed
};

struct Polygon {
    u32 command;
    int corners;
    bool textured, shaded;
    bool squeezed; // for a wider picture
    Corner corner[4];
    u16 clut_x, clut_y, texpage;
};

} // namespace

static Polygon read_polygon(const u32* words) {
    Polygon p;
    p.command = words[0];
    p.corners = words[0] >> 27 & 1 ? 4 : 3;
    p.textured = words[0] >> 26 & 1;
    p.shaded = words[0] >> 28 & 1;
    p.squeezed = false;
    const u32* next = words;
    for (int i = 0; i < p.corners; i++) {
        Corner& corner = p.corner[i];
        corner.color = i == 0 || p.shaded ? *next++ : words[0];
        corner.word_index = u32(next - words);
        corner.at = parse_vertex(*next++);
        if (!p.textured) continue;
        corner.u = int(*next & 0xFF);
        corner.v = int(*next >> 8 & 0xFF);
        const u32 attribute = *next++ >> 16; // the palette beside the first texel, the page beside the second
        if (i == 0) {
            p.clut_x = u16((attribute & 63) * 16);
            p.clut_y = u16(attribute >> 6 & 511);
        }
        if (i == 1) p.texpage = u16(attribute & 0x1FF);
    }
    return p;
}

static bool fits(const Polygon& p, int i, int j, int k) {
    const Vertex &a = p.corner[i].at, &b = p.corner[j].at, &c = p.corner[k].at;
    if (std::max({a.x, b.x, c.x}) - std::min({a.x, b.x, c.x}) <= MAX_PRIMITIVE_WIDTH &&
        std::max({a.y, b.y, c.y}) - std::min({a.y, b.y, c.y}) <= MAX_PRIMITIVE_HEIGHT)
        return true;
    return g_gpu_precise && precise_triangle_fits({p.corner[i].word_index, p.corner[j].word_index, p.corner[k].word_index});
}

static void send_triangle(const Polygon& p, int i, int j, int k) {
    const Corner &a = p.corner[i], &b = p.corner[j], &c = p.corner[k];
    if (p.textured && p.shaded)
        gr_draw_shaded_textured_triangle(a.at.x, a.at.y, a.u, a.v, a.color, b.at.x, b.at.y, b.u, b.v, b.color, c.at.x, c.at.y,
                                         c.u, c.v, c.color, p.clut_x, p.clut_y, p.texpage, int(p.command >> 24 & 1));
    else if (p.textured)
        gr_draw_textured_triangle(a.at.x, a.at.y, a.u, a.v, b.at.x, b.at.y, b.u, b.v, c.at.x, c.at.y, c.u, c.v, p.clut_x,
                                  p.clut_y, p.texpage);
    else if (p.shaded)
        gr_draw_gouraud_triangle(a.at.x, a.at.y, color15(a.color), b.at.x, b.at.y, color15(b.color), c.at.x, c.at.y,
                                 color15(c.color));
    else
        gr_draw_flat_triangle(a.at.x, a.at.y, b.at.x, b.at.y, c.at.x, c.at.y, color15(p.command));
}

static void prepare_triangle(const Polygon& p, int i, int j, int k) {
    if (!g_gpu_precise) return;
    PreciseCorner corners[3];
    int n = 0;
    for (int at : {i, j, k}) corners[n++] = {p.corner[at].word_index, p.corner[at].at.x, p.corner[at].at.y};
    prepare_precise_triangle(corners, p.textured);
}

static void draw_between_pixels(const Polygon& p, int i, int j, int k) {
    const Corner &a = p.corner[i], &b = p.corner[j], &c = p.corner[k];
    gr_set_precise_triangle(1, a.x16, a.y16, b.x16, b.y16, c.x16, c.y16);
    send_triangle(p, i, j, k);
}

static void draw_triangle(const Polygon& p, int i, int j, int k) {
    prepare_triangle(p, i, j, k);
    if (p.squeezed && renderer_draws_larger())
        draw_between_pixels(p, i, j, k);
    else
        send_triangle(p, i, j, k);
}

static void squeeze(Corner& corner) {
    corner.x16 = g_ws_squeeze.x16(corner.at.x) + g_gpu.draw_offset_x * 65536;
    corner.y16 = g_ws_squeeze.y16(corner.at.y) + g_gpu.draw_offset_y * 65536;
}

// Rectangles keep to whole pixels, so a finer renderer gets triangles. They aren't dithered, as rectangles never are.
static void draw_squeezed_triangles(Polygon p) {
    p.texpage |= TEXPAGE_SQUEEZED;
    gr_set_dither(0);
    draw_between_pixels(p, 0, 1, 2);
    draw_between_pixels(p, 2, 1, 3);
    gr_set_dither(int(g_gpu.dither_enabled));
}

// A quad with upright sides whose first and last corners lie across from each other.
static bool is_rectangle(const Polygon& p) {
    const Vertex &a = p.corner[0].at, &b = p.corner[1].at, &c = p.corner[2].at, &d = p.corner[3].at;
    const bool rows = a.y == b.y && c.y == d.y && a.x == c.x && b.x == d.x;
    const bool columns = a.x == b.x && c.x == d.x && a.y == c.y && b.y == d.y;
    return rows || columns;
}

// Upright quads in one colour or with upright texels: the same pixels, in one go.
static bool draw_as_rectangle(Polygon& p, const Vertex& low, const Vertex& high) {
    const i32 w = high.x - low.x, h = high.y - low.y;
    if (p.corners != 4 || p.shaded || w <= 0 || h <= 0 || !is_rectangle(p)) return false;
    // A squeezed one no longer stands where the program's sums put it.
    const bool needs_triangles = g_gpu_precise && !p.squeezed &&
                                 precise_quad_needs_triangles({p.corner[0].word_index, p.corner[1].word_index,
                                                               p.corner[2].word_index, p.corner[3].word_index});
    if (!p.textured) {
        const bool blends = p.command >> 25 & 1;
        if (needs_triangles || !blends || (p.squeezed && renderer_draws_larger())) return false;
        gr_draw_flat_rect(low.x, low.y, w, h, color15(p.command));
        return true;
    }
    // Texels have to run along the same sides.
    const Corner *top_left = &p.corner[0], *top_right = &p.corner[1], *bottom_left = &p.corner[2];
    const Corner* bottom_right = &p.corner[3];
    if (top_left->at.y != top_right->at.y || top_left->v != top_right->v || bottom_left->v != bottom_right->v ||
        top_left->u != bottom_left->u || top_right->u != bottom_right->u)
        return false;
    if (needs_triangles) {
        p.texpage |= TEXPAGE_UPRIGHT;
        return false;
    }
    if (p.squeezed && renderer_draws_larger()) {
        draw_squeezed_triangles(p);
        return true;
    }
    const int u0 = top_left->at.x == low.x ? top_left->u : top_right->u;
    const int u1 = top_left->at.x == low.x ? top_right->u : top_left->u;
    const int v0 = top_left->at.y == low.y ? top_left->v : bottom_left->v;
    const int v1 = top_left->at.y == low.y ? bottom_left->v : top_left->v;
    if (u1 - u0 == w && v1 - v0 == h)
        gr_draw_textured_rect(low.x, low.y, w, h, u0, v0, p.clut_x, p.clut_y, p.texpage);
    else
        gr_draw_textured_rect_scaled(low.x, low.y, w, h, u0, v0, u1, v1, p.clut_x, p.clut_y,
                                     p.squeezed ? p.texpage | TEXPAGE_SQUEEZED : p.texpage);
    return true;
}

// A triangle whose texture a mod brings, and maybe places with a fraction. Not every renderer can draw it.
static void draw_from_bank(const Polygon& p, u32 bank) {
    const GpuBackendExtras* const extras = gr_extras();
    if (!extras || !extras->select_texture_bank(bank)) return;
    prepare_triangle(p, 0, 1, 2);
    float weights[3], corners[6];
    if (mod_texture_packet_precision(g_gpu.gp0_cmd_source_addr, weights, corners)) {
        i32 at[6];
        for (int i = 0; i < 6; i++)
            at[i] = i32(lround((corners[i] + float(i % 2 ? g_gpu.draw_offset_y : g_gpu.draw_offset_x)) * 65536));
        gr_set_precise_triangle(1, at[0], at[1], at[2], at[3], at[4], at[5]);
        gr_set_perspective_triangle(1, weights[0], weights[1], weights[2]);
    }
    send_triangle(p, 0, 1, 2);
    extras->select_texture_bank(0);
}

static void note_shaded_quad(const Polygon& p) {
    GpuShadedQuad quad;
    for (int i = 0; i < 4; i++) {
        quad.x[i] = p.corner[i].at.x;
        quad.y[i] = p.corner[i].at.y;
        quad.colors[i] = p.corner[i].color & 0xFFFFFF;
    }
    gpu_note_shaded_quad(quad);
}

// False: it was drawn.
static bool place_on_wide_screen(Polygon& p) {
    i32 x[4], y[4];
    for (int i = 0; i < p.corners; i++) x[i] = p.corner[i].at.x, y[i] = p.corner[i].at.y;
    if (!ws_place_polygon(x, y, p.corners)) return false;
    p.squeezed = g_ws_squeeze.is_on;
    for (int i = 0; i < p.corners; i++) {
        if (p.squeezed) squeeze(p.corner[i]);
        p.corner[i].at = {x[i], y[i]};
    }
    return true;
}

bool gp0_draw_squeezed_rectangle(const WideRect& whole, const WideRect& as_given) {
    if (!g_ws_squeeze.is_on || !renderer_draws_larger()) return false;
    const GpuState& g = g_gpu;
    const u32 *words = g.gp0_cmd_buf, texels = words[2];
    Polygon p = {};
    p.command = words[0];
    p.textured = words[0] >> 26 & 1;
    p.clut_x = u16((texels >> 16 & 63) * 16);
    p.clut_y = u16(texels >> 22 & 511);
    p.texpage = u16(g.texpage());
    for (int i = 0; i < 4; i++) {
        Corner& corner = p.corner[i];
        const i32 right = i & 1, below = i >> 1;
        corner.at = {as_given.x + right * as_given.w, as_given.y + below * as_given.h};
        squeeze(corner);
        corner.at = {whole.x + right * whole.w, whole.y + below * whole.h};
        corner.u = int(texels & 0xFF) + right * as_given.w * g.texel_step_x();
        corner.v = int(texels >> 8 & 0xFF) + below * as_given.h * g.texel_step_y();
    }
    draw_squeezed_triangles(p);
    return true;
}

void gp0_draw_polygon() {
    GpuState& g = g_gpu;
    Polygon p = read_polygon(g.gp0_cmd_buf);
    if (p.textured) {
        g.texpage_x = p.texpage & 15;
        g.texpage_y = p.texpage >> 4 & 1;
        g.semi_transparency = p.texpage >> 5 & 3;
        g.texpage_colors = p.texpage >> 7 & 3;
    }
    // A quad is two triangles, each with its own right to be too large.
    const bool quad = p.corners == 4, first = fits(p, 0, 1, 2), second = quad && fits(p, 2, 1, 3);
    if (!first && !second) return;
    if (g_ws_on && !place_on_wide_screen(p)) return;

    Vertex low{INT32_MAX, INT32_MAX}, high{INT32_MIN, INT32_MIN};
    for (int i = 0; i < p.corners; i++) {
        Vertex& at = p.corner[i].at;
        at = with_offset(at);
        low = {std::min(low.x, at.x), std::min(low.y, at.y)};
        high = {std::max(high.x, at.x), std::max(high.y, at.y)};
    }
    const u32 pixels = draw_area_pixels(low.x, low.y, high.x, high.y);
    if (!pixels || !frame_has_room(quad ? pixels : pixels / 2)) return;

    gr_set_semi_transparency(int(p.command >> 25 & 1), int(g.semi_transparency));
    if (p.textured && !p.shaded)
        gr_set_color_modulation(u8(p.command), u8(p.command >> 8), u8(p.command >> 16), int(p.command >> 24 & 1));
    if (g_gpu_shaded_quads_armed && quad && p.shaded && !p.textured) note_shaded_quad(p);

    if (g_mod_texture_packets && !quad)
        if (const u32 bank = mod_texture_packet_bank(g.gp0_cmd_source_addr, g.gp0_cmd_buf)) return draw_from_bank(p, bank);
    if (first && second && draw_as_rectangle(p, low, high)) return;
    if (first) draw_triangle(p, 0, 1, 2);
    if (second) draw_triangle(p, 2, 1, 3);
}
