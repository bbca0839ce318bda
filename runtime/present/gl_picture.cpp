// Draws a part of a texture into a part of the window, sampled in a way that suits its size there.
#include "runtime/gpu/display.h"
#include "runtime/present/gl_present_local.h"

#include <cmath>
#include <cstring>
#include <string>

const char PRESENT_VERTEX[] = R"(#version 330
uniform vec4 u_uv_rect; // left, top, right, bottom
out vec2 v_uv;
void main() {
    vec2 p = vec2((gl_VertexID << 1) & 2, gl_VertexID & 2);
    gl_Position = vec4(p * 2.0 - 1.0, 0.0, 1.0);
    v_uv = vec2(mix(u_uv_rect.x, u_uv_rect.z, p.x), mix(u_uv_rect.y, u_uv_rect.w, 1.0 - p.y));
}
)";

const char GLSL_FINISH[] = R"(
uniform float u_gamma;             // 1: none
uniform float u_scanline_strength; // 0: none
uniform vec2 u_scanline_lines;     // the guest's lines to one of v; half a pixel of the window, in lines
uniform sampler2D u_colors;        // a television's: red to the right, green down, and 32 such squares for blue
uniform bool u_has_colors;

vec3 on_television(vec3 color) {
    vec3 c = clamp(color, 0.0, 1.0) * 31.0;
    float square = min(floor(c.b), 30.0);
    vec2 at = vec2(square * 32.0 + c.r + 0.5, c.g + 0.5) / vec2(1024.0, 32.0);
    return mix(textureLod(u_colors, at, 0.0).rgb, textureLod(u_colors, at + vec2(1.0 / 32.0, 0.0), 0.0).rgb,
               c.b - square);
}

// The dark gap between two lines falls on a pixel of its own, however few there are.
vec3 finished(vec3 color, float v) {
    if (u_has_colors) color = on_television(color);
    float beam = sin(3.14159265 * fract(v * u_scanline_lines.x - u_scanline_lines.y));
    color *= 1.0 - u_scanline_strength * (1.0 - beam);
    return pow(max(color, 0.0), vec3(1.0 / u_gamma));
}
)";

// There is one program for each combination of sampling, smoothed chroma and finish, because cards may execute branches that
// aren't taken.
static const char PICTURE_FRAGMENT[] = R"(
in vec2 v_uv;
out vec4 o;
uniform sampler2D u_tex;
uniform vec2 u_tex_size; // in texels
uniform vec4 u_box;      // samples stay within: what lies around the picture isn't its own
uniform vec2 u_magnify;  // pixels of the window for a texel
uniform float u_opaque;  // 1: alpha means nothing
uniform float u_gain;

vec4 at(vec2 uv) { return textureLod(u_tex, clamp(uv, u_box.xy, u_box.zw), 0.0); }

#if SAMPLING == 0
vec4 sampled() { return at(v_uv); }

#elif SAMPLING == 1 // texels stay squares; only between them there is one pixel of transition
vec4 sampled() {
    vec2 s = max(u_magnify, 1.0), t = v_uv * u_tex_size;
    vec2 from_center = fract(t) - 0.5, band = 0.5 - 0.5 / s;
    vec2 f = (from_center - clamp(from_center, -band, band)) * s + 0.5;
    return at((floor(t) + f) / u_tex_size);
}

#elif SAMPLING == 2 // Catmull-Rom over 4 x 4 texels, in nine samples between them
vec4 sampled() {
    vec2 p = v_uv * u_tex_size, t = floor(p - 0.5) + 0.5, f = p - t;
    vec2 w0 = f * (-0.5 + f * (1.0 - 0.5 * f)), w1 = 1.0 + f * f * (-2.5 + 1.5 * f);
    vec2 w2 = f * (0.5 + f * (2.0 - 1.5 * f)), w3 = f * f * (-0.5 + 0.5 * f);
    vec2 weights[3] = vec2[](w0, w1 + w2, w3);
    vec2 places[3] = vec2[](t - 1.0, t + w2 / (w1 + w2), t + 2.0);
    vec4 sum = vec4(0.0);
    for (int j = 0; j < 3; j++)
        for (int i = 0; i < 3; i++)
            sum += weights[i].x * weights[j].y * at(vec2(places[i].x, places[j].y) / u_tex_size);
    return sum;
}

