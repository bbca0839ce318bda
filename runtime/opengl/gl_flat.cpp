// Untextured primitives. All are drawn as triangles, including rectangles and lines.
#include "runtime/opengl/gl_draw.h"

static FlatVertex vertex_at(const GpuShape& shape, float x, float y, int corner = 0) {
    const u32 color = shape.color(corner);
    const auto channel = [&](int shift) {
        return u8(shape.shaded || shape.rules.dither ? color >> shift : surface_channel(color >> shift >> 3 & 31));
    };
    const u16 flags = shape.rules.dither && g_draw.dither_mode != GL_DITHER_OFF ? VERTEX_DITHERED : 0;
    const u8 mask = shape.rules.mask.set ? 255 : 0;
    return {x, y, 0, channel(0), channel(8), channel(16), mask, flags, u16(shape.rules.blending + 1)};
}

// Adds one primitive's triangles.
static void add(const GpuShape& shape, const FlatVertex* vertices, int count, DepthMode depth = DEPTH_NONE) {
    flush_textured(SITE_BEFORE_FLAT);
    g_prims++;
    const VramRect whole = box_around(vertices, u32(count)), box = whole.clipped(shape.rules.area);
    g_gl_uploads.before_drawing_over(wide_drawn_over(whole));
    mark_gpu_written(box);
    coh_record(COH_DRAW, box);

    float x[3];
    for (int i = 0; i < 3; i++) x[i] = vertices[i].x;
    BatchKey key;
    key.blending = blending_of(shape.rules.blending);
    key.mask_set = shape.rules.mask.set;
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
    std::copy_n(vertices, count, g_flat.vertices + g_flat.count);
    g_flat.count += count;
}

void add_flat_triangle(const GpuShape& shape, const CardCorner corners[3]) {
    FlatVertex v[3];
    for (int i = 0; i < 3; i++) v[i] = vertex_at(shape, corners[i].x, corners[i].y, i);
    const DepthMode depth = add_depth(shape, v);
    if (g_logs_triangles) write_triangle(v, depth, shape.rules.blending);
    add(shape, v, 3, depth);
}

// Adds some columns of a rectangle.
static void add_columns(const GpuShape& shape, int x, int w) {
    const float x0 = float(x), x1 = float(x + w), y0 = float(shape.corner[0].y), y1 = float(shape.corner[1].y);
    const FlatVertex a = vertex_at(shape, x0, y0), b = vertex_at(shape, x1, y0), c = vertex_at(shape, x0, y1);
    const FlatVertex v[] = {a, b, c, b, c, vertex_at(shape, x1, y1)};
    add(shape, v, 6);
}

void add_flat_rectangle(const GpuShape& shape) {
    const int x = shape.corner[0].x, w = shape.corner[1].x - x;
    if (!wide_covered_by(x, w)) return add_columns(shape, x, w);
    // What fills the console's picture also fills the margins of the wide picture.
    GlWide& wide = g_targets->wide;
    flush_batches(SITE_BACKDROP);
    wide.reach = GlWide::NOT_HERE;
    add_columns(shape, x, w);
    flush_flat(SITE_BACKDROP_END);
    wide.reach = GlWide::ONLY_HERE;
    add_columns(shape, -wide_xoff(), wide.width);
    flush_flat(SITE_BACKDROP_END);
    wide.reach = GlWide::EVERYWHERE;
}

void add_line(const GpuShape& shape) {
    const GpuCorner &from = shape.corner[0], &to = shape.corner[1];
    FlatVertex v[12];
    std::ranges::transform(line_triangles(from.x, from.y, to.x, to.y), v, [&](const LineCorner& corner) {
        return vertex_at(shape, corner.x, corner.y, corner.has_second_color);
    });
    add(shape, v, 12);
}
