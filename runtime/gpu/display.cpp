// Finds out where the displayed picture is in VRAM, and reads its pixels.
#include "runtime/gpu/display.h"

#include "common/log.h"
#include "platform/environment.h"
#include "runtime/gpu/gpu_local.h"
#include "runtime/gpu/screen_colors.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <span>
#include <utility>

// --- Geometry ---

namespace {

struct VideoStandard {
    i32 first_line, last_line; // the lines that a television shows
    i32 field_lines;
    i32 middle; // first plus last line of a centered picture
};

} // namespace
static constexpr VideoStandard NTSC = {16, 256, 240, 272}, PAL = {19, 307, 288, 326};
static const VideoStandard& video_standard() { return g_gpu.video_mode ? PAL : NTSC; }

static i32 display_width() {
    static constexpr i32 WIDTHS[] = {256, 320, 512, 640};
    const GpuState& g = g_gpu;
    if (g.h_display_x1 >= g.h_display_x2) return g.hres2 ? 368 : WIDTHS[g.hres1 & 3];
    const u32 width = ((g.h_display_x2 - g.h_display_x1) / dot_ticks() + 2) & ~3u;
    return i32(std::clamp(width, 4u, 640u));
}

// Returns how many lines of the picture belong to each line of a field. That is two only if the display is interlaced.
static i32 lines_per_scan() { return g_gpu.vres && g_gpu.vertical_interlace ? 2 : 1; }

static void vertical_geometry(GpuDisplayInfo* out) {
    const GpuState& g = g_gpu;
    const VideoStandard& standard = video_standard();
    const i32 fields = lines_per_scan();
    const i32 full = fields * standard.field_lines;
    const i32 y1 = i32(g.v_display_y1), y2 = i32(g.v_display_y2);
    if (y1 >= y2) {
        out->height = out->frame_height = 240 * fields;
        return;
    }
    const i32 start = std::clamp(y1, standard.first_line, standard.last_line);
    const i32 end = std::clamp(y2, standard.first_line, standard.last_line);
    if (end <= start) {
        out->frame_height = out->is_24bit ? full : 0;
        return;
    }
    const i32 lines = (end - start) * fields;
    out->pad_top = std::max(standard.first_line - y1, 0) * fields;
    out->center_offset = (start + end - standard.middle) / 2 * fields;
    if (!out->is_24bit) {
        out->height = out->frame_height = std::min(lines, VRAM_H);
        return;
    }
    out->frame_height = full;
    out->content_offset = std::min((start - standard.first_line) * fields, full);
    out->height = std::min(full - out->content_offset, lines);
}

static GpuDisplayInfo work_out_display_info() {
    GpuDisplayInfo info = {};
    info.x = i32(g_gpu.display_area_x);
    info.y = i32(g_gpu.display_area_y);
    info.width = display_width();
    info.is_24bit = i32(g_gpu.display_depth & 1);
    info.disabled = i32(g_gpu.display_disabled);
    vertical_geometry(&info);
    return info;
}

// The result is cached, because a wide picture asks for it several times for each primitive. Comparing the registers finds
// every change, however they were written.
void gpu_get_display_info(GpuDisplayInfo* out) {
    constexpr size_t FIRST = offsetof(GpuState, hres1), BEHIND = offsetof(GpuState, gpuread_latch);
    struct Latest {
        u8 registers[BEHIND - FIRST];
        bool is_known;
        GpuDisplayInfo info;
    };
    static thread_local Latest s_latest;
    const u8* registers = reinterpret_cast<const u8*>(&g_gpu) + FIRST;
    if (!s_latest.is_known || memcmp(s_latest.registers, registers, sizeof s_latest.registers) != 0) {
        memcpy(s_latest.registers, registers, sizeof s_latest.registers);
        s_latest.info = work_out_display_info();
        s_latest.is_known = true;
    }
    *out = s_latest.info;
}

GpuDisplayInfo gpu_get_shown_picture() {
    GpuDisplayInfo info;
    gpu_get_display_info(&info);
    info.y = (info.y + info.pad_top) % VRAM_H;
    info.frame_height = info.height;
    info.content_offset = info.pad_top = 0;
    return info;
}

constexpr i32 SCREEN_LINES = 240, SCREEN_TICKS = 2560, FIRST_TICK = 0x260;

