#include "runtime/frame_generation/reprojection.h"

#include "platform/clock.h"
#include "platform/environment.h"
#include "runtime/frame_generation/generator.h"
#include "runtime/frame_generation/reprojection_shaders.h"
#include "runtime/frame_generation/warp_map.h"
#include "runtime/opengl/gl_thread.h"
#include "runtime/present/gl_pictures.h"

#include <algorithm>
#include <cmath>
#include <iterator>

namespace {

struct Lens {
    float x, y, h;
};

// A picture of the guest, and a map of what it shows.
struct Picture {
    GlTarget colors, map;
    u64 frame;
};

} // namespace

static struct {
    GLuint map, warp, still, vao, vbo, stencil;
    int stencil_w, stencil_h;
    GLint map_area;
    struct {
        GLint cells, scale, view, motion;
    } warp_at;
    struct {
        GLint origin, scale, has_other;
    } still_at;
} s_gl;
static Picture s_pictures[2];
static int s_newest;

// Data that is the same for all pictures between two frames.
static struct {
    u64 placed, reference;
    Lens lenses[FG_VIEWS];
    PairMap map;
} s_pair;

static GLuint depth_stencil(int w, int h) {
    if (s_gl.stencil && s_gl.stencil_w == w && s_gl.stencil_h == h) return s_gl.stencil;
    if (!s_gl.stencil) p_glGenRenderbuffers(1, &s_gl.stencil);
    p_glBindRenderbuffer(GL_RENDERBUFFER, s_gl.stencil);
    p_glRenderbufferStorage(GL_RENDERBUFFER, GL_DEPTH24_STENCIL8, w, h);
    s_gl.stencil_w = w, s_gl.stencil_h = h;
    return s_gl.stencil;
}

static void draw_map(Picture& picture, const FgList& list, const PictureMap& map) {
    const std::vector<MapVertex>& vertices = map.triangles;
    const int w = list.width(), h = list.display.height();
    fit_target(picture.map, 2 * w, 2 * h, GL_RGBA32F);
    if (!picture.map.fbo) return;
    gl_reset_state();
    p_glBindFramebuffer(GL_FRAMEBUFFER, picture.map.fbo);
    p_glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, GL_RENDERBUFFER, depth_stencil(2 * w, 2 * h));
    p_glViewport(0, 0, 2 * w, 2 * h);
    const auto [inverse_depth, kind, view, is_known] = map.background;
    p_glClearColor(inverse_depth, kind, view, is_known);
    p_glClearDepth(1);
    p_glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    p_glUseProgram(s_gl.map);
    p_glUniform4f(s_gl.map_area, float(list.left()), 0, float(w), float(h));
    p_glBindVertexArray(s_gl.vao);
    p_glBindBuffer(GL_ARRAY_BUFFER, s_gl.vbo);
    p_glBufferData(GL_ARRAY_BUFFER, GLsizeiptr(vertices.size() * sizeof(MapVertex)), vertices.data(), GL_STREAM_DRAW);
    // Triangles with a known depth hide each other by that depth. All others are drawn over them in the guest's order.
    p_glEnable(GL_DEPTH_TEST);
    for (size_t from = 0, to; from < vertices.size(); from = to) {
        const bool deep = vertices[from].inverse_depth > 0;
        for (to = from; to < vertices.size() && (vertices[to].inverse_depth > 0) == deep;) to += 3;
        p_glDepthFunc(deep ? GL_LESS : GL_ALWAYS);
        p_glDepthMask(deep);
        p_glDrawArrays(GL_TRIANGLES, GLint(from), GLsizei(to - from));
    }
    p_glBindFramebuffer(GL_FRAMEBUFFER, picture.map.fbo);
    p_glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, GL_RENDERBUFFER, 0);
    gl_reset_state();
}

