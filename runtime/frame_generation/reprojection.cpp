#include "runtime/frame_generation/reprojection.h"

#include "runtime/frame_generation/reprojection_shaders.h"
#include "runtime/opengl/gl_thread.h"
#include "runtime/present/gl_present_local.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>

namespace {

enum Kind {
    STILL,  // texts, displays, insets
    BENDS,  // the world
    OBJECT, // moves by itself: drawn again
    NEEDLE, // a small part of a display that moved: drawn again
    FAR     // large, and so far away that nobody knows how far
};

constexpr float UNKNOWN_DEPTH = 1e-6f; // inverse: as good as endless

struct MapVertex {
    float x, y, inverse_depth, kind, view;
};

struct Lens {
    float x, y, h;
    bool known;
};

struct Picture { // of a frame, with what it shows
    GlTarget colors, map;
    u64 frame;
    bool mapped;
};

struct Classified {
    Kind kind;
    int view;
    float inverse_depth[3];
};

} // namespace

static struct {
    GLuint map, warp, still, vao, vbo, stencil;
    int stencil_w, stencil_h;
} s_gl;
static Picture s_pictures[2];
static int s_newest;
static std::vector<MapVertex> s_vertices;

// --- What the pictures show ---

static float extent(const float c[3]) { return std::max({c[0], c[1], c[2]}) - std::min({c[0], c[1], c[2]}); }
static bool is_large(const FgPrim& prim) { return extent(prim.x) > 96 || extent(prim.y) > 64; }

static int view_of(const FgCamFit& fit, const FgPrim& prim) {
    for (u32 i = 0; i < fit.views; i++)
        if (fit.view[i].key == prim.view_key) return int(i);
    return -1;
}
static bool bends(const FgCamFit& fit, int view) {
    return view >= 0 && fit.view[view].ok && !fit.is_small(view);
}

// Precise depths are the geometry engine's; the world has another unit.
static float depth_unit(const FgPrimList& prims) {
    std::vector<float> ratios;
    for (const FgPrim& prim : prims)
        for (int c = 0; c < 3; c++)
            if (prim.id[c] && prim.seen[c][2] >= 1 && prim.depth[c] >= 1)
                ratios.push_back(prim.seen[c][2] / prim.depth[c]);
    if (ratios.size() < 16) return 1;
    const auto middle = ratios.begin() + std::ptrdiff_t(ratios.size() / 2);
    std::nth_element(ratios.begin(), middle, ratios.end());
    return *middle;
}

static Classified flat(const FgCamFit& fit, const FgPrim& prim, float unit, bool moved) {
    Classified c = {moved ? NEEDLE : STILL, 0, {}};
    const int view = view_of(fit, prim);
    if (!bends(fit, view) || std::min({prim.depth[0], prim.depth[1], prim.depth[2]}) < 1) return c;
    for (int i = 0; i < 3; i++) c.inverse_depth[i] = 1 / (prim.depth[i] * unit);
    c.kind = BENDS, c.view = view;
    return c;
}

static Classified solid(const FgCamFit& fit, const FgPrim& prim, const FgVertexState states[3]) {
    const int view = view_of(fit, prim);
    if (view >= 0 && fit.is_small(view)) return {STILL, 0, {}};
    Classified c = {BENDS, view, {}};
    for (int i = 0; i < 3; i++) {
        if (states[i] != FG_CAMERA || prim.seen[i][2] < 1) c.kind = OBJECT;
        c.inverse_depth[i] = 1 / std::max(prim.seen[i][2], 1.0f);
    }
    if (c.kind == BENDS && bends(fit, view)) return c;
    if (!is_large(prim) || !bends(fit, view)) return {OBJECT, 0, {}};
    return {FAR, view, {UNKNOWN_DEPTH, UNKNOWN_DEPTH, UNKNOWN_DEPTH}};
}

static std::vector<Classified> classify_placed(const FgPair& frames) {
    const FgPrimList& prims = frames.placed.prims;
    const std::vector<bool> moved = fg_hud_match(prims, frames.reference.prims, 24);
    const float unit = depth_unit(prims);
    std::vector<Classified> all;
    for (size_t i = 0; i < prims.size(); i++) {
        const FgVertexPlace* p = &frames.places[3 * i];
        const FgVertexState states[] = {p[0].state, p[1].state, p[2].state};
        all.push_back(prims[i].is_flat() ? flat(frames.fit, prims[i], unit, moved[i])
                                         : solid(frames.fit, prims[i], states));
    }
    return all;
}

