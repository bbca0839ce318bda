// Draws triangles and quads. All sixteen kinds have their words in the same order. For each corner there is its color (if
// shaded; the first one is in the command word), its position, and its texel (if textured).
#include "runtime/gpu/diagnostics.h"
#include "runtime/gpu/gpu_local.h"
#include "runtime/gpu/precise.h"
#include "runtime/mods/texture_banks.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

struct Polygon {
    // What the polygon's triangles have in common. The corners are filled in before each triangle is drawn.
    GpuShape shape;
    int corners;
    GpuCorner corner[4];
    u32 word_index[4];     // index of the word with each corner's position
    bool squeezed = false; // set if the polygon was squeezed for a wider picture

    Polygon(const GpuShape& triangle, int count) : shape(triangle), corners(count) {}
    explicit Polygon(const u32* words);
};

} // namespace

constexpr int FIRST[] = {0, 1, 2}, SECOND[] = {2, 1, 3}; // indices of the corners of a quad's two triangles

Polygon::Polygon(const u32* words) : shape(gpu_shape(GpuShape::TRIANGLE, words)), corners(words[0] >> 27 & 1 ? 4 : 3) {
    const u32* next = words;
    for (int i = 0; i < corners; i++) {
        GpuCorner& c = corner[i];
        c.color = (i == 0 || shape.shaded ? *next++ : words[0]) & 0xFFFFFF;
        word_index[i] = u32(next - words);
        const Vertex at = parse_vertex(*next++);
        c.x = at.x, c.y = at.y;
        if (!shape.textured) continue;
        c.u = int(*next & 0xFF);
        c.v = int(*next++ >> 8 & 0xFF);
    }
}

static GpuShape& triangle_of(Polygon& p, const int (&corners)[3]) {
    for (int i = 0; i < 3; i++) p.shape.corner[i] = p.corner[corners[i]];
    return p.shape;
}

static bool fits(const Polygon& p, const int (&corners)[3]) {
    const GpuCorner &a = p.corner[corners[0]], &b = p.corner[corners[1]], &c = p.corner[corners[2]];
    if (std::max({a.x, b.x, c.x}) - std::min({a.x, b.x, c.x}) <= MAX_PRIMITIVE_WIDTH &&
        std::max({a.y, b.y, c.y}) - std::min({a.y, b.y, c.y}) <= MAX_PRIMITIVE_HEIGHT)
        return true;
    return g_gpu_precise &&
           precise_triangle_fits({p.word_index[corners[0]], p.word_index[corners[1]], p.word_index[corners[2]]});
}

static GpuShape& precise_triangle(Polygon& p, const int (&corners)[3]) {
    GpuShape& triangle = triangle_of(p, corners);
    if (!g_gpu_precise) return triangle;
    // Always assign this, because the shape may still have the value of the quad's other half.
    triangle.exact = p.squeezed && squeezes_between_pixels();
    triangle.seen = false;
    prepare_precise_triangle(triangle, {p.word_index[corners[0]], p.word_index[corners[1]], p.word_index[corners[2]]});
    return triangle;
}

static void squeeze(GpuCorner& corner) {
    corner.exact_x = g_ws_squeeze.x16(corner.x) + g_gpu.draw_offset_x * 65536;
    corner.exact_y = g_ws_squeeze.y16(corner.y) + g_gpu.draw_offset_y * 65536;
}

// Draws a squeezed rectangle as two triangles. At higher resolutions it may be between whole pixels, where rectangles can't be.
static void draw_squeezed_triangles(Polygon& p) {
    p.shape.squeezed = true;
    gr_draw(triangle_of(p, FIRST));
    gr_draw(triangle_of(p, SECOND));
}

