// Debug commands for what the console shows and what is in its video memory, as PNG files or as numbers.
#include "common/png.h"
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/exports.h"
#include "runtime/gpu/display.h"
#include "runtime/gpu/timeline.h"
#include "runtime/opengl/gl_renderer.h"
#include "runtime/render/backend.h"
#include "runtime/widescreen/widescreen.h"
#include "runtime/window/osd.h"
#include "runtime/window/picture.h"

enum { MOST_COLUMNS = 640, MOST_LINES = 512 };

// --- Files ---

DebugPicture picture_of(const u16* vram, const GpuDisplayInfo& display) {
    DebugPicture picture;
    picture.width = u32(std::min<i32>(display.width, MOST_COLUMNS));
    picture.height = u32(std::min<i32>(display.height, MOST_LINES));
    picture.rgb.resize(size_t(picture.width) * picture.height * 3);
    u8* to = picture.rgb.data();
    for (u32 y = 0; y < picture.height; y++)
        for (u32 x = 0; x < picture.width; x++, to += 3) gpu_display_pixel_rgb_in(vram, &display, x, y, to, to + 1, to + 2);
    return picture;
}

static DebugPicture picture_of(const u32* argb, int width, int height, int scale = 0) {
    DebugPicture picture = {u32(width), u32(height), {}, scale};
    picture.rgb.reserve(size_t(width) * size_t(height) * 3);
    for (const u32 pixel : std::span(argb, size_t(width) * size_t(height)))
        picture.rgb.insert(picture.rgb.end(), {u8(pixel >> 16), u8(pixel >> 8), u8(pixel)});
    return picture;
}

bool write_picture(const char* path, const DebugPicture& p) { return png_write(path, p.width, p.height, 3, p.rgb.data()); }

// A function that takes a picture. Returns null, or the reason why there is no picture.
using TakePicture = const char* (*)(const DebugRequest& request, DebugPicture& out);

static void save(const DebugRequest& request, DebugReply& reply, const char* usual_path, TakePicture take) {
    char path[512];
    DebugPicture picture;
    if (!request.text("path", path, sizeof path)) snprintf(path, sizeof path, "%s", usual_path);
    if (const char* reason = take(request, picture)) return reply.fail(reason);
    if (!write_picture(path, picture)) return reply.fail("cannot open file");
    reply.text("path", path).number("width", picture.width).number("height", picture.height);
    if (picture.scale) reply.number("scale", picture.scale);
}

// --- The displayed picture ---

static const char* find_display(GpuDisplayInfo& out) {
    out = gpu_get_shown_picture();
    return out.disabled || out.width <= 0 || out.height <= 0 ? "display disabled" : nullptr;
}

static const char* take_display(const DebugRequest&, DebugPicture& out) {
    GpuDisplayInfo display;
    if (const char* reason = find_display(display)) return reason;
    out = picture_of(gpu_get_vram(), display);
    return nullptr;
}

// Takes the displayed picture at the internal scale, if the renderer supports that.
static const char* take_fine_display(const DebugRequest&, DebugPicture& out) {
    GpuDisplayInfo d;
    if (const char* reason = find_display(d)) return reason;
    if (d.is_24bit) return "24bpp scanout (unsupported)";
    const int width = std::min<i32>(d.width, MOST_COLUMNS), height = std::min<i32>(d.height, MOST_LINES);
    int scale = std::max(gr_scale(), 1);
    std::vector<u32> pixels(size_t(width) * size_t(height) * size_t(scale) * size_t(scale));
    const u32 written = gr_render_display_hires(pixels.data(), u32(width * scale) * 4, d.x, d.y, width, height);
    if (written != pixels.size()) {
        scale = 1;
        if (!gr_render_display(pixels.data(), u32(width) * 4, d.x, d.y, width, height)) return "no display surface";
    }
    out = picture_of(pixels.data(), width * scale, height * scale, scale);
    return nullptr;
}

// Takes the displayed picture with its extra columns, at the internal scale. "base_x" chooses the surface of another display
// buffer.
static const char* take_wide_display(const DebugRequest& request, DebugPicture& out) {
    GpuDisplayInfo d;
    if (!gr_wide_supported()) return "active backend has no wide compositor";
    if (!ws_native_wide_active()) return "native-wide not engaged (extra=0; need a wide game frame)";
    if (const char* reason = find_display(d)) return reason;
    const int scale = std::max(gr_scale(), 1), width = ws_nw_present_width() * scale, height = d.height * scale;
    std::vector<u32> pixels(size_t(width) * size_t(height));
    const int key = request.number("base_x", wide_key(d));
    if (!gr_render_wide_display(pixels.data(), u32(width) * 4, key, d.y, d.height))
        return "no wide surface for displayed buffer";
    out = picture_of(pixels.data(), width, height, scale);
    return nullptr;
}

// Takes the surface of a wide picture, with all of VRAM's lines. With "alpha", shows the mask bits instead of colors.
static const char* take_wide_surface(const DebugRequest& request, DebugPicture& out) {
    const size_t scale = size_t(std::max(gr_scale(), 1));
    std::vector<u32> pixels(size_t(VRAM_PIXELS) * scale * scale);
    int width = 0, height = 0;
    if (!gr_wide_dump_full(pixels.data(), u32(pixels.size()), &width, &height, request.number("base_x", 0)))
        return "no wide surface (native-wide engaged?)";
    if (request.number("alpha", 0))
        for (u32& pixel : pixels) pixel = (pixel >> 24) * 0x010101;
    out = picture_of(pixels.data(), width, height);
    return nullptr;
}

