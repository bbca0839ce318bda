// Collects the Vulkan renderer's primitives as triangles in two batches, one textured and one untextured. The software renderer
// draws each primitive as well, after the card.
#include "runtime/vulkan/vk_local.h"

#include "runtime/render/software.h"
#include "runtime/render/wide_rules.h"
#include "runtime/vulkan/vk_backend.h"

#include <cmath>
#include <utility>

DrawState g_vkdraw;

namespace {

// Whether to draw into VRAM and the current wide surface, or only into one of them.
enum Reach { EVERYWHERE, NOT_WIDE, ONLY_WIDE };

struct Key {
    BatchBlending blending = BLEND_NONE;
    GpuMaskBits mask;
    bool filter, backdrop;
    int shift; // additional shift in wide surfaces
    Reach reach = EVERYWHERE;
    bool goes_with(const Key& o) const {
        return blend_together(blending, o.blending) && mask == o.mask && filter == o.filter && backdrop == o.backdrop &&
               shift == o.shift && reach == o.reach;
    }
};

struct Draw {
    PipelineKind kind;
    u32 first, count; // vertices in the frame's buffer
    Key key;
    VramRect box; // rectangle around the vertices
};
// Pending draws into wide surfaces. They are collected, because switching between surfaces is slow.
std::vector<std::pair<WideTarget, Draw>> s_waiting;

template <typename Vertex> struct Batch : Draw { TwoPassTriangles order; };
Batch<VulkanFlatVertex> s_flat = {{DRAW_FLAT, 0, 0, {}, {}}, {}};
Batch<VulkanTexturedVertex> s_textured = {{DRAW_TEXTURED, 0, 0, {}, {}}, {}};

void draw(const WideTarget& target, const Draw& d) {
    Surface& surface = *target.surface;
    const Key& key = d.key;
    if (key.mask.check) refresh_mask_stencil(surface);
    draw_into(surface, target.area);
    DrawPush push = push_for(surface);
    push.shift = float(target.shift);
    push.set_mask = key.mask.set;
    push.widen = key.backdrop ? target.widen : 0;
    push.center = target.center;
    const PipelineKind kind = key.filter ? DRAW_FILTERED : d.kind;
    const auto pass = [&](int texels, BatchBlending blending, bool leaves_mask, bool no_color = false) {
        push.pass = texels;
        use_pipeline(kind, blending, key.mask.check, leaves_mask, no_color);
        push_draw(push, d.first, d.count);
    };
    if (d.kind == DRAW_TEXTURED && key.blending == BLEND_SUBTRACT) {
        pass(1, BLEND_NONE, key.mask.set); // texels without the mask bit are always opaque
        pass(2, BLEND_SUBTRACT, true);
        return;
    }
    pass(0, key.blending, key.mask.set);
    if (d.kind == DRAW_FLAT || key.mask.set) return;
    if (key.mask.check) return pass(2, BLEND_NONE, true, true); // sets the mask bit wherever the texel has it
    const VramRect all = {0, d.box.y0, surface.columns - 1, d.box.y1};
    surface.mask_outdated.add((push.widen != 0 ? all : d.box.moved(target.shift, 0)).clipped(target.area));
}

template <typename Vertex> void flush(Batch<Vertex>& batch) {
    if (!batch.count) return;
    vk_make_copies(); // the pending copies came before this batch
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

template <typename Vertex> void append(Batch<Vertex>& batch, const Vertex* vertices, u32 count) {
    const VulkanBuffer* buffers = batch.kind == DRAW_FLAT ? g_vktargets.flat : g_vktargets.textured;
    auto* room = static_cast<Vertex*>(buffers[g_vk.frame % FRAMES_IN_FLIGHT].map);
    std::copy_n(vertices, count, room + batch.first + batch.count);
    batch.count += count;
}

// Adds one primitive's triangles.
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
    const bool two_passes = batch.kind == DRAW_TEXTURED && TwoPassTriangles::needed(key.blending, key.mask.set, key.mask.check);
    if (two_passes && !keeps_order()) {
        flush(batch);
        keeps_order();
    }
    if (!batch.count || key.blending != BLEND_NONE) batch.key = key;
    append(batch, vertices, count);
    batch.box.add(box);
    note_drawn(drawn);
}

Key key_of(const GpuShape& shape) {
    const bool is_backdrop = g_wide_rules.stretch && g_wide_rules.backdrop && wide_width();
    const bool filter = shape.textured && (g_vkdraw.filter || shape.squeezed);
    return {blending_of(shape.rules.blending), shape.rules.mask, filter, is_backdrop, g_wide_rules.shift};
}

// --- Without textures ---

VulkanFlatVertex flat_vertex(const GpuShape& shape, float x, float y, int corner = 0) {
    const u32 color = shape.color(corner);
    const auto channel = [&](int shift) {
        return shape.shaded || shape.rules.dither ? float(color >> shift & 255) / 255
                                                  : float(color >> shift >> 3 & 31) * color_step();
    };
    return {x,
            y,
            {channel(0), channel(8), channel(16), shape.rules.mask.set ? 1.0f : 0},
            u16(shape.rules.blending + 1),
            shape.rules.dither};
}

void add_flat(const GpuShape& shape, const VulkanFlatVertex* vertices, u32 count, Reach reach = EVERYWHERE) {
    flush(s_textured);
    Key key = key_of(shape);
    key.reach = reach;
    add(s_flat, key, vertices, count);
}

void add_flat_triangle(const GpuShape& shape) {
    VulkanFlatVertex v[3];
    for (int i = 0; i < 3; i++) v[i] = flat_vertex(shape, shape.place(i).x, shape.place(i).y, i);
    add_flat(shape, v, 3);
}

void add_flat_rect(const GpuShape& shape, int x, int w, Reach reach) {
    const int y = shape.corner[0].y, h = shape.corner[1].y - y;
    const auto at = [&](int dx, int dy) { return flat_vertex(shape, float(x + dx), float(y + dy)); };
    const VulkanFlatVertex v[] = {at(0, 0), at(w, 0), at(0, h), at(w, 0), at(0, h), at(w, h)};
    add_flat(shape, v, 6, reach);
}

void add_flat_rectangle(const GpuShape& shape) {
    const int x = shape.corner[0].x, w = shape.corner[1].x - x;
    if (!vk_wide_covered_by(x, w)) return add_flat_rect(shape, x, w, EVERYWHERE);
    add_flat_rect(shape, x, w, NOT_WIDE);
    add_flat_rect(shape, -wide_target().shift, wide_width(), ONLY_WIDE);
}

void add_line(const GpuShape& shape) {
    const GpuCorner &from = shape.corner[0], &to = shape.corner[1];
    VulkanFlatVertex v[12];
    std::ranges::transform(line_triangles(from.x, from.y, to.x, to.y), v, [&](const LineCorner& corner) {
        return flat_vertex(shape, corner.x, corner.y, corner.has_second_color);
    });
    add_flat(shape, v, 12);
}

// --- With textures ---

void add_textured(const GpuShape& shape) {
    flush(s_flat);
    const bool filter = g_vkdraw.filter, is_triangle = shape.kind == GpuShape::TRIANGLE;
    const ShownTexels shown = shown_texels(shape, g_vk.scale, filter ? BILINEAR : NO_FILTER);
    const TextureLimits& limits = shown.limits;
    const GpuTexture& t = shape.texture;
    const GpuRules& rules = shape.rules;
    const TexelsMoved moved = refresh_textures(texels_shown(t, limits, rules.texture_window), palette_shown(t));
    const bool squeezed = shape.squeezed && !filter;
    const auto vertex = [&](GpuShape::Place at, int u, int v, int corner) -> VulkanTexturedVertex {
        const u32 color = shape.color(corner);
        return {at.x,
                at.y,
                float(u) + shown.shift_u,
                float(v) + shown.shift_v,
                {u8(color), u8(color >> 8), u8(color >> 16), 255},
                {u16(t.page_x() + moved.texels.right), u16(t.page_y() + moved.texels.down), u16(t.clut_x + moved.palette.right),
                 u16(t.clut_y + moved.palette.down)},
                {i16(limits.u_min), i16(limits.v_min), i16(limits.u_max), i16(limits.v_max)},
                {u8(t.colors()), shape.raw, u8(rules.blending + 1), u8(rules.dither | squeezed << 1)},
                rules.texture_window,
                shape.perspective ? shape.corner[corner].weight : 0};
    };
    VulkanTexturedVertex v[6];
    if (is_triangle) {
        for (int i = 0; i < 3; i++) v[i] = vertex(shape.place(i), shape.corner[i].u, shape.corner[i].v, i);
    } else {
        const GpuCorner &first = shape.corner[0], &beyond = shape.corner[1];
        const auto at = [&](const GpuCorner& column, const GpuCorner& row) {
            return vertex({float(column.x), float(row.y)}, column.u, row.v, 0);
        };
        v[0] = at(first, first), v[1] = v[3] = at(beyond, first), v[2] = v[4] = at(first, beyond), v[5] = at(beyond, beyond);
    }
    add(s_textured, key_of(shape), v, is_triangle ? 3 : 6);
}

void add_shape(const GpuShape& shape) {
    if (shape.rules.area != g_vkdraw.area) flush_batches();
    g_vkdraw.area = shape.rules.area;
    if (shape.textured) return add_textured(shape);
    switch (shape.kind) {
    case GpuShape::TRIANGLE: return add_flat_triangle(shape);
    case GpuShape::RECTANGLE: return add_flat_rectangle(shape);
    case GpuShape::LINE: return add_line(shape);
    }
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
        const auto at = [](int x, int y) { return VulkanFlatVertex{float(x), float(y), {}, 0, 0}; };
        const VulkanFlatVertex a = at(r.x0, r.y0), b = at(r.x1 + 1, r.y0), c = at(r.x0, r.y1 + 1), d = at(r.x1 + 1, r.y1 + 1);
        const VulkanFlatVertex quad[] = {a, b, c, b, c, d};
        append(s_flat, quad, 6);
    }
    s_flat.first += std::exchange(s_flat.count, 0);
    return first;
}

bool draw_pending_wide() {
    const auto waiting = std::exchange(s_waiting, {});
    for (const auto& [target, d] : waiting) {
        g_vk.perf.wide++;
        draw(target, d);
    }
    return !waiting.empty();
}

void forget_vertices() { s_flat.first = s_textured.first = 0; }

void vkb_draw(const GpuShape& shape) {
    if (g_vk.ready) add_shape(shape);
    sw_draw(shape);
}

// --- Settings ---

int vkb_set_texture_filter(int mode) { return g_vkdraw.filter = mode != 0; }
int vkb_texture_filter() { return g_vkdraw.filter; }
void vk_renderer_set_accurate_blending(int on) {
    flush_batches();
    g_vkdraw.accurate = on != 0;
}