static void find_lenses(const FgPair& frames) {
    double sums[FG_VIEWS][4] = {};
    for (size_t i = 0; i < frames.places.size(); i++) {
        const FgVertexPlace& place = frames.places[i];
        const FgPrim& prim = frames.placed.prims[i / 3];
        const size_t c = i % 3;
        const float z = prim.seen[c][2], h = prim.h[c];
        if (place.state != FG_CAMERA || place.view < 0 || z < 1 || h <= 0) continue;
        const double at[] = {prim.x[c] - prim.seen[c][0] * h / z, prim.y[c] - prim.seen[c][1] * h / z, h, 1};
        for (int k = 0; k < 4; k++) sums[place.view][k] += at[k];
    }
    for (int v = 0; v < FG_VIEWS; v++) {
        const double n = sums[v][3];
        s_pair.lenses[v] = n > 0 ? Lens{float(sums[v][0] / n), float(sums[v][1] / n), float(sums[v][2] / n)} : Lens{0, 0, 1};
    }
}

// Draws the maps of both pictures, once for each pair of frames. A map is only valid for one pair, because each pair has its
// own camera motion.
static void prepare(const FgPair& frames, Picture& placed, Picture* reference) {
    if (s_pair.placed == frames.placed.frame && s_pair.reference == frames.reference.frame) return;
    s_pair.placed = frames.placed.frame, s_pair.reference = frames.reference.frame;
    const u64 start = monotonic_ns();
    find_lenses(frames);
    s_pair.map = map_pair(frames, reference != nullptr);
    draw_map(placed, frames.placed, s_pair.map.placed);
    if (reference) draw_map(*reference, frames.reference, s_pair.map.reference);
    g_fg_report.warped.map_vertices = u32((reference ? s_pair.map.reference : s_pair.map.placed).triangles.size());
    g_fg_report.warped.map_s = double(monotonic_ns() - start) * 1e-9;
}

// --- Warping ---

static void bind_picture(const Picture& picture) {
    p_glActiveTexture(GL_TEXTURE1);
    p_glBindTexture(GL_TEXTURE_2D, picture.map.tex);
    p_glActiveTexture(GL_TEXTURE0);
    p_glBindTexture(GL_TEXTURE_2D, picture.colors.tex);
    p_glBindVertexArray(g_gl.empty_vao);
}

using Affine = bool (*)(const FgCamFit*, int, float, float[9], float[3]);
static void draw_warped(const Picture& picture, const FgPair& frames, Affine affine, float t) {
    const int w = frames.placed.width(), h = frames.placed.display.height();
    float views[FG_VIEWS][4] = {}, motion[FG_VIEWS * 3][4] = {};
    for (int v = 0; v < FG_VIEWS; v++) {
        const Lens& lens = s_pair.lenses[v];
        const float values[] = {lens.x - float(frames.placed.left()), lens.y, lens.h, 1};
        std::copy(values, values + 4, views[v]);
        float m[9], move[3];
        if (!affine(&frames.fit, v, t, m, move)) continue;
        for (int r = 0; r < 3; r++) {
            std::copy(m + 3 * r, m + 3 * r + 3, motion[3 * v + r]);
            motion[3 * v + r][3] = move[r];
        }
    }
    p_glUseProgram(s_gl.warp);
    p_glUniform2i(s_gl.warp_at.cells, w, h);
    p_glUniform1f(s_gl.warp_at.scale, float(g_targets->vram.scale));
    p_glUniform4fv(s_gl.warp_at.view, FG_VIEWS, views[0]);
    p_glUniform4fv(s_gl.warp_at.motion, FG_VIEWS * 3, motion[0]);
    bind_picture(picture);
    p_glClear(GL_DEPTH_BUFFER_BIT);
    p_glDrawArrays(GL_TRIANGLES, 0, 6 * w * h);
}

void fg_copy_area(const FgSpot& from, const FgSpot& to, int w, int h) {
    const int s = g_targets->vram.scale;
    p_glDisable(GL_SCISSOR_TEST);
    p_glBindFramebuffer(GL_READ_FRAMEBUFFER, from.fbo);
    p_glBindFramebuffer(GL_DRAW_FRAMEBUFFER, to.fbo);
    p_glBlitFramebuffer(from.x * s, from.y * s, (from.x + w) * s, (from.y + h) * s, to.x * s, to.y * s, (to.x + w) * s,
                        (to.y + h) * s, GL_COLOR_BUFFER_BIT, GL_NEAREST);
}