ScreenPart gpu_display_screen_part() {
    const i32 x1 = i32(g_gpu.h_display_x1), x2 = i32(g_gpu.h_display_x2), fields = lines_per_scan();
    GpuDisplayInfo info;
    gpu_get_display_info(&info);
    // PAL has more lines than games need. A picture counts as centered if it is off center by no more than half of the spare
    // lines.
    const i32 lower = info.center_offset / fields, spare = (video_standard().field_lines - SCREEN_LINES) / 2;
    ScreenPart part = {info.height / fields, 0, lower - std::clamp(lower, -spare, spare), 0};
    if (x1 < x2) part.ticks = x2 - x1, part.right = (x1 + x2 - SCREEN_TICKS) / 2 - FIRST_TICK;
    return part;
}

// Returns the picture's place and size along one side of the screen. Televisions hid the outermost tenth, so a picture that
// covers the rest counts as full size, even if the game has moved it.
static std::pair<int, int> place_along(int length, i32 covered, i32 all, i32 aside) {
    if (covered < 1 || covered * 10 >= all * 9) return {0, length};
    const int size = std::max(1, covered * length / all), room = length - size;
    return {std::clamp(room / 2 + aside * length / all, 0, room), size};
}

ScreenArea gpu_place_on_screen(ScreenPart part, int screen_w, int screen_h) {
    const auto [x, w] = place_along(screen_w, part.ticks, SCREEN_TICKS, part.right);
    const auto [y, h] = place_along(screen_h, part.lines, SCREEN_LINES, part.lower);
    return {x, y, w, h};
}

int gpu_display_is_depth24() { return int(g_gpu.display_depth & 1); }

// --- 15-bit pixels ---

static int s_screen_kind = GPU_SCREEN_RAW;
static bool s_screen_ready;
static u32 s_screen_changes;
static ColorLut* s_screen_lut; // null if colors don't change

void gpu_set_screen_kind(int kind) {
    if (kind < GPU_SCREEN_RAW || kind > GPU_SCREEN_TRINITRON) kind = GPU_SCREEN_RAW;
    if (kind == s_screen_kind) return;
    s_screen_kind = kind;
    s_screen_ready = false;
}

static const ColorLut* screen_lut() {
    if (s_screen_ready) return s_screen_lut;
    s_screen_ready = true;
    s_screen_changes++;
    color_lut_destroy(s_screen_lut);
    s_screen_lut = nullptr;
    int kind = s_screen_kind;
    const char* asked = env_text("PSX_SCREEN");
    if (*asked && !screen_kind_from_name(asked, &kind))
        log_warn("PSX_SCREEN=%s not understood (raw, crt, composite, trinitron)", asked);
    if (kind == GPU_SCREEN_RAW) return nullptr;
    const ColorLutParams params = {kind, -1.0, 0};
    s_screen_lut = color_lut_create(&params);
    return s_screen_lut;
}

const u8* gpu_screen_colors(u32* changes) {
    const ColorLut* lut = screen_lut();
    *changes = s_screen_changes;
    return lut ? lut->rgb[0] : nullptr;
}

static constexpr u32 BLACK = 0xFF000000;
static u32 argb(u32 r, u32 g, u32 b) { return BLACK | r << 16 | g << 8 | b; }

static u32 screen_color(const ColorLut* lut, u16 pixel) {
    u8 r, g, b;
    color_lut_map555(lut, pixel, &r, &g, &b);
    return argb(r, g, b);
}

// --- 24-bit pixels: three bytes each, across the 16-bit words of a row ---

constexpr u32 ROW_BYTES = VRAM_W * 2;

static const u8* row_bytes(const u16* vram, u32 y) { return reinterpret_cast<const u8*>(vram + y % VRAM_H * VRAM_W); }

static u32 pixel24(const u16* vram, const GpuDisplayInfo* d, u32 x, u32 y) {
    const u32 at = 3 * x + 2 * (u32(d->x) % VRAM_W);
    if (at + 2 >= ROW_BYTES) return BLACK;
    const u8* bytes = row_bytes(vram, y + u32(d->y)) + at;
    return argb(bytes[0], bytes[1], bytes[2]);
}

static u32 display_pixel(const u16* vram, const GpuDisplayInfo* d, u32 x, u32 y) {
    if (d->is_24bit) {
        u32 pixel = pixel24(vram, d, x, y);
        gpu_color_movie(&pixel, 1);
        return pixel;
    }
    const u16 p = vram[(y + u32(d->y)) % VRAM_H * VRAM_W + (x + u32(d->x)) % VRAM_W];
    if (const ColorLut* lut = screen_lut()) return screen_color(lut, p);
    return argb((p & 31u) << 3, (p >> 5 & 31u) << 3, (p >> 10 & 31u) << 3);
}