#else // the mean of all texels beneath the pixel
vec4 sampled() {
    vec2 texels = 1.0 / max(u_magnify, 1e-6);
    ivec2 n = ivec2(clamp(ceil(texels / 2.0), 1.0, 8.0));
    vec2 stride = texels / vec2(n), first = v_uv * u_tex_size - 0.5 * texels + 0.5 * stride;
    vec4 sum = vec4(0.0);
    for (int j = 0; j < n.y; j++)
        for (int i = 0; i < n.x; i++) sum += at((first + vec2(i, j) * stride) / u_tex_size);
    return sum / float(n.x * n.y);
}
#endif

// Movies store color at half the resolution of brightness. This smooths the blocks of color and leaves the brightness as it is.
vec3 with_smooth_chroma(vec3 color) {
    vec2 center = (floor(v_uv * u_tex_size) + 0.5) / u_tex_size;
    float cb = 0.0, cr = 0.0;
    for (int j = -1; j <= 1; j++)
        for (int i = -1; i <= 1; i++) {
            vec3 s = at(center + vec2(i, j) / u_tex_size).rgb;
            float weight = float((2 - abs(i)) * (2 - abs(j))) / 16.0;
            cb += weight * dot(s, vec3(-0.168736, -0.331264, 0.5));
            cr += weight * dot(s, vec3(0.5, -0.418688, -0.081312));
        }
    float y = dot(color, vec3(0.299, 0.587, 0.114));
    return clamp(vec3(y + 1.402 * cr, y - 0.344136 * cb - 0.714136 * cr, y + 1.772 * cb), 0.0, 1.0);
}

void main() {
    o = sampled();
    o.rgb *= u_gain;
#if SMOOTH_CHROMA
    o.rgb = with_smooth_chroma(o.rgb);
#endif
#if FINISH
    o.rgb = finished(o.rgb, v_uv.y);
#endif
    o.a = max(o.a, u_opaque);
}
)";

struct PictureProgram {
    GLuint program;
    GLint uv_rect, tex_size, box, magnify, opaque, gain;
    FinishUniforms finish;
};
static PictureProgram s_pictures[4][2][2]; // by sampling, smoothed chroma, finish

static struct {
    bool scanlines;
    float strength = 0.5f;
    float gamma = 1;
    GLuint colors; // texture with a television's colors, or 0 to leave colors as they are
    u32 colors_seen;
} s_finish;

static const PictureProgram& picture_program(Sampling sampling, bool smooth_chroma, bool finish) {
    PictureProgram& p = s_pictures[sampling][smooth_chroma][finish];
    if (p.program) return p;
    const auto define = [](const char* name, int value) {
        return std::string("#define ") + name + " " + std::to_string(value) + "\n";
    };
    const std::string fragment = "#version 330\n" + define("SAMPLING", sampling) + define("SMOOTH_CHROMA", smooth_chroma) +
                                 define("FINISH", finish) + GLSL_FINISH + PICTURE_FRAGMENT;
    const GLuint program = build_program(PRESENT_VERTEX, fragment.c_str());
    const auto find = [=](const char* name) { return p_glGetUniformLocation(program, name); };
    if (program)
        p = {program,           find("u_uv_rect"), find("u_tex_size"), find("u_box"),
             find("u_magnify"), find("u_opaque"),  find("u_gain"),     find_finish_uniforms(program)};
    return p;
}

bool picture_program_start() { return picture_program(SAMPLE_PLAIN, false, false).program != 0; }

void picture_program_end() {
    if (s_finish.colors) p_glDeleteTextures(1, &s_finish.colors);
    s_finish.colors = 0;
    s_finish.colors_seen = 0;
    for (auto& by_sampling : s_pictures)
        for (auto& by_chroma : by_sampling)
            for (PictureProgram& p : by_chroma) {
                if (p.program) p_glDeleteProgram(p.program);
                p = {};
            }
}

