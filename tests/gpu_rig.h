// Helpers for tests that draw on the GPU as a guest does, with words on its two ports, and look at the result.
#pragma once

#include "common/crc32.h"
#include "common/png.h"
#include "runtime/gpu/state.h"
#include "runtime/render/named_draws.h"

#include <cstdio>
#include <initializer_list>
#include <string>
#include <vector>

namespace gpu_rig {

inline u32 xy(int x, int y) { return (u32(y) & 0xFFFF) << 16 | (u32(x) & 0xFFFF); }
inline u32 rgb(u32 r, u32 g, u32 b) { return r | g << 8 | b << 16; }
inline u32 uv(int u, int v, u32 attribute = 0) { return attribute << 16 | (u32(v) & 0xFF) << 8 | (u32(u) & 0xFF); }
inline u32 clut(int x, int y) { return u32(y << 6 | x / 16); }
inline u32 page(int x, int y, int colors, int blend = 0) { return u32(x / 64 | y / 256 << 4 | blend << 5 | colors << 7); }

// Flags that are added to the opcodes below.
enum : u32 { RAW = 0x01, SEMI = 0x02, TEXTURED = 0x04, QUAD = 0x08, SHADED = 0x10 };
constexpr u32 POLYGON = 0x20, LINE = 0x40, POLYLINE = 0x48, RECTANGLE = 0x60;
inline u32 command(u32 opcode, u32 color) { return opcode << 24 | (color & 0xFFFFFF); }

// If this file is set, gp0_word() also writes its words there, in the format of gp0_player.
inline std::FILE* recording;
inline void gp0_word(u32 word) {
    if (recording) std::fprintf(recording, "%08X\n", word);
    gpu_write_gp0(word);
}
inline void gp0(std::initializer_list<u32> words) {
    for (u32 word : words) gp0_word(word);
}

// Call this between frames if there is no vertical blank, because the amount of drawing per frame is limited.
inline void new_frame() { g_gpu.frame_pixels = 0; }

inline void draw_mode(u32 texpage) { gp0({0xE1000000 | texpage}); }
inline void texture_window(u32 mask_x, u32 mask_y, u32 offset_x, u32 offset_y) {
    gp0({0xE2000000 | mask_x | mask_y << 5 | offset_x << 10 | offset_y << 15});
}
inline void draw_area(u32 left, u32 top, u32 right, u32 bottom) {
    gp0({0xE3000000 | top << 10 | left, 0xE4000000 | bottom << 10 | right});
}
inline void draw_offset(int x, int y) { gp0({0xE5000000 | (u32(y) & 0x7FF) << 11 | (u32(x) & 0x7FF)}); }
inline void mask_bits(bool set, bool check) { gp0({0xE6000000u | u32(set) | u32(check) << 1}); }

inline void fill(int x, int y, int w, int h, u32 color) { gp0({command(0x02, color), xy(x, y), xy(w, h)}); }
inline void copy(int sx, int sy, int dx, int dy, int w, int h) { gp0({0x80000000, xy(sx, sy), xy(dx, dy), xy(w, h)}); }

inline void upload(int x, int y, int w, int h, const std::vector<u16>& pixels) {
    gp0({0xA0000000, xy(x, y), xy(w, h)});
    for (size_t i = 0; i < pixels.size(); i += 2) gp0_word(pixels[i] | (i + 1 < pixels.size() ? u32(pixels[i + 1]) << 16 : 0));
}

// Starts a clean machine, and makes all of VRAM the drawing area.
inline void start() {
    gr_set_backend(GR_SOFTWARE);
    gr_set_scale(1);
    gr_set_texture_filter(0);
    gpu_init();
    draw_area(0, 0, 1023, 511);
}

inline u16 pixel(int x, int y) { return gpu_get_vram()[y * VRAM_W + x]; }
inline u32 picture_crc() { return crc32_compute(gpu_get_vram(), gpu_get_vram_bytes()); }

// Writes a part of VRAM as a PNG file, without the mask bits.
inline bool save_picture(const std::string& path, int x = 0, int y = 0, int w = VRAM_W, int h = VRAM_H) {
    std::vector<u8> rgb_bytes;
    for (int row = y; row < y + h; row++)
        for (int column = x; column < x + w; column++)
            for (int shift : {0, 5, 10}) {
                const int channel = pixel(column, row) >> shift & 31;
                rgb_bytes.push_back(u8(channel << 3 | channel >> 2));
            }
    return png_write(path.c_str(), u32(w), u32(h), 3, rgb_bytes.data(), PngData::compressed);
}

} // namespace gpu_rig
