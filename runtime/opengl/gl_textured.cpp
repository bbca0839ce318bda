// Textured primitives. The vertices say where texels come from and how they are blended and filtered, so that many triangles
// can share a batch.
#include "runtime/opengl/gl_draw.h"
#include "runtime/opengl/gl_hd.h"

#include <algorithm>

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

static int filter_of(const GpuShape& shape) {
    if (g_bank.texture) return 0;
    const int mode = filter_mode(shape);
    if (shape.squeezed && !mode) return 4;
    return mode | (is_precise(shape) && g_draw.tex_lod ? 16 : 0);
}

// Returns why the pending batch has to end before this triangle, as an index into GlBatchCounts::ended. Returns -1 if the
// triangle can join the batch.
static int reason_to_end(const BatchKey& key) {
    const BatchKey& old = g_textured.key;
    if (key.texels != old.texels || key.live_clut != old.live_clut || key.replacement != old.replacement || key.alone ||
        old.alone)
        return 0;
    if (!can_blend_together(key, old)) return 1;
    if (key.mask_set != old.mask_set) return 2;
    if (g_draw.rules.mask.check && key.filter != old.filter) return 3;
    if (key.gate != old.gate || key.shift != old.shift) return 4;
    if ((g_draw.rules.mask.check || !g_draw.window_batching) && key.window != old.window) return 5;
    if (key.depth != old.depth || key.solid != old.solid) return 7;
    return -1;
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

// `moved` is the result of prepare_texels().
static void add_triangle(const GpuShape& shape, const CardCorner corners[3], const TexelsMoved& moved, const TextureLimits& l) {
    g_prims++, g_textured_prims++;
    TexturedVertex out[3] = {};
    const GpuTexture& texture = shape.texture;
    const GpuRules& rules = shape.rules;
    const int filter = filter_of(shape), semi = rules.blending;
    const bool dithered = rules.dither && g_draw.dither_mode != GL_DITHER_OFF;
    for (int i = 0; i < 3; i++) {
        const CardCorner& c = corners[i];
        const u32 color = shape.color(i);
        TexturedVertex& o = out[i];
        o.x = c.x, o.y = c.y, o.u = c.u, o.v = c.v;
        o.q = shape.perspective ? shape.corner[i].weight : 0;
        o.r = u8(color), o.g = u8(color >> 8), o.b = u8(color >> 16);
        o.page_x = u16(texture.page_x() + moved.texels.right);
        o.page_y = u16(texture.page_y() + moved.texels.down);
        o.clut_x = u16(texture.clut_x + moved.palette.right), o.clut_y = u16(texture.clut_y + moved.palette.down);
        o.limits[0] = i16(l.u_min), o.limits[1] = i16(l.v_min), o.limits[2] = i16(l.u_max), o.limits[3] = i16(l.v_max);
        o.colors = u8(texture.colors());
        o.semi = u8(semi + 1);
        o.flags = u8((shape.raw ? VERTEX_RAW : 0) | (dithered ? VERTEX_DITHERED : 0));
        o.filter = u8(filter);
        o.window = rules.texture_window;
    }
    const GLuint replacement = hd_texture_for(shape, out);

    const VramRect whole = box_around(out, 3), box = whole.clipped(rules.area);
    g_gl_uploads.before_drawing_over(wide_drawn_over(whole));
    mark_gpu_written(box);
    // Drawing doesn't copy the texels' own mask bits to the stencil, so the stencil is out of date here.
    if (!rules.mask.check && !rules.mask.set) g_targets->stencil_stale.add(box.clipped(ALL_VRAM));
    coh_record(COH_DRAW, box);
    flush_flat(SITE_BEFORE_TEXTURED);

    BatchKey key;
    const float xs[] = {out[0].x, out[1].x, out[2].x};
    key.blending = blending_of(semi);
    key.gate = backdrop_gate(xs);
    key.shift = wide_rules().shift;
    key.mask_set = rules.mask.set;
    key.depth = add_depth(shape, out);
    if (g_logs_triangles) write_triangle(out, key.depth, semi);
    key.solid = g_gl.bcls_on && out[0].sz > 0;
    key.texels = g_bank.texture;
    key.live_clut = g_bank.live_clut;
    key.alone = bank_draws_alone(semi);
    key.replacement = replacement;
    key.filter = filter;
    key.window = rules.texture_window;

    const auto end_batch = [](int reason) {
        g_batch_counts.ended[reason]++;
        flush_textured(SITE_TEXTURED_KEY);
    };
    const int reason = g_textured.count ? reason_to_end(key) : -1;
    if (reason >= 0) end_batch(reason);
    if (TwoPassTriangles::needed(key.blending, key.mask_set, rules.mask.check) && !g_textured.order.add(out)) {
        end_batch(1);
        g_textured.order.add(out);
    }
    if (g_textured.count + 3 > BATCH_VERTICES) {
        g_batch_counts.ended[6]++;
        flush_textured(SITE_TEXTURED_FULL);
    }
    if (!g_textured.count) g_textured.key = key;
    if (key.blending != BLEND_NONE) g_textured.key.blending = key.blending;
    g_textured.filters |= 1u << filter;
    std::copy(out, out + 3, g_textured.vertices + g_textured.count);
    g_textured.count += 3;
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
