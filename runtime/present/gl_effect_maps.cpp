// Makes maps for effects that need more than the picture's colors: which parts may glow, and how far away things are. The
// renderer keeps both in the stencil and depth buffers of its surfaces. The maps are textures that match the picture in the
// window.
#include "runtime/present/gl_effects_local.h"

#include <cmath>
#include <string>

// A part of a surface, in its pixels, and the columns of the picture that show it.
struct MapSource {
    GLuint fbo, rb;
    int texture_w, texture_h;
    int x0, y0, x1, y1;
    float left, right;
};
// A wide picture has two sources. Its middle is copied from VRAM's surface, and only that surface has the stencil and depth for
// the middle.
static MapSource s_sources[2];
static int s_source_count;
static bool s_depth_wanted;

void effect_maps_set_depth_wanted(bool on) { s_depth_wanted = on; }

static void add_source(const ShownSurface& s, int w, int h, float left, float right) {
    const auto pixels = [&s](int native) { return native * s.scale; };
    s_sources[s_source_count++] = {s.fbo,
                                   s.rb,
                                   int(std::lround(s.extent_w * float(s.scale))),
                                   int(std::lround(s.extent_h * float(s.scale))),
                                   pixels(s.x),
                                   pixels(s.y),
                                   pixels(s.x + w),
                                   pixels(s.y + h),
                                   left,
                                   right};
}

void postfx_forget_source() { s_source_count = 0; }

void postfx_note_source(const ShownSurface& surface, int w, int h) {
    postfx_forget_source();
    if ((g_gl.bcls_on || s_depth_wanted) && surface.rb) add_source(surface, w, h, 0, 1);
}

void postfx_note_center(const ShownSurface& surface, int w, int h, int wide_w, int margin) {
    if (s_source_count != 1 || !surface.rb || wide_w <= 0) return;
    add_source(surface, w, h, float(margin) / float(wide_w), float(margin + w) / float(wide_w));
}

// --- From a surface to the window ---

// texel() returns the surface's texel for a pixel of the map. The surface's first row is at the top.
static const char GLSL_REMAP[] = R"(#version 330
uniform sampler2D u_src;
uniform ivec4 u_from; // of the source: left, top, width, height
uniform ivec4 u_to;   // of the map: left, width, height
out vec4 o;
float texel() {
    vec2 p = vec2(gl_FragCoord.x - float(u_to.x), float(u_to.z) - gl_FragCoord.y) / vec2(u_to.yz);
    return texelFetch(u_src, u_from.xy + ivec2(floor(p * vec2(u_from.zw))), 0).r;
}
)";

static const char MASK_FRAGMENT[] = "void main() { o = vec4(texel()); }\n";

// Screen depth as the geometry engine computes it. Flat pictures have a depth of exactly 0.5.
static const char DEPTH_FRAGMENT[] = R"(
void main() {
    float d = texel();
    bool has_none = d >= 0.999999 || abs(d - 0.5) < 1e-6;
    o = vec4(has_none ? 0.0 : 256.0 / max(1.0 - d, 1e-6) - 256.0);
}
)";

static const char WHITE_FRAGMENT[] = "#version 330\nout vec4 o;\nvoid main() { o = vec4(1.0); }\n";

struct RemapProgram {
    GLuint program;
    GLint from, to;
};

static const RemapProgram& remap_program(RemapProgram& p, const char* fragment) {
    if (p.program) return p;
    p.program = build_program(GLSL_WHOLE_VIEWPORT, (std::string(GLSL_REMAP) + fragment).c_str());
    p.from = p_glGetUniformLocation(p.program, "u_from");
    p.to = p_glGetUniformLocation(p.program, "u_to");
    return p;
}

// The mask map or the depth map. It is made from textures that hold a copy of each surface's stencil or depth.
struct Map {
    GLenum format;
    const char* fragment;
    void (*read_surface)(const MapSource& source, GlTarget& surface_copy);
    RemapProgram program = {};
    GlTarget surface_copy[2] = {}, target = {};
    bool valid = false;
    bool tried = false; // true if the map was already requested for this picture
};

static void remap(Map& map, const MapSource& s, const GlTarget& surface_copy) {
    const int left = int(std::lround(s.left * float(map.target.w)));
    const int right = int(std::lround(s.right * float(map.target.w)));
    const RemapProgram& p = remap_program(map.program, map.fragment);
    if (!p.program || right <= left) return;
    p_glBindFramebuffer(GL_FRAMEBUFFER, map.target.fbo);
    p_glViewport(left, 0, right - left, map.target.h);
    p_glActiveTexture(GL_TEXTURE0);
    p_glBindTexture(GL_TEXTURE_2D, surface_copy.tex);
    p_glUseProgram(p.program);
    p_glUniform4i(p.from, s.x0, s.y0, s.x1 - s.x0, s.y1 - s.y0);
    p_glUniform4i(p.to, left, right - left, map.target.h, 0);
    draw_whole_viewport();
    map.valid = true;
}

