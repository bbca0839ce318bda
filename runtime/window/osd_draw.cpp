#include "runtime/window/osd_draw.h"

#include "common/overlay_picture.h"

#include <algorithm>
#include <cstring>

constexpr u32 BACKGROUND = 0xFF202020, WHITE = 0xFFFFFFFF, FRAME = 0xFFE0E0E0;

static PictureView view(OsdImage& image) { return {image.pixels, image.width, image.height}; }

// --- Text ---

constexpr int MAX_LINES = 3, MAX_COLUMNS = 64;
constexpr int CELL = 16, MARGIN = 4; // letters are drawn at twice their size

int osd_columns(int width) { return std::min((width - 2 * MARGIN) / CELL, MAX_COLUMNS); }

void osd_draw_text(const char* text, OsdImage& out) {
    std::string_view lines[MAX_LINES];
    int count = 0, columns = 0;
    for (const char* line = text; line && count < MAX_LINES; count++) {
        const char* end = strchr(line, '\n');
        const size_t length = end ? size_t(end - line) : strlen(line);
        lines[count] = {line, std::min<size_t>(length, MAX_COLUMNS)};
        columns = std::max(columns, int(lines[count].size()));
        line = end ? end + 1 : nullptr;
    }
    out.width = columns * CELL + 2 * MARGIN;
    out.height = count * CELL + 2 * MARGIN;
    draw::box(view(out), 0, 0, out.width, out.height, BACKGROUND);
    for (int i = 0; i < count; i++) draw::text(view(out), MARGIN, MARGIN + i * CELL, CELL / 8, WHITE, lines[i]);
}

// --- Volume ---

void osd_draw_volume(int percent, OsdImage& out) {
    constexpr int WIDTH = 32, HEIGHT = 240, BORDER = 4, INSIDE = HEIGHT - 2 * BORDER;
    out.width = WIDTH;
    out.height = HEIGHT;
    draw::box(view(out), 0, 0, WIDTH, HEIGHT, FRAME);
    draw::box(view(out), BORDER, BORDER, WIDTH - 2 * BORDER, INSIDE, BACKGROUND);
    const int full = (INSIDE * percent + 50) / 100;
    draw::box(view(out), BORDER, HEIGHT - BORDER - full, WIDTH - 2 * BORDER, full, WHITE);
}
