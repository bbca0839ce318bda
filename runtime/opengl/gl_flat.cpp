// Untextured primitives. Everything becomes triangles: rectangles two, lines too.
#include "runtime/opengl/gl_backend.h"
#include "runtime/opengl/gl_draw.h"
#include "runtime/render/software.h"

#include <cmath>

static FlatVertex vertex_at(float x, float y, u16 color) {
    const auto channel = [&](int shift) { return u8(surface_channel(color >> shift & 31)); };
    return {x, y, 0, channel(0), channel(5), channel(10), u8(g_draw.mask_set ? 255 : 0), 0, u16(g_draw.semi() + 1)};
}

template <typename Vertex> static VramRect box_around(const Vertex* v, int count) {
    float x0 = v[0].x, y0 = v[0].y, x1 = x0, y1 = y0;
    for (int i = 1; i < count; i++) {
        x0 = std::min(x0, v[i].x), x1 = std::max(x1, v[i].x);
        y0 = std::min(y0, v[i].y), y1 = std::max(y1, v[i].y);
    }
    return {int(std::floor(x0)), int(std::floor(y0)), int(std::ceil(x1)), int(std::ceil(y1))};
}

// Adds triangles that belong together.
static void add(FlatVertex* vertices, int count, bool shaded, DepthMode depth) {
    flush_textured(SITE_BEFORE_FLAT);
    g_prims++;
    const VramRect box = box_around(vertices, count).clipped(g_draw.area);
    g_gl_uploads.before_drawing_over(wide_drawn_over(box));
    mark_gpu_written(box);
    coh_record(COH_DRAW, box);

    float x[3];
    for (int i = 0; i < 3; i++) x[i] = vertices[i].x;
    BatchKey key;
    key.blending = blending_of(g_draw.semi());
    key.mask_set = g_draw.mask_set;
    key.gate = backdrop_gate(x, false);
    key.shift = wide_rules().shift;
    key.depth = depth;
    key.solid = g_gl.bcls_on && vertices[0].sz > 0;
    const BatchKey& old = g_flat.key;
    if (g_flat.count && (!can_blend_together(key, old) || key.mask_set != old.mask_set || key.gate != old.gate ||
                         key.shift != old.shift || key.depth != old.depth || key.solid != old.solid))
        flush_flat(SITE_FLAT_KEY);
    if (g_flat.count + count > BATCH_VERTICES) flush_flat(SITE_FLAT_FULL);

    if (!g_flat.count || key.blending != BLEND_NONE) g_flat.key = key;
    const u16 flags = shaded && g_draw.dither && g_draw.dither_mode != GL_DITHER_OFF ? VERTEX_DITHERED : 0;
    for (int i = 0; i < count; i++) {
        vertices[i].flags |= flags;
        g_flat.vertices[g_flat.count++] = vertices[i];
    }
}

static void draw_triangle(FlatVertex vertices[3], bool shaded) {
    if (g_precise.is_placed())
        for (int i = 0; i < 3; i++) vertices[i].x = g_precise.x[i], vertices[i].y = g_precise.y[i];
    DepthMode depth = DEPTH_NONE;
    if (g_precise.has_position && g_precise.has_depth) {
        depth = depth_mode_of_triangle(g_draw.semi());
        if (depth != DEPTH_NONE) depth_before_triangle();
        depth_complete(vertices, depth);
    }
    if (g_logs_triangles) write_triangle(vertices, depth, g_draw.semi());
    add(vertices, 3, shaded, depth);
    g_precise = {};
}

// --- Triangles ---

void glb_draw_gouraud_triangle(int x0, int y0, u16 c0, int x1, int y1, u16 c1, int x2, int y2, u16 c2) {
    draw_both(
        [&] {
            FlatVertex v[] = {vertex_at(float(x0), float(y0), c0), vertex_at(float(x1), float(y1), c1),
                              vertex_at(float(x2), float(y2), c2)};
            draw_triangle(v, true);
        },
        [&] { sw_draw_gouraud_triangle(x0, y0, c0, x1, y1, c1, x2, y2, c2); });
}

