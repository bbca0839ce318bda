// The renderer's part of precise geometry: a depth buffer for solid triangles, colors in perspective, and closed seams between
// triangles.
//
// The guest sorts its triangles only roughly. If the depths of all corners are known, the depth buffer decides which triangle
// is in front. The buffer is only cleared once it is needed again, and only within the drawing area.
#include "platform/environment.h"
#include "runtime/opengl/gl_draw.h"

#include <cmath>
#include <cstdlib>

bool g_depth_used;

namespace {

struct DepthSettings {
    bool buffer, color_perspective;
    int seam; // 0 off, 1 fine, 2 wide
    float jump = 4096;
};

struct DepthCounts {
    u64 triangles, clears, seams, reasons[5];
};

} // namespace

static DepthSettings s_set;
static DepthCounts s_counts;

// Returns how much nearer a triangle counts when depths are compared. Without this tolerance, triangles that touch would
// flicker.
static float tolerance() {
    static const float s_value = float(std::clamp(env_real("PSX_PGXP_DEPTH_TOL", 0.02), 0.0, 0.5));
    return s_value;
}
// Returns the least depth at which triangles are compared.
static float nearest() {
    static const float s_value = float(env_real("PSX_PGXP_DEPTH_NEAR", 1024));
    return s_value;
}

// --- The buffer ---

void depth_request_clear(int reason) {
    g_targets->depth.clear_wanted = true;
    g_targets->depth.clear_reason = reason;
}

static void clear_depth() {
    g_targets->depth.clear_wanted = false;
    flush_batches(SITE_DEPTH_CLEAR);
    // The cleared area is wider than the drawing area, because wide pictures reach beyond it.
    const VramRect& area = g_draw.rules.area;
    const float x0 = float(area.x0 - VRAM_W), x1 = float(area.x1 + 1 + VRAM_W), y0 = float(area.y0), y1 = float(area.y1 + 1);
    const float corners[6][2] = {{x0, y0}, {x1, y0}, {x0, y1}, {x1, y0}, {x0, y1}, {x1, y1}};
    g_flat.key = {};
    g_flat.key.mask_set = g_draw.rules.mask.set;
    g_flat.key.depth = DEPTH_CLEARS;
    for (const auto& at : corners) g_flat.vertices[g_flat.count++] = {at[0], at[1], 0, 0, 0, 0, 0, VERTEX_DEPTH_CLEAR, 0};
    flush_flat(SITE_DEPTH_CLEAR);
    if (g_logs_triangles) write_depth_clear();
    s_counts.clears++;
    s_counts.reasons[g_targets->depth.clear_reason]++;
}

static void before_triangle(float mean) {
    // A jump from near to far means that the next picture has begun.
    if (g_depth_used && s_set.jump > 0 && mean - g_targets->depth.last_mean >= s_set.jump) depth_request_clear(3);
    g_targets->depth.last_mean = mean;
    if (g_targets->depth.clear_wanted) clear_depth();
    s_counts.triangles++;
    g_depth_used = true;
}

// Draws the depths of the whole batch. The colors that are drawn next are compared with the nearest depths, including those of
// the batch itself.
void begin_depth(DepthMode mode, GLint zbias, int first, int count) {
    if (mode == DEPTH_NONE) return;
    p_glEnable(GL_DEPTH_TEST);
    p_glDisable(GL_STENCIL_TEST);
    p_glDisable(GL_BLEND);
    p_glDepthFunc(mode == DEPTH_CLEARS ? GL_ALWAYS : GL_LEQUAL);
    p_glDepthMask(GL_TRUE);
    p_glColorMask(GL_FALSE, GL_FALSE, GL_FALSE, GL_FALSE);
    if (mode == DEPTH_CLEARS) return;
    p_glUniform1f(zbias, 0);
    p_glDrawArrays(GL_TRIANGLES, first, count);
    p_glDepthMask(GL_FALSE);
    p_glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    p_glUniform1f(zbias, tolerance());
}

