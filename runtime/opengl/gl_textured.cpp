// Textured primitives. The vertices say where texels come from and how they are blended and filtered, so that many triangles
// can share a batch.
#include "runtime/opengl/gl_draw.h"
#include "runtime/opengl/gl_hd.h"

#include <algorithm>
#include <optional>

// Returns whether the shape's corners are precise. The stable filter and the smaller versions of distant textures need such
// corners, because rounded ones jump from pixel to pixel.
static bool is_precise(const GpuShape& shape) { return shape.exact || shape.perspective; }

static int filter_mode(const GpuShape& shape) {
    constexpr int STABLE = 2;
    return g_draw.tex_filter == STABLE && !is_precise(shape) ? 0 : g_draw.tex_filter;
}

ShownTexels texels_of(const GpuShape& shape) {
    constexpr TexelFilter FILTERS[] = {NO_FILTER, BILINEAR, BILINEAR, EDGE_DIRECTED};
    return shown_texels(shape, g_gl.out_scale, FILTERS[filter_mode(shape)]);
}

// --- Adding ---

// Returns a value for TexturedVertex::filter.
static int filter_of(const GpuShape& shape) {
    constexpr int SQUEEZED = 4, SMALLER_AT_A_DISTANCE = 16;
    if (g_bank.texture) return 0;
    const int mode = filter_mode(shape);
    if (shape.squeezed && !mode) return SQUEEZED;
    return mode | (is_precise(shape) && g_draw.tex_lod ? SMALLER_AT_A_DISTANCE : 0);
}

// Returns why the pending batch has to end before a triangle with these properties, or nothing if the triangle can join it.
static std::optional<GlBatchEnd> reason_to_end(const BatchKey& key) {
    const BatchKey& old = g_textured.key;
    if (key.texels != old.texels || key.live_clut != old.live_clut || key.replacement != old.replacement || key.alone ||
        old.alone)
        return END_TEXTURE;
    if (!can_blend_together(key, old)) return END_BLENDING;
    if (key.mask_set != old.mask_set) return END_MASK;
    if (g_draw.rules.mask.check && key.filter != old.filter) return END_FILTER;
    if (key.gate != old.gate || key.shift != old.shift) return END_BACKDROP;
    if ((g_draw.rules.mask.check || !g_draw.window_batching) && key.window != old.window) return END_WINDOW;
    if (key.depth != old.depth || key.solid != old.solid) return END_DEPTH;
    return {};
}

static TexelsMoved prepare_texels(const GpuShape& shape, const TextureLimits& limits) {
    VramRect texels, palette;
    if (!g_bank.texture) texels = texels_shown(shape.texture, limits, shape.rules.texture_window);
    if (!g_bank.texture || g_bank.live_clut) palette = palette_shown(shape.texture);
    const TexelsMoved moved = g_gl_uploads.before_showing(texels, palette);
    const auto pack = [](const VramRect& shown, const WordsMoved& from, int site) {
        if (from.down || !g_targets->unpacked.has(shown)) return;
        flush_batches(site);
        pack_drawn(shown);
    };
    pack(texels, moved.texels, SITE_PAGE);
    pack(palette, moved.palette, SITE_CLUT);
    return moved;
}

// Sets everything in the vertices except depth and replacement texture. `moved` is the result of prepare_texels().
static void fill_vertices(TexturedVertex out[3], const GpuShape& shape, const CardCorner corners[3], const TexelsMoved& moved,
                          const TextureLimits& l) {
    const GpuTexture& texture = shape.texture;
    const GpuRules& rules = shape.rules;
    const int filter = filter_of(shape);
    const bool dithered = rules.dither && g_draw.dither_mode != GL_DITHER_OFF;
    for (int i = 0; i < 3; i++) {
        const CardCorner& c = corners[i];
        const u32 color = shape.color(i);
        TexturedVertex& o = out[i];
        o = {};
        o.x = c.x, o.y = c.y, o.u = c.u, o.v = c.v;
        o.q = shape.perspective ? shape.corner[i].weight : 0;
        o.r = u8(color), o.g = u8(color >> 8), o.b = u8(color >> 16);
        o.page_x = u16(texture.page_x() + moved.texels.right);
        o.page_y = u16(texture.page_y() + moved.texels.down);
        o.clut_x = u16(texture.clut_x + moved.palette.right), o.clut_y = u16(texture.clut_y + moved.palette.down);
        o.limits[0] = i16(l.u_min), o.limits[1] = i16(l.v_min), o.limits[2] = i16(l.u_max), o.limits[3] = i16(l.v_max);
        o.colors = u8(texture.colors());
        o.semi = u8(rules.blending + 1);
        o.flags = u8((shape.raw ? VERTEX_RAW : 0) | (dithered ? VERTEX_DITHERED : 0));
        o.filter = u8(filter);
        o.window = rules.texture_window;
    }
}

