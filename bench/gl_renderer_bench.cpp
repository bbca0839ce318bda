// Measures how many triangles per second the OpenGL renderer draws, until the graphics card has finished. Needs a display:
//     xvfb-run -a bin/gl_renderer_bench
#include "runtime/opengl/gl_local.h"
#include "runtime/present/gl_present.h"
#include "tests/gpu_rig.h"

#include <SDL3/SDL.h>
#include <benchmark/benchmark.h>
#include <random>

using namespace gpu_rig;

constexpr int TRIANGLES = 2500;

static bool start_renderer(int scale) {
    static const bool s_started = [] {
        SDL_InitSubSystem(SDL_INIT_VIDEO);
        gl_renderer_window_attributes();
        gr_set_backend(GR_OPENGL);
        gr_set_scale(4);
        gpu_init();
        SDL_Window* window = SDL_CreateWindow("bench", 640, 480, SDL_WINDOW_OPENGL | SDL_WINDOW_HIDDEN);
        return window && gl_renderer_init_context(window);
    }();
    return s_started && gl_renderer_set_internal_scale_live(scale) == u32(scale);
}

static void fill_textures() {
    std::mt19937 random(1);
    std::vector<u16> texels(256 * 256), palette(256);
    for (u16& t : texels) t = u16(random());
    for (u16& p : palette) p = u16(random() | 1);
    upload(640, 0, 256, 256, texels);
    upload(640, 480, 256, 1, palette);
}

// Returns the drawing commands of a guest frame: small triangles all over the screen. The blending mode
// changes after every `run` triangles.
static std::vector<u32> make_frame(u32 kind, int size, int run) {
    std::mt19937 random(2);
    const auto between = [&](int low, int high) { return low + int(random() % u32(high - low + 1)); };
    std::vector<u32> words;
    for (int i = 0; i < TRIANGLES; i++) {
        const int blend = i / run % 5; // 4 stands for no blending
        const int x = between(0, 319 - size), y = between(0, 239 - size);
        if (i % run == 0) words.push_back(0xE1000000 | page(640, 0, 0, blend % 4));
        for (int corner = 0; corner < 3; corner++) {
            if (corner == 0)
                words.push_back(command(POLYGON | kind | (blend < 4 ? u32(SEMI) : 0), random()));
            else if (kind & SHADED)
                words.push_back(random() & 0xFFFFFF);
            words.push_back(xy(x + (corner == 1 ? size : 0), y + (corner == 2 ? size : 0)));
            if (kind & TEXTURED)
                words.push_back(
                    uv(between(0, 255), between(0, 255), corner == 0 ? clut(640, 480) : page(640, 0, 1, blend % 4)));
        }
    }
    return words;
}

static void triangles(benchmark::State& state, u32 kind, int size, int run, int scale) {
    if (!start_renderer(scale)) return state.SkipWithError("no OpenGL");
    fill_textures();
    draw_area(0, 0, 319, 239);
    const std::vector<u32> words = make_frame(kind, size, run);
    GlBatchCounts before, after;
    gl_renderer_batch_diag(&before);
    for (auto _ : state) {
        new_frame();
        for (u32 word : words) gpu_write_gp0(word);
        flush_batches(SITE_PRESENT_VRAM); // ends the last batch
        p_glFinish();
    }
    gl_renderer_batch_diag(&after);
    state.counters["triangles/s"] = benchmark::Counter(TRIANGLES, benchmark::Counter::kIsIterationInvariantRate);
    if (kind & TEXTURED)
        state.counters["batches"] =
            benchmark::Counter(double(after.batches - before.batches), benchmark::Counter::kAvgIterations);
}

#define FRAME(name, ...) BENCHMARK_CAPTURE(triangles, name, __VA_ARGS__)->Unit(benchmark::kMillisecond)->UseRealTime()
FRAME(flat_tiny, 0, 1, TRIANGLES, 1);
FRAME(flat, 0, 16, 50, 1);
FRAME(textured_tiny, TEXTURED, 1, TRIANGLES, 1);
FRAME(textured, TEXTURED | SHADED, 16, 50, 1);
FRAME(textured_restless, TEXTURED | SHADED, 16, 2, 1);
FRAME(textured_4x, TEXTURED | SHADED, 16, 50, 4);
