// Executes complete commands: drawing environment, fills and copies, lines and rectangles.
#include "runtime/core/interrupts.h"
#include "runtime/gpu/diagnostics.h"
#include "runtime/gpu/gpu_local.h"
#include "runtime/gpu/timeline.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

u32 draw_area_pixels(i32 left, i32 top, i32 right, i32 bottom) {
    const GpuState& g = g_gpu;
    i32 area_left = i32(g.draw_area_left), area_right = i32(g.draw_area_right);
    if (g_ws_on) draw_area_host_x_bounds(&area_left, &area_right);
    const i32 w = std::min(right, area_right) - std::max(left, area_left) + 1;
    const i32 h = std::min(bottom, i32(g.draw_area_bottom)) - std::max(top, i32(g.draw_area_top)) + 1;
    return w > 0 && h > 0 ? u32(w) * u32(h) : 0;
}

bool frame_has_room(u32 pixels) {
    // Largest number of pixels per frame. A console manages about one million.
    constexpr u32 MOST = 100'000'000;
    if (g_gpu.frame_pixels > MOST) return false;
    g_gpu.frame_pixels += pixels;
    return true;
}

GpuShape gpu_shape(GpuShape::Kind kind, const u32* words) {
    const GpuState& g = g_gpu;
    const u32 command = words[0];
    GpuShape shape;
    shape.kind = kind;
    shape.shaded = kind != GpuShape::RECTANGLE && (command >> 28 & 1);
    shape.textured = kind != GpuShape::LINE && (command >> 26 & 1);
    shape.raw = command >> 24 & 1;
    if (shape.textured) // the palette is in the same word as the first texel
        shape.texture = {u16(g.texpage()), u16((words[2] >> 16 & 63) * 16), u16(words[2] >> 22 & 511)};
    shape.rules.blending = command >> 25 & 1 ? int(g.semi_transparency) : -1;
    shape.rules.mask = g.mask_bits();
    const bool has_shades = shape.textured ? !shape.raw : shape.shaded; // set if colors are finer than the 5 bits of a channel
    shape.rules.dither = g.dither_enabled && (kind == GpuShape::LINE || (kind == GpuShape::TRIANGLE && has_shades));
    shape.rules.texture_window = g.texture_window_value;
    const auto row = [](u32 y) { return std::min(int(y), VRAM_H - 1); };
    shape.rules.area = {int(g.draw_area_left), row(g.draw_area_top), int(g.draw_area_right), row(g.draw_area_bottom)};
    shape.corner[0].color = command & 0xFFFFFF;
    return shape;
}

// --- Drawing environment ---

static void draw_area_changed() {
    split_trace_note_draw_area();
    if (g_ws_on) ws_nw_sync_target();
}

static void set_draw_mode(u32 word) {
    GpuState& g = g_gpu;
    g.set_texpage(word);
    g.dither_enabled = word >> 9 & 1;
    g.draw_to_display = word >> 10 & 1;
    g.texture_disable = word >> 11 & 1;
    g.flip_x = word >> 12 & 1;
    g.flip_y = word >> 13 & 1;
}

static void set_draw_offset(i32 x, i32 y) {
    GpuState& g = g_gpu;
    g.draw_offset_x = x;
    g.draw_offset_y = y;

    GpuDrawOffsets& seen = g.draw_offsets;
    seen.min = seen.count ? std::min(seen.min, y) : y;
    seen.max = seen.count ? std::max(seen.max, y) : y;
    seen.count++;
}

static void environment_command(u32 word) {
    GpuState& g = g_gpu;
    switch (word >> 24) {
    case 0xE1: set_draw_mode(word); break;
    case 0xE2: g.texture_window_value = word & 0xFFFFF; break;
    case 0xE3:
        g.draw_area_left = word & 0x3FF;
        g.draw_area_top = word >> 10 & 0x3FF;
        draw_area_changed();
        gpu_timeline_note(GPU_TIMELINE_DRAW_AREA, i32(g.draw_area_left), i32(g.draw_area_top));
        break;
    case 0xE4:
        g.draw_area_right = word & 0x3FF;
        g.draw_area_bottom = word >> 10 & 0x3FF;
        draw_area_changed();
        break;
    case 0xE5: set_draw_offset(sign_extend_11(word), sign_extend_11(word >> 11)); break;
    case 0xE6:
        g.set_mask_bit = word & 1;
        g.check_mask_bit = word >> 1 & 1;
        break;
    }
}