// --- Reading the surfaces ---

static GLuint s_white;

static void read_stencil(const MapSource& s, GlTarget& surface_copy) {
    if (!s_white) s_white = build_program(GLSL_WHOLE_VIEWPORT, WHITE_FRAGMENT);
    fit_target(surface_copy, s.texture_w, s.texture_h, GL_R8);
    p_glBindFramebuffer(GL_FRAMEBUFFER, surface_copy.fbo);
    p_glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, GL_RENDERBUFFER, s.rb);
    p_glViewport(s.x0, s.y0, s.x1 - s.x0, s.y1 - s.y0);
    p_glClearColor(0, 0, 0, 0);
    p_glClear(GL_COLOR_BUFFER_BIT);
    p_glEnable(GL_STENCIL_TEST);
    p_glStencilFunc(GL_EQUAL, STENCIL_GLOW, STENCIL_GLOW);
    p_glStencilOp(GL_KEEP, GL_KEEP, GL_KEEP);
    p_glUseProgram(s_white);
    draw_whole_viewport();
    p_glDisable(GL_STENCIL_TEST);
    // The surface may be freed before this framebuffer is used again.
    p_glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, GL_RENDERBUFFER, 0);
}

static void make_depth_texture(GlTarget& t, int w, int h) {
    free_target(t);
    t.w = w;
    t.h = h;
    t.tex = make_texture(GL_RGBA8, 1, 1);
    p_glTexImage2D(GL_TEXTURE_2D, 0, GL_DEPTH24_STENCIL8, w, h, 0, GL_DEPTH_STENCIL, GL_UNSIGNED_INT_24_8, nullptr);
    p_glGenFramebuffers(1, &t.fbo);
    p_glBindFramebuffer(GL_FRAMEBUFFER, t.fbo);
    p_glFramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, GL_TEXTURE_2D, t.tex, 0);
}

static void read_depth(const MapSource& s, GlTarget& surface_copy) {
    if (!surface_copy.tex || surface_copy.w != s.texture_w || surface_copy.h != s.texture_h)
        make_depth_texture(surface_copy, s.texture_w, s.texture_h);
    p_glBindFramebuffer(GL_READ_FRAMEBUFFER, s.fbo);
    p_glBindFramebuffer(GL_DRAW_FRAMEBUFFER, surface_copy.fbo);
    p_glBlitFramebuffer(s.x0, s.y0, s.x1, s.y1, s.x0, s.y0, s.x1, s.y1, GL_DEPTH_BUFFER_BIT, GL_NEAREST);
}

static Map s_mask = {.format = GL_R8, .fragment = MASK_FRAGMENT, .read_surface = read_stencil};
static Map s_depth = {.format = GL_R32F, .fragment = DEPTH_FRAGMENT, .read_surface = read_depth};

// --- For the chains ---

static WindowRect s_where;

void begin_effect_maps(const WindowRect& where) {
    s_where = where;
    s_mask.tried = s_depth.tried = false;
}

// Makes the map if that hasn't been tried for this picture, and returns its texture or 0. A generated picture has no surface of
// its own, and uses the last real picture's map.
static GLuint texture_of(Map& map) {
    if (!map.tried) {
        map.tried = true;
        if (fit_target(map.target, s_where.w, s_where.h, map.format)) map.valid = false;
        for (int i = 0; i < s_source_count; i++) {
            map.read_surface(s_sources[i], map.surface_copy[i]);
            remap(map, s_sources[i], map.surface_copy[i]);
        }
    }
    return map.valid ? map.target.tex : 0;
}
GLuint effect_mask_texture() { return texture_of(s_mask); }
GLuint effect_depth_texture() { return texture_of(s_depth); }

void free_effect_maps() {
    for (Map* map : {&s_mask, &s_depth}) {
        for (GlTarget* t : {&map->surface_copy[0], &map->surface_copy[1], &map->target}) free_target(*t);
        if (map->program.program) p_glDeleteProgram(map->program.program);
        map->program = {};
        map->valid = false;
    }
    if (s_white) p_glDeleteProgram(s_white);
    s_white = 0;
}
