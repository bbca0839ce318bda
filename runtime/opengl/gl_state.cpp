// Applies the settings of the guest and of the player. Most settings are stored in the vertices. Only those that apply to a
// whole batch end the pending one.
#include "runtime/opengl/gl_backend.h"
#include "runtime/opengl/gl_draw.h"
#include "runtime/opengl/gl_thread.h"
#include "runtime/render/software.h"

GlDrawState g_draw;

// --- The guest's ---

void use_mask(GpuMaskBits mask) {
    if (mask.check != g_draw.rules.mask.check) {
        flush_batches(SITE_MASK_CHECK);
        if (mask.check && g_gl.raster_ok) {
            flush_cpu_upload();
            rebuild_mask_stencils();
        }
    }
    g_draw.rules.mask = mask;
}

void use_rules(const GpuRules& rules) {
    if (rules.area != g_draw.rules.area) {
        if (g_depth_used) depth_request_clear(1);
        flush_batches(SITE_DRAW_AREA);
    }
    use_mask(rules.mask);
    g_draw.rules = rules;
}

KeepGuestRules::KeepGuestRules() : rules_(g_draw.rules), wide_(g_recorded_rules) {}
KeepGuestRules::~KeepGuestRules() {
    g_draw.rules = rules_;
    g_recorded_rules = wide_;
}

// --- The player's ---

template <typename Change> static void change_setting(const char* reason, int site, Change change) {
    gl_enter(reason);
    if (g_gl.ctx) flush_drawing(site);
    change();
    if (g_gl.ctx) gl_apply_settings();
}

void gl_renderer_set_accurate_blending(int on) {
    change_setting("accurate_blending", SITE_ACCURATE, [&] { g_draw.accurate_blend = on != 0; });
}
int gl_renderer_accurate_blending() { return g_draw.accurate_blend; }

void gl_renderer_set_dithering(int mode) {
    const int known = mode == GL_DITHER_CONSOLE || mode == GL_DITHER_FINE ? mode : GL_DITHER_OFF;
    if (known == g_draw.dither_mode) return;
    change_setting("dithering", SITE_DITHERING, [&] { g_draw.dither_mode = known; });
}
int gl_renderer_dithering() { return g_draw.dither_mode; }

void gl_renderer_set_texture_lod(int on, int anisotropy) {
    change_setting("texture_lod", SITE_TEXTURE_LOD, [&] {
        g_draw.tex_lod = on != 0;
        g_draw.tex_aniso = std::clamp(anisotropy, 1, 16);
    });
}
int gl_renderer_texture_lod() { return g_draw.tex_lod; }
int gl_renderer_anisotropy() { return g_draw.tex_aniso; }

int gl_renderer_set_texture_window_batching(int on) {
    gl_enter("set_texture_window_batching");
    return g_draw.window_batching = on != 0;
}
int gl_renderer_get_texture_window_batching() { return g_draw.window_batching; }

int glb_set_texture_filter(int mode) {
    g_draw.tex_filter = mode >= 0 && mode <= 3 ? mode : 0;
    sw_set_texture_filter(g_draw.tex_filter != 0);
    return g_draw.tex_filter;
}
int glb_texture_filter() { return g_draw.tex_filter; }
