// The Vulkan renderer: primitives become triangles in two batches, one with textures and one without. The software renderer
// draws each of them too, after the card had its turn.
#include "runtime/vulkan/vk_local.h"

#include "runtime/render/software.h"
#include "runtime/render/wide_rules.h"
#include "runtime/vulkan/vk_backend.h"

#include <cmath>
#include <utility>

DrawState g_vkdraw;

namespace {

enum Reach { EVERYWHERE, NOT_WIDE, ONLY_WIDE }; // VRAM, and the current wide surface

struct Key {
    BatchBlending blending = BLEND_NONE;
    bool mask_set, mask_check, filter, backdrop;
    int shift; // in wide surfaces
    Reach reach = EVERYWHERE;
    bool goes_with(const Key& o) const {
        return blend_together(blending, o.blending) && mask_set == o.mask_set && mask_check == o.mask_check &&
               filter == o.filter && backdrop == o.backdrop && shift == o.shift && reach == o.reach;
    }
};

struct Draw {
    PipelineKind kind;
    u32 first, count; // vertices in the frame's buffer
    Key key;
    VramRect box; // around them
};
std::vector<std::pair<WideTarget, Draw>> s_waiting; // going back and forth between surfaces is slow

template <typename Vertex> struct Batch : Draw { TwoPassTriangles order; };
Batch<VulkanFlatVertex> s_flat = {{DRAW_FLAT, 0, 0, {}, {}}, {}};
Batch<VulkanTexturedVertex> s_textured = {{DRAW_TEXTURED, 0, 0, {}, {}}, {}};

void draw(const WideTarget& target, const Draw& d) {
    Surface& surface = *target.surface;
    const Key& key = d.key;
    if (key.mask_check) refresh_mask_stencil(surface);
    draw_into(surface, target.area);
    DrawPush push = push_for(surface);
    push.shift = float(target.shift);
    push.set_mask = key.mask_set;
    push.widen = key.backdrop ? target.widen : 0;
    push.center = target.center;
    const PipelineKind kind = key.filter ? DRAW_FILTERED : d.kind;
    const auto pass = [&](int texels, BatchBlending blending, bool leaves_mask, bool no_color = false) {
        push.pass = texels;
        use_pipeline(kind, blending, key.mask_check, leaves_mask, no_color);
        push_draw(push, d.first, d.count);
    };
    if (d.kind == DRAW_TEXTURED && key.blending == BLEND_SUBTRACT) {
        pass(1, BLEND_NONE, key.mask_set); // texels without the mask bit are never transparent
        pass(2, BLEND_SUBTRACT, true);
        return;
    }
    pass(0, key.blending, key.mask_set);
    if (d.kind == DRAW_FLAT || key.mask_set) return;
    if (key.mask_check) return pass(2, BLEND_NONE, true, true); // the texels' own bits
    const VramRect all = {0, d.box.y0, surface.columns - 1, d.box.y1};
    surface.mask_behind.add((push.widen != 0 ? all : d.box.moved(target.shift, 0)).clipped(target.area));
}

template <typename Vertex> void flush(Batch<Vertex>& batch) {
    if (!batch.count) return;
    vk_make_copies(); // which came before
    const Draw d = batch;
    batch.first += d.count;
    batch.count = 0;
    batch.box = {};
    batch.order.clear();
    (d.kind == DRAW_FLAT ? g_vk.perf.geo : g_vk.perf.tex)++;
    if (d.kind == DRAW_TEXTURED) g_vk_uploads.before_textured_batch();
    if (d.key.reach != ONLY_WIDE) draw({&g_vktargets.vram, 0, g_vkdraw.area, 0, 0}, d);
    WideTarget wide = wide_target();
    wide.shift += d.key.shift;
    if (wide.surface && d.key.reach != NOT_WIDE) s_waiting.emplace_back(wide, d);
}

template <typename Vertex> void need_room(const Batch<Vertex>& batch, u32 count) {
    vk_open();
    if (batch.first + batch.count + count <= VERTICES) return;
    vk_submit_and_wait();
    vk_open();
}

template <typename Vertex> void put_behind(Batch<Vertex>& batch, const Vertex* vertices, u32 count) {
    const VulkanBuffer* buffers = batch.kind == DRAW_FLAT ? g_vktargets.flat : g_vktargets.textured;
    auto* room = static_cast<Vertex*>(buffers[g_vk.frame % FRAMES_IN_FLIGHT].map);
    std::copy_n(vertices, count, room + batch.first + batch.count);
    batch.count += count;
}

// Adds triangles that belong together.
template <typename Vertex> void add(Batch<Vertex>& batch, const Key& key, const Vertex* vertices, u32 count) {
    const VramRect box = box_around(vertices, count), drawn = box.clipped(g_vkdraw.area);
    g_vk_uploads.before_drawing_over(vk_wide_drawn_over(box));
    need_room(batch, count);
    if (!key.goes_with(batch.key)) flush(batch);
    const auto keeps_order = [&] {
        for (u32 i = 0; i < count; i += 3)
            if (!batch.order.add(vertices + i)) return false;
        return true;
    };
    const bool two_passes = batch.kind == DRAW_TEXTURED && TwoPassTriangles::needed(key.blending, key.mask_set, key.mask_check);
    if (two_passes && !keeps_order()) {
        flush(batch);
        keeps_order();
    }
    if (!batch.count || key.blending != BLEND_NONE) batch.key = key;
    put_behind(batch, vertices, count);
    batch.box.add(box);
    note_drawn(drawn);
}

Key key_now(bool textured) {
    const DrawState& d = g_vkdraw;
    const bool is_backdrop = g_wide_rules.stretch && g_wide_rules.backdrop && wide_width() && !d.has_position;
    const BatchBlending blending = blending_of(d.semi ? d.semi_mode : -1);
    return {blending, d.mask_set, d.mask_check, textured && d.filter, is_backdrop, g_wide_rules.shift};
}
u8 semi_now() { return g_vkdraw.semi ? u8(g_vkdraw.semi_mode + 1) : 0; }

void forget_precise() { g_vkdraw.has_position = g_vkdraw.has_weight = false; }

// --- Without textures ---

VulkanFlatVertex flat_vertex(float x, float y, u16 color, bool shaded = false) {
    const auto channel = [&](int shift) { return float(color >> shift & 31) * color_step(); };
    return {x, y, {channel(0), channel(5), channel(10), g_vkdraw.mask_set ? 1.0f : 0}, semi_now(), shaded && g_vkdraw.dither};
}

void add_flat(const VulkanFlatVertex* vertices, u32 count, Reach reach = EVERYWHERE) {
    flush(s_textured);
    Key key = key_now(false);
    key.reach = reach;
    add(s_flat, key, vertices, count);
}

void add_flat_rect(int x, int y, int w, int h, u16 color, Reach reach) {
    const auto at = [&](int dx, int dy) { return flat_vertex(float(x + dx), float(y + dy), color); };
    const VulkanFlatVertex v[] = {at(0, 0), at(w, 0), at(0, h), at(w, 0), at(0, h), at(w, h)};
    add_flat(v, 6, reach);
}

void add_flat_triangle(VulkanFlatVertex v[3]) {
    for (int i = 0; g_vkdraw.has_position && i < 3; i++) v[i].x = g_vkdraw.x[i], v[i].y = g_vkdraw.y[i];
    forget_precise();
    add_flat(v, 3);
}

void add_line(int x0, int y0, u16 c0, int x1, int y1, u16 c1) {
    VulkanFlatVertex v[12];
    std::ranges::transform(line_triangles(x0, y0, x1, y1), v, [&](const LineCorner& corner) {
        return flat_vertex(corner.x, corner.y, corner.has_second_color ? c1 : c0, c0 != c1);
    });
    add_flat(v, 12);
}

// --- With textures ---

struct Corner {
    int x, y, u, v;
    u32 color; // 24 bits
};

struct Texture {
    u16 clut_x, clut_y, page;
    bool raw;
};

// As triangle_texels() wants it.
int texel_scale() { return g_vkdraw.filter || g_vkdraw.has_position ? 0 : g_vk.scale; }
float filter_to_middle() { return g_vkdraw.filter ? 0.5f / float(g_vk.scale) : 0; }

void add_textured(const Corner* corners, u32 count, const Texture& t, const ShownTexels& shown) {
    flush(s_flat);
    const DrawState& d = g_vkdraw;
    const TextureLimits& limits = shown.limits;
    const TexelsMoved moved =
        refresh_textures(texels_shown(t.page, limits, d.window), palette_shown(t.page, t.clut_x, t.clut_y));
    const u16 source[] = {u16((t.page & 15) * 64 + moved.texels.right), u16((t.page >> 4 & 1) * 256 + moved.texels.down),
                          u16(t.clut_x + moved.palette.right), u16(t.clut_y + moved.palette.down)};
    const bool squeezed = t.page & TEXPAGE_SQUEEZED && !d.filter;
    VulkanTexturedVertex v[6];
    for (u32 i = 0; i < count; i++) {
        const Corner& c = corners[i];
        const bool precise = d.has_position && count == 3;
        v[i] = {
            precise ? d.x[i] : float(c.x),
            precise ? d.y[i] : float(c.y),
            float(c.u) + shown.shift_u,
            float(c.v) + shown.shift_v,
            {u8(c.color), u8(c.color >> 8), u8(c.color >> 16), 255},
            {source[0], source[1], source[2], source[3]},
            {i16(limits.u_min), i16(limits.v_min), i16(limits.u_max), i16(limits.v_max)},
            {u8(std::min(t.page >> 7 & 3, 2)), t.raw, semi_now(), u8((d.dither && !t.raw && count == 3) | (squeezed ? 2 : 0))},
            d.window,
            d.has_weight && count == 3 ? d.weight[i] : 0};
    }
    Key key = key_now(true);
    key.filter |= squeezed;
    add(s_textured, key, v, count);
}

void add_textured_triangle(const Corner c[3], const Texture& t) {
    const int x[] = {c[0].x, c[1].x, c[2].x}, y[] = {c[0].y, c[1].y, c[2].y};
    const int u[] = {c[0].u, c[1].u, c[2].u}, v[] = {c[0].v, c[1].v, c[2].v};
    add_textured(c, 3, t,
                 triangle_texels(x, y, u, v, g_vkdraw.has_weight, texel_scale(), filter_to_middle(), t.page & TEXPAGE_UPRIGHT));
    forget_precise();
}

template <typename Card, typename Software> void draw_both(Card card, Software software) {
    if (g_vk.ready) card();
    software();
}

} // namespace

