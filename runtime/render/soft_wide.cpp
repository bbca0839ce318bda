// Wide surfaces are canvases that are wider than the console's picture. There is one for each display buffer. Everything is
// drawn into them a second time, so that they show what lies beyond the 4:3 picture.
#include "runtime/render/soft_local.h"
#include "runtime/render/wide_rules.h"

#include <cstdlib>
#include <utility>

WideRules g_wide_rules;

namespace {

struct WideSurface {
    u16* pixels;
    int key; // first column of the display buffer in VRAM
};

} // namespace

static struct : WideLayout {
    WideSurface surfaces[4];
    u16* current;
    bool showed_vram; // result of shows_vram() at the last call of sw_wide_set_target
} s_wide;

static int stride() { return (s_wide.width * g_soft.scale + int(BLOCK) - 1) / int(BLOCK) * int(BLOCK); }
static int rows() { return VRAM_H * g_soft.scale; }
static bool shows_vram() { return s_wide.shows_vram(g_wide_rules); }

// Copies a rectangle of VRAM's picture into a wide surface.
static void copy_vram(const WideSurface& surface, const VramRect& rect) {
    const int s = g_soft.scale;
    const u16* vram = g_soft.hires ? g_soft.hires : g_soft.vram;
    s_wide.at(surface.key).each_piece(rect, [&](const VramRect& part, int column) {
        for (int row = part.y0 * s; row < (part.y1 + 1) * s; row++)
            std::copy_n(vram + size_t(row) * VRAM_W * size_t(s) + part.x0 * s, part.width() * s,
                        surface.pixels + size_t(row) * size_t(stride()) + column * s);
    });
}

static WideSurface* find_surface(int key) {
    for (WideSurface& surface : s_wide.surfaces)
        if (surface.pixels && surface.key == key) return &surface;
    return nullptr;
}

// Returns the surface of a display buffer, and creates it if necessary. Returns null if all four surfaces belong to other
// buffers, because a buffer never loses its surface.
static WideSurface* surface_for(int key) {
    if (s_wide.width <= 0) return nullptr;
    if (WideSurface* found = find_surface(key)) return found;
    for (WideSurface& surface : s_wide.surfaces) {
        if (surface.pixels) continue;
        surface.pixels = static_cast<u16*>(std::calloc(size_t(stride()) * rows(), sizeof(u16)));
        surface.key = key;
        if (!surface.pixels) return nullptr;
        if (!shows_vram()) copy_vram(surface, ALL_VRAM);
        return &surface;
    }
    return nullptr;
}

void soft_wide_free() {
    for (WideSurface& surface : s_wide.surfaces) {
        std::free(surface.pixels);
        surface.pixels = nullptr;
    }
    s_wide.current = nullptr;
}

bool soft_wide_canvas(const VramRect& area, Canvas* out) {
    if (!s_wide.current) return false;
    const int s = g_soft.scale;
    const VramRect drawn = s_wide.drawn(area);
    *out = {.kind = Canvas::WIDE,
            .pixels = s_wide.current,
            .stride = stride(),
            .scale = s,
            .shift = s_wide.offset() + g_wide_rules.shift,
            .x1 = drawn.x0 * s,
            .y1 = drawn.y0 * s,
            .x2 = (drawn.x1 + 1) * s - 1,
            .y2 = (drawn.y1 + 1) * s - 1};
    if (g_wide_rules.stretch && g_wide_rules.backdrop) {
        out->stretch = s_wide.stretch(g_wide_rules);
        out->center = int(s_wide.middle());
    }
    return true;
}

bool soft_covers_wide(int x, int w) { return s_wide.covered_by(x, w, g_wide_rules); }

// --- Operations ---

void sw_wide_configure(int width, int margin) {
    width = std::clamp(width, 0, VRAM_W); // a row buffer has no room for more
    if (width != s_wide.width) soft_wide_free();
    s_wide.width = width;
    s_wide.margin = width ? margin : 0;
}

int sw_wide_width() { return s_wide.width; }

void sw_wide_set_view(int enabled, int shift, int pad_left, int pad_right) {
    s_wide.view = wide_view(enabled, shift, pad_left, pad_right);
}

void* sw_wide_set_target(int key) {
    if (s_wide.width <= 0) return nullptr;
    if (std::exchange(s_wide.showed_vram, shows_vram()) && !s_wide.showed_vram)
        soft_wide_note_vram(0, 0, VRAM_W, VRAM_H); // the middle is drawn separately from now on, and starts as a copy of VRAM
    const WideSurface* surface = surface_for(key);
    s_wide.current = surface ? surface->pixels : nullptr;
    s_wide.key = key;
    return s_wide.current;
}

void sw_wide_disable_target() { s_wide.current = nullptr; }

