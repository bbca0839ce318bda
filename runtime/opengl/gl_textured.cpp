// Textured primitives. Where texels come from, how they blend and what filters them rides in the vertices, so that much
// can share a batch.
#include "runtime/opengl/gl_backend.h"
#include "runtime/opengl/gl_draw.h"
#include "runtime/opengl/gl_hd.h"
#include "runtime/render/software.h"

#include <algorithm>
#include <cmath>

namespace {

struct Corner {
    int x, y, u, v;
    u32 color; // 24 bits
};

struct Texturing {
    u16 clut_x, clut_y, texpage;
    bool raw;
    bool rectangle;
    int semi;
};

} // namespace

// As triangle_texels() wants it.
static int texel_scale() { return g_draw.tex_filter || g_precise.has_position ? 0 : g_gl.out_scale; }
static float filter_to_middle() {
    const bool bilinear = g_draw.tex_filter == 1 || g_draw.tex_filter == 2;
    return bilinear ? 0.5f / float(g_gl.out_scale) : 0;
}

// --- Adding ---

static int filter_of(const Texturing& t, bool given_limits) {
    if (g_bank.texture) return 0;
    if (t.texpage & TEXPAGE_SQUEEZED && !g_draw.tex_filter) return 4;
    // Only precise corners keep still enough for these two.
    const bool precise = (g_precise.has_position || g_precise.has_weight) && (!given_limits || g_precise.has_texels);
    const int mode = g_draw.tex_filter == 2 && !precise ? 0 : g_draw.tex_filter;
    return mode | (precise && g_draw.tex_lod && !t.rectangle ? 16 : 0);
}

// What has to end the pending batch before this triangle; -1: nothing.
static int reason_to_end(const BatchKey& key) {
    const BatchKey& old = g_textured.key;
    if (key.texels != old.texels || key.live_clut != old.live_clut || key.replacement != old.replacement || key.alone ||
        old.alone)
        return 0;
    if (!can_blend_together(key, old)) return 1;
    if (key.mask_set != old.mask_set) return 2;
    if (g_draw.mask_check && key.filter != old.filter) return 3;
    if (key.gate != old.gate || key.shift != old.shift) return 4;
    if ((g_draw.mask_check || !g_draw.window_batching) && key.window != old.window) return 5;
    if (key.depth != old.depth || key.solid != old.solid) return 7;
    return -1;
}