// --- Fill and copy: no offset, no drawing area ---

static void fill(const u32* words) {
    const i32 x = words[1] & 0x3F0, y = words[1] >> 16 & 0x1FF;
    const i32 w = ((words[2] & 0x3FF) + 15) & ~15, h = words[2] >> 16 & 0x1FF;
    if (!frame_has_room(u32(w * h))) return;
    gr_fill_rect(x, y, w, h, color15(words[0]));
    if (g_ws_on) ws_fill(x, y, h, color15(words[0]));
    gpu_timeline_note(GPU_TIMELINE_FILL, y << 16 | x, h << 16 | w);
}

static void copy(const u32* words) {
    const auto x = [&](int i) { return int(words[i] % VRAM_W); };
    const auto y = [&](int i) { return int((words[i] >> 16) % VRAM_H); };
    const int w = x(3) ? x(3) : VRAM_W, h = y(3) ? y(3) : VRAM_H;
    if (frame_has_room(u32(w * h))) gr_copy_rect(x(1), y(1), x(2), y(2), w, h, g_gpu.mask_bits());
}

// --- Lines ---

void gp0_draw_divider(const GpuShape& shape) {
    gr_wide_disable_target();
    gr_draw(shape);
    ws_nw_sync_target();
}

static void line(const u32* words) {
    GpuShape shape = gpu_shape(GpuShape::LINE, words);
    Vertex from = parse_vertex(words[1]), to = parse_vertex(words[shape.shaded ? 3 : 2]);
    if (std::abs(to.x - from.x) > MAX_PRIMITIVE_WIDTH || std::abs(to.y - from.y) > MAX_PRIMITIVE_HEIGHT) return;
    bool is_divider = false;
    if (g_ws_on) {
        const auto [top, bottom] = std::minmax(from.y, to.y);
        is_divider = !shape.shaded && from.x == to.x && ws_draws_divider(from.x, top, from.x + 1, bottom + 1);
        i32 x[] = {from.x, to.x}, y[] = {from.y, to.y};
        if (!is_divider) ws_place_line(x, y);
        from = {x[0], y[0]}, to = {x[1], y[1]};
    }
    from = with_offset(from), to = with_offset(to);
    shape.corner[0].x = from.x, shape.corner[0].y = from.y;
    shape.corner[1].x = to.x, shape.corner[1].y = to.y, shape.corner[1].color = words[2] & 0xFFFFFF;
    if (is_divider) return gp0_draw_divider(shape);
    const VramRect box = shape.box();
    if (draw_area_pixels(box.x0, box.y0, box.x1, box.y1) && frame_has_room(line_pixels(from, to))) gr_draw(shape);
}

// --- Rectangles ---

namespace {

struct Size {
    i32 w, h;
};

} // namespace

static Size rectangle_size(u32 kind, bool textured, u32 word) {
    static constexpr Size FIXED[] = {{0, 0}, {1, 1}, {8, 8}, {16, 16}};
    if (kind != 0) return FIXED[kind];
    if (textured) return {i32(word & 0x3FF), i32(word >> 16 & 0x1FF)};
    const u32 w = word & 0xFFFF, h = word >> 16;
    return {i32(std::min(w, 1023u)), i32(std::min(h, 511u))};
}

static void draw_host_sprite(const WideSprite& sprite, GpuShape shape) {
    constexpr int SIZE = 16;
    const GpuBackendExtras* const extras = gr_extras();
    if (sprite.bank && (!extras || !extras->select_texture_bank_live_clut(sprite.bank))) return;
    GpuCorner &first = shape.corner[0], &beyond = shape.corner[1];
    beyond.x = first.x + SIZE, beyond.y = first.y + SIZE;
    beyond.u = first.u + SIZE, beyond.v = first.v + SIZE;
    if (sprite.mirrored) std::swap(--first.u, --beyond.u);
    gr_draw(shape);
    if (sprite.bank) extras->select_texture_bank(0);
}