void flush_triangles() {
    flush(s_textured);
    flush(s_flat);
}

void flush_batches() {
    flush_triangles();
    vk_make_copies();
}

bool textured_batch_waits() { return s_textured.count > 0; }

u32 add_rects(const std::vector<VramRect>& rects) {
    need_room(s_flat, u32(rects.size()) * 6);
    const u32 first = s_flat.first;
    for (const VramRect& r : rects) {
        const auto at = [](int x, int y) { return flat_vertex(float(x), float(y), 0); };
        const VulkanFlatVertex a = at(r.x0, r.y0), b = at(r.x1 + 1, r.y0), c = at(r.x0, r.y1 + 1), d = at(r.x1 + 1, r.y1 + 1);
        const VulkanFlatVertex quad[] = {a, b, c, b, c, d};
        put_behind(s_flat, quad, 6);
    }
    s_flat.first += std::exchange(s_flat.count, 0);
    return first;
}

bool draw_what_waits() {
    const auto waiting = std::exchange(s_waiting, {});
    for (const auto& [target, d] : waiting) {
        g_vk.perf.wide++;
        draw(target, d);
    }
    return !waiting.empty();
}

void forget_vertices() { s_flat.first = s_textured.first = 0; }

// --- Settings ---

void vkb_set_draw_area(int x1, int y1, int x2, int y2) {
    const VramRect area = {x1, y1, x2, y2};
    if (area != g_vkdraw.area) flush_batches();
    g_vkdraw.area = area;
    sw_set_draw_area(x1, y1, x2, y2);
}
void vkb_set_semi_transparency(int enabled, int mode) {
    g_vkdraw.semi = enabled != 0;
    g_vkdraw.semi_mode = mode & 3;
    sw_set_semi_transparency(enabled, mode);
}
void vkb_set_dither(int enable) { g_vkdraw.dither = enable != 0; }
void vkb_set_mask_bits(int set_mask, int check_mask) {
    g_vkdraw.mask_set = set_mask != 0;
    g_vkdraw.mask_check = check_mask != 0;
    sw_set_mask_bits(set_mask, check_mask);
}
void vkb_set_texture_window(u32 word) {
    g_vkdraw.window = word & 0xFFFFF;
    sw_set_texture_window(word);
}
void vkb_set_color_modulation(u8 r, u8 g, u8 b, int raw) {
    g_vkdraw.red = r, g_vkdraw.green = g, g_vkdraw.blue = b;
    g_vkdraw.raw_texture = raw != 0;
    sw_set_color_modulation(r, g, b, raw);
}
int vkb_set_texture_filter(int mode) { return g_vkdraw.filter = mode != 0; }
int vkb_texture_filter() { return g_vkdraw.filter; }
void vk_renderer_set_accurate_blending(int on) {
    flush_batches();
    g_vkdraw.accurate = on != 0;
}
void vkb_set_precise_triangle(int enable, i32 x0, i32 y0, i32 x1, i32 y1, i32 x2, i32 y2) {
    const i32 x[] = {x0, x1, x2}, y[] = {y0, y1, y2};
    g_vkdraw.has_position = enable != 0;
    for (int i = 0; i < 3; i++) g_vkdraw.x[i] = float(x[i]) / 65536, g_vkdraw.y[i] = float(y[i]) / 65536;
}
void vkb_set_perspective_triangle(int enable, float w0, float w1, float w2) {
    const float w[] = {w0, w1, w2};
    std::copy_n(w, 3, g_vkdraw.weight);
    g_vkdraw.has_weight = enable && w0 > 0 && w1 > 0 && w2 > 0;
}