// Returns whether the quad is an axis-aligned rectangle whose first and last corners are opposite each other.
static bool is_rectangle(const Polygon& p) {
    const GpuCorner &a = p.corner[0], &b = p.corner[1], &c = p.corner[2], &d = p.corner[3];
    const bool rows = a.y == b.y && c.y == d.y && a.x == c.x && b.x == d.x;
    const bool columns = a.x == b.x && c.x == d.x && a.y == c.y && b.y == d.y;
    return rows || columns;
}

// Draws the quad as one rectangle, if it is axis-aligned and has one color or axis-aligned texels. That is faster, and gives
// the same pixels. Returns false if the quad has to be drawn as triangles.
static bool draw_as_rectangle(Polygon& p, const Vertex& low, const Vertex& high) {
    const i32 w = high.x - low.x, h = high.y - low.y;
    if (p.corners != 4 || p.shape.shaded || w <= 0 || h <= 0 || !is_rectangle(p)) return false;
    // A squeezed quad is no longer where the guest has computed it, so its precise positions don't apply.
    const bool needs_triangles =
        g_gpu_precise && !p.squeezed &&
        precise_quad_needs_triangles({p.word_index[0], p.word_index[1], p.word_index[2], p.word_index[3]});
    const GpuCorner *left = &p.corner[0], *right = &p.corner[1], *top = left, *bottom = &p.corner[2];
    if (!p.shape.textured) {
        if (needs_triangles || p.shape.rules.blending < 0 || p.shape.exact) return false;
    } else {
        // Texture coordinates have to be parallel to the sides.
        const GpuCorner& last = p.corner[3];
        if (left->y != right->y || left->v != right->v || bottom->v != last.v || top->u != bottom->u || right->u != last.u)
            return false;
        if (needs_triangles) return false;
        if (p.shape.exact) {
            draw_squeezed_triangles(p);
            return true;
        }
    }
    if (left->x != low.x) std::swap(left, right);
    if (top->y != low.y) std::swap(top, bottom);
    p.shape.kind = GpuShape::RECTANGLE;
    GpuCorner &first = p.shape.corner[0], &beyond = p.shape.corner[1];
    first.x = low.x, first.y = low.y, beyond.x = high.x, beyond.y = high.y;
    if (p.shape.textured) {
        first.u = left->u, first.v = top->v, beyond.u = right->u, beyond.v = bottom->v;
        p.shape.squeezed = p.squeezed && (beyond.u - first.u != w || beyond.v - first.v != h);
    }
    gr_draw(p.shape);
    return true;
}

// Draws a triangle with a texture from a mod and, if the mod has them, at fractional positions. Not every renderer can do that.
static void draw_from_bank(Polygon& p, u32 bank) {
    const GpuBackendExtras* const extras = gr_extras();
    if (!extras || !extras->select_texture_bank(bank)) return;
    GpuShape& triangle = precise_triangle(p, FIRST);
    float weights[3], corners[6];
    if (mod_texture_packet_precision(g_gpu.gp0_cmd_source_addr, weights, corners)) {
        const auto place = [](float at, i32 offset) { return i32(lround((at + float(offset)) * 65536)); };
        for (int i = 0; i < 3; i++) {
            GpuCorner& corner = triangle.corner[i];
            corner.exact_x = place(corners[2 * i], g_gpu.draw_offset_x);
            corner.exact_y = place(corners[2 * i + 1], g_gpu.draw_offset_y);
            corner.weight = weights[i];
        }
        triangle.exact = true;
        triangle.perspective = std::min({weights[0], weights[1], weights[2]}) > 0;
    }
    gr_draw(triangle);
    extras->select_texture_bank(0);
}

static void note_shaded_quad(const Polygon& p) {
    GpuShadedQuad quad;
    for (int i = 0; i < 4; i++) {
        quad.x[i] = p.corner[i].x;
        quad.y[i] = p.corner[i].y;
        quad.colors[i] = p.corner[i].color;
    }
    gpu_note_shaded_quad(quad);
}