static void draw_into(const FgSpot& to, int w, int h) {
    const int s = g_targets->vram.scale;
    gl_reset_state();
    p_glBindFramebuffer(GL_FRAMEBUFFER, to.fbo);
    p_glViewport(to.x * s, to.y * s, w * s, h * s);
    p_glEnable(GL_SCISSOR_TEST);
    p_glScissor(to.x * s, to.y * s, w * s, h * s);
}

// Draws the worlds of both frames. The frame that is closer in time is drawn first. Where it has holes, the other one shows
// what was behind.
static void bend(const FgPair& frames, float t, const Picture& near, const Picture* other, bool older_first) {
    constexpr GLuint COVERED = 0x80; // mask bits and glow use the other bits of the stencil
    p_glEnable(GL_DEPTH_TEST);
    p_glDepthFunc(GL_LESS);
    p_glClearDepth(1);
    p_glStencilMask(COVERED);
    p_glClearStencil(0);
    p_glClear(GL_STENCIL_BUFFER_BIT);
    p_glEnable(GL_STENCIL_TEST);
    p_glStencilOp(GL_KEEP, GL_KEEP, GL_REPLACE);
    p_glStencilFunc(GL_ALWAYS, COVERED, COVERED);
    draw_warped(near, frames, older_first ? fg_view_affine_older : fg_view_affine, t);
    if (other) {
        p_glStencilFunc(GL_EQUAL, 0, COVERED);
        p_glStencilOp(GL_KEEP, GL_KEEP, GL_KEEP);
        draw_warped(*other, frames, older_first ? fg_view_affine : fg_view_affine_older, t);
    }
    p_glDisable(GL_STENCIL_TEST);
    p_glDisable(GL_DEPTH_TEST);
}

// Draws text and displays over the warped picture. Where a needle was, the other frame's picture is shown. `left` is the column
// of the picture that is drawn at `to`.
static void draw_still(const Picture& near, const Picture* other, const FgSpot& to, int left, int w, int h) {
    static const bool s_no_other = env_on("PSX_RP_NOPREV");
    const int s = g_targets->vram.scale;
    draw_into(to, w, h);
    p_glUseProgram(s_gl.still);
    p_glUniform2i(s_gl.still_at.origin, (to.x - left) * s, to.y * s);
    p_glUniform1f(s_gl.still_at.scale, float(s));
    p_glUniform1i(s_gl.still_at.has_other, other && !s_no_other);
    p_glActiveTexture(GL_TEXTURE2);
    p_glBindTexture(GL_TEXTURE_2D, (other ? *other : near).colors.tex);
    bind_picture(near);
    p_glDrawArrays(GL_TRIANGLES, 0, 3);
    gl_reset_state();
}

static Picture* picture_of(const FgList& list, int w, int h) {
    for (Picture& picture : s_pictures)
        if (picture.frame == list.frame && picture.colors.fbo && picture.colors.w == w && picture.colors.h == h)
            return &picture;
    return nullptr;
}

RpResult fg_reproject(const FgPair& frames, float t, const FgSpot& to, const FgSpot* vram) {
    static const double s_most_unplaced = env_real("PSX_FG_MAX_UNPLACED", 0.02);
    const FgList& list = frames.placed;
    const int s = g_targets->vram.scale, w = list.width(), h = list.display.height(), middle = list.display.width();
    Picture *placed = picture_of(list, w * s, h * s), *reference = picture_of(frames.reference, w * s, h * s);
    if (!placed || !rp_start()) return RP_CANT;
    prepare(frames, *placed, reference);
    if (!placed->map.fbo || (reference && !reference->map.fbo)) return RP_CANT;
    if (s_pair.map.unplaced > s_most_unplaced) return RP_UNPLACED;

    const u64 start = monotonic_ns();
    const bool older_first = reference && t < 0.5f;
    const Picture &near = older_first ? *reference : *placed, *other = older_first ? placed : reference;
    fg_copy_area({near.colors.fbo, 0, 0}, to, w, h);
    draw_into(to, w, h);
    bend(frames, t, near, other, older_first);
    gl_reset_state();
    if (vram) fg_copy_area(to.at(-list.left(), 0), *vram, middle, h);
    if (s_pair.map.any_mover) fg_replay_some(frames, t, s_pair.map.movers);
    draw_still(near, other, to, 0, w, h);
    if (vram) draw_still(near, other, *vram, -list.left(), middle, h);
    if (s_pair.map.any_needle) fg_replay_some(frames, t, s_pair.map.needles);
    g_fg_report.warped.with_older += reference != nullptr;
    g_fg_report.warped.warp_s = double(monotonic_ns() - start) * 1e-9;
    return RP_DRAWN;
}