void end_depth(DepthMode mode, GLint zbias) {
    if (mode == DEPTH_NONE) return;
    p_glUniform1f(zbias, 0);
    p_glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    p_glDepthMask(GL_TRUE);
    p_glDisable(GL_DEPTH_TEST);
}

// --- Seams: each triangle grows by a fraction of a pixel ---

namespace {

struct Vector {
    float x, y;
};

} // namespace

static float seam_width() {
    static const float s_fine = float(std::max(env_real("PSX_PGXP_SEAM_PX", 1), 0.0));
    if (g_gl.out_scale <= 1 || s_set.seam == 0) return 0;
    return s_set.seam == 1 ? s_fine / float(g_gl.out_scale) : 0.5f;
}

// Moves the corners of a triangle outward by `width`. Stores in shares[i] how much of each old corner is in the new corner i.
// Returns false if the triangle is too small for that.
template <typename Vertex> static bool grow(Vertex v[3], float width, float shares[3][3]) {
    const Vector p[] = {{v[0].x, v[0].y}, {v[1].x, v[1].y}, {v[2].x, v[2].y}};
    const auto area = [](Vector a, Vector b, Vector c) { return (c.y - a.y) * (b.x - a.x) - (c.x - a.x) * (b.y - a.y); };
    const float whole = area(p[0], p[1], p[2]);
    if (width <= 0 || std::abs(whole) < 1e-4f) return false;
    Vector normals[3]; // normals[i] belongs to the edge from corner i to the next
    for (int i = 0; i < 3; i++) {
        const Vector a = p[i], b = p[(i + 1) % 3];
        const float length = std::hypot(b.x - a.x, b.y - a.y), outward = whole > 0 ? -1.0f : 1.0f;
        if (length < 1e-5f) return false;
        normals[i] = {-outward * (b.y - a.y) / length, outward * (b.x - a.x) / length};
    }
    for (int i = 0; i < 3; i++) {
        const Vector a = normals[(i + 2) % 3], b = normals[i];
        const float along = 1 + a.x * b.x + a.y * b.y;
        Vector move = {a.x + b.x, a.y + b.y};
        float by = 1 / along;
        if (along < 0.25f) { // the tip of a very narrow triangle would move too far
            const float length = std::hypot(move.x, move.y);
            by = length > 1e-6f ? 2 / length : 1;
        }
        const Vector to = {p[i].x + width * by * move.x, p[i].y + width * by * move.y};
        shares[i][0] = area(to, p[1], p[2]) / whole;
        shares[i][1] = area(p[0], to, p[2]) / whole;
        shares[i][2] = area(p[0], p[1], to) / whole;
        v[i].x = to.x, v[i].y = to.y;
    }
    s_counts.seams++;
    return true;
}

template <typename Vertex> static void carry_colors(Vertex v[3], const float shares[3][3]) {
    u8 Vertex::*const channels[] = {&Vertex::r, &Vertex::g, &Vertex::b};
    for (const auto channel : channels) {
        const float old[] = {float(v[0].*channel), float(v[1].*channel), float(v[2].*channel)};
        for (int i = 0; i < 3; i++) {
            float sum = 0, weights = 0;
            for (int j = 0; j < 3; j++) {
                const float weight = shares[i][j] * (s_set.color_perspective ? 1 / v[j].sz : 1);
                sum += weight * old[j];
                weights += weight;
            }
            if (std::abs(weights) > 1e-12f) v[i].*channel = u8(std::clamp(sum / weights + 0.5f, 0.0f, 255.0f));
        }
    }
}