// Moves the polygon to its place in a wide picture.
static void place_on_wide_screen(Polygon& p) {
    i32 x[4], y[4];
    for (int i = 0; i < p.corners; i++) x[i] = p.corner[i].x, y[i] = p.corner[i].y;
    ws_place_polygon(x, y, p.corners);
    p.squeezed = g_ws_squeeze.is_on;
    p.shape.exact = p.squeezed && squeezes_between_pixels();
    for (int i = 0; i < p.corners; i++) {
        if (p.squeezed) squeeze(p.corner[i]);
        p.corner[i].x = x[i], p.corner[i].y = y[i];
    }
}

bool gp0_draw_squeezed_rectangle(const GpuShape& whole, const WideRect& as_given) {
    if (!g_ws_squeeze.is_on || !squeezes_between_pixels()) return false;
    Polygon p(whole, 4);
    p.shape.kind = GpuShape::TRIANGLE;
    p.shape.exact = true;
    for (int i = 0; i < 4; i++) {
        const bool right = i & 1, below = i >> 1;
        GpuCorner& corner = p.corner[i] = whole.corner[0];
        corner.x = as_given.x + right * as_given.w, corner.y = as_given.y + below * as_given.h;
        squeeze(corner);
        corner.x = whole.corner[right].x, corner.y = whole.corner[below].y;
        corner.u = whole.corner[right].u, corner.v = whole.corner[below].v;
    }
    draw_squeezed_triangles(p);
    return true;
}

static bool is_divider(const Polygon& p) {
    const GpuCorner &a = p.corner[0], &b = p.corner[1], &c = p.corner[2], &d = p.corner[3];
    const bool is_upright = p.corners == 4 && a.y == b.y && a.x == c.x && d.x == b.x && d.y == c.y;
    return is_upright && !p.shape.textured && !p.shape.shaded && ws_draws_divider(a.x, a.y, b.x, c.y);
}

void gp0_draw_polygon() {
    GpuState& g = g_gpu;
    const u32* words = g.gp0_cmd_buf;
    const bool textured = words[0] >> 26 & 1, shaded = words[0] >> 28 & 1;
    // The texture page is in the same word as the second texel. It stays set afterwards.
    if (textured) g.set_texpage(words[shaded ? 5 : 4] >> 16);
    if (textured && g_gpu_precise && native_wide_projective_draw()) return;
    Polygon p(words);
    // A quad is two triangles, and the limit on their size applies to each of them.
    const bool quad = p.corners == 4, first = fits(p, FIRST), second = quad && fits(p, SECOND);
    if (!first && !second) return;
    const bool divides = g_ws_on && is_divider(p);
    if (g_ws_on && !divides) place_on_wide_screen(p);

    Vertex low{INT32_MAX, INT32_MAX}, high{INT32_MIN, INT32_MIN};
    for (int i = 0; i < p.corners; i++) {
        const Vertex at = with_offset({p.corner[i].x, p.corner[i].y});
        p.corner[i].x = at.x, p.corner[i].y = at.y;
        low = {std::min(low.x, at.x), std::min(low.y, at.y)};
        high = {std::max(high.x, at.x), std::max(high.y, at.y)};
    }
    const u32 pixels = draw_area_pixels(low.x, low.y, high.x, high.y);
    if (!pixels || !frame_has_room(quad ? pixels : pixels / 2)) return;

    if (g_gpu_shaded_quads_armed && quad && p.shape.shaded && !p.shape.textured) note_shaded_quad(p);

    if (g_mod_texture_packets && !quad)
        if (const u32 bank = mod_texture_packet_bank(g.gp0_cmd_source_addr, g.gp0_cmd_buf)) return draw_from_bank(p, bank);
    if (divides) {
        gp0_draw_divider(triangle_of(p, FIRST));
        return gp0_draw_divider(triangle_of(p, SECOND));
    }
    if (first && second && draw_as_rectangle(p, low, high)) return;
    if (first) gr_draw(precise_triangle(p, FIRST));
    if (second) gr_draw(precise_triangle(p, SECOND));
}
