// What the guest and the player set. Most of it is taken along by the next triangle; only what a whole batch has in common
// ends the one that is pending.
#include "runtime/opengl/gl_backend.h"
#include "runtime/opengl/gl_draw.h"
#include "runtime/opengl/gl_thread.h"
#include "runtime/render/software.h"

GlDrawState g_draw;
PreciseTriangle g_precise;

// --- The guest's ---

void glb_set_semi_transparency(int enabled, int mode) {
    g_draw.blend = enabled != 0;
    g_draw.blend_mode = mode & 3;
    sw_set_semi_transparency(enabled, mode);
}

void glb_set_mask_bits(int set_mask, int check_mask) {
    const bool check = check_mask != 0;
    if (check != g_draw.mask_check) {
        flush_batches(SITE_MASK_CHECK);
        if (check && g_gl.raster_ok) {
            flush_cpu_upload();
            rebuild_mask_stencils();
        }
    }
    g_draw.mask_check = check;
    g_draw.mask_set = set_mask != 0;
    sw_set_mask_bits(set_mask, check_mask);
}

void glb_set_texture_window(u32 word) {
    g_draw.window = word & 0xFFFFF;
    sw_set_texture_window(word);
}

void glb_set_color_modulation(u8 r, u8 g, u8 b, int raw) {
    g_draw.mod_r = r, g_draw.mod_g = g, g_draw.mod_b = b;
    g_draw.mod_raw = raw != 0;
    sw_set_color_modulation(r, g, b, raw);
}

void glb_set_precise_triangle(int enable, i32 x0, i32 y0, i32 x1, i32 y1, i32 x2, i32 y2) {
    const i32 x[] = {x0, x1, x2}, y[] = {y0, y1, y2};
    g_precise.has_position = enable != 0;
    for (int i = 0; i < 3; i++) {
        g_precise.x[i] = float(x[i]) / 65536;
        g_precise.y[i] = float(y[i]) / 65536;
    }
    sw_set_precise_triangle(enable, x0, y0, x1, y1, x2, y2);
}

void glb_set_perspective_triangle(int enable, float w0, float w1, float w2) {
    g_precise.has_weight = enable && w0 > 0 && w1 > 0 && w2 > 0;
    g_precise.q[0] = w0, g_precise.q[1] = w1, g_precise.q[2] = w2;
    sw_set_perspective_triangle(enable, w0, w1, w2);
}

void glb_set_depth_triangle(int enable, float z0, float z1, float z2) {
    g_precise.has_depth = enable && z0 > 0 && z1 > 0 && z2 > 0;
    g_precise.sz[0] = z0, g_precise.sz[1] = z1, g_precise.sz[2] = z2;
}

void glb_set_dither(int enable) { g_draw.dither = enable != 0; }

void glb_set_draw_area(int x1, int y1, int x2, int y2) {
    const VramRect area = {x1, y1, x2, y2}, &old = g_draw.area;
    if (g_depth_used && (x1 != old.x0 || y1 != old.y0 || x2 != old.x1 || y2 != old.y1)) depth_request_clear(1);
    flush_batches(SITE_DRAW_AREA);
    g_draw.area = area;
    sw_set_draw_area(x1, y1, x2, y2);
}

void glb_set_draw_offset(int x, int y) {
    flush_batches(SITE_DRAW_OFFSET);
    g_draw.offset_x = x;
    g_draw.offset_y = y;
    sw_set_draw_offset(x, y);
}

KeepGuestSettings::KeepGuestSettings() : m_state(g_draw), m_precise(g_precise), m_rules(g_recorded_rules) {}
KeepGuestSettings::~KeepGuestSettings() {
    const GlGuestState& s = static_cast<GlGuestState&>(g_draw) = m_state;
    g_precise = m_precise;
    g_recorded_rules = m_rules;
    sw_set_semi_transparency(s.blend, s.blend_mode);
    sw_set_mask_bits(s.mask_set, s.mask_check);
    sw_set_texture_window(s.window);
    sw_set_color_modulation(s.mod_r, s.mod_g, s.mod_b, s.mod_raw);
    sw_set_draw_area(s.area.x0, s.area.y0, s.area.x1, s.area.y1);
    sw_set_draw_offset(s.offset_x, s.offset_y);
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