static void rectangle(const u32* words) {
    const GpuState& g = g_gpu;
    GpuShape shape = gpu_shape(GpuShape::RECTANGLE, words);
    GpuCorner &first = shape.corner[0], &beyond = shape.corner[1];
    const bool textured = shape.textured;
    const u32 kind = words[0] >> 27 & 3;
    const Vertex given = parse_vertex(words[1]);
    const Size size = rectangle_size(kind, textured, words[textured ? 3 : 2]);
    if (size.w <= 0 || size.h <= 0) return;
    const WideRect as_given = {given.x, given.y, size.w, size.h};
    WideRect placed = as_given;
    const bool is_divider =
        g_ws_on && !textured && kind == 0 && ws_draws_divider(given.x, given.y, given.x + size.w, given.y + size.h);
    if (g_ws_on && !is_divider) placed = ws_place_rect(as_given, textured, kind != 0);
    const Vertex at = with_offset({placed.x, placed.y});
    first.x = at.x, first.y = at.y, beyond.x = at.x + placed.w, beyond.y = at.y + placed.h;
    if (is_divider) return gp0_draw_divider(shape);
    const VramRect box = shape.box();
    const u32 pixels = draw_area_pixels(box.x0, box.y0, box.x1, box.y1);
    if (!pixels || !frame_has_room(pixels)) return;

    if (textured) {
        // A rectangle that is flipped horizontally always begins with an odd column.
        first.u = int((words[2] & 0xFF) | g.flip_x), first.v = int(words[2] >> 8 & 0xFF);
        beyond.u = first.u + size.w * g.texel_step_x(), beyond.v = first.v + size.h * g.texel_step_y();
        if (g_ws_host_packets && kind == 3)
            if (const WideSprite sprite = ws_host_sprite(); sprite.mirrored || sprite.bank)
                return draw_host_sprite(sprite, shape);
        if (g_ws_on && ws_draw_tiled_rect(shape)) return;
    }
    if (g_ws_on && gp0_draw_squeezed_rectangle(shape, as_given)) return;
    shape.squeezed = g_ws_on && g_ws_squeeze.is_on && (placed.w != size.w || placed.h != size.h);
    gr_draw(shape);
    if (g_ws_on && textured) ws_draw_rect_margins(shape);
}

// --- Interrupt ---

// Requests an interrupt, unless the guest still has to acknowledge the last one (GP1 02).
static void request_interrupt() {
    if (!std::exchange(g_gpu.irq1_flag, 1u)) psx_irq_raise(IRQ_GPU, 0);
}

// --- Dispatch ---

// Draws the current command. With two players, things that they share on the screen may have to be drawn once for each of them.
static void draw_copies(void (*draw)(const u32* words)) {
    const int copies = g_ws_on ? ws_ui_copies() : 1;
    for (int i = 0; i < copies; i++) {
        if (copies > 1) ws_choose_ui_copy(i);
        draw(g_gpu.gp0_cmd_buf);
    }
    if (copies > 1) ws_choose_ui_copy(-1);
}

void gp0_command_begins() {
    gpu_note_command(g_gpu.gp0_cmd_buf, g_gpu.gp0_words_collected, g_gpu.gp0_cmd_source_addr);
    if (g_ws_on || g_ws_census_on || g_ws_host_packets) ws_command_begins();
}

void gp0_execute_command() {
    const u32* words = g_gpu.gp0_cmd_buf;
    const u32 opcode = words[0] >> 24;
    gp0_command_begins();
    switch (opcode >> 5) {
    case 0:
        if (opcode == 0x02) fill(words);
        if (opcode == 0x1F) request_interrupt();
        break;
    case 1: draw_copies([](const u32*) { gp0_draw_polygon(); }); break;
    case 2: line(words); break;
    case 3: draw_copies(rectangle); break;
    case 4: copy(words); break;
    case 5: gp0_start_upload(); break;
    case 6: gp0_start_download(); break;
    case 7: environment_command(words[0]); break;
    }
}