void glb_draw_flat_triangle(int x0, int y0, int x1, int y1, int x2, int y2, u16 color) {
    draw_both(
        [&] {
            FlatVertex v[] = {vertex_at(float(x0), float(y0), color), vertex_at(float(x1), float(y1), color),
                              vertex_at(float(x2), float(y2), color)};
            draw_triangle(v, false);
        },
        [&] { sw_draw_flat_triangle(x0, y0, x1, y1, x2, y2, color); });
}

// --- Rectangles ---

static void add_rect(int x, int y, int w, int h, u16 color) {
    const float x0 = float(x), y0 = float(y), x1 = float(x + w), y1 = float(y + h);
    FlatVertex v[] = {vertex_at(x0, y0, color), vertex_at(x1, y0, color), vertex_at(x0, y1, color),
                      vertex_at(x1, y0, color), vertex_at(x0, y1, color), vertex_at(x1, y1, color)};
    add(v, 6, false, DEPTH_NONE);
}

void glb_draw_flat_rect(int x, int y, int w, int h, u16 color) {
    draw_both(
        [&] {
            if (w < 1 || h < 1) return;
            if (!wide_covered_by(x, w)) return add_rect(x, y, w, h, color);
            // What fills the console's picture fills the margins of the wide one too.
            GlWide& wide = g_targets->wide;
            flush_batches(SITE_BACKDROP);
            wide.reach = GlWide::NOT_HERE;
            add_rect(x, y, w, h, color);
            flush_flat(SITE_BACKDROP_END);
            wide.reach = GlWide::ONLY_HERE;
            add_rect(-wide_xoff(), y, wide.width, h, color);
            flush_flat(SITE_BACKDROP_END);
            wide.reach = GlWide::EVERYWHERE;
        },
        [&] { sw_draw_flat_rect(x, y, w, h, color); });
}

// --- Lines ---

// A band one of the console's pixels high (or wide, for steep lines) along the line, which covers the corners of just
// those pixels that the console steps through. An upright line covers all of them.
static void line_to_quad(const FlatVertex& a, const FlatVertex& b, FlatVertex out[6]) {
    const float dx = b.x - a.x, dy = b.y - a.y;
    const bool steep = std::abs(dy) > std::abs(dx);
    const float along = steep ? dy : dx, across = steep ? dx : dy;
    const float slope = along != 0 ? across / along : 0, forward = along < 0 ? -0.5f : 0.5f;
    // The middle of the band within a pixel. Halfway between two pixels, the console has already stepped.
    const float middle = across == 0 ? 0.5f : across > 0 ? 1.0f / 32 : 0;
    const auto corner = [&](const FlatVertex& end, float outward, float side) {
        FlatVertex v = end;
        const float reached = 0.5f + outward; // in the pixel where the line ends
        (steep ? v.y : v.x) += reached;
        (steep ? v.x : v.y) += middle + side + slope * reached;
        // The ends have their colours where they are, and the band goes on.
        for (const auto channel : {&FlatVertex::r, &FlatVertex::g, &FlatVertex::b}) {
            const float change = along != 0 ? float(b.*channel - a.*channel) * reached / along : 0;
            v.*channel = u8(std::clamp(float(end.*channel) + change + 0.5f, 0.0f, 255.0f));
        }
        return v;
    };
    out[0] = corner(a, -forward, -0.5f), out[1] = corner(b, forward, -0.5f);
    out[2] = corner(a, -forward, 0.5f), out[5] = corner(b, forward, 0.5f);
    out[3] = out[1], out[4] = out[2];
}

static void add_line(int x0, int y0, u16 c0, int x1, int y1, u16 c1, bool shaded) {
    FlatVertex quad[6];
    line_to_quad(vertex_at(float(x0), float(y0), c0), vertex_at(float(x1), float(y1), c1), quad);
    add(quad, 6, shaded, DEPTH_NONE);
}

void glb_draw_line(int x0, int y0, int x1, int y1, u16 color) {
    draw_both([&] { add_line(x0, y0, color, x1, y1, color, false); }, [&] { sw_draw_line(x0, y0, x1, y1, color); });
}

void glb_draw_shaded_line(int x0, int y0, u16 c0, int x1, int y1, u16 c1) {
    draw_both([&] { add_line(x0, y0, c0, x1, y1, c1, true); }, [&] { sw_draw_shaded_line(x0, y0, c0, x1, y1, c1); });
}