static const char* take_shown_display(const DebugRequest& request, DebugPicture& out) {
    const bool wide = gr_wide_supported() && ws_native_wide_active();
    const char* reason = wide && !take_wide_display(request, out) ? nullptr : take_display(request, out);
    if (!reason) gpu_timeline_note(GPU_TIMELINE_DISP_CAPTURE, 0, i32(out.height << 16 | out.width));
    return reason;
}

const char* write_display(const char* path, u32* width, u32* height) {
    DebugPicture picture;
    if (const char* reason = take_shown_display({"{}", nullptr, 0}, picture)) return reason;
    *width = picture.width;
    *height = picture.height;
    return write_picture(path, picture) ? nullptr : "cannot open file";
}

// --- Other pictures ---

static const char* take_host_texts(const DebugRequest&, DebugPicture& out) {
    static OsdImage s_texts;
    if (!host_osd_image(s_texts, 0)) return "no host OSD text image";
    out = picture_of(s_texts.pixels, s_texts.width, s_texts.height);
    return nullptr;
}

// Takes a display buffer, even if it isn't displayed.
static const char* take_buffer(const DebugRequest& request, DebugPicture& out) {
    GpuDisplayInfo buffer = {};
    buffer.y = request.number("y", 0, 0, VRAM_H - 1);
    buffer.width = 512;
    buffer.height = 240;
    out = picture_of(gpu_get_vram(), buffer);
    return nullptr;
}

template <size_t N> struct Name {
    char text[N];
    constexpr Name(const char (&from)[N]) { std::copy_n(from, N, text); }
};
template <Name USUAL_PATH, TakePicture TAKE> static void shoot(const DebugRequest& request, DebugReply& reply) {
    save(request, reply, USUAL_PATH.text, TAKE);
}

// --- Video memory as numbers ---

struct Rect {
    int x, y, w, h;
};
static Rect wanted_rect(const DebugRequest& request) {
    return {request.number("x", 0), request.number("y", 0), request.number("w", 8, 1, 128), request.number("h", 1, 1, 128)};
}

static void add_pixels(DebugReply& reply, const Rect& r, const std::vector<u16>& pixels) {
    static const char digits[] = "0123456789abcdef";
    std::string text;
    for (const u16 pixel : pixels)
        for (int shift = 12; shift >= 0; shift -= 4) text += digits[pixel >> shift & 15];
    reply.number("x", r.x).number("y", r.y).number("w", r.w).number("h", r.h).text("hex", text.c_str());
}

static void peek_vram(const DebugRequest& request, DebugReply& reply) {
    const Rect r = wanted_rect(request);
    std::vector<u16> pixels;
    for (int y = 0; y < r.h; y++)
        for (int x = 0; x < r.w; x++) pixels.push_back(gpu_vram_peek(u32(r.x) + u32(x), u32(r.y) + u32(y)));
    add_pixels(reply, r, pixels);
}

// Reports the graphics card's copy of VRAM, and which transfers to and from it are pending.
static void peek_card(const DebugRequest& request, DebugReply& reply) {
    const Rect r = wanted_rect(request);
    std::vector<u16> pixels(size_t(r.w) * size_t(r.h));
    GlPendingRects waiting; // read first, because peeking completes them
    gl_renderer_diag(&waiting);
    if (!gl_renderer_fbo_peek(r.x, r.y, r.w, r.h, pixels.data()))
        return reply.fail("GL pipeline inactive or rect out of range");
    const auto add = [&](const char* key, int count, const int(&at)[4]) {
        reply.numbers(key, count, at[0], at[1], at[2], at[3]);
    };
    reply.number("gpu_dirty", waiting.gpu_dirty);
    add("pending", waiting.uploads, waiting.up);
    add("pack", waiting.packs, waiting.pack);
    add_pixels(reply, r, pixels);
}

static void compare_card(const DebugRequest&, DebugReply& reply) {
    GlVramDiff diff;
    GlPendingRects waiting;
    gl_renderer_diag(&waiting);
    if (!gl_renderer_vram_diff(&diff)) return reply.fail("GL pipeline inactive");
    reply.number("mismatches", diff.mismatches).numbers("bbox", diff.x0, diff.y0, diff.x1, diff.y1);
    reply.number("gpu_dirty", waiting.gpu_dirty).array("samples_xy_fbo_cpu");
    for (int i = 0; i < diff.samples; i++) {
        const auto& s = diff.sample[i];
        reply.array().number(nullptr, s.x).number(nullptr, s.y).hex(nullptr, s.gpu, 4).hex(nullptr, s.cpu, 4);
        reply.close();
    }
}

static const DebugCommand s_commands[] = {{"screenshot", shoot<"psx_screenshot.png", take_shown_display>},
                                          {"screenshot_file", shoot<"psx_screenshot.png", take_display>},
                                          {"screenshot_hires", shoot<"psx_screenshot_hires.png", take_fine_display>},
                                          {"screenshot_wide_hires", shoot<"psx_screenshot_wide_hires.png", take_wide_display>},
                                          {"wide_shot", shoot<"psx_wide.png", take_wide_display>},
                                          {"wide_full", shoot<"psx_wide_full.png", take_wide_surface>},
                                          {"host_osd_shot", shoot<"psx_host_osd.png", take_host_texts>},
                                          {"dump_buffer", shoot<"psx_buffer.png", take_buffer>},
                                          {"vram_peek", peek_vram},
                                          {"gl_fbo_peek", peek_card},
                                          {"gl_vram_diff", compare_card}};
const DebugFamily PICTURE_COMMANDS = s_commands;