// The other frame's corners are what the placed frame's corners of the same name are.
static std::vector<Classified> classify_reference(const FgPair& frames) {
    std::unordered_map<u32, FgVertexState> states;
    for (size_t i = 0; i < frames.places.size(); i++)
        if (const u32 id = frames.placed.prims[i / 3].id[i % 3]) states[id] = frames.places[i].state;
    const FgPrimList& prims = frames.reference.prims;
    const float unit = depth_unit(prims);
    std::vector<Classified> all;
    for (const FgPrim& prim : prims) {
        FgVertexState own[3];
        for (int c = 0; c < 3; c++) {
            const auto known = states.find(prim.id[c]);
            own[c] = known == states.end() ? FG_CAMERA : known->second;
        }
        all.push_back(prim.is_flat() ? flat(frames.fit, prim, unit, false) : solid(frames.fit, prim, own));
    }
    return all;
}

// --- The map of it ---

static void add(float x, float y, float inverse_depth, Kind kind, int view) {
    s_vertices.push_back({x, y, inverse_depth, float(kind), float(view)});
}

static void add_shapes(const FgList& list, const std::vector<Classified>& classified) {
    s_vertices.clear();
    for (const FgList::Command& command : list.commands) {
        VramRect r;
        if (command.prim >= 0) {
            const FgPrim& prim = list.prims[size_t(command.prim)];
            const Classified& c = classified[size_t(command.prim)];
            for (int i = 0; i < 3; i++) add(prim.x[i], prim.y[i], c.inverse_depth[i], c.kind, c.view);
        } else if (gl_recorded_rect(command.op, list.bytes.data() + command.at, &r)) {
            const float x0 = float(r.x0 - list.display.x0), x1 = x0 + float(r.width());
            const float y0 = float(r.y0 - list.display.y0), y1 = y0 + float(r.height());
            for (const auto& at : {std::pair{x0, y0}, {x1, y0}, {x0, y1}, {x1, y0}, {x1, y1}, {x0, y1}})
                add(at.first, at.second, 0, STILL, 0);
        }
    }
}

static GLuint depth_stencil(int w, int h) {
    if (s_gl.stencil && s_gl.stencil_w == w && s_gl.stencil_h == h) return s_gl.stencil;
    if (!s_gl.stencil) p_glGenRenderbuffers(1, &s_gl.stencil);
    p_glBindRenderbuffer(GL_RENDERBUFFER, s_gl.stencil);
    p_glRenderbufferStorage(GL_RENDERBUFFER, GL_DEPTH24_STENCIL8, w, h);
    s_gl.stencil_w = w, s_gl.stencil_h = h;
    return s_gl.stencil;
}

// What nothing was drawn over is the sky, unless it is a picture that was copied there.
static void clear_map(const FgList& list, const FgCamFit& fit) {
    int main = -1;
    for (u32 i = 0; i < fit.views; i++)
        if (fit.view[i].ok && (main < 0 || fit.view[i].area() > fit.view[main].area())) main = int(i);
    if (list.painted || main < 0)
        p_glClearColor(0, 0, 0, 0);
    else
        p_glClearColor(UNKNOWN_DEPTH, FAR, float(main), 1);
    p_glClearDepth(1);
    p_glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
}

static void draw_map(Picture& picture, const FgList& list, const FgCamFit& fit,
                     const std::vector<Classified>& classified) {
    const int w = list.display.width(), h = list.display.height();
    fit_target(picture.map, 2 * w, 2 * h, GL_RGBA32F);
    add_shapes(list, classified);
    gl_rest();
    p_glBindFramebuffer(GL_FRAMEBUFFER, picture.map.fbo);
    p_glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, GL_RENDERBUFFER,
                                depth_stencil(2 * w, 2 * h));
    p_glViewport(0, 0, 2 * w, 2 * h);
    clear_map(list, fit);
    p_glUseProgram(s_gl.map);
    p_glUniform2f(p_glGetUniformLocation(s_gl.map, "u_size"), float(w), float(h));
    p_glBindVertexArray(s_gl.vao);
    p_glBindBuffer(GL_ARRAY_BUFFER, s_gl.vbo);
    p_glBufferData(GL_ARRAY_BUFFER, GLsizeiptr(s_vertices.size() * sizeof(MapVertex)), s_vertices.data(),
                   GL_STREAM_DRAW);
    // What bends hides by its depth; the rest lies over it in the guest's order.
    p_glEnable(GL_DEPTH_TEST);
    for (size_t from = 0, to; from < s_vertices.size(); from = to) {
        const bool deep = s_vertices[from].inverse_depth > 0;
        for (to = from; to < s_vertices.size() && (s_vertices[to].inverse_depth > 0) == deep;) to += 3;
        p_glDepthFunc(deep ? GL_LESS : GL_ALWAYS);
        p_glDepthMask(deep);
        p_glDrawArrays(GL_TRIANGLES, GLint(from), GLsizei(to - from));
    }
    p_glBindFramebuffer(GL_FRAMEBUFFER, picture.map.fbo);
    p_glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, GL_RENDERBUFFER, 0);
    gl_rest();
    picture.mapped = true;
}