void gpu_display_pixel_rgb_in(const u16* vram_copy, const GpuDisplayInfo* d, u32 x, u32 y, u8* r, u8* g, u8* b) {
    const u32 color = display_pixel(vram_copy, d, x, y);
    *r = u8(color >> 16);
    *g = u8(color >> 8);
    *b = u8(color);
}

void gpu_display_thumbnail(u32* to, u32 width, u32 height) {
    std::fill_n(to, size_t(width) * height, BLACK);
    const GpuDisplayInfo d = gpu_get_shown_picture();
    if (d.disabled || d.height <= 0) return;
    const u16* vram = gpu_get_vram();
    const ScreenArea area = gpu_place_on_screen(gpu_display_screen_part(), int(width), int(height));
    for (int y = 0; y < area.h; y++)
        for (int x = 0; x < area.w; x++)
            to[(area.y + y) * int(width) + area.x + x] =
                display_pixel(vram, &d, u32(x * d.width / area.w), u32(y * d.height / area.h));
}

void gpu_color_scanout(u32* pixels, size_t count) {
    const ColorLut* lut = screen_lut();
    if (!lut) return;
    for (u32& p : std::span(pixels, count))
        p = screen_color(lut, u16((p >> 19 & 31) | (p >> 11 & 31) << 5 | (p >> 3 & 31) << 10));
}

// --- 24-bit pictures ---

void gpu_color_movie(u32* pixels, size_t count) {
    const ColorLut* lut = screen_lut();
    if (!lut) return;
    for (u32& p : std::span(pixels, count)) {
        // Starts with the next darker color that the console has, and interpolates along each channel.
        const i32 at[] = {i32(p >> 16 & 255) * 31, i32(p >> 8 & 255) * 31, i32(p & 255) * 31};
        const u8* from = lut->rgb[at[0] / 255 | at[1] / 255 << 5 | at[2] / 255 << 10];
        i32 color[] = {from[0] * 255, from[1] * 255, from[2] * 255};
        for (int channel = 0; channel < 3; channel++) {
            const i32 part = at[channel] % 255;
            const u8* to = part ? from + (3 << 5 * channel) : from;
            for (int i = 0; i < 3; i++) color[i] += (to[i] - from[i]) * part;
        }
        for (i32& c : color) c = std::clamp(c / 255, 0, 255);
        p = argb(u32(color[0]), u32(color[1]), u32(color[2]));
    }
}

// Returns how many 24-bit pixels are in the uploaded columns, from column x on.
static u32 uploaded_pixels(u32 x) {
    x %= VRAM_W;
    const u32 bytes = x < g_gpu.d24_upload_x1 ? (g_gpu.d24_upload_x1 - x) * 2 : 0;
    return bytes > 3 ? bytes / 3 : 0;
}

u32 gpu_depth24_stage_scanout(const u16* vram, const GpuDisplayInfo* d, u32* dst, u32 width, u32 trailing_margin) {
    if (!vram || !d || !dst || !width || d->frame_height <= 0) return 0;
    std::fill_n(dst, size_t(width) * u32(d->frame_height), BLACK);
    if (d->content_offset < 0 || d->content_offset >= d->frame_height) return 0;

    // The end of each line stays black: the margin, and the columns that the guest hasn't uploaded yet.
    u32 visible = width;
    if (width > 7 && trailing_margin > 0 && trailing_margin < width) {
        visible = width - trailing_margin;
        const u32 uploaded = gpu_display_is_depth24() ? uploaded_pixels(u32(d->x)) : 0;
        if (uploaded) visible = std::min(visible, uploaded);
    }
    const i32 lines = std::clamp(d->height, 0, d->frame_height - d->content_offset);
    for (i32 i = 0; i < lines; i++) {
        u32* line = dst + size_t(width) * u32(d->content_offset + i);
        for (u32 x = 0; x < visible; x++) line[x] = pixel24(vram, d, x, u32(i + d->pad_top));
    }
    return u32(lines);
}

void gpu_depth24_upload_span_reset() { g_gpu.d24_upload_x1 = 0; }
int gpu_depth24_present_hold_tick() { return g_gpu.d24_present_skip; }
void gpu_depth24_on_savestate_loaded() { g_gpu.d24_present_hold = g_gpu.d24_present_skip = 0; }