// --- Keeping pictures ---

void rp_keep_picture(const FgList& list, const FgSpot& from) {
    s_newest = 1 - s_newest;
    Picture& picture = s_pictures[s_newest];
    const int w = list.width(), h = list.display.height();
    fit_target(picture.colors, w * g_targets->vram.scale, h * g_targets->vram.scale);
    fg_copy_area(from, {picture.colors.fbo, 0, 0}, w, h);
    picture.frame = list.frame;
}

static GLuint build(const char* vertex, const char* fragment) {
    const GLuint program = build_program(vertex, fragment);
    if (!program) return 0;
    static constexpr const char* SAMPLERS[] = {"u_src", "u_map", "u_other"};
    p_glUseProgram(program);
    for (int i = 0; i < int(std::size(SAMPLERS)); i++) p_glUniform1i(p_glGetUniformLocation(program, SAMPLERS[i]), i);
    p_glUniform1i(p_glGetUniformLocation(program, "u_debug"), env_number("PSX_RP_DEBUG", 0));
    return program;
}

bool rp_start() {
    if (s_gl.map) return true;
    s_gl.map = build(MAP_VERTEX, MAP_FRAGMENT);
    s_gl.warp = build(WARP_VERTEX, WARP_FRAGMENT);
    s_gl.still = build(GLSL_WHOLE_VIEWPORT, STILL_FRAGMENT);
    s_gl.map_area = p_glGetUniformLocation(s_gl.map, "u_area");
    const auto warp = [](const char* name) { return p_glGetUniformLocation(s_gl.warp, name); };
    const auto still = [](const char* name) { return p_glGetUniformLocation(s_gl.still, name); };
    s_gl.warp_at = {warp("u_cells"), warp("u_scale"), warp("u_view"), warp("u_motion")};
    s_gl.still_at = {still("u_origin"), still("u_scale"), still("u_has_other")};
    p_glGenVertexArrays(1, &s_gl.vao);
    p_glGenBuffers(1, &s_gl.vbo);
    p_glBindVertexArray(s_gl.vao);
    p_glBindBuffer(GL_ARRAY_BUFFER, s_gl.vbo);
    for (GLuint i = 0; i < 2; i++) {
        p_glEnableVertexAttribArray(i);
        p_glVertexAttribPointer(i, i ? 1 : 4, GL_FLOAT, false, sizeof(MapVertex),
                                reinterpret_cast<const void*>(i * offsetof(MapVertex, view)));
    }
    if (s_gl.map && s_gl.warp && s_gl.still) return true;
    rp_free();
    return false;
}

void rp_free() {
    for (const GLuint program : {s_gl.map, s_gl.warp, s_gl.still})
        if (program) p_glDeleteProgram(program);
    if (s_gl.vao) p_glDeleteVertexArrays(1, &s_gl.vao);
    if (s_gl.vbo) p_glDeleteBuffers(1, &s_gl.vbo);
    if (s_gl.stencil) p_glDeleteRenderbuffers(1, &s_gl.stencil);
    for (Picture& picture : s_pictures) {
        free_target(picture.colors);
        free_target(picture.map);
        picture = {};
    }
    s_gl = {};
    s_pair = {};
}