static TexelsMoved prepare_texels(const Texturing& t, const TextureLimits& limits) {
    VramRect texels, palette;
    if (!g_bank.texture) texels = texels_shown(t.texpage, limits, g_draw.window);
    if (!g_bank.texture || g_bank.live_clut) palette = palette_shown(t.texpage, t.clut_x, t.clut_y);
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

// `moved` by prepare_texels().
static void add_triangle(const Corner corners[3], const Texturing& t, const TexelsMoved& moved, const ShownTexels& shown,
                         bool given_limits) {
    g_prims++, g_textured_prims++;
    TexturedVertex out[3] = {};
    const int filter = filter_of(t, given_limits);
    const bool dithered = g_draw.dither && g_draw.dither_mode != GL_DITHER_OFF && !t.raw && !t.rectangle;
    const TextureLimits& l = shown.limits;
    for (int i = 0; i < 3; i++) {
        const Corner& c = corners[i];
        TexturedVertex& o = out[i];
        o.x = g_precise.is_placed() ? g_precise.x[i] : float(c.x);
        o.y = g_precise.is_placed() ? g_precise.y[i] : float(c.y);
        o.u = g_precise.has_texels ? g_precise.u[i] : float(c.u) + shown.shift_u;
        o.v = g_precise.has_texels ? g_precise.v[i] : float(c.v) + shown.shift_v;
        o.q = g_precise.has_weight ? g_precise.q[i] : 0;
        o.r = u8(c.color), o.g = u8(c.color >> 8), o.b = u8(c.color >> 16);
        o.page_x = u16((t.texpage & 15) * 64 + moved.texels.right);
        o.page_y = u16((t.texpage >> 4 & 1) * 256 + moved.texels.down);
        o.clut_x = u16(t.clut_x + moved.palette.right), o.clut_y = u16(t.clut_y + moved.palette.down);
        o.limits[0] = i16(l.u_min), o.limits[1] = i16(l.v_min), o.limits[2] = i16(l.u_max), o.limits[3] = i16(l.v_max);
        o.colors = u8(std::min(t.texpage >> 7 & 3, 2));
        o.semi = u8(t.semi + 1);
        o.flags = u8((t.raw ? VERTEX_RAW : 0) | (dithered ? VERTEX_DITHERED : 0));
        o.filter = u8(filter);
        o.window = g_draw.window;
    }
    const GLuint replacement = hd_texture_for(t.texpage, t.clut_x, t.clut_y, l, t.semi >= 0, out);

    const VramRect whole = box_around(out, 3), box = whole.clipped(g_draw.area);
    g_gl_uploads.before_drawing_over(wide_drawn_over(whole));
    mark_gpu_written(box);
    // The stencil learns nothing of the texels' own mask bits.
    if (!g_draw.mask_check && !g_draw.mask_set) g_targets->stencil_stale.add(box.clipped(ALL_VRAM));
    coh_record(COH_DRAW, box);
    flush_flat(SITE_BEFORE_TEXTURED);

    BatchKey key;
    const float xs[] = {out[0].x, out[1].x, out[2].x};
    key.blending = blending_of(t.semi);
    key.gate = backdrop_gate(xs);
    key.shift = wide_rules().shift;
    key.mask_set = g_draw.mask_set;
    if (g_precise.has_position && g_precise.has_depth) {
        key.depth = depth_mode_of_triangle(t.semi);
        if (key.depth != DEPTH_NONE) depth_before_triangle();
        depth_complete(out, key.depth);
    }
    if (g_logs_triangles) write_triangle(out, key.depth, t.semi);
    key.solid = g_gl.bcls_on && out[0].sz > 0;
    key.texels = g_bank.texture;
    key.live_clut = g_bank.live_clut;
    key.alone = bank_draws_alone(t.semi);
    key.replacement = replacement;
    key.filter = filter;
    key.window = g_draw.window;

    const auto end_batch = [](int reason) {
        g_batch_counts.ended[reason]++;
        flush_textured(SITE_TEXTURED_KEY);
    };
    const int reason = g_textured.count ? reason_to_end(key) : -1;
    if (reason >= 0) end_batch(reason);
    if (TwoPassTriangles::needed(key.blending, key.mask_set, g_draw.mask_check) && !g_textured.order.add(out)) {
        end_batch(1);
        g_textured.order.add(out);
    }
    if (g_textured.count + 3 > BATCH_VERTICES) {
        g_batch_counts.ended[6]++;
        flush_textured(SITE_TEXTURED_FULL);
    }
    if (!g_textured.count) g_textured.key = key;
    if (key.blending != BLEND_NONE) g_textured.key.blending = key.blending;
    g_textured.enhanced |= filter != 0 || replacement != 0;
    std::copy(out, out + 3, g_textured.vertices + g_textured.count);
    g_textured.count += 3;
}

static void draw_triangle(const Corner corners[3], const Texturing& t) {
    const Corner &a = corners[0], &b = corners[1], &c = corners[2];
    const int x[] = {a.x, b.x, c.x}, y[] = {a.y, b.y, c.y}, u[] = {a.u, b.u, c.u}, v[] = {a.v, b.v, c.v};
    const ShownTexels shown =
        triangle_texels(x, y, u, v, g_precise.has_weight, texel_scale(), filter_to_middle(), t.texpage & TEXPAGE_UPRIGHT);
    add_triangle(corners, t, prepare_texels(t, shown.limits), shown, false);
    g_precise = {};
}

// --- The backend's operations ---

void glb_draw_textured_triangle(int x0, int y0, int u0, int v0, int x1, int y1, int u1, int v1, int x2, int y2, int u2, int v2,
                                u16 clut_x, u16 clut_y, u16 texpage) {
    draw_both(
        [&] {
            const u32 color = u32(g_draw.mod_r | g_draw.mod_g << 8 | g_draw.mod_b << 16);
            const Corner corners[] = {{x0, y0, u0, v0, color}, {x1, y1, u1, v1, color}, {x2, y2, u2, v2, color}};
            draw_triangle(corners, {clut_x, clut_y, texpage, g_draw.mod_raw, false, g_draw.semi()});
        },
        [&] { sw_draw_textured_triangle(x0, y0, u0, v0, x1, y1, u1, v1, x2, y2, u2, v2, clut_x, clut_y, texpage); });
}

void glb_draw_shaded_textured_triangle(int x0, int y0, int u0, int v0, u32 c0, int x1, int y1, int u1, int v1, u32 c1, int x2,
                                       int y2, int u2, int v2, u32 c2, u16 clut_x, u16 clut_y, u16 texpage, int raw) {
    draw_both(
        [&] {
            const Corner corners[] = {{x0, y0, u0, v0, c0}, {x1, y1, u1, v1, c1}, {x2, y2, u2, v2, c2}};
            draw_triangle(corners, {clut_x, clut_y, texpage, raw != 0, false, g_draw.semi()});
        },
        [&] {
            sw_draw_shaded_textured_triangle(x0, y0, u0, v0, c0, x1, y1, u1, v1, c1, x2, y2, u2, v2, c2, clut_x, clut_y,
                                             texpage, raw);
        });
}

void glb_draw_textured_rect_scaled(int x, int y, int w, int h, int u0, int v0, int u1, int v1, u16 clut_x, u16 clut_y,
                                   u16 texpage) {
    draw_both(
        [&] {
            if (w <= 0 || h <= 0) return;
            const u32 color = u32(g_draw.mod_r | g_draw.mod_g << 8 | g_draw.mod_b << 16);
            const Corner corners[] = {{x, y, u0, v0, color},     {x + w, y, u1, v0, color}, {x, y + h, u0, v1, color},
                                      {x + w, y, u1, v0, color}, {x, y + h, u0, v1, color}, {x + w, y + h, u1, v1, color}};
            const Texturing t = {clut_x, clut_y, texpage, g_draw.mod_raw, true, g_draw.semi()};
            const ShownTexels shown = rect_texels(w, h, u0, v0, u1, v1, texel_scale(), filter_to_middle());
            // Once: a rectangle that is its own texture doesn't see its first half.
            const TexelsMoved moved = prepare_texels(t, shown.limits);
            add_triangle(corners, t, moved, shown, true);
            add_triangle(corners + 3, t, moved, shown, true);
        },
        [&] { sw_draw_textured_rect_scaled(x, y, w, h, u0, v0, u1, v1, clut_x, clut_y, texpage); });
}

void glb_draw_textured_rect(int x, int y, int w, int h, int u0, int v0, u16 clut_x, u16 clut_y, u16 texpage) {
    glb_draw_textured_rect_scaled(x, y, w, h, u0, v0, u0 + w, v0 + h, clut_x, clut_y, texpage);
}

// --- Triangles in perspective ---

void draw_precise_texels(const ProjectedVertex fan[3], const TextureLimits& limits, u16 texpage, u16 clut_x, u16 clut_y,
                         int raw, int semi, int perspective) {
    Corner corners[3];
    for (int i = 0; i < 3; i++) {
        const ProjectedVertex& p = fan[i];
        const double x = p.x / p.w, y = p.y / p.w;
        const auto channel = [](double c) { return u32(std::clamp(c, 0.0, 1.0) * 255 + 0.5); };
        corners[i] = {int(std::floor(x)), int(std::floor(y)), int(p.u), int(p.v),
                      channel(p.r) | channel(p.g) << 8 | channel(p.b) << 16};
        g_precise.x[i] = float(x), g_precise.y[i] = float(y), g_precise.q[i] = float(1 / p.w);
        g_precise.u[i] = float(p.u), g_precise.v[i] = float(p.v);
    }
    g_precise.has_position = g_precise.has_texels = true;
    g_precise.has_weight = perspective != 0;
    g_precise.has_depth = false;
    const Texturing t = {clut_x, clut_y, texpage, raw != 0, false, semi};
    add_triangle(corners, t, prepare_texels(t, limits), {limits, 0, 0}, true);
    g_precise = {};
}
