// Reads the shapes of drawing commands, as the guest gave them.
#include "runtime/widescreen/surface.h"

#include <algorithm>

static i32 x_of(u32 word) { return i32(word << 21) >> 21; }
static i32 y_of(u32 word) { return i32(word << 5) >> 21; }

static WidescreenShape rectangle(const u32* words) {
    constexpr i32 FIXED[] = {0, 1, 8, 16};
    const u32 opcode = words[0] >> 24, kind = opcode >> 3 & 3, size = words[opcode & 4 ? 3 : 2];
    WidescreenShape s = {x_of(words[1]), y_of(words[1]), FIXED[kind], FIXED[kind], true, 0, {}};
    if (kind) return s;
    s.width = i32(opcode & 4 ? size & 0x3FF : std::min(size & 0xFFFF, 1023u));
    s.height = i32(opcode & 4 ? size >> 16 & 0x1FF : std::min(size >> 16, 511u));
    return s;
}

bool ws_is_polyline(const u32* words) { return gpu_gp0_command_word_count(u8(words[0] >> 24)) < 0; }

int ws_command_length(const u32* words, u32 count) {
    const int length = gpu_gp0_command_word_count(u8(words[0] >> 24));
    if (length >= 0) return length;
    const u32 stride = 1 + (words[0] >> 28 & 1);
    for (u32 i = 2 + stride; i < count; i += stride)
        if (gpu_ends_polyline(words[i])) return int(i) + 1;
    return 0;
}

void ws_add_polyline(WidescreenShape& s, const u32* words, int length) {
    for (int i = 1; i < length - 1; i += 1 + int(words[0] >> 28 & 1)) {
        const i32 x = x_of(words[i]), y = y_of(words[i]), right = std::max(s.x + s.width, x + 1),
                  bottom = std::max(s.y + s.height, y + 1);
        s.x = std::min(s.x, x), s.width = right - s.x;
        s.y = std::min(s.y, y), s.height = bottom - s.y;
    }
}

WidescreenShape ws_shape_of(const u32* words) {
    const u32 opcode = words[0] >> 24;
    if (opcode >> 5 == 3) return rectangle(words);
    const bool is_line = opcode >> 5 == 2;
    const int corners = is_line ? 2 : opcode & 8 ? 4 : 3;
    const int stride = 1 + int(!is_line && opcode & 4) + int(opcode >> 4 & 1);
    WidescreenShape s = {};
    s.corners = corners;
    i32 x[4], y[4];
    for (int i = 0; i < corners; i++) {
        s.places[i] = words[1 + i * stride];
        x[i] = x_of(s.places[i]), y[i] = y_of(s.places[i]);
    }
    const auto [left, right] = std::minmax_element(x, x + corners);
    const auto [top, bottom] = std::minmax_element(y, y + corners);
    s.x = *left, s.width = *right - *left + is_line;
    s.y = *top, s.height = *bottom - *top + is_line;
    s.is_upright = corners == 4 && ws_is_upright(x, y, corners);
    return s;
}