static void clear_columns(const WideSurface& surface, int y, int h, int x0, int x1, u16 color) {
    const int s = g_soft.scale, end = std::min(rows(), (y + h) * s);
    for (int row = std::max(0, y * s); row < end; row++)
        std::fill(surface.pixels + size_t(row) * stride() + x0, surface.pixels + size_t(row) * stride() + x1, color);
}

void sw_wide_clear(int key, int y, int h, u16 color) {
    if (const WideSurface* surface = surface_for(key)) clear_columns(*surface, y, h, 0, s_wide.width * g_soft.scale, color);
}

void sw_wide_clear_margins(int key, int y, int h, u16 color, int sides) {
    const WideSurface* surface = surface_for(key);
    const int s = g_soft.scale;
    if (!surface || s_wide.margin <= 0 || s_wide.inner() <= 0) return;
    if (sides & 1) clear_columns(*surface, y, h, 0, s_wide.margin * s, color);
    if (sides & 2) clear_columns(*surface, y, h, (s_wide.width - s_wide.margin) * s, s_wide.width * s, color);
}

void soft_wide_note_vram(int x, int y, int w, int h) {
    // Without wide surfaces, this runs on the render thread. The rules must not be read there, because they may be changing.
    if (!s_wide.surfaces[0].pixels || shows_vram()) return;
    for (const WideSurface& surface : s_wide.surfaces)
        if (surface.pixels) each_part(x, y, w, h, [&](const VramRect& part) { copy_vram(surface, part); });
}

u32 sw_render_wide_display(u32* out, u32 pitch, int key, int y, int h) {
    const WideSurface* surface = find_surface(key);
    const int s = g_soft.scale, width = s_wide.width * s;
    if (!surface || h <= 0 || pitch != u32(width) * sizeof(u32)) return 0;
    if (shows_vram()) copy_vram(*surface, vram_rect(0, y, VRAM_W, h));
    for (int i = 0; i < h * s; i++) {
        const u16* row = surface->pixels + size_t(std::clamp(y * s + i, 0, rows() - 1)) * stride();
        for (int j = 0; j < width; j++) out[j] = scanout_color(row[j]);
        out = reinterpret_cast<u32*>(reinterpret_cast<u8*>(out) + pitch);
    }
    return u32(width) * u32(h * s);
}

u32 sw_wide_dump_full(u32* out, u32 capacity, int* width, int* height, int key) {
    const int w = s_wide.width * g_soft.scale;
    if (!find_surface(key) || capacity < u32(w) * u32(rows())) return 0;
    if (width) *width = w;
    if (height) *height = rows();
    const u32 count = sw_render_wide_display(out, u32(w) * sizeof(u32), key, 0, VRAM_H);
    const WideSurface* surface = find_surface(key);
    for (int y = 0; y < rows(); y++)
        for (int x = 0; x < w; x++)
            if (!(surface->pixels[size_t(y) * stride() + size_t(x)] & MASK_BIT))
                out[size_t(y) * size_t(w) + size_t(x)] &= 0xFFFFFF;
    return count;
}

// Draws a rectangle that shows part of another display buffer's wide surface. This is for guests that use another buffer's
// picture as a texture.
void sw_wide_feedback_rect(int key, int sx, int sy, const GpuShape& rect) {
    const WideSurface* source = find_surface(key);
    Canvas canvas;
    if (!source || !soft_wide_canvas(rect.rules.area, &canvas) || source->pixels == canvas.pixels) return;

    const GpuCorner &first = rect.corner[0], &beyond = rect.corner[1];
    const int s = g_soft.scale, source_width = s_wide.width * s, w = beyond.x - first.x, h = beyond.y - first.y;
    const int source_x = (sx + s_wide.at(key).offset()) * s, x = canvas.map_x(first.x), y = canvas.map_y(first.y);
    const int blending = rect.rules.blending;
    for (int i = std::max(0, canvas.y1 - y); i < h * s && y + i <= canvas.y2; i++) {
        const int source_row = sy * s + i;
        if (source_row < 0 || source_row >= rows()) continue;
        const u16* from = source->pixels + size_t(source_row) * stride();
        u16* to = canvas.pixels + size_t(y + i) * stride();
        for (int k = std::max(0, canvas.x1 - x); k < w * s && x + k <= canvas.x2; k++) {
            const int column = source_x + k;
            if (column < 0 || column >= source_width || from[column] == 0) continue;
            const u32 back = to[x + k];
            if (rect.rules.mask.check && (back & MASK_BIT)) continue;
            u32 color = rect.raw ? from[column] & 0x7FFF : modulate_color(from[column], first.color);
            if (blending >= 0) color = blend_colors<u32>(blending, back & 0x7FFF, color);
            to[x + k] = u16(color | MASK_BIT);
        }
    }
}
