// Starts and ends the renderer: its context, scale and surfaces.
#include "common/log.h"
#include "platform/environment.h"
#include "runtime/opengl/gl_backend.h"
#include "runtime/opengl/gl_draw.h"
#include "runtime/opengl/gl_hd.h"
#include "runtime/opengl/gl_thread.h"
#include "runtime/present/gl_present.h"
#include "textures/textures.h"

#include <SDL3/SDL.h>
#include <cctype>
#include <cstdlib>
#include <cstring>

GlRenderer g_gl;
GlTargets g_guest_targets;
GlTargets* g_targets = &g_guest_targets;

enum ClampReason { TOO_LARGE = 1, TOO_MUCH_MEMORY = 2 };

// --- Settings that come before the context ---

// Called whenever the guest resets the graphics chip. The picture stays. The argument is the chip's VRAM, which isn't needed
// because the renderer has its own.
void glb_init(u16*) {
    static u16 s_vram[VRAM_W * VRAM_H];
    flush_batches(SITE_DRAW_AREA);
    g_gl.vram = s_vram;
    sw_renderer_init(s_vram);
    gpu_hd_textures_set_vram(s_vram);
    g_draw.rules = {};
}

void glb_set_scale(int scale) {
    g_gl.req_scale = std::clamp(scale, 1, GL_MOST_SCALE);
    sw_renderer_set_scale(1); // memory doesn't need an enlarged copy of VRAM
}
int glb_scale() { return g_gl.out_scale; }

void gl_renderer_window_attributes() {
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MAJOR_VERSION, 3);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MINOR_VERSION, 3);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_PROFILE_MASK, SDL_GL_CONTEXT_PROFILE_CORE);
    SDL_GL_SetAttribute(SDL_GL_DOUBLEBUFFER, 1);
}

// --- Limits and scale ---

static const char* text_of(GLenum name) {
    const auto* text = reinterpret_cast<const char*>(p_glGetString(name));
    return text ? text : "?";
}

static void read_limits() {
    GLint side[4] = {};
    p_glGetIntegerv(GL_MAX_TEXTURE_SIZE, &side[0]);
    p_glGetIntegerv(GL_MAX_RENDERBUFFER_SIZE, &side[1]);
    p_glGetIntegerv(GL_MAX_VIEWPORT_DIMS, &side[2]);
    drain_errors();
    g_gl.max_dim = 0;
    const auto limit = [](int most) {
        if (most > 0 && (!g_gl.max_dim || most < g_gl.max_dim)) g_gl.max_dim = most;
    };
    for (const GLint most : side) limit(most);
    limit(env_number("PSX_GL_MAX_DIM", 0));

    u64 mib = 2048;
    const char* text = env_text("PSX_GL_VRAM_BUDGET_MB");
    if (*text && std::strspn(text, "0123456789") == std::strlen(text))
        mib = std::min(std::strtoull(text, nullptr, 10), 1ull << 24);
    else if (*text)
        log_warn("PSX_GL_VRAM_BUDGET_MB=%s not understood (a number of MiB)", text);
    g_gl.vram_budget = mib << 20;
}

// Returns why a surface with that many columns isn't possible at a scale, or 0 if it is possible.
static int surface_problem(int columns, int scale) {
    const u64 bytes = u64(columns) * VRAM_H * 8 * u64(scale) * u64(scale);
    const bool large = g_gl.max_dim && std::max(columns, VRAM_H) * scale > g_gl.max_dim;
    return (large ? TOO_LARGE : 0) | (g_gl.vram_budget && bytes > g_gl.vram_budget ? TOO_MUCH_MEMORY : 0);
}

int largest_scale(int scale) {
    while (scale > 1 && surface_problem(VRAM_W, scale)) scale--;
    return scale;
}

static void choose_scale() {
    GlRenderer& g = g_gl;
    const int scale = largest_scale(g.req_scale);
    int reasons = 0;
    for (int s = g.req_scale; s > scale; s--) reasons |= surface_problem(VRAM_W, s);
    const auto budget = static_cast<unsigned long long>(g.vram_budget >> 20);
    g.out_scale = scale;
    g.scale_clamp_reason = reasons;
    g.hiw = false;

    // The displayed part of VRAM may fit even if all of VRAM doesn't.
    constexpr int TYPICAL_COLUMNS = 320;
    const char* wish = env_text("PSX_GL_HIRES_WINDOW");
    const bool forced = !std::strcmp(wish, "1"), forbidden = !std::strcmp(wish, "0");
    int window = g.req_scale;
    while (window > 1 && surface_problem(TYPICAL_COLUMNS, window)) window--;
    if (!forbidden && window > 1 && (forced || window > scale)) {
        log_info("GL internal scale %dx: the full-VRAM surface stops at %dx here (GPU max texture %d, budget %llu MiB); "
                 "keeping VRAM at 1x and the displayed area at %dx (high-resolution window)",
                 g.req_scale, scale, g.max_dim, budget, window);
        g.hiw = true;
        g.out_scale = window;
        g.scale_clamp_reason = g.req_scale > window ? TOO_LARGE : 0;
    } else if (scale != g.req_scale) {
        log_info("GL internal scale %dx clamped to %dx (%s%s; GPU max texture %d, budget %llu MiB)", g.req_scale, scale,
                 reasons & TOO_LARGE ? "texture limit " : "", reasons & TOO_MUCH_MEMORY ? "memory budget " : "", g.max_dim,
                 budget);
    }
}

