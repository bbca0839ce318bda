// Scenes that show what the GPU can do. Each of them draws a picture in the top left corner of VRAM.
#pragma once

#include "runtime/gpu/gpu.h"
#include "runtime/precision/precision.h"
#include "tests/gpu_rig.h"

#include <cmath>

namespace gpu_scenes {

using namespace gpu_rig;

constexpr u32 RED = 0x0000F8, GREEN = 0x00F800, BLUE = 0xF80000, WHITE = 0xF8F8F8, GRAY = 0x808080;

// --- Textures, right of the part that is looked at ---

constexpr int TEXTURE_X = 640, CLUT_Y = 480;

// Returns a texel of a picture with 64 x 64 texels. It has an outline, a diagonal, and a transparent disc of color 0.
inline int texture_color(int u, int v, int colors) {
    if (u == 0 || v == 0 || u == 63 || v == 63) return 1;
    if (u == v) return 2;
    if ((u - 40) * (u - 40) + (v - 24) * (v - 24) < 100) return 0;
    return 3 + (u / 8 + v / 8 * 8) % (colors - 3);
}

inline void upload_textures() {
    std::vector<u16> four(16 * 64), eight(32 * 64), direct(64 * 64), palette(256);
    for (int i = 1; i < 256; i++) palette[i] = u16((i * 5 & 31) | (i * 3 & 31) << 5 | (31 - (i & 31)) << 10);
    palette[1] = 0x7FFF;
    palette[2] = 0x801F; // red that blends
    for (int v = 0; v < 64; v++)
        for (int u = 0; u < 64; u++) {
            four[v * 16 + u / 4] |= u16(texture_color(u, v, 16) << (u % 4 * 4));
            eight[v * 32 + u / 2] |= u16(texture_color(u, v, 256) << (u % 2 * 8));
            const int color = texture_color(u, v, 256);
            direct[v * 64 + u] = color ? u16(u / 2 | v / 2 << 5 | (color < 3 ? 0x8000 : 0)) : 0;
        }
    upload(TEXTURE_X, 0, 16, 64, four);
    upload(TEXTURE_X + 64, 0, 32, 64, eight);
    upload(TEXTURE_X + 128, 0, 64, 64, direct);
    upload(TEXTURE_X, CLUT_Y, 256, 1, palette);
}

inline u32 texture_page(int colors, int blend = 0) { return page(TEXTURE_X + 64 * colors, 0, colors, blend); }

// Draws gray steps from black to white, so that blending is visible on all shades.
inline void background(int x, int y, int w, int h) {
    for (int i = 0; i < w / 16; i++)
        fill(x + i * 16, y, 16, h, rgb(u32(i) * 255 / u32(w / 16), u32(i) * 255 / u32(w / 16), u32(i) * 255 / u32(w / 16)));
}

// --- Scenes ---

// Shows a movie in the middle of the screen, as a guest with two buffers does. The guest clears the previous picture, uploads
// the new lines beside it, and copies them.
inline void letterboxed_movie() {
    constexpr int COLUMNS = 560, LINES = 120;
    std::vector<u16> before(COLUMNS * 272, 0x5A5A), lines;
    for (u32 i = 0; i < COLUMNS * LINES; i++) lines.push_back(u16(i * 40503 >> 4));
    upload(0, 0, COLUMNS, 272, before);
    fill(0, 0, COLUMNS, 272, 0);
    upload(0, 300, COLUMNS, LINES, lines);
    copy(0, 300, 0, 60, COLUMNS, LINES);
}

// Draws the ground below the camera from a drawing list. The near corners are behind the camera, where the geometry engine
// clamps their positions. Precise geometry knows the positions from before the perspective division.
inline void ground(u16 color) {
    constexpr u32 LIST = 0x80010000, SXY2 = 14;
    upload(TEXTURE_X, 0, 64, 64, std::vector<u16>(64 * 64, color));
    const u32 words[] = {command(POLYGON | QUAD | TEXTURED | RAW, 0),
                         xy(100, 100),
                         uv(0, 0),
                         xy(220, 100),
                         uv(63, 0, page(TEXTURE_X, 0, 2)),
                         xy(-1024, 1023),
                         uv(0, 63),
                         xy(1023, 1023),
                         uv(63, 63)};
    const float corners[][4] = {{1e5, 1e5, 1000, 1}, {2.2e5, 1e5, 1000, 1}, {-7.6e4, 3.4e4, -100, 1}, {4.4e4, 3.4e4, -100, 1}};
    for (u32 i = 0; i < 4; i++) {
        pgxp_gte_push_sxy(0, 0, 1, words[1 + 2 * i]);
        pgxp_gte_set_projection(corners[i]);
        pgxp_store_gte_reg(LIST + 4 * (1 + 2 * i), SXY2);
    }
    gpu_write_gp0_words(reinterpret_cast<const u8*>(words), LIST, u32(std::size(words)));
}

// Draws fans of additive triangles. A pixel that two triangles share would be too bright, and a pixel that no triangle covers
// would be dark.
inline void fill_rule() {
    draw_mode(page(0, 0, 0, 1));
    for (int fan = 0; fan < 2; fan++) {
        const int cx = fan ? 230 : 80, cy = fan ? 71 : 80, r = fan ? 37 : 75, corners = fan ? 23 : 16;
        const auto rim = [&](int i) {
            return xy(cx + int(std::lround(r * std::cos(i * 6.2831853 / corners))),
                      cy + int(std::lround(r * std::sin(i * 6.2831853 / corners))));
        };
        for (int i = 0; i < corners; i++)
            gp0({command(POLYGON | SEMI, i % 2 ? 0x800040 : 0x408000), xy(cx, cy), rim(i), rim((i + 1) % corners)});
    }
    for (int i = 0; i < 12; i++) { // triangles with sides of 0 to 11 pixels, and sheared quads
        const int x = 8 + i * 24;
        gp0({command(POLYGON, WHITE), xy(x, 180), xy(x + i, 180), xy(x, 180 + i)});
        gp0({command(POLYGON | QUAD | SEMI, GRAY), xy(x, 200), xy(x + 10, 200 + i), xy(x + i, 216), xy(x + 10 + i, 216 + i)});
    }
}

inline void shading() {
    gp0({command(POLYGON | SHADED, RED), xy(10, 10), GREEN, xy(150, 30), BLUE, xy(60, 140)});
    gp0({command(POLYGON | SHADED | QUAD, 0), xy(170, 10), RED, xy(310, 10), BLUE, xy(170, 110), WHITE, xy(310, 110)});
    gp0({command(POLYGON | SHADED | QUAD, WHITE), xy(170, 130), 0, xy(310, 150), 0, xy(190, 230), GREEN, xy(290, 200)});
    gp0({command(POLYGON | QUAD, 0x4080C0), xy(10, 160), xy(60, 150), xy(20, 230), xy(80, 220)});
}

inline void blending() {
    background(0, 0, 320, 240);
    upload_textures();
    for (int mode = 0; mode < 4; mode++) {
        const int y = mode * 60;
        draw_mode(page(0, 0, 0, mode));
        gp0({command(RECTANGLE | SEMI, 0x4080F8), xy(0, y), xy(320, 15)});
        gp0({command(POLYGON | SHADED | QUAD | SEMI, RED), xy(0, y + 16), GREEN, xy(320, y + 16), RED, xy(0, y + 31), BLUE,
             xy(320, y + 31)});
        // Only texels with the mask bit are blended. Here, these are the outline and the diagonal.
        for (int i = 0; i < 5; i++)
            gp0({command(POLYGON | QUAD | TEXTURED | SEMI, GRAY), xy(i * 64, y + 32), uv(0, 0), xy(i * 64 + 64, y + 32),
                 uv(64, 0, texture_page(2, mode)), xy(i * 64, y + 60), uv(0, 28), xy(i * 64 + 64, y + 60), uv(64, 28)});
    }
}

inline void masks() {
    background(0, 0, 320, 120);
    mask_bits(true, false);
    gp0({command(RECTANGLE, RED), xy(20, 20), xy(60, 60)}); // these pixels get the mask bit, which protects them later
    gp0({command(POLYGON, GREEN), xy(100, 20), xy(160, 20), xy(100, 80)});
    mask_bits(false, true);
    gp0({command(RECTANGLE, BLUE), xy(40, 40), xy(100, 60)});
    gp0({command(POLYGON | SHADED | SEMI, WHITE), xy(0, 0), 0, xy(160, 0), WHITE, xy(0, 100)});
    gp0({command(LINE, WHITE), xy(10, 90), xy(170, 10)});
    upload(130, 30, 24, 24, std::vector<u16>(24 * 24, 0x03FF));
    copy(0, 0, 0, 120, 160, 120);  // copies the mask bits, too
    copy(200, 0, 40, 130, 60, 60); // protected pixels aren't overwritten
    mask_bits(true, true);
    copy(200, 0, 200, 130, 60, 60);
    mask_bits(false, true);
    fill(208, 140, 32, 32, GREEN); // fills ignore the mask bits
    gp0({command(RECTANGLE, BLUE), xy(190, 150), xy(90, 20)});
}

inline void texture_windows() {
    upload_textures();
    const u32 windows[][4] = {{0, 0, 0, 0}, {30, 30, 0, 0}, {31, 31, 3, 2}, {28, 30, 1, 5}, {1, 0, 1, 0}, {4, 2, 0, 2}};
    draw_mode(texture_page(1));
    for (int i = 0; i < 6; i++) {
        texture_window(windows[i][0], windows[i][1], windows[i][2], windows[i][3]);
        const int x = i % 3 * 104, y = i / 3 * 110;
        gp0({command(RECTANGLE | TEXTURED, GRAY), xy(x, y), uv(0, 0, clut(TEXTURE_X, CLUT_Y)), xy(64, 64)});
        gp0({command(POLYGON | TEXTURED, GRAY), xy(x + 66, y), uv(0, 0, clut(TEXTURE_X, CLUT_Y)), xy(x + 98, y + 50),
             uv(63, 63, texture_page(1)), xy(x + 10, y + 100), uv(0, 63)});
    }
}

inline void palettes() {
    fill(0, 0, 320, 240, 0x402000);
    upload_textures();
    for (int colors = 0; colors < 3; colors++) {
        const u32 palette = clut(TEXTURE_X, CLUT_Y), texpage = texture_page(colors);
        const int y = colors * 80;
        draw_mode(texpage);
        gp0({command(RECTANGLE | TEXTURED, GRAY), xy(2, y + 2), uv(0, 0, palette), xy(64, 64)});
        gp0({command(RECTANGLE | TEXTURED, 0x40C0FF), xy(70, y + 2), uv(0, 0, palette), xy(64, 64)});
        gp0({command(RECTANGLE | TEXTURED | RAW, 0x40C0FF), xy(138, y + 2), uv(8, 8, palette), xy(32, 32)});
        gp0({command(RECTANGLE | TEXTURED | 0x10, GRAY), xy(138, y + 36), uv(16, 16, palette)}); // 8 x 8
        gp0({command(RECTANGLE | TEXTURED | 0x18, GRAY), xy(150, y + 36), uv(16, 16, palette)}); // 16 x 16
        // Draws the texture mirrored, stretched, turned and shaded.
        gp0({command(POLYGON | QUAD | TEXTURED, GRAY), xy(236, y + 2), uv(0, 0, palette), xy(174, y + 2), uv(62, 0, texpage),
             xy(236, y + 40), uv(0, 63), xy(174, y + 40), uv(62, 63)});
        gp0({command(POLYGON | QUAD | TEXTURED, GRAY), xy(200, y + 42), uv(0, 0, palette), xy(236, y + 50), uv(63, 0, texpage),
             xy(180, y + 70), uv(0, 63), xy(216, y + 78), uv(63, 63)});
        gp0({command(POLYGON | QUAD | TEXTURED | SHADED, WHITE), xy(240, y + 2), uv(0, 0, palette), GRAY, xy(318, y + 2),
             uv(63, 0, texpage), 0x2020F8, xy(240, y + 76), uv(0, 63), 0, xy(318, y + 76), uv(63, 63)});
    }
}

// Uses what was just drawn, first as a texture and then as a palette.
inline void drawn_textures() {
    constexpr int X = 768, SIZE = 32;
    fill(0, 0, 320, 240, 0x402000);
    upload_textures();
    for (int i = 0; i < 6; i++) {
        gp0({command(RECTANGLE, rgb(u32(40 * i), 248, u32(248 - 40 * i))), xy(X, 0), xy(SIZE, SIZE)});
        gp0({command(RECTANGLE, i % 2 ? RED : BLUE), xy(X + 4 * i, 4 * i), xy(8, 8)});
        draw_mode(page(X, 0, 2, 0));
        gp0({command(RECTANGLE | TEXTURED | RAW, WHITE), xy(8 + 40 * i, 8), uv(0, 0, 0), xy(SIZE, SIZE)});
        gp0({command(RECTANGLE, rgb(u32(40 * i), 80, 160)), xy(TEXTURE_X + 3, CLUT_Y), xy(6, 1)});
        draw_mode(texture_page(0));
        gp0({command(RECTANGLE | TEXTURED | RAW, WHITE), xy(8 + 40 * i, 60), uv(0, 0, clut(TEXTURE_X, CLUT_Y)), xy(SIZE, 64)});
    }
}

// Changes textures and palettes between the sprites that use them: completely, in part, or by drawing over them.
inline void changing_textures() {
    u32 seed = 1;
    const auto below = [&](int n) {
        seed = seed * 1664525 + 1013904223;
        return int(seed >> 16) % n;
    };
    const auto send = [&](int x, int y, int w, int h) {
        std::vector<u16> words(size_t(w) * size_t(h));
        for (u16& word : words) word = u16(below(0x8000));
        upload(x, y, w, h, words);
    };
    background(0, 0, 320, 240);
    upload_textures();
    for (int i = 0; i < 900; i++) {
        const int clut_x = TEXTURE_X + 16 * below(4), u = 8 * below(16), v = 8 * below(8);
        if (i % 2) send(clut_x, CLUT_Y, 16, 1);
        if (i % 3 == 0) send(TEXTURE_X + u / 4, v, 4, 16);
        if (i % 31 == 0) send(clut_x + 3, CLUT_Y, 5, 1);
        if (i % 37 == 0) send(8 * below(38), 8 * below(28), 16, 16);
        if (i % 41 == 0) gp0({command(RECTANGLE, GREEN), xy(TEXTURE_X + u / 4, v), xy(3, 5)});
        if (i % 97 == 0) send(TEXTURE_X, 0, 64, 200);
        draw_mode(texture_page(0));
        gp0({command(RECTANGLE | TEXTURED | RAW, WHITE), xy(8 * below(38), 8 * below(28)), uv(u, v, clut(clut_x, CLUT_Y)),
             xy(16, 16)});
    }
}

inline void lines() {
    for (int i = 0; i < 32; i++) {
        const double angle = i * 6.2831853 / 32;
        const u32 end = xy(80 + int(std::lround(70 * std::cos(angle))), 80 + int(std::lround(70 * std::sin(angle))));
        if (i % 2)
            gp0({command(LINE, WHITE), xy(80, 80), end});
        else
            gp0({command(LINE | SHADED, RED), xy(80, 80), GREEN, end});
    }
    gp0({command(POLYLINE, 0x00F8F8), xy(170, 10), xy(310, 30), xy(180, 60), xy(300, 90), xy(170, 110), 0x55555555});
    draw_mode(page(0, 0, 0, 1));
    gp0({command(POLYLINE | SHADED | SEMI, RED), xy(170, 20), GREEN, xy(310, 40), BLUE, xy(180, 70), WHITE, xy(300, 100), RED,
         xy(170, 120), 0x50005000});
    draw_area(20, 170, 140, 230); // clips the following lines
    gp0({command(LINE, WHITE), xy(-50, 160), xy(300, 239)});
    gp0({command(LINE | SHADED, RED), xy(0, 235), BLUE, xy(160, 165)});
    gp0({command(LINE, WHITE), xy(-512, 200), xy(512, 200)}); // too long to be drawn
    draw_area(0, 0, 1023, 511);
    gp0({command(POLYLINE, GREEN), xy(200, 150), 0x00A000C8, xy(310, 230), xy(200, 230),
         0x5FFF5FFF}); // a word with this pattern ends the polyline
    gp0({command(LINE, RED), xy(160, 200), xy(160, 200)});
}

inline void copies() {
    background(0, 0, 320, 64);
    gp0({command(POLYGON | SHADED, RED), xy(10, 10), GREEN, xy(60, 10), BLUE, xy(10, 60)});
    copy(0, 0, 0, 80, 64, 64);
    copy(0, 80, 8, 84, 64, 60); // copies the area onto itself, down and to the right
    copy(0, 0, 100, 80, 64, 64);
    copy(108, 84, 100, 80, 64, 60); // copies the area onto itself, up and to the left
    copy(0, 0, 1000, 490, 64, 64);  // crosses two edges, so parts appear in the other corners
    copy(1000, 490, 200, 80, 64, 64);
    fill(1008, 500, 48, 24, GREEN);
    copy(0, 0, 0, 160, 320, 40);
    copy(0, 160, 1, 160, 319, 40);
}

inline void clipping() {
    fill(0, 0, 320, 240, 0x302020);
    draw_area(40, 30, 279, 199);
    fill(16, 8, 16, 220, RED); // outside of the drawing area, which doesn't limit fills
    draw_offset(100, 60);
    gp0({command(POLYGON | SHADED | QUAD, RED), xy(-90, -50), GREEN, xy(60, -50), BLUE, xy(-90, 50), WHITE, xy(60, 50)});
    gp0({command(POLYGON, WHITE), xy(-600, 100), xy(423, 100), xy(100, 130)}); // 1023 pixels wide, so it is drawn
    gp0({command(POLYGON, GREEN), xy(-600, 130), xy(424, 130), xy(100, 160)}); // 1024 pixels wide, so it isn't drawn
    gp0({command(POLYGON | QUAD, BLUE), xy(-700, 0), xy(90, 0), xy(100, 60), xy(170, 90)});      // both triangles are drawn
    gp0({command(POLYGON | QUAD, GREEN), xy(-1000, 0), xy(100, -40), xy(110, 20), xy(170, 50)}); // only the second is drawn
    draw_offset(0, 0);
    gp0({command(RECTANGLE, 0x4040F8), xy(250, 180), xy(100, 100)});
    gp0({command(RECTANGLE | 0x18, WHITE), xy(32, 22)});
    gp0({command(RECTANGLE | 0x08, WHITE), xy(50, 190)});
}

} // namespace gpu_scenes