// Records which part of VRAM the triangle changes.
static void note_drawing(const TexturedVertex vertices[3], const GpuRules& rules) {
    const VramRect whole = box_around(vertices, 3), box = whole.clipped(rules.area);
    g_gl_uploads.before_drawing_over(wide_drawn_over(whole));
    mark_gpu_written(box);
    // Drawing doesn't copy the texels' own mask bits to the stencil, so the stencil is out of date here.
    if (!rules.mask.check && !rules.mask.set) g_targets->stencil_stale.add(box.clipped(ALL_VRAM));
    coh_record(COH_DRAW, box);
}

static void end_batch(GlBatchEnd reason, int site = SITE_TEXTURED_KEY) {
    g_batch_counts.ended[reason]++;
    flush_textured(site);
}

static void add_to_batch(const TexturedVertex vertices[3], const BatchKey& key, bool checks_mask) {
    if (g_textured.count)
        if (const auto reason = reason_to_end(key)) end_batch(*reason);
    if (TwoPassTriangles::needed(key.blending, key.mask_set, checks_mask) && !g_textured.order.add(vertices)) {
        end_batch(END_BLENDING);
        g_textured.order.add(vertices);
    }
    if (g_textured.count + 3 > BATCH_VERTICES) end_batch(END_FULL, SITE_TEXTURED_FULL);
    if (!g_textured.count) g_textured.key = key;
    if (key.blending != BLEND_NONE) g_textured.key.blending = key.blending;
    g_textured.filters |= 1u << key.filter;
    std::copy_n(vertices, 3, g_textured.vertices + g_textured.count);
    g_textured.count += 3;
}

static void add_triangle(const GpuShape& shape, const CardCorner corners[3], const TexelsMoved& moved,
                         const TextureLimits& limits) {
    g_prims++, g_textured_prims++;
    const GpuRules& rules = shape.rules;
    TexturedVertex vertices[3];
    fill_vertices(vertices, shape, corners, moved, limits);
    BatchKey key;
    key.filter = vertices[0].filter;
    key.replacement = hd_texture_for(shape, vertices);
    note_drawing(vertices, rules);
    flush_flat(SITE_BEFORE_TEXTURED);

    const float xs[] = {vertices[0].x, vertices[1].x, vertices[2].x};
    key.blending = blending_of(rules.blending);
    key.gate = backdrop_gate(xs);
    key.shift = wide_rules().shift;
    key.mask_set = rules.mask.set;
    key.depth = add_depth(shape, vertices);
    if (g_logs_triangles) write_triangle(vertices, key.depth, rules.blending);
    key.solid = g_gl.bcls_on && vertices[0].sz > 0;
    key.texels = g_bank.texture;
    key.live_clut = g_bank.live_clut;
    key.alone = bank_draws_alone(rules.blending);
    key.window = rules.texture_window;
    add_to_batch(vertices, key, rules.mask.check);
}

void add_textured_triangle(const GpuShape& shape, const CardCorner corners[3], const TextureLimits& limits) {
    add_triangle(shape, corners, prepare_texels(shape, limits), limits);
}

void add_textured_triangle(const GpuShape& shape, CardCorner corners[3]) {
    const ShownTexels shown = texels_of(shape);
    for (int i = 0; i < 3; i++) {
        corners[i].u = float(shape.corner[i].u) + shown.shift_u;
        corners[i].v = float(shape.corner[i].v) + shown.shift_v;
    }
    add_textured_triangle(shape, corners, shown.limits);
}

void add_textured_rectangle(const GpuShape& shape) {
    const GpuCorner &first = shape.corner[0], &beyond = shape.corner[1];
    const ShownTexels shown = texels_of(shape);
    const auto corner = [&](const GpuCorner& column, const GpuCorner& row) {
        return CardCorner{float(column.x), float(row.y), float(column.u) + shown.shift_u, float(row.v) + shown.shift_v};
    };
    const CardCorner a = corner(first, first), b = corner(beyond, first), c = corner(first, beyond), d = corner(beyond, beyond);
    const CardCorner halves[2][3] = {{a, b, c}, {b, c, d}};
    // This is done once for both triangles. If a rectangle is its own texture, the second triangle mustn't sample what the
    // first one has drawn.
    const TexelsMoved moved = prepare_texels(shape, shown.limits);
    for (const auto& half : halves) add_triangle(shape, half, moved, shown.limits);
}