// --- Primitives ---

void vkb_draw_gouraud_triangle(int x0, int y0, u16 c0, int x1, int y1, u16 c1, int x2, int y2, u16 c2) {
    draw_both(
        [&] {
            VulkanFlatVertex v[] = {flat_vertex(float(x0), float(y0), c0, true), flat_vertex(float(x1), float(y1), c1, true),
                                    flat_vertex(float(x2), float(y2), c2, true)};
            add_flat_triangle(v);
        },
        [&] { sw_draw_gouraud_triangle(x0, y0, c0, x1, y1, c1, x2, y2, c2); });
}

void vkb_draw_flat_triangle(int x0, int y0, int x1, int y1, int x2, int y2, u16 color) {
    draw_both(
        [&] {
            VulkanFlatVertex v[] = {flat_vertex(float(x0), float(y0), color), flat_vertex(float(x1), float(y1), color),
                                    flat_vertex(float(x2), float(y2), color)};
            add_flat_triangle(v);
        },
        [&] { sw_draw_flat_triangle(x0, y0, x1, y1, x2, y2, color); });
}

void vkb_draw_flat_rect(int x, int y, int w, int h, u16 color) {
    draw_both(
        [&] {
            if (w <= 0 || h <= 0) return;
            if (!vk_wide_covered_by(x, w)) return add_flat_rect(x, y, w, h, color, EVERYWHERE);
            add_flat_rect(x, y, w, h, color, NOT_WIDE);
            add_flat_rect(-wide_target().shift, y, wide_width(), h, color, ONLY_WIDE);
        },
        [&] { sw_draw_flat_rect(x, y, w, h, color); });
}

