// The Vulkan renderer: primitives become triangles in two batches, one with textures and one without. The software renderer
// draws each of them too, after the card had its turn.
#include "runtime/vulkan/vk_local.h"

#include "runtime/render/software.h"
#include "runtime/render/wide_rules.h"
#include "runtime/vulkan/vk_backend.h"

#include <cmath>

DrawState g_vkdraw;

namespace {

struct Key {
    int semi = -1; // or the blend mode
    bool mask_set, mask_check, filter, backdrop;
    i32 window[4];
    bool operator==(const Key&) const = default;
};

template <typename Vertex> struct Batch {
    u32 first, count; // in the frame's buffer
    Key key;
    std::vector<Rect> boxes; // where order matters between two passes
    static constexpr u32 CAPACITY = sizeof(Vertex) == sizeof(FlatVertex) ? FLAT_VERTICES : TEXTURED_VERTICES;
};
Batch<FlatVertex> s_flat;
Batch<TexturedVertex> s_textured;

void draw_into(const WideTarget& target, PipelineKind kind, u32 first, u32 count, const Key& key) {
    Surface& surface = *target.surface;
    const Rect& visible = target.area;
    if (visible.empty()) return;
    if (key.mask_check) refresh_mask_stencil(surface);
    begin_surface(surface, visible);
    const VkCommandBuffer cb = vk_commands();
    const u32 slot = g_vk.frame % FRAMES_IN_FLIGHT;
    const VkDeviceSize offset = 0;
    p_vkCmdBindVertexBuffers(cb, 0, 1, kind == DRAW_FLAT ? &g_targets.flat[slot].buffer : &g_targets.textured[slot].buffer,
                             &offset);
    p_vkCmdBindDescriptorSets(cb, VK_PIPELINE_BIND_POINT_GRAPHICS, g_targets.draw_layout, 0, 1, &g_targets.raw_set, 0, nullptr);
    p_vkCmdSetStencilReference(cb, VK_STENCIL_FACE_FRONT_AND_BACK, !key.mask_check && key.mask_set);
    DrawPush push = {pixel_bias(),
                     float(target.shift),
                     float(surface.columns) / 2,
                     0,
                     {},
                     {},
                     key.mask_set,
                     key.filter,
                     key.backdrop ? target.widen : 0,
                     target.center};
    std::copy_n(key.window, 4, push.window);
    const MaskTest mask = !key.mask_check ? MASK_WRITE : key.mask_set ? MASK_TEST_AND_SET : MASK_TEST;
    const auto pass = [&](int texels, int semi) {
        push.pass = texels;
        p_vkCmdBindPipeline(cb, VK_PIPELINE_BIND_POINT_GRAPHICS, get_pipeline(kind, semi, mask, false));
        p_vkCmdPushConstants(cb, g_targets.draw_layout, VK_SHADER_STAGE_VERTEX_BIT | VK_SHADER_STAGE_FRAGMENT_BIT, 0,
                             sizeof push, &push);
        p_vkCmdDraw(cb, count, 1, first, 0);
    };
    if (kind == DRAW_TEXTURED && key.semi >= 0) {
        pass(1, 0); // texels without the mask bit are never transparent
        pass(2, key.semi + 1);
    } else {
        pass(0, key.semi + 1);
    }
    end_surface();
    if (kind == DRAW_TEXTURED && !key.mask_set) surface.mask_behind = true; // the texels' own bits
}

template <typename Vertex> void flush(Batch<Vertex>& batch, PipelineKind kind) {
    if (!batch.count) return;
    const u32 first = batch.first, count = batch.count;
    batch.first += count;
    batch.count = 0;
    batch.boxes.clear();
    (kind == DRAW_FLAT ? g_vk.perf.geo : g_vk.perf.tex)++;
    draw_into({&g_targets.vram, 0, g_vkdraw.area, 0, 0}, kind, first, count, batch.key);
    const WideTarget wide = wide_target();
    if (!wide.surface) return;
    g_vk.perf.wide++;
    draw_into(wide, kind, first, count, batch.key);
}

// Room for a primitive's vertices, behind those that are pending.
template <typename Vertex> Vertex* add(Batch<Vertex>& batch, PipelineKind kind, const Key& key, u32 count, const Rect& box) {
    const bool order_matters = kind == DRAW_TEXTURED && (key.semi >= 0 || key.mask_check);
    bool ends = batch.count && !(batch.key == key);
    if (order_matters) {
        ends |= batch.boxes.size() == 64;
        for (const Rect& other : batch.boxes) ends |= other.meets(box);
    }
    if (ends) flush(batch, kind);
    vk_commands();
    if (batch.first + batch.count + count > Batch<Vertex>::CAPACITY) {
        flush_batches();
        vk_submit_and_wait();
        vk_commands();
    }
    batch.key = key;
    if (order_matters) batch.boxes.push_back(box);
    const u32 slot = g_vk.frame % FRAMES_IN_FLIGHT, at = batch.first + batch.count;
    batch.count += count;
    return static_cast<Vertex*>((kind == DRAW_FLAT ? g_targets.flat[slot] : g_targets.textured[slot]).map) + at;
}

template <typename Vertex> Rect box_around(const Vertex* v, u32 count) {
    float x0 = v->x, y0 = v->y, x1 = x0, y1 = y0;
    for (u32 i = 1; i < count; i++) {
        x0 = std::min(x0, v[i].x), x1 = std::max(x1, v[i].x);
        y0 = std::min(y0, v[i].y), y1 = std::max(y1, v[i].y);
    }
    return Rect{int(std::floor(x0)), int(std::floor(y0)), int(std::ceil(x1)), int(std::ceil(y1))}.clipped(g_vkdraw.area);
}

Key key_now(bool textured) {
    const DrawState& d = g_vkdraw;
    const bool is_backdrop = g_wide_rules.stretch && g_wide_rules.backdrop && wide_width() && !d.has_position;
    Key key = {d.semi ? d.semi_mode : -1, d.mask_set, d.mask_check, textured && d.filter, is_backdrop, {}};
    if (textured) std::copy_n(d.window, 4, key.window);
    return key;
}

void forget_precise() { g_vkdraw.has_position = g_vkdraw.has_weight = false; }

// --- Without textures ---

FlatVertex flat_vertex(float x, float y, u16 color) {
    const auto channel = [&](int shift) { return float(color >> shift & 31) / 31; };
    return {x, y, {channel(0), channel(5), channel(10), g_vkdraw.mask_set ? 1.0f : 0}};
}

void add_flat(const FlatVertex* vertices, u32 count) {
    vk_flush_cpu_upload();
    flush(s_textured, DRAW_TEXTURED);
    const Rect box = box_around(vertices, count);
    std::copy_n(vertices, count, add(s_flat, DRAW_FLAT, key_now(false), count, box));
    note_drawn(box);
}

void add_flat_triangle(FlatVertex v[3]) {
    for (int i = 0; g_vkdraw.has_position && i < 3; i++) v[i].x = g_vkdraw.x[i], v[i].y = g_vkdraw.y[i];
    forget_precise();
    add_flat(v, 3);
}

// A band one of the console's pixels high (or wide, for steep lines) along the line, which covers the corners of just those
// pixels that the console steps through.
void add_line(int x0, int y0, u16 c0, int x1, int y1, u16 c1) {
    const float dx = float(x1 - x0), dy = float(y1 - y0);
    const bool steep = std::abs(dy) > std::abs(dx);
    const float along = steep ? dy : dx, across = steep ? dx : dy;
    const float slope = along != 0 ? across / along : 0, forward = along < 0 ? -0.5f : 0.5f;
    // The middle of the band within a pixel. Halfway between two pixels, the console has already stepped.
    const float middle = across == 0 ? 0.5f : across > 0 ? 1.0f / 32 : 0;
    const auto corner = [&](int x, int y, u16 color, float outward, float side) {
        const float reached = 0.5f + outward, aside = middle + side + slope * reached;
        return steep ? flat_vertex(float(x) + aside, float(y) + reached, color)
                     : flat_vertex(float(x) + reached, float(y) + aside, color);
    };
    const FlatVertex a = corner(x0, y0, c0, -forward, -0.5f), b = corner(x1, y1, c1, forward, -0.5f),
                     c = corner(x0, y0, c0, -forward, 0.5f), d = corner(x1, y1, c1, forward, 0.5f);
    const FlatVertex quad[] = {a, b, c, b, c, d};
    add_flat(quad, 6);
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

// The card looks a 64th of a pixel behind a pixel's corner. Texels that run backwards change on the corner's other side.
float texel_shift(double right, double down) {
    constexpr double HAIR = 1.0 / 4096;
    const double way = right == 0 ? down : down == 0 ? right : 0;
    return float((way < 0 ? 1 - HAIR : HAIR) - (right + down) / 64);
}

void refresh_what_it_shows(const Texture& t) {
    const int colors = std::min(t.page >> 7 & 3, 2), x = (t.page & 15) * 64, y = (t.page >> 4 & 1) * 256;
    constexpr int PAGE_WORDS[] = {64, 128, 256}, CLUT_WORDS[] = {16, 256, 0};
    const int end = x + PAGE_WORDS[colors];
    refresh_textures({x, y, end - 1, y + 255});
    if (end > int(VRAM_WIDTH)) refresh_textures({0, y, end - int(VRAM_WIDTH) - 1, y + 255});
    if (colors < 2) refresh_textures({t.clut_x, t.clut_y, t.clut_x + CLUT_WORDS[colors] - 1, t.clut_y});
}

void add_textured(const Corner* corners, u32 count, const Texture& t, const TextureLimits& limits, float shift_u,
                  float shift_v) {
    vk_flush_cpu_upload();
    flush(s_flat, DRAW_FLAT);
    refresh_what_it_shows(t);
    const DrawState& d = g_vkdraw;
    TexturedVertex v[6];
    for (u32 i = 0; i < count; i++) {
        const Corner& c = corners[i];
        const auto channel = [&](int shift) { return float(c.color >> shift & 255) / 255; };
        const bool precise = d.has_position && count == 3;
        v[i] = {precise ? d.x[i] : float(c.x),
                precise ? d.y[i] : float(c.y),
                float(c.u) + shift_u,
                float(c.v) + shift_v,
                {channel(0), channel(8), channel(16), 1},
                (t.page & 15) * 64,
                (t.page >> 4 & 1) * 256,
                t.clut_x,
                t.clut_y,
                std::min(t.page >> 7 & 3, 2),
                t.raw,
                {limits.u_min, limits.v_min, limits.u_max, limits.v_max},
                d.has_weight && count == 3 ? d.weight[i] : 0};
    }
    const Rect box = box_around(v, count);
    std::copy_n(v, count, add(s_textured, DRAW_TEXTURED, key_now(true), count, box));
    note_drawn(box);
}

void add_textured_triangle(const Corner c[3], const Texture& t) {
    const int x[] = {c[0].x, c[1].x, c[2].x}, y[] = {c[0].y, c[1].y, c[2].y};
    const int u[] = {c[0].u, c[1].u, c[2].u}, v[] = {c[0].v, c[1].v, c[2].v};
    const double area = double(x[1] - x[0]) * (y[2] - y[0]) - double(x[2] - x[0]) * (y[1] - y[0]);
    const auto shift = [&](const int* s) {
        if (area == 0 || g_vkdraw.has_weight) return 0.0f;
        const double right = double(s[0]) * (y[1] - y[2]) + double(s[1]) * (y[2] - y[0]) + double(s[2]) * (y[0] - y[1]);
        const double down = double(s[0]) * (x[2] - x[1]) + double(s[1]) * (x[0] - x[2]) + double(s[2]) * (x[1] - x[0]);
        return texel_shift(right / area, down / area);
    };
    add_textured(c, 3, t, sw_tri_uv_limits(x, y, u, v, g_vkdraw.has_weight), shift(u), shift(v));
    forget_precise();
}

template <typename Card, typename Software> void draw_both(Card card, Software software) {
    if (g_vk.ready) card();
    software();
}

} // namespace

void flush_batches() {
    flush(s_textured, DRAW_TEXTURED);
    flush(s_flat, DRAW_FLAT);
}

void forget_vertices() { s_flat.first = s_textured.first = 0; }

// --- Settings ---

void vkb_set_draw_area(int x1, int y1, int x2, int y2) {
    const Rect area = {x1, y1, x2, y2};
    const Rect& old = g_vkdraw.area;
    if (area.x0 != old.x0 || area.y0 != old.y0 || area.x1 != old.x1 || area.y1 != old.y1) flush_batches();
    g_vkdraw.area = area;
    sw_set_draw_area(x1, y1, x2, y2);
}
void vkb_set_semi_transparency(int enabled, int mode) {
    g_vkdraw.semi = enabled != 0;
    g_vkdraw.semi_mode = mode & 3;
    sw_set_semi_transparency(enabled, mode);
}
void vkb_set_mask_bits(int set_mask, int check_mask) {
    g_vkdraw.mask_set = set_mask != 0;
    g_vkdraw.mask_check = check_mask != 0;
    sw_set_mask_bits(set_mask, check_mask);
}
void vkb_set_texture_window(u32 word) {
    for (int i = 0; i < 4; i++) g_vkdraw.window[i] = i32(word >> 5 * i & 31);
    sw_set_texture_window(word);
}
void vkb_set_color_modulation(u8 r, u8 g, u8 b, int raw) {
    g_vkdraw.red = r, g_vkdraw.green = g, g_vkdraw.blue = b;
    g_vkdraw.raw_texture = raw != 0;
    sw_set_color_modulation(r, g, b, raw);
}
int vkb_set_texture_filter(int mode) { return g_vkdraw.filter = mode != 0; }
int vkb_texture_filter() { return g_vkdraw.filter; }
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
            FlatVertex v[] = {flat_vertex(float(x0), float(y0), c0), flat_vertex(float(x1), float(y1), c1),
                              flat_vertex(float(x2), float(y2), c2)};
            add_flat_triangle(v);
        },
        [&] { sw_draw_gouraud_triangle(x0, y0, c0, x1, y1, c1, x2, y2, c2); });
}

