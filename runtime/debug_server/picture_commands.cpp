// What the console shows, and what lies in its video memory.
#include "common/png.h"
#include "runtime/debug_server/commands.h"
#include "runtime/gpu/display.h"

static void peek_vram(const DebugRequest& request, DebugReply& reply) {
    static const char digits[] = "0123456789abcdef";
    const int x = request.number("x", 0), y = request.number("y", 0);
    const int width = request.number("w", 8, 1, 128), height = request.number("h", 1, 1, 128);
    std::string pixels;
    for (int row = 0; row < height; row++)
        for (int column = 0; column < width; column++) {
            const u16 pixel = gpu_vram_peek(u32(x) + u32(column), u32(y) + u32(row));
            for (int shift = 12; shift >= 0; shift -= 4) pixels += digits[pixel >> shift & 15];
        }
    reply.number("x", x).number("y", y).number("w", width).number("h", height).text("hex", pixels.c_str());
}

static void screenshot(const DebugRequest& request, DebugReply& reply) {
    enum { MOST_COLUMNS = 640, MOST_LINES = 512 };
    char path[512];
    if (!request.text("path", path, sizeof path)) snprintf(path, sizeof path, "psx_screenshot.png");
    GpuDisplayInfo display;
    gpu_get_display_info(&display);
    if (display.disabled || display.width <= 0 || display.height <= 0) return reply.fail("display disabled");
    const u32 width = u32(std::min<i32>(display.width, MOST_COLUMNS));
    const u32 height = u32(std::min<i32>(display.height, MOST_LINES));
    std::vector<u8> pixels(width * height * 3);
    u8* to = pixels.data();
    for (u32 y = 0; y < height; y++)
        for (u32 x = 0; x < width; x++, to += 3) gpu_display_pixel_rgb(&display, x, y, to, to + 1, to + 2);
    if (!png_write(path, width, height, 3, pixels.data())) return reply.fail("cannot open file");
    reply.text("path", path).number("width", width).number("height", height);
}

static const DebugCommand s_commands[] = {
    {"vram_peek", peek_vram}, {"screenshot", screenshot}, {"screenshot_file", screenshot}};
const DebugFamily PICTURE_COMMANDS = s_commands;
