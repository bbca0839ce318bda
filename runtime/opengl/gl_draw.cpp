// Draws batches of triangles into surfaces, with the console's blending and mask bits expressed in OpenGL.
#include "runtime/opengl/gl_draw.h"

namespace {

struct DrawProgram {
    GLuint id;
    GLint shift, xoff, xhalf, xscale, xcenter, pixels, zbias, dither, accurate, bcls, semipass, maskset, aniso;
    float place[5]; // current values of the uniforms that depend on the place
};

struct BlitVertex {
    float x, y, from_x, from_y;
    std::array<float, 4> repeat;
};

struct BlitProgram {
    GLuint id;
    GLint shift, xoff, xhalf, div, pass, maskset, check, scale;
};

} // namespace

static DrawProgram s_flat_prog, s_textured_prog, s_bilinear_prog, s_filtered_prog, s_replaced_prog;
static BlitProgram s_blit_progs[2]; // the second program is for copies that repeat
static GLuint s_flat_vao, s_flat_vbo, s_textured_vao, s_textured_vbo, s_blit_vao, s_blit_vbo;

// --- Programs ---

static bool make_draw_program(DrawProgram& p, const char* vertex, const char* fragment) {
    p = {};
    p.id = build_program(vertex, fragment, true);
    if (!p.id) return false;
    const auto find = [&](const char* name) { return p_glGetUniformLocation(p.id, name); };
    p.shift = find("u_shift"), p.xoff = find("u_xoff"), p.xhalf = find("u_xhalf");
    p.xscale = find("u_xscale"), p.xcenter = find("u_xcenter"), p.pixels = find("u_pixels"), p.zbias = find("u_zbias");
    p.dither = find("u_dither"), p.accurate = find("u_accurate"), p.bcls = find("u_bcls");
    p.semipass = find("u_semipass"), p.maskset = find("u_maskset"), p.aniso = find("u_aniso");
    p_glUseProgram(p.id);
    p_glUniform1i(find("u_vram"), 0);
    p_glUniform1i(find("u_palette"), 1);
    p_glUniform1i(find("u_hd_texture"), 2);
    return true;
}

static void add_attribute(int location, int count, GLenum type, bool normalized, int stride, size_t offset) {
    p_glEnableVertexAttribArray(GLuint(location));
    p_glVertexAttribPointer(GLuint(location), count, type, normalized, stride, reinterpret_cast<const void*>(offset));
}
static void add_integers(int location, int count, GLenum type, int stride, size_t offset) {
    p_glEnableVertexAttribArray(GLuint(location));
    p_glVertexAttribIPointer(GLuint(location), count, type, stride, reinterpret_cast<const void*>(offset));
}

static void begin_vertex_array(GLuint* vao, GLuint* vbo) {
    p_glGenVertexArrays(1, vao);
    p_glGenBuffers(1, vbo);
    p_glBindVertexArray(*vao);
    p_glBindBuffer(GL_ARRAY_BUFFER, *vbo);
}

static void make_vertex_arrays() {
    using F = FlatVertex;
    begin_vertex_array(&s_flat_vao, &s_flat_vbo);
    add_attribute(0, 2, GL_FLOAT, false, sizeof(F), offsetof(F, x));
    add_attribute(1, 1, GL_FLOAT, false, sizeof(F), offsetof(F, sz));
    add_attribute(2, 4, GL_UNSIGNED_BYTE, true, sizeof(F), offsetof(F, r));
    add_integers(3, 2, GL_UNSIGNED_SHORT, sizeof(F), offsetof(F, flags));

    using T = TexturedVertex;
    begin_vertex_array(&s_textured_vao, &s_textured_vbo);
    add_attribute(0, 2, GL_FLOAT, false, sizeof(T), offsetof(T, x));
    add_attribute(1, 2, GL_FLOAT, false, sizeof(T), offsetof(T, u));
    add_attribute(2, 1, GL_FLOAT, false, sizeof(T), offsetof(T, q));
    add_attribute(3, 1, GL_FLOAT, false, sizeof(T), offsetof(T, sz));
    add_attribute(4, 3, GL_UNSIGNED_BYTE, true, sizeof(T), offsetof(T, r));
    add_integers(5, 4, GL_UNSIGNED_SHORT, sizeof(T), offsetof(T, page_x));
    add_integers(6, 4, GL_SHORT, sizeof(T), offsetof(T, limits));
    add_integers(7, 4, GL_UNSIGNED_BYTE, sizeof(T), offsetof(T, colors));
    add_integers(8, 1, GL_UNSIGNED_INT, sizeof(T), offsetof(T, window));
    add_attribute(9, 4, GL_SHORT, false, sizeof(T), offsetof(T, hd_source));

    begin_vertex_array(&s_blit_vao, &s_blit_vbo);
    add_attribute(0, 2, GL_FLOAT, false, sizeof(BlitVertex), offsetof(BlitVertex, x));
    add_attribute(1, 2, GL_FLOAT, false, sizeof(BlitVertex), offsetof(BlitVertex, from_x));
    add_attribute(2, 4, GL_FLOAT, false, sizeof(BlitVertex), offsetof(BlitVertex, repeat));

    p_glGenVertexArrays(1, &g_gl.empty_vao);
    p_glBindVertexArray(0);
}

