// Untextured primitives. Everything becomes triangles: rectangles two, lines too.
#include "runtime/opengl/gl_backend.h"
#include "runtime/opengl/gl_draw.h"
#include "runtime/render/software.h"

static FlatVertex vertex_at(float x, float y, u16 color) {
    const auto channel = [&](int shift) { return u8(surface_channel(color >> shift & 31)); };
    return {x, y, 0, channel(0), channel(5), channel(10), u8(g_draw.mask_set ? 255 : 0), 0, u16(g_draw.semi() + 1)};
}

// Adds triangles that belong together.
static void add(FlatVertex* vertices, int count, bool shaded, DepthMode depth) {
    flush_textured(SITE_BEFORE_FLAT);
    g_prims++;
    const VramRect whole = box_around(vertices, u32(count)), box = whole.clipped(g_draw.area);
    g_gl_uploads.before_drawing_over(wide_drawn_over(whole));
    mark_gpu_written(box);
    coh_record(COH_DRAW, box);

    float x[3];
    for (int i = 0; i < 3; i++) x[i] = vertices[i].x;
    BatchKey key;
    key.blending = blending_of(g_draw.semi());
    key.mask_set = g_draw.mask_set;
    key.gate = backdrop_gate(x);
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

static void add_line(int x0, int y0, u16 c0, int x1, int y1, u16 c1, bool shaded) {
    FlatVertex v[12];
    std::ranges::transform(line_triangles(x0, y0, x1, y1), v, [&](const LineCorner& corner) {
        return vertex_at(corner.x, corner.y, corner.has_second_color ? c1 : c0);
    });
    add(v, 12, shaded, DEPTH_NONE);
}

void glb_draw_line(int x0, int y0, int x1, int y1, u16 color) {
    draw_both([&] { add_line(x0, y0, color, x1, y1, color, false); }, [&] { sw_draw_line(x0, y0, x1, y1, color); });
}

void glb_draw_shaded_line(int x0, int y0, u16 c0, int x1, int y1, u16 c1) {
    draw_both([&] { add_line(x0, y0, c0, x1, y1, c1, true); }, [&] { sw_draw_shaded_line(x0, y0, c0, x1, y1, c1); });
}
