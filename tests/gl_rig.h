// Runs the OpenGL renderer without a visible window, and compares its VRAM with that of the software renderer.
#pragma once

#include "runtime/opengl/gl_renderer.h"
#include "tests/display_rig.h"
#include "tests/gpu_rig.h"

#include <SDL3/SDL.h>
#include <cstdlib>
#include <gtest/gtest.h>

namespace gl_rig {

using namespace gpu_rig;

using Vram = std::vector<u16>;

inline SDL_Window* g_window;

// Starts the OpenGL renderer with one scale. The destructor ends it.
struct Renderer {
    explicit Renderer(int scale) {
        gr_set_backend(GR_OPENGL);
        gr_set_scale(scale);
        gr_set_texture_filter(0);
        gpu_init();
        gl_renderer_set_dithering(GL_DITHER_OFF); // at higher scales, the software renderer has a dithering pattern of its own
        EXPECT_TRUE(gl_renderer_init_context(g_window));
    }
    ~Renderer() {
        gl_renderer_shutdown();
        gr_set_backend(GR_SOFTWARE);
    }
};

inline Vram vram() { return {gpu_get_vram(), gpu_get_vram() + VRAM_PIXELS}; }

template <typename Draw> Vram drawn_by(int backend, Draw draw) {
    gr_set_backend(backend);
    gpu_init();
    draw_area(0, 0, 1023, 511);
    draw();
    return vram();
}

struct Difference {
    int pixels = 0; // number of pixels that differ
    int wrong = 0;  // number of pixels that differ by more than rounding explains
};

inline Difference compare(const Vram& a, const Vram& b) {
    Difference d;
    for (size_t i = 0; i < a.size(); i++) {
        if (a[i] == b[i]) continue;
        int apart = (a[i] ^ b[i]) >> 15 ? 31 : 0;
        for (int shift : {0, 5, 10}) apart = std::max(apart, std::abs((a[i] >> shift & 31) - (b[i] >> shift & 31)));
        d.pixels++;
        d.wrong += apart > 2;
    }
    return d;
}

inline int run_tests(int argc, char** argv) {
    need_display(argc, argv);
    testing::InitGoogleTest(&argc, argv);
    SDL_InitSubSystem(SDL_INIT_VIDEO);
    gl_renderer_window_attributes();
    g_window = SDL_CreateWindow("test", 640, 480, SDL_WINDOW_OPENGL | SDL_WINDOW_HIDDEN);
    return RUN_ALL_TESTS();
}

} // namespace gl_rig