static bool make_blit_program(BlitProgram& b, const char* fragment) {
    b.id = build_program(BLIT_VERTEX, fragment);
    const auto find = [&](const char* name) { return p_glGetUniformLocation(b.id, name); };
    b.shift = find("u_shift"), b.xoff = find("u_xoff"), b.xhalf = find("u_xhalf"), b.div = find("u_src_div");
    b.pass = find("u_stp_pass"), b.maskset = find("u_maskset");
    b.check = find("u_check"), b.scale = find("u_scale");
    return b.id;
}

bool gl_make_programs() {
    if (!make_blit_program(s_blit_progs[0], BLIT_FRAGMENT) || !make_blit_program(s_blit_progs[1], REPEAT_FRAGMENT) ||
        !make_copy_programs() || !make_draw_program(s_flat_prog, FLAT_VERTEX, FLAT_FRAGMENT) ||
        !make_draw_program(s_textured_prog, TEXTURED_VERTEX, TEXTURED_FRAGMENT) ||
        !make_draw_program(s_bilinear_prog, TEXTURED_VERTEX, BILINEAR_FRAGMENT) ||
        !make_draw_program(s_filtered_prog, TEXTURED_VERTEX, FILTERED_FRAGMENT) ||
        !make_draw_program(s_replaced_prog, TEXTURED_VERTEX, REPLACED_FRAGMENT))
        return false;
    make_vertex_arrays();
    gl_apply_settings();
    return true;
}

void gl_apply_settings() {
    for (const DrawProgram* p : {&s_flat_prog, &s_textured_prog, &s_bilinear_prog, &s_filtered_prog, &s_replaced_prog}) {
        if (!p->id) continue;
        p_glUseProgram(p->id);
        p_glUniform1i(p->dither, g_draw.dither_mode);
        p_glUniform1i(p->accurate, g_draw.accurate_blend);
        p_glUniform1i(p->aniso, g_draw.tex_aniso);
    }
}

// --- Placement ---

// OpenGL samples a pixel at its center, the console at its upper left corner. This shift makes the first surface pixel within
// each console pixel show what the console finds at that corner, at any scale.
static void set_corner_shift(GLint uniform, int scale) {
    const float middle = 0.5f / float(scale);
    p_glUniform2f(uniform, middle - CORNER_X, middle - CORNER_Y);
}

Place whole_place(const GlSurface& s) { return {s.fbo, s.width, s.scale, -s.x0, vram_rect(0, 0, s.width, VRAM_H)}; }

Place vram_place() {
    Place place = whole_place(g_targets->vram);
    place.clip = g_draw.rules.area;
    if (g_gl.pass_active) place.clip = place.clip.clipped(g_gl.pass_rect);
    return place;
}

void clip_place(const Place& place, const VramRect& clip) {
    const int s = place.scale;
    p_glScissor(clip.x0 * s, clip.y0 * s, std::max(clip.width(), 0) * s, std::max(clip.height(), 0) * s);
}

void begin_place(const Place& place) {
    p_glBindFramebuffer(GL_FRAMEBUFFER, place.fbo);
    p_glViewport(0, 0, place.width * place.scale, VRAM_H * place.scale);
    p_glEnable(GL_SCISSOR_TEST);
    clip_place(place, place.clip);
}