void draw_whole_viewport() {
    p_glBindVertexArray(g_gl.empty_vao);
    p_glDrawArrays(GL_TRIANGLES, 0, 3);
}

static void set_filter(bool linear) {
    const GLint filter = linear ? GL_LINEAR : GL_NEAREST;
    p_glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, filter);
    p_glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, filter);
}

// --- Scanlines, gamma, and a television's colors ---

void gl_renderer_set_scanlines(bool on, float strength) {
    gl_enter("set_scanlines");
    s_finish.scanlines = on;
    s_finish.strength = std::clamp(strength, 0.0f, 1.0f);
    gl_present_redraw();
}

void gl_renderer_set_post_gamma(float gamma) {
    gl_enter("set_post_gamma");
    gamma = std::isfinite(gamma) ? std::clamp(gamma, 0.5f, 3.0f) : 1;
    if (std::abs(gamma - 1) < 0.005f) gamma = 1;
    if (gamma == s_finish.gamma) return;
    s_finish.gamma = gamma;
    gl_present_redraw();
}

FinishUniforms find_finish_uniforms(GLuint program) {
    return {p_glGetUniformLocation(program, "u_gamma"), p_glGetUniformLocation(program, "u_scanline_strength"),
            p_glGetUniformLocation(program, "u_scanline_lines"), p_glGetUniformLocation(program, "u_colors"),
            p_glGetUniformLocation(program, "u_has_colors")};
}

void follow_screen_colors() {
    constexpr int STEPS = 32;
    u32 changes;
    const u8* colors = gpu_screen_colors(&changes);
    if (changes == s_finish.colors_seen) return;
    gl_enter("screen_colors");
    s_finish.colors_seen = changes;
    gl_present_redraw();
    if (s_finish.colors) p_glDeleteTextures(1, &s_finish.colors);
    s_finish.colors = 0;
    if (!colors) return;
    std::vector<u8> squares(size_t(STEPS) * STEPS * STEPS * 4);
    u8* to = squares.data();
    for (int green = 0; green < STEPS; green++)
        for (int blue = 0; blue < STEPS; blue++)
            for (int red = 0; red < STEPS; red++, to += 4) memcpy(to, colors + 3 * (red | green << 5 | blue << 10), 3);
    s_finish.colors = make_texture(GL_RGBA8, STEPS * STEPS, STEPS);
    p_glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, STEPS * STEPS, STEPS, GL_RGBA, GL_UNSIGNED_BYTE, squares.data());
    set_filter(true);
}

bool finish_wanted(bool colored) {
    return s_finish.gamma != 1 || (s_finish.scanlines && s_finish.strength > 0) || (colored && s_finish.colors);
}

void set_finish(const FinishUniforms& u, float lines_per_v, int source_lines, int shown_lines, bool colored) {
    constexpr int UNIT = 2; // the texture units before this one are for pictures and blends
    p_glActiveTexture(GL_TEXTURE0 + UNIT);
    p_glBindTexture(GL_TEXTURE_2D, s_finish.colors);
    p_glActiveTexture(GL_TEXTURE0);
    p_glUniform1i(u.colors, UNIT);
    p_glUniform1i(u.has_colors, colored && s_finish.colors);
    // A line needs two pixels to have a dark gap.
    const float room = std::clamp(float(shown_lines) / float(std::max(source_lines, 1)) - 1, 0.0f, 1.0f);
    p_glUniform1f(u.gamma, s_finish.gamma);
    p_glUniform1f(u.strength, s_finish.scanlines ? s_finish.strength * room : 0);
    p_glUniform2f(u.lines, lines_per_v, 0.5f * float(source_lines) / float(std::max(shown_lines, 1)));
}

// --- The picture ---

float vram_gain() { return gl_renderer_accurate_blending() ? 255.0f / 248 : 1; }

