// Compares the software renderer with a slow one, which follows the rules for each pixel with exact fractions.
#include "runtime/render/software.h"
#include "tests/gpu_rig.h"

#include <gtest/gtest.h>
#include <random>

using namespace gpu_rig;

namespace {

struct Settings {
    bool blend, set_mask, check_mask, raw, dither;
    int mode;
    int modulation[3];
    int window[4]; // texture window: mask x, mask y, offset x, offset y
    int area[4];   // left, top, right, bottom
    int texpage, clut_x, clut_y;
};

struct Corner {
    int x, y, u, v;
    int color[3];
    int weight = 1; // larger for corners that are nearer to the camera
};

u32 color24(const int (&color)[3]) { return rgb(u32(color[0]), u32(color[1]), u32(color[2])); }

enum Kind { FLAT, GOURAUD, TEXTURE, SHADED_TEXTURE, KINDS };

class SlowRenderer {
public:
    std::vector<u16> vram = std::vector<u16>(VRAM_PIXELS);
    Settings s{};

    void triangle(Kind kind, Corner a, Corner b, Corner c, int flat) {
        if (b.y < a.y) std::swap(a, b);
        if (c.y < b.y) std::swap(b, c);
        if (b.y < a.y) std::swap(a, b);
        for (int y = a.y; y < c.y; y++) {
            const Corner &from = y < b.y ? a : b, &to = y < b.y ? b : c;
            Side side[] = {{a, c, y}, {from, to, y}};
            if (side[0].x() > side[1].x()) std::swap(side[0], side[1]);
            const int left = side[0].x(), right = side[1].x();
            for (int x = left; x < right; x++) {
                const i64 shares[] = {doubled_area(b, c, x, y), doubled_area(c, a, x, y), doubled_area(a, b, x, y)};
                const i64 weights[] = {shares[0] * a.weight, shares[1] * b.weight, shares[2] * c.weight};
                const auto mean = [](const i64 w[3], int at_a, int at_b, int at_c) {
                    return int((w[0] * at_a + w[1] * at_b + w[2] * at_c) / (w[0] + w[1] + w[2]));
                };
                const auto nearest = [&](const i64 w[3], int at_a, int at_b, int at_c) {
                    return mean(w, 2 * at_a + 1, 2 * at_b + 1, 2 * at_c + 1) / 2;
                };
                int color[3];
                for (int i = 0; i < 3; i++) color[i] = nearest(shares, a.color[i], b.color[i], c.color[i]);
                if (kind == FLAT)
                    plot(x, y, flat);
                else if (kind == GOURAUD)
                    plot(x, y, cut_off(x, y, color[0]) | cut_off(x, y, color[1]) << 5 | cut_off(x, y, color[2]) << 10);
                else
                    texel(x, y, nearest(weights, a.u, b.u, c.u), nearest(weights, a.v, b.v, c.v),
                          kind == TEXTURE ? s.modulation : color);
            }
        }
    }

    void rectangle(int x, int y, int w, int h, int u0, int v0, int u1, int v1) {
        for (int i = 0; i < h; i++)
            for (int j = 0; j < w; j++) texel(x + j, y + i, nearest(u0, u1, j, w), nearest(v0, v1, i, h), s.modulation);
    }

private:
    static int nearest(int from, int to, int step, int steps) {
        return (2 * from * steps + 2 * (to - from) * step + steps) / (2 * steps);
    }
    static i64 doubled_area(const Corner& a, const Corner& b, int x, int y) {
        return i64(a.x - x) * (b.y - y) - i64(b.x - x) * (a.y - y);
    }

    struct Side {
        Corner from, to;
        int y;
        int x() const {
            const i64 dx = to.x - from.x, dy = to.y - from.y;
            const i64 out = dx < 0 ? -(dy - 1) : dx > 0 ? dy - 1 : 0;
            return from.x + int(((((dx << 32) + out) / dy) * (y - from.y) + (i64(1) << 32) - 2048) >> 32);
        }
    };

    u16& at(int x, int y) { return vram[(y & 511) * 1024 + (x & 1023)]; }
    static int channel(int color, int i) { return color >> (5 * i) & 31; }