// Extends the texture coordinates linearly, or in perspective if the triangle has weights.
static void carry_texels(TexturedVertex v[3], const float shares[3][3]) {
    const TexturedVertex old[] = {v[0], v[1], v[2]};
    const bool weighted = old[0].q > 0;
    for (int i = 0; i < 3; i++) {
        float u = 0, w = 0, q = 0;
        for (int j = 0; j < 3; j++) {
            const float weight = shares[i][j] * (weighted ? old[j].q : 1);
            u += weight * old[j].u;
            w += weight * old[j].v;
            q += weight;
        }
        if (q <= 1e-12f) continue;
        v[i].u = u / q, v[i].v = w / q;
        if (weighted) v[i].q = q;
    }
}
static void carry_texels(FlatVertex*, const float (*)[3]) {}

template <typename Vertex> static void carry_depths(Vertex v[3], const float shares[3][3]) {
    const float old[] = {v[0].sz, v[1].sz, v[2].sz};
    const float most = std::max({old[0], old[1], old[2]}) > 65535 ? 2147483648.0f : 65535.0f;
    for (int i = 0; i < 3; i++) {
        float inverse = 0;
        for (int j = 0; j < 3; j++) inverse += shares[i][j] / old[j];
        v[i].sz = std::clamp(inverse > 1e-9f ? 1 / inverse : old[i], 1.0f, most);
    }
}

template <typename Vertex> static DepthMode add(const GpuShape& shape, Vertex v[3]) {
    if (!shape.exact || !shape.has_depth) return DEPTH_NONE;
    for (int i = 0; i < 3; i++) {
        v[i].sz = shape.corner[i].depth;
        if (s_set.color_perspective) v[i].flags |= VERTEX_PERSPECTIVE_COLOR;
    }
    if (!s_set.buffer || shape.rules.blending >= 0 || std::min({v[0].sz, v[1].sz, v[2].sz}) < nearest()) return DEPTH_NONE;
    before_triangle((v[0].sz + v[1].sz + v[2].sz) * 0.33333334f);
    float shares[3][3];
    if (grow(v, seam_width(), shares)) {
        carry_colors(v, shares);
        carry_texels(v, shares);
        carry_depths(v, shares);
    }
    return DEPTH_TESTED;
}
DepthMode add_depth(const GpuShape& shape, FlatVertex vertices[3]) { return add(shape, vertices); }
DepthMode add_depth(const GpuShape& shape, TexturedVertex vertices[3]) { return add(shape, vertices); }

// --- Settings and counts ---

int gl_renderer_pgxp_render_wanted() { return s_set.buffer || s_set.color_perspective || s_set.seam || g_gl.bcls_on; }
int gl_renderer_set_pgxp_depth(int on) {
    gl_enter("set_pgxp_depth");
    depth_request_clear(0);
    s_set.buffer = on != 0;
    return gl_renderer_pgxp_render_wanted();
}
int gl_renderer_get_pgxp_depth() { return s_set.buffer; }
int gl_renderer_set_pgxp_color_perspective(int on) {
    gl_enter("set_pgxp_color_perspective");
    s_set.color_perspective = on != 0;
    return gl_renderer_pgxp_render_wanted();
}
int gl_renderer_set_pgxp_seam(int mode) {
    gl_enter("set_pgxp_seam");
    s_set.seam = std::clamp(mode, 0, 2);
    return gl_renderer_pgxp_render_wanted();
}
void gl_renderer_set_pgxp_depth_threshold(float rise) {
    gl_enter("set_pgxp_depth_threshold");
    s_set.jump = rise;
}
void gl_renderer_pgxp_depth_clear_reasons(u64 out[5]) {
    gl_enter("pgxp_depth_clear_reasons");
    std::copy(s_counts.reasons, s_counts.reasons + 5, out);
}
void gl_renderer_pgxp_render_stats(u64* depth_triangles, u64* depth_clears, u64* seam_triangles) {
    gl_enter("pgxp_render_stats");
    if (depth_triangles) *depth_triangles = s_counts.triangles;
    if (depth_clears) *depth_clears = s_counts.clears;
    if (seam_triangles) *seam_triangles = s_counts.seams;
}