void draw_picture(const PictureSource& s, const WindowRect& to, const PictureLook& look) {
    if (s.w <= 0 || s.h <= 0 || to.w <= 0 || to.h <= 0) return;
    const float magnify_x = float(to.w) / float(s.w * s.scale), magnify_y = float(to.h) / float(s.h * s.scale);
    // If the picture has more detail than the window can show, each pixel is the mean of what it covers.
    const bool shrinks = s.scale > 1 && std::min(magnify_x, magnify_y) < 0.8f;
    const Sampling sampling = shrinks ? SAMPLE_AREA : look.sampling;

    bind_window();
    p_glViewport(to.x, to.y, to.w, to.h);
    p_glActiveTexture(GL_TEXTURE0);
    p_glBindTexture(GL_TEXTURE_2D, s.tex);
    set_filter(look.linear || sampling != SAMPLE_PLAIN);

    const float half = 0.5f / float(s.scale);
    const float left = float(s.x) / s.extent_w, right = float(s.x + s.w) / s.extent_w;
    const float first = float(s.y) / s.extent_h, last = float(s.y + s.h) / s.extent_h;
    const bool colored = s.is_vram || look.is_movie, finish = !look.plain && finish_wanted(colored);
    const PictureProgram& p = picture_program(sampling, look.smooth_chroma, finish);
    p_glUseProgram(p.program);
    if (s.from_window)
        p_glUniform4f(p.uv_rect, left, last, right, first);
    else
        p_glUniform4f(p.uv_rect, left, first, right, last);
    p_glUniform4f(p.box, left + half / s.extent_w, first + half / s.extent_h, right - half / s.extent_w,
                  last - half / s.extent_h);
    p_glUniform2f(p.tex_size, s.extent_w * float(s.scale), s.extent_h * float(s.scale));
    p_glUniform2f(p.magnify, magnify_x, magnify_y);
    if (finish) set_finish(p.finish, s.extent_h, s.h, to.h, colored);
    p_glUniform1f(p.opaque, look.blended ? 0 : 1);
    p_glUniform1f(p.gain, s.is_vram ? vram_gain() : 1);
    if (look.blended) {
        p_glEnable(GL_BLEND);
        p_glBlendFuncSeparate(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA, GL_ZERO, GL_ONE);
    }
    draw_whole_viewport();
    p_glDisable(GL_BLEND);
}

// --- Textures to draw into ---

bool fit_target(GlTarget& t, int w, int h, GLenum format, GLenum filter) {
    if (t.tex && t.w == w && t.h == h) return false;
    free_target(t);
    t.w = w;
    t.h = h;
    p_glGenTextures(1, &t.tex);
    p_glBindTexture(GL_TEXTURE_2D, t.tex);
    const GLenum data = format == GL_R8 || format == GL_R32F ? GL_RED : GL_RGBA;
    p_glTexImage2D(GL_TEXTURE_2D, 0, GLint(format), w, h, 0, data, GL_UNSIGNED_BYTE, nullptr);
    set_filter(filter == GL_LINEAR);
    p_glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
    p_glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
    if (!make_fbo(&t.fbo, t.tex, 0)) {
        p_glDeleteFramebuffers(1, &t.fbo);
        t.fbo = 0;
    }
    return true;
}

void free_target(GlTarget& t) {
    if (t.fbo) p_glDeleteFramebuffers(1, &t.fbo);
    if (t.tex) p_glDeleteTextures(1, &t.tex);
    t = {};
}

void copy_window(const WindowRect& from, GlTarget& to) {
    const bool fits = from.w == to.w && from.h == to.h;
    bind_window(GL_READ_FRAMEBUFFER);
    p_glBindFramebuffer(GL_DRAW_FRAMEBUFFER, to.fbo);
    p_glBlitFramebuffer(from.x, from.y, from.x + from.w, from.y + from.h, 0, 0, to.w, to.h, GL_COLOR_BUFFER_BIT,
                        fits ? GL_NEAREST : GL_LINEAR);
}
