#include "runtime/menu/osd_draw.h"

#include "runtime/menu/osd_font.h"

#include <algorithm>
#include <cstring>

constexpr u32 BACKGROUND = 0xFF202020, WHITE = 0xFFFFFFFF, FRAME = 0xFFE0E0E0;

static void fill(OsdImage& image, int x, int y, int w, int h, u32 color) {
    for (int row = y; row < y + h; row++) std::fill_n(image.pixels + row * image.width + x, w, color);
}

// --- Text ---

constexpr int MAX_LINES = 3, MAX_COLUMNS = 64;
constexpr int CELL = 16, MARGIN = 4; // letters are drawn at twice their size

static void draw_letter(OsdImage& image, int x, int y, char letter) {
    const u8* rows = osd_font_glyph(letter);
    for (int i = 0; i < 8; i++)
        for (int j = 0; j < 8; j++)
            if (rows[i] >> j & 1) fill(image, x + 2 * j, y + 2 * i, 2, 2, WHITE);
}

int osd_columns(int width) { return (width - 2 * MARGIN) / CELL; }

void osd_draw_text(const char* text, OsdImage& out) {
    const char* lines[MAX_LINES];
    int lengths[MAX_LINES], count = 0, columns = 0;
    for (const char* line = text; line && count < MAX_LINES; count++) {
        const char* end = strchr(line, '\n');
        const size_t length = end ? size_t(end - line) : strlen(line);
        lines[count] = line;
        lengths[count] = int(std::min<size_t>(length, MAX_COLUMNS));
        columns = std::max(columns, lengths[count]);
        line = end ? end + 1 : nullptr;
    }
    out.width = columns * CELL + 2 * MARGIN;
    out.height = count * CELL + 2 * MARGIN;
    fill(out, 0, 0, out.width, out.height, BACKGROUND);
    for (int i = 0; i < count; i++)
        for (int j = 0; j < lengths[i]; j++)
            draw_letter(out, MARGIN + j * CELL, MARGIN + i * CELL, lines[i][j]);
}

// --- Volume ---

void osd_draw_volume(int percent, OsdImage& out) {
    constexpr int WIDTH = 32, HEIGHT = 240, BORDER = 4, INSIDE = HEIGHT - 2 * BORDER;
    out.width = WIDTH;
    out.height = HEIGHT;
    fill(out, 0, 0, WIDTH, HEIGHT, FRAME);
    fill(out, BORDER, BORDER, WIDTH - 2 * BORDER, INSIDE, BACKGROUND);
    const int full = (INSIDE * percent + 50) / 100;
    fill(out, BORDER, HEIGHT - BORDER - full, WIDTH - 2 * BORDER, full, WHITE);
}