    int fetch(int u, int v) {
        u &= 255;
        v &= 255;
        u = (u & ~(s.window[0] * 8)) | ((s.window[2] & s.window[0]) * 8);
        v = (v & ~(s.window[1] * 8)) | ((s.window[3] & s.window[1]) * 8);
        const int row = v + (s.texpage & 16 ? 256 : 0), column = (s.texpage & 15) * 64;
        switch (s.texpage >> 7 & 3) {
        case 0: return at(s.clut_x + (at(column + u / 4, row) >> (u % 4 * 4) & 15), s.clut_y);
        case 1: return at(s.clut_x + (at(column + u / 2, row) >> (u % 2 * 8) & 255), s.clut_y);
        default: return at(column + u, row);
        }
    }

    int cut_off(int x, int y, int channel) const {
        constexpr int TABLE[4][4] = {{-4, 0, -3, 1}, {2, -2, 3, -1}, {-3, 1, -4, 0}, {3, -1, 2, -2}};
        return std::clamp(channel + (s.dither ? TABLE[y & 3][x & 3] : 0), 0, 255) >> 3;
    }

    void texel(int x, int y, int u, int v, const int modulation[3]) {
        const int texel = fetch(u, v);
        if (!texel) return;
        int color = 0;
        for (int i = 0; i < 3; i++)
            color |= (s.raw ? channel(texel, i) : cut_off(x, y, channel(texel, i) * modulation[i] >> 4)) << (5 * i);
        put(x, y, color, texel >> 15, s.blend && texel >> 15);
    }
    void plot(int x, int y, int color) { put(x, y, color, 0, s.blend); }

    void put(int x, int y, int color, int mask, bool blend) {
        if (x < s.area[0] || y < s.area[1] || x > s.area[2] || y > s.area[3]) return;
        u16& pixel = at(x, y);
        if (s.check_mask && pixel >> 15) return;
        int out = 0;
        for (int i = 0; i < 3; i++) {
            const int b = channel(pixel, i), f = channel(color, i);
            const int modes[] = {(b + f) / 2, std::min(31, b + f), std::max(0, b - f), std::min(31, b + f / 4)};
            out |= (blend ? modes[s.mode] : f) << (5 * i);
        }
        pixel = u16(out | (mask | int(s.set_mask)) << 15);
    }
};

// Runs each test without and with AVX2.
class GpuRaster : public testing::TestWithParam<int> {
protected:
    std::mt19937 random{7};
    SlowRenderer slow;

    int between(int low, int high) { return low + int(random() % u32(high - low + 1)); }
    bool chance(int percent) { return between(0, 99) < percent; }

    void SetUp() override {
        start();
        if (sw_set_avx2(GetParam()) != GetParam()) GTEST_SKIP() << "this processor has no AVX2";
        for (u32 i = 0; i < VRAM_PIXELS; i++) gpu_get_vram()[i] = slow.vram[i] = chance(10) ? 0 : u16(random());
    }

    void choose_settings() {
        Settings& s = slow.s;
        s = {};
        s.blend = chance(50);
        s.mode = between(0, 3);
        s.set_mask = chance(20);
        s.check_mask = chance(30);
        s.raw = chance(20);
        s.dither = chance(50);
        for (int& m : s.modulation) m = chance(30) ? 128 : between(0, 255);
        for (int& w : s.window) w = chance(15) ? between(0, 31) : 0;
        s.area[0] = between(0, 200);
        s.area[1] = between(0, 100);
        s.area[2] = between(200, 1023);
        s.area[3] = between(100, 511);
        s.texpage = between(0, 511);
        s.clut_x = between(0, 63) * 16;
        s.clut_y = between(0, 511);
    }

    // Moves the texture and its palette out of the drawing area. Sometimes leaves them where they are, so that drawing may
    // change them while they are being read.
    void separate_texture() {
        if (chance(20)) return;
        Settings& s = slow.s;
        if (s.area[1] < 256 && s.area[3] >= 256) s.area[3] = 255;
        s.texpage = s.area[1] < 256 ? s.texpage | 16 : s.texpage & ~16;
        s.clut_y = s.area[1] < 256 ? s.clut_y | 256 : s.clut_y & 255;
    }