// --- Bending ---

static void find_lenses(const FgPair& frames, Lens lenses[FG_VIEWS]) {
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
        lenses[v] = n > 0 ? Lens{float(sums[v][0] / n), float(sums[v][1] / n), float(sums[v][2] / n), true}
                          : Lens{0, 0, 1, false};
    }
}

using Affine = bool (*)(const FgCamFit*, int, float, float[9], float[3]);
static void draw_bent(const Picture& picture, const FgPair& frames, const Lens lenses[FG_VIEWS],
                      Affine affine, float t) {
    const int w = frames.placed.display.width(), h = frames.placed.display.height();
    float views[FG_VIEWS][4] = {}, motion[FG_VIEWS * 3][4] = {};
    for (int v = 0; v < FG_VIEWS; v++) {
        const Lens& lens = lenses[v];
        const float values[] = {lens.x, lens.y, lens.h, 1};
        std::copy(values, values + 4, views[v]);
        float m[9], move[3];
        if (!affine(&frames.fit, v, t, m, move)) continue;
        for (int r = 0; r < 3; r++) {
            std::copy(m + 3 * r, m + 3 * r + 3, motion[3 * v + r]);
            motion[3 * v + r][3] = move[r];
        }
    }
    const auto uniform = [](const char* name) { return p_glGetUniformLocation(s_gl.warp, name); };
    p_glUseProgram(s_gl.warp);
    p_glUniform1i(uniform("u_src"), 0);
    p_glUniform1i(uniform("u_map"), 1);
    p_glUniform2i(uniform("u_cells"), w, h);
    p_glUniform1f(uniform("u_scale"), float(g_gl.hr_scale));
    p_glUniform4fv(uniform("u_view"), FG_VIEWS, views[0]);
    p_glUniform4fv(uniform("u_motion"), FG_VIEWS * 3, motion[0]);
    p_glActiveTexture(GL_TEXTURE1);
    p_glBindTexture(GL_TEXTURE_2D, picture.map.tex);
    p_glActiveTexture(GL_TEXTURE0);
    p_glBindTexture(GL_TEXTURE_2D, picture.colors.tex);
    p_glBindVertexArray(g_gl.empty_vao);
    p_glClear(GL_DEPTH_BUFFER_BIT);
    p_glDrawArrays(GL_TRIANGLES, 0, 6 * w * h);
}

static void draw_still(const Picture& picture, const VramRect& display) {
    const auto uniform = [](const char* name) { return p_glGetUniformLocation(s_gl.still, name); };
    const int s = g_gl.hr_scale;
    p_glUseProgram(s_gl.still);
    p_glUniform1i(uniform("u_src"), 0);
    p_glUniform1i(uniform("u_map"), 1);
    p_glUniform2i(uniform("u_origin"), display.x0 * s, display.y0 * s);
    p_glUniform1f(uniform("u_scale"), float(s));
    p_glActiveTexture(GL_TEXTURE1);
    p_glBindTexture(GL_TEXTURE_2D, picture.map.tex);
    p_glActiveTexture(GL_TEXTURE0);
    p_glBindTexture(GL_TEXTURE_2D, picture.colors.tex);
    p_glDrawArrays(GL_TRIANGLES, 0, 3);
}