// --- Surfaces ---

static bool make_vram_surface() {
    GlRenderer& g = g_gl;
    g.scale_alloc_retries = 0;
    g_guest_targets = {};
    int scale = g.hiw ? 1 : g.out_scale;
    while (!make_surface(&g_guest_targets.vram, 0, VRAM_W, scale)) {
        if (scale == 1) return false;
        log_info("GL hr surface %dx%d (%dx) failed to allocate; retrying at %dx", VRAM_W * scale, VRAM_H * scale, scale,
                 scale - 1);
        g.scale_alloc_retries++;
        g.out_scale = --scale;
    }
    return true;
}

static bool make_surfaces() {
    GlRenderer& g = g_gl;
    g.up_tex = make_texture(GL_RGBA8, VRAM_W, VRAM_H);
    g.raw_tex = make_texture(GL_R16UI, VRAM_W, CardUploads::CARD_ROWS);
    if (!make_fbo(&g.raw_fbo, g.raw_tex, 0) || !make_vram_surface()) return false;
    const int scratch_scale = std::min(g_guest_targets.vram.scale, 2);
    g.scratch_w = VRAM_W * scratch_scale;
    g.scratch_h = VRAM_H * scratch_scale;
    g.scratch_tex = make_texture(GL_RGBA8, g.scratch_w, g.scratch_h);
    return make_fbo(&g.scratch_fbo, g.scratch_tex, 0);
}

// --- Start and end ---

static bool make_context(SDL_Window* window) {
    SDL_GL_SetAttribute(SDL_GL_DOUBLEBUFFER, 1);
    const SDL_GLContext context = SDL_GL_CreateContext(window);
    if (!context) {
        log_error("GL context creation failed (%s)", SDL_GetError());
        return false;
    }
    g_gl.win = window;
    g_gl.ctx = context;
    if (!SDL_GL_MakeCurrent(window, context)) {
        log_error("MakeCurrent failed (%s)", SDL_GetError());
        return false;
    }
    if (!SDL_GL_SetSwapInterval(g_gl.swap_interval) && g_gl.swap_interval < 0) {
        g_gl.swap_interval = 1;
        SDL_GL_SetSwapInterval(1);
    }
    return true;
}

static void drop_context() {
    if (g_gl.ctx) SDL_GL_DestroyContext(static_cast<SDL_GLContext>(g_gl.ctx));
    g_gl.ctx = nullptr;
    g_gl.raster_ok = false;
    g_gl.rescale_prog = g_gl.feedback_prog = 0;
}

static bool start_drawing() {
    if (!gl_load_functions()) return false;
    log_info("OpenGL context created (%s; %s)", text_of(GL_VERSION), text_of(GL_RENDERER));
    read_limits();
    choose_scale();
    return gl_make_programs() && make_surfaces() && gl_present_start();
}

int gl_renderer_init_context(SDL_Window* window) {
    if (!make_context(window) || !start_drawing()) {
        if (g_gl.ctx) log_error("GL pipeline init failed — falling back to software renderer");
        drop_context();
        return 0;
    }
    GlRenderer& g = g_gl;
    g.alloc_scale = g.dyn_pending = 0;
    g.raster_ok = true;
    up_add(ALL_VRAM);
    dyn_start();
    const char* windowed = g.hiw ? " windowed" : "";
    if (g.cpu_auth_dual)
        log_info("GL GPU pipeline ready (dual-raster, internal scale %dx%s, SW@1x authority, no FBO readback)", g.out_scale,
                 windowed);
    else
        log_info("GL GPU pipeline ready (internal scale %dx%s, mask-bit stencil, texture window, GPU copy/upload)", g.out_scale,
                 windowed);
    return 1;
}

void gl_renderer_shutdown() {
    gl_renderer_render_thread_stop();
    if (g_frame_generator) g_frame_generator->end();
    if (g_gl.ctx) {
        ensure_cpu();
        gl_present_end();
        gl_renderer_clear_hd_texture_cache();
        free_tiles();
        forget_banks();
    }
    drop_context(); // frees everything else
    g_guest_targets = {};
}