static void use_program(DrawProgram& p, const Place& place) {
    p_glUseProgram(p.id);
    const float wanted[] = {float(place.scale), float(place.xoff), float(place.width) / 2, place.stretch, place.stretch_center};
    if (std::equal(wanted, wanted + 5, p.place)) return;
    std::copy(wanted, wanted + 5, p.place);
    set_corner_shift(p.shift, place.scale);
    p_glUniform1f(p.pixels, wanted[0]);
    p_glUniform1f(p.xoff, wanted[1]);
    p_glUniform1f(p.xhalf, wanted[2]);
    p_glUniform1f(p.xscale, wanted[3]);
    p_glUniform1f(p.xcenter, wanted[4]);
}

void upload_vertices(bool textured, const void* vertices, size_t bytes) {
    p_glBindBuffer(GL_ARRAY_BUFFER, textured ? s_textured_vbo : s_flat_vbo);
    p_glBufferData(GL_ARRAY_BUFFER, GLsizeiptr(bytes), vertices, GL_STREAM_DRAW);
}

// --- Blending and mask bits ---

void apply_psx_blend(int mode) {
    // With accurate blending, only the upper five bits of each 8-bit color are used, which needs other factors for a half and a
    // quarter.
    const float half = g_draw.accurate_blend ? 128.0f / 255 : 0.5f;
    const float share = mode == 0 ? half : mode == 3 ? half / 2 : 1;
    p_glEnable(GL_BLEND);
    p_glBlendColor(share, share, share, share);
    p_glBlendEquationSeparate(mode == 2 ? GL_FUNC_REVERSE_SUBTRACT : GL_FUNC_ADD, GL_FUNC_ADD);
    p_glBlendFuncSeparate(GL_CONSTANT_ALPHA, mode == 0 ? GL_CONSTANT_ALPHA : GL_ONE, GL_ONE, GL_ZERO);
}

// Each triangle has its own blending mode, so the shader's second output says how much of the background stays.
static void apply_mixed_blend() {
    p_glEnable(GL_BLEND);
    p_glBlendEquation(GL_FUNC_ADD);
    p_glBlendFuncSeparate(GL_ONE, GL_SRC1_ALPHA, GL_ONE, GL_ZERO);
}

static void apply_blending(BatchBlending blending) {
    switch (blending) {
    case BLEND_NONE: return p_glDisable(GL_BLEND);
    case BLEND_MIXED: return apply_mixed_blend();
    case BLEND_SUBTRACT: return apply_psx_blend(2);
    }
}

void mask_stencil(bool check, bool set) {
    p_glEnable(GL_STENCIL_TEST);
    p_glStencilMask(STENCIL_MASK_BIT);
    if (check) {
        p_glStencilFunc(GL_EQUAL, 0, STENCIL_MASK_BIT);
        p_glStencilOp(GL_KEEP, GL_KEEP, set ? GL_INVERT : GL_KEEP);
    } else {
        p_glStencilFunc(GL_ALWAYS, set, STENCIL_MASK_BIT);
        p_glStencilOp(GL_KEEP, GL_KEEP, GL_REPLACE);
    }
}

// --- Passes ---

static void draw_triangles(const Batch& batch) { p_glDrawArrays(GL_TRIANGLES, batch.first, batch.count); }

// Draws a textured batch. Only texels with the mask bit are blended, and the pixels that they draw get the mask bit as well.
static void draw_textured_passes(const DrawProgram& p, const Batch& batch) {
    const BatchKey& key = batch.key;
    const bool check = batch.mask_check, set = key.mask_set;
    const auto pass = [&](int texels) {
        p_glUniform1i(p.semipass, texels);
        draw_triangles(batch);
    };
    p_glUniform1i(p.maskset, set);

    if (key.blending != BLEND_SUBTRACT) {
        apply_blending(key.blending);
        mask_stencil(check, set);
        pass(0);
        if (!check || set) return;
        p_glColorMask(GL_FALSE, GL_FALSE, GL_FALSE, GL_FALSE);
        mask_stencil(true, true);
        pass(2);
        p_glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
        return;
    }
    p_glDisable(GL_BLEND);
    mask_stencil(check, set);
    pass(1);
    apply_blending(BLEND_SUBTRACT);
    mask_stencil(check, true);
    pass(2);
}