void vkb_draw_line(int x0, int y0, int x1, int y1, u16 color) {
    draw_both([&] { add_line(x0, y0, color, x1, y1, color); }, [&] { sw_draw_line(x0, y0, x1, y1, color); });
}
void vkb_draw_shaded_line(int x0, int y0, u16 c0, int x1, int y1, u16 c1) {
    draw_both([&] { add_line(x0, y0, c0, x1, y1, c1); }, [&] { sw_draw_shaded_line(x0, y0, c0, x1, y1, c1); });
}

static u32 modulation() { return u32(g_vkdraw.red | g_vkdraw.green << 8 | g_vkdraw.blue << 16); }

void vkb_draw_textured_triangle(int x0, int y0, int u0, int v0, int x1, int y1, int u1, int v1, int x2, int y2, int u2, int v2,
                                u16 clut_x, u16 clut_y, u16 texpage) {
    draw_both(
        [&] {
            const u32 c = modulation();
            const Corner corners[] = {{x0, y0, u0, v0, c}, {x1, y1, u1, v1, c}, {x2, y2, u2, v2, c}};
            add_textured_triangle(corners, {clut_x, clut_y, texpage, g_vkdraw.raw_texture});
        },
        [&] { sw_draw_textured_triangle(x0, y0, u0, v0, x1, y1, u1, v1, x2, y2, u2, v2, clut_x, clut_y, texpage); });
}

