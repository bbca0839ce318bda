// Measures how long it takes to show a picture through OpenGL, until the graphics card has finished. Needs a display:
//     xvfb-run -a bin/gl_present_bench
#include "runtime/gpu/gpu.h"
#include "runtime/opengl/gl_local.h"
#include "runtime/present/gl_present.h"
#include "runtime/render/backend.h"

#include <SDL3/SDL.h>
#include <benchmark/benchmark.h>

static bool start() {
    static const bool s_started = [] {
        SDL_InitSubSystem(SDL_INIT_VIDEO);
        gl_renderer_window_attributes();
        gr_set_backend(GR_OPENGL);
        gpu_init();
        SDL_Window* window = SDL_CreateWindow("bench", 640, 480, SDL_WINDOW_OPENGL);
        if (!window || !gl_renderer_init_context(window)) return false;
        gl_renderer_set_swap_interval(0);
        return true;
    }();
    return s_started;
}

static void show(benchmark::State& state, bool smooth) {
    for (auto _ : state) {
        gl_renderer_invalidate_present();
        gl_renderer_present_vram(0, 0, 320, 240, {}, smooth, true);
        p_glFinish();
    }
}

static void measure(benchmark::State& state, void (*setting)(bool on)) {
    if (!start()) return state.SkipWithError("no OpenGL");
    if (setting) setting(true);
    show(state, true);
    if (setting) setting(false);
}

BENCHMARK_CAPTURE(measure, plain, nullptr)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(measure, scanlines, [](bool on) { gl_renderer_set_scanlines(on, 0.5f); })
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(measure, fxaa, [](bool on) { gl_renderer_set_post_aa(on ? POST_AA_FXAA_HQ : POST_AA_OFF); })
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(measure, bloom, [](bool on) { gl_renderer_set_bloom(on ? 1 : 0); })
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