void vkb_draw_flat_triangle(int x0, int y0, int x1, int y1, int x2, int y2, u16 color) {
    draw_both(
        [&] {
            FlatVertex v[] = {flat_vertex(float(x0), float(y0), color), flat_vertex(float(x1), float(y1), color),
                              flat_vertex(float(x2), float(y2), color)};
            add_flat_triangle(v);
        },
        [&] { sw_draw_flat_triangle(x0, y0, x1, y1, x2, y2, color); });
}

void vkb_draw_flat_rect(int x, int y, int w, int h, u16 color) {
    draw_both(
        [&] {
            const auto at = [&](int dx, int dy) { return flat_vertex(float(x + dx), float(y + dy), color); };
            const FlatVertex v[] = {at(0, 0), at(w, 0), at(0, h), at(w, 0), at(0, h), at(w, h)};
            if (w > 0 && h > 0) add_flat(v, 6);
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
            add_textured(corners, 6, {clut_x, clut_y, texpage, g_vkdraw.raw_texture}, sw_rect_uv_limits(u0, v0, u1, v1),
                         texel_shift(double(u1 - u0) / w, 0), texel_shift(0, double(v1 - v0) / h));
        },
        [&] { sw_draw_textured_rect_scaled(x, y, w, h, u0, v0, u1, v1, clut_x, clut_y, texpage); });
}

void vkb_draw_textured_rect(int x, int y, int w, int h, int u0, int v0, u16 clut_x, u16 clut_y, u16 texpage) {
    vkb_draw_textured_rect_scaled(x, y, w, h, u0, v0, u0 + w, v0 + h, clut_x, clut_y, texpage);
}