void vkb_draw_shaded_textured_triangle(int x0, int y0, int u0, int v0, u32 c0, int x1, int y1, int u1, int v1, u32 c1, int x2,
                                       int y2, int u2, int v2, u32 c2, u16 clut_x, u16 clut_y, u16 texpage, int raw) {
    draw_both(
        [&] {
            const Corner corners[] = {{x0, y0, u0, v0, c0}, {x1, y1, u1, v1, c1}, {x2, y2, u2, v2, c2}};
            add_textured_triangle(corners, {clut_x, clut_y, texpage, raw != 0});
        },
        [&] {
            sw_draw_shaded_textured_triangle(x0, y0, u0, v0, c0, x1, y1, u1, v1, c1, x2, y2, u2, v2, c2, clut_x, clut_y,
                                             texpage, raw);
        });
}

void vkb_draw_textured_rect_scaled(int x, int y, int w, int h, int u0, int v0, int u1, int v1, u16 clut_x, u16 clut_y,
                                   u16 texpage) {
    draw_both(
        [&] {
            if (w <= 0 || h <= 0) return;
            const u32 c = modulation();
            const Corner a = {x, y, u0, v0, c}, b = {x + w, y, u1, v0, c}, e = {x, y + h, u0, v1, c},
                         f = {x + w, y + h, u1, v1, c};
            const Corner corners[] = {a, b, e, b, e, f};
            add_textured(corners, 6, {clut_x, clut_y, texpage, g_vkdraw.raw_texture},
                         rect_texels(w, h, u0, v0, u1, v1, texel_scale(), filter_to_middle()));
        },
        [&] { sw_draw_textured_rect_scaled(x, y, w, h, u0, v0, u1, v1, clut_x, clut_y, texpage); });
}

void vkb_draw_textured_rect(int x, int y, int w, int h, int u0, int v0, u16 clut_x, u16 clut_y, u16 texpage) {
    vkb_draw_textured_rect_scaled(x, y, w, h, u0, v0, u0 + w, v0 + h, clut_x, clut_y, texpage);
}