// Marks what may glow (bloom): precise geometry and additive blending. Opaque primitives drawn over them remove the mark.
static void mark_glow(const DrawProgram& p, const Batch& batch) {
    const auto mark = [&](bool glows) {
        p_glStencilFunc(GL_ALWAYS, glows ? GLint(STENCIL_GLOW) : 0, 0xFF);
        p_glUniform1i(p.bcls, glows ? 1 : 2);
        draw_triangles(batch);
    };
    p_glColorMask(GL_FALSE, GL_FALSE, GL_FALSE, GL_FALSE);
    p_glDisable(GL_BLEND);
    p_glEnable(GL_STENCIL_TEST);
    p_glStencilMask(STENCIL_GLOW);
    p_glStencilOp(GL_KEEP, GL_KEEP, GL_REPLACE);
    p_glUniform1i(p.semipass, 0);
    mark(batch.key.blending != BLEND_NONE || batch.key.solid);
    p_glUniform1i(p.bcls, 0);
    p_glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
}

static void bind_texture(int unit, GLuint texture) {
    p_glActiveTexture(GLenum(GL_TEXTURE0 + unit));
    p_glBindTexture(GL_TEXTURE_2D, texture);
}

// Software implementations of OpenGL run all branches of a shader for each pixel, so each kind of batch has its own program.
static DrawProgram& program_of(const Batch& batch) {
    if (!batch.textured) return s_flat_prog;
    if (batch.key.replacement) return s_replaced_prog;
    constexpr u32 NONE = 1, BILINEAR_ALONE = 2;
    return batch.filters == NONE ? s_textured_prog : batch.filters == BILINEAR_ALONE ? s_bilinear_prog : s_filtered_prog;
}

void draw_batch(const Batch& batch, const Place& place) {
    const BatchKey& key = batch.key;
    DrawProgram& p = program_of(batch);
    use_program(p, place);
    p_glBindVertexArray(batch.textured ? s_textured_vao : s_flat_vao);
    if (batch.textured) {
        bind_texture(2, key.replacement ? key.replacement : g_gl.up_tex);
        bind_texture(1, key.texels && !key.live_clut ? key.texels : g_gl.raw_tex);
        bind_texture(0, key.texels ? key.texels : g_gl.raw_tex);
        begin_depth(key.depth, p.zbias, batch.first, batch.count);
        draw_textured_passes(p, batch);
    } else {
        begin_depth(key.depth, p.zbias, batch.first, batch.count);
        apply_blending(key.blending);
        if (key.depth != DEPTH_CLEARS) mask_stencil(batch.mask_check, key.mask_set);
        draw_triangles(batch);
    }
    if (g_gl.bcls_on && !g_targets->only_shown && key.depth != DEPTH_CLEARS) mark_glow(p, batch);
    if (batch.textured) p_glUniform1i(p.semipass, 0);
    end_depth(key.depth, p.zbias);
}

// --- Rectangles of other textures ---

void draw_blit(const Place& place, const Blit& blit, const std::vector<BlitRect>& rects) {
    const BlitProgram& p = s_blit_progs[blit.repeats];
    std::vector<BlitVertex> vertices;
    for (const BlitRect& r : rects)
        for (const int corner : {0, 1, 2, 1, 2, 3}) {
            const int x = corner & 1 ? r.to.x1 + 1 : r.to.x0, y = corner & 2 ? r.to.y1 + 1 : r.to.y0;
            vertices.push_back({float(x), float(y), float(r.from_x), float(r.from_y), r.repeat});
        }
    p_glDisable(GL_BLEND);
    p_glUseProgram(p.id);
    set_corner_shift(p.shift, place.scale);
    p_glUniform1f(p.xoff, float(place.xoff));
    p_glUniform1f(p.xhalf, float(place.width) / 2);
    p_glUniform1i(p.div, blit.divisor);
    p_glUniform1i(p.maskset, blit.mask_set);
    p_glUniform1i(p.check, blit.mask_check);
    p_glUniform1f(p.scale, float(place.scale));
    bind_texture(0, blit.source);
    p_glBindVertexArray(s_blit_vao);
    p_glBindBuffer(GL_ARRAY_BUFFER, s_blit_vbo);
    p_glBufferData(GL_ARRAY_BUFFER, GLsizeiptr(vertices.size() * sizeof(BlitVertex)), vertices.data(), GL_STREAM_DRAW);
    const auto pass = [&](int pixels, bool leaves_mask) {
        p_glUniform1i(p.pass, pixels);
        mask_stencil(blit.mask_check, leaves_mask);
        p_glDrawArrays(GL_TRIANGLES, 0, GLsizei(vertices.size()));
    };
    if (blit.mask_set || blit.stencil_waits) return pass(0, blit.mask_set);
    pass(1, false); // pixels without the mask bit, then those with it
    pass(2, true);
}