static void copy_into(const Picture& picture, GLuint fbo, const VramRect& display) {
    const int s = g_gl.hr_scale, x = display.x0 * s, y = display.y0 * s, w = picture.colors.w,
              h = picture.colors.h;
    p_glDisable(GL_SCISSOR_TEST);
    p_glBindFramebuffer(GL_READ_FRAMEBUFFER, picture.colors.fbo);
    p_glBindFramebuffer(GL_DRAW_FRAMEBUFFER, fbo);
    p_glBlitFramebuffer(0, 0, w, h, x, y, x + w, y + h, GL_COLOR_BUFFER_BIT, GL_NEAREST);
}

bool fg_reproject(const FgPair& frames, float t, GLuint fbo, std::vector<bool>* again) {
    Picture *placed = nullptr, *reference = nullptr;
    const VramRect& display = frames.placed.display;
    const int s = g_gl.hr_scale, w = display.width() * s, h = display.height() * s;
    for (Picture& picture : s_pictures) {
        if (picture.colors.w != w || picture.colors.h != h) continue;
        if (picture.frame == frames.placed.frame) placed = &picture;
        if (picture.frame == frames.reference.frame) reference = &picture;
    }
    if (!placed || !rp_start()) return false;
    const std::vector<Classified> classified = classify_placed(frames);
    again->clear();
    for (const Classified& c : classified) again->push_back(c.kind == OBJECT || c.kind == NEEDLE);
    if (!placed->mapped) draw_map(*placed, frames.placed, frames.fit, classified);
    // Its map was made for the frames before; the camera has been found anew since.
    if (reference) draw_map(*reference, frames.reference, frames.fit, classify_reference(frames));

    Lens lenses[FG_VIEWS];
    find_lenses(frames, lenses);
    const bool older_first = reference && t < 0.5f;
    const Picture& near = older_first ? *reference : *placed;
    copy_into(near, fbo, display);
    gl_rest();
    p_glBindFramebuffer(GL_FRAMEBUFFER, fbo);
    p_glViewport(display.x0 * s, display.y0 * s, w, h);
    p_glEnable(GL_SCISSOR_TEST);
    p_glScissor(display.x0 * s, display.y0 * s, w, h);
    p_glEnable(GL_DEPTH_TEST);
    p_glDepthFunc(GL_LESS);
    p_glClearDepth(1);
    constexpr GLuint COVERED = 0x80; // mask bits and what glows have others
    p_glStencilMask(COVERED);
    p_glClearStencil(0);
    p_glClear(GL_STENCIL_BUFFER_BIT);
    // The nearer frame first; where it has holes, the other one shows what was behind.
    p_glEnable(GL_STENCIL_TEST);
    p_glStencilOp(GL_KEEP, GL_KEEP, GL_REPLACE);
    p_glStencilFunc(GL_ALWAYS, COVERED, COVERED);
    draw_bent(near, frames, lenses, older_first ? fg_view_affine_older : fg_view_affine, t);
    if (reference) {
        p_glStencilFunc(GL_EQUAL, 0, COVERED);
        p_glStencilOp(GL_KEEP, GL_KEEP, GL_KEEP);
        draw_bent(older_first ? *placed : *reference, frames, lenses,
                  older_first ? fg_view_affine : fg_view_affine_older, t);
    }
    p_glDisable(GL_STENCIL_TEST);
    p_glDisable(GL_DEPTH_TEST);
    draw_still(near, display);
    gl_rest();
    return true;
}

// --- Keeping pictures ---

void rp_keep_picture(const FgList& list, GLuint fbo) {
    s_newest = 1 - s_newest;
    Picture& picture = s_pictures[s_newest];
    const int s = g_gl.hr_scale, x = list.display.x0 * s, y = list.display.y0 * s;
    const int w = list.display.width() * s, h = list.display.height() * s;
    fit_target(picture.colors, w, h);
    p_glDisable(GL_SCISSOR_TEST);
    p_glBindFramebuffer(GL_READ_FRAMEBUFFER, fbo);
    p_glBindFramebuffer(GL_DRAW_FRAMEBUFFER, picture.colors.fbo);
    p_glBlitFramebuffer(x, y, x + w, y + h, 0, 0, w, h, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    picture.frame = list.frame;
    picture.mapped = false;
}

bool rp_start() {
    if (s_gl.map) return true;
    s_gl.map = build_program(MAP_VERTEX, MAP_FRAGMENT);
    s_gl.warp = build_program(WARP_VERTEX, WARP_FRAGMENT);
    s_gl.still = build_program(GLSL_WHOLE_VIEWPORT, STILL_FRAGMENT);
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
}
