// Measures how fast the software renderer draws, compared with a plain write of the same memory.
#include "runtime/render/soft_thread.h"
#include "tests/gpu_rig.h"

#include <algorithm>
#include <benchmark/benchmark.h>
#include <random>

using namespace gpu_rig;

constexpr int WIDTH = 256, HEIGHT = 240;
constexpr u32 ORANGE = 0x4080C0;

// Stops the drawing thread, so that this thread draws: the benchmark measures only this thread's time.
static void start_alone() {
    start();
    soft_thread_stop();
}

static void report_pixels(benchmark::State& state, double pixels) {
    state.counters["pixels/s"] = benchmark::Counter(pixels, benchmark::Counter::kIsIterationInvariantRate);
}

static void plain_write(benchmark::State& state) {
    start_alone();
    u16 color = 0;
    for (auto _ : state) {
        for (int y = 0; y < HEIGHT; y++) std::fill_n(gpu_get_vram() + y * VRAM_W, WIDTH, color);
        color++;
        benchmark::ClobberMemory();
    }
    report_pixels(state, WIDTH * HEIGHT);
}
BENCHMARK(plain_write);

static void fill_textures() {
    std::mt19937 random(1);
    std::vector<u16> texels(256 * 256), palette(256);
    for (u16& t : texels) t = u16(random());
    for (u16& p : palette) p = u16(random() | 1);
    upload(640, 0, 256, 256, texels);
    upload(640, 480, 256, 1, palette);
}

// Draws two triangles that fill the same area as plain_write.
static void triangles(benchmark::State& state, u32 kind, int colors, bool check_mask) {
    start_alone();
    fill_textures();
    mask_bits(false, check_mask);
    const u32 texpage = page(640, 0, colors, 1), palette = clut(640, 480);
    const bool textured = kind & TEXTURED, shaded = kind & SHADED;
    std::vector<u32> words;
    const int x[] = {0, WIDTH, 0, WIDTH}, y[] = {0, 0, HEIGHT, HEIGHT};
    for (int half = 0; half < 2; half++)
        for (int i = 0; i < 3; i++) {
            const int corner = i + half;
            if (i == 0)
                words.push_back(command(POLYGON | kind, ORANGE));
            else if (shaded)
                words.push_back(ORANGE * u32(i));
            words.push_back(xy(x[corner], y[corner]));
            if (textured) words.push_back(uv(std::min(x[corner], 255), y[corner], i == 0 ? palette : texpage));
        }
    for (auto _ : state) {
        new_frame();
        for (u32 word : words) gpu_write_gp0(word);
    }
    report_pixels(state, WIDTH * HEIGHT);
}
BENCHMARK_CAPTURE(triangles, flat, 0, 0, false);
BENCHMARK_CAPTURE(triangles, flat_blended, SEMI, 0, false);
BENCHMARK_CAPTURE(triangles, flat_blended_mask, SEMI, 0, true);
BENCHMARK_CAPTURE(triangles, shaded, SHADED, 0, false);
BENCHMARK_CAPTURE(triangles, textured_4bit, TEXTURED, 0, false);
BENCHMARK_CAPTURE(triangles, textured_8bit, TEXTURED, 1, false);
BENCHMARK_CAPTURE(triangles, textured_15bit, TEXTURED, 2, false);
BENCHMARK_CAPTURE(triangles, textured_blended, TEXTURED | SEMI, 1, false);
BENCHMARK_CAPTURE(triangles, textured_shaded_blended, TEXTURED | SHADED | SEMI, 1, false);

// Draws an axis-aligned quad, with one texel per pixel or magnified.
static void sprite(benchmark::State& state, u32 kind, int colors, int magnified) {
    start_alone();
    fill_textures();
    const u32 texpage = page(640, 0, colors, 1), palette = clut(640, 480);
    const int u = (WIDTH - 1) / magnified, v = HEIGHT / magnified;
    for (auto _ : state) {
        new_frame();
        gp0({command(POLYGON | QUAD | TEXTURED | kind, ORANGE), xy(0, 0), uv(0, 0, palette), xy(WIDTH, 0), uv(u, 0, texpage),
             xy(0, HEIGHT), uv(0, v), xy(WIDTH, HEIGHT), uv(u, v)});
    }
    report_pixels(state, WIDTH * HEIGHT);
}
BENCHMARK_CAPTURE(sprite, opaque_4bit, 0, 0, 1);
BENCHMARK_CAPTURE(sprite, opaque_8bit, 0, 1, 1);
BENCHMARK_CAPTURE(sprite, blended, SEMI, 1, 1);
BENCHMARK_CAPTURE(sprite, blended_magnified, SEMI, 1, 3);

// Draws a frame of 320 x 240 as a busy game does: 2,500 textured triangles over the whole screen, in three layers.
static void busy_frame(benchmark::State& state, u32 kind) {
    start_alone();
    fill_textures();
    draw_area(0, 0, 319, 239);
    std::mt19937 random(2);
    const auto between = [&](int low, int high) { return low + int(random() % u32(high - low + 1)); };
    std::vector<u32> words;
    double pixels = 0;
    for (int i = 0; i < 2500; i++) {
        const u32 type = kind | (i % 4 == 0 ? u32(SEMI) : 0);
        const int cx = between(0, 319), cy = between(0, 239), size = i % 10 == 0 ? 40 : 12;
        int x[3], y[3];
        for (int j = 0; j < 3; j++) {
            x[j] = cx + between(-size, size);
            y[j] = cy + between(-size, size);
            if (j == 0)
                words.push_back(command(POLYGON | type, random()));
            else if (type & SHADED)
                words.push_back(u32(random()) & 0xFFFFFF);
            words.push_back(xy(x[j], y[j]));
            words.push_back(uv(between(0, 255), between(0, 255), j == 0 ? clut(640, 480) : page(640, 0, i % 2, 0)));
        }
        pixels += std::abs((x[1] - x[0]) * (y[2] - y[0]) - (x[2] - x[0]) * (y[1] - y[0])) / 2.0;
    }
    for (auto _ : state) {
        new_frame();
        for (u32 word : words) gpu_write_gp0(word);
    }
    state.counters["triangles/s"] = benchmark::Counter(2500, benchmark::Counter::kIsIterationInvariantRate);
    state.counters["screens deep"] = pixels / (320 * 240);
}
BENCHMARK_CAPTURE(busy_frame, textured, TEXTURED)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(busy_frame, textured_shaded, TEXTURED | SHADED)->Unit(benchmark::kMillisecond);

static void upload_picture(benchmark::State& state) {
    start_alone();
    const std::vector<u16> pixels(320 * 240, 0x1234);
    for (auto _ : state) upload(0, 0, 320, 240, pixels);
    report_pixels(state, 320 * 240);
}
BENCHMARK(upload_picture);