    GpuShape shape(GpuShape::Kind kind, bool textured) const {
        const Settings& s = slow.s;
        GpuShape shape;
        shape.kind = kind;
        shape.textured = textured;
        shape.raw = s.raw;
        shape.texture = {u16(s.texpage), u16(s.clut_x), u16(s.clut_y)};
        shape.rules = {.blending = s.blend ? s.mode : -1,
                       .mask = {s.set_mask, s.check_mask},
                       .dither = s.dither,
                       .texture_window = u32(s.window[0] | s.window[1] << 5 | s.window[2] << 10 | s.window[3] << 15),
                       .area = {s.area[0], s.area[1], s.area[2], s.area[3]}};
        return shape;
    }

    Corner corner(int spread) {
        Corner c{between(-20, 20) + between(-spread, spread) + 300,
                 between(-spread, spread) + 150,
                 between(0, 255),
                 between(0, 255),
                 {}};
        for (int& channel : c.color) channel = between(0, 255);
        return c;
    }

    // Sets the texture coordinates of a corner so that each pixel shows exactly one texel, upright or turned.
    static void show_unscaled(Corner& c, bool turned) {
        const int u = c.x - 300 + 128, v = c.y - 150 + 128;
        c.u = turned ? 255 - v : u;
        c.v = turned ? u : v;
    }

    // Returns the first difference between the two pictures, or "" if they are the same.
    std::string difference() const {
        for (u32 i = 0; i < VRAM_PIXELS; i++) {
            if (gpu_get_vram()[i] == slow.vram[i]) continue;
            char text[80];
            std::snprintf(text, sizeof text, "%04X, not %04X, at %u, %u", gpu_get_vram()[i], slow.vram[i], i % 1024, i / 1024);
            return text;
        }
        return "";
    }
};

TEST_P(GpuRaster, TrianglesMatch) {
    for (int number = 0; number < 8000; number++) {
        choose_settings();
        separate_texture();
        const Kind kind = Kind(number % KINDS);
        const int spread = chance(10) ? 255 : chance(50) ? 40 : 8;
        Corner a = corner(spread), b = corner(spread), c = corner(spread);
        if (spread < 255 && chance(30)) {
            const bool turned = chance(50);
            for (Corner* each : {&a, &b, &c}) show_unscaled(*each, turned);
        }
        GpuShape triangle = shape(GpuShape::TRIANGLE, kind >= TEXTURE);
        triangle.shaded = kind == GOURAUD || kind == SHADED_TEXTURE;
        triangle.perspective = kind >= TEXTURE && chance(30);
        Corner* const corners[] = {&a, &b, &c};
        for (int i = 0; i < 3; i++) {
            Corner& from = *corners[i];
            if (triangle.perspective) from.weight = between(1, 8);
            const u32 color = color24(kind == TEXTURE ? slow.s.modulation : from.color);
            triangle.corner[i] = texel_corner(from.x, from.y, from.u, from.v, color);
            triangle.corner[i].weight = float(from.weight) / 8;
        }
        sw_draw(triangle);
        const bool no_area = (b.x - a.x) * (c.y - a.y) == (c.x - a.x) * (b.y - a.y);
        if (kind < TEXTURE || !no_area) slow.triangle(kind, a, b, c, color15(triangle.corner[0].color));
        ASSERT_EQ(number % 25 ? "" : difference(), "") << "triangle " << number;
    }
}

TEST_P(GpuRaster, TexturedRectanglesMatch) {
    for (int number = 0; number < 1000; number++) {
        choose_settings();
        separate_texture();
        const int x = between(-50, 600), y = between(-50, 300), w = between(1, 255), h = between(1, 255);
        const int u0 = between(0, 255), v0 = between(0, 255);
        const bool stretched = chance(50);
        const int u1 = stretched ? between(0, 255) : u0 + w, v1 = stretched ? between(0, 255) : v0 + h;
        GpuShape rectangle = shape(GpuShape::RECTANGLE, true);
        rectangle.corner[0] = texel_corner(x, y, u0, v0, color24(slow.s.modulation));
        rectangle.corner[1] = texel_corner(x + w, y + h, u1, v1);
        sw_draw(rectangle);
        slow.rectangle(x, y, w, h, u0, v0, u1, v1);
        ASSERT_EQ(number % 25 ? "" : difference(), "") << "rectangle " << number;
    }
}

INSTANTIATE_TEST_SUITE_P(, GpuRaster, testing::Values(0, 1));

} // namespace
