// Records what the renderer does to VRAM, and reports how the renderer is set up.
#include "common/ring.h"
#include "runtime/core/events.h"
#include "runtime/opengl/gl_draw.h"

static Ring<GlCoherenceEvent> s_events;

void coh_record(GlCoherence kind, const VramRect& r) {
    s_events.push({u32(interrupts_vblank_count()), kind, i16(r.x0), i16(r.y0), i16(r.x1), i16(r.y1)});
    if (kind != COH_FLUSH && kind != COH_FILL && kind != COH_COPY && kind != COH_DRAW) return;
    const VramRect in = r.clipped(ALL_VRAM);
    if (!in.valid()) return;
    constexpr int TILE = 16;
    const u64 columns = ~u64(0) >> (63 - (in.x1 / TILE - in.x0 / TILE)) << (in.x0 / TILE);
    for (int row = in.y0 / TILE; row <= in.y1 / TILE; row++) g_targets->present_dirty[row] |= columns;
}

bool gl_renderer_coh_arm() {
    gl_enter("coh_arm");
    return s_events.arm(65536);
}
u64 gl_renderer_coh_total() {
    gl_enter("coh_total");
    return s_events.total();
}
int gl_renderer_coh_get(u64 sequence, GlCoherenceEvent* out) {
    gl_enter("coh_get");
    const GlCoherenceEvent* event = s_events.get(sequence);
    if (event) *out = *event;
    return event != nullptr;
}

void gl_renderer_scene_prim_counts(u64* all, u64* textured) {
    gl_enter("scene_prim_counts");
    *all = g_prims;
    *textured = g_textured_prims;
}

// --- Scales ---

// Returns the highest scale that this card supports.
static int highest_scale() {
    const auto fits = [](int s) {
        return (!g_gl.max_dim || VRAM_W * s <= g_gl.max_dim) &&
               (!g_gl.vram_budget || u64(s) * u64(s) * VRAM_W * VRAM_H * 8 <= g_gl.vram_budget);
    };
    int s = 32;
    while (s > 1 && !fits(s)) s--;
    return g_gl.max_dim ? std::max(s, std::min(g_gl.max_dim / VRAM_H, 32)) : s;
}

static const GlSurface* shown_tile() {
    for (int i = 0; i < g_targets->tiles.count; i++) {
        const GlSurface& t = g_targets->tiles.surfaces[i];
        if (t.x0 <= g_targets->tiles.last_x0 && g_targets->tiles.last_x1 <= t.x0 + t.width) return &t;
    }
    return g_targets->tiles.count ? &g_targets->tiles.surfaces[0] : nullptr;
}

int gl_renderer_scale_info(GlScaleInfo* out) {
    gl_enter("scale_info");
    if (!out) return 0;
    *out = {};
    out->requested_scale = g_gl.req_scale;
    out->gl_max_scale = highest_scale();
    out->gl_max_dim = g_gl.max_dim;
    out->gl_clamp_reason = g_gl.scale_clamp_reason;
    out->gl_alloc_retries = g_gl.scale_alloc_retries;
    out->gl_budget_mib = i32(g_gl.vram_budget >> 20);
    if (!g_gl.raster_ok) return 0;
    out->out_scale = g_gl.out_scale;
    out->hr_scale = g_targets->vram.scale;
    out->fbo_w = g_targets->vram.scale * VRAM_W;
    out->fbo_h = g_targets->vram.scale * VRAM_H;
    out->alloc_scale = g_gl.alloc_scale;
    out->windowed = g_gl.hiw;
    out->hires_window_grows = i32(g_targets->tiles.grows);
    out->hires_window_tiles = g_targets->tiles.count;
    if (const GlSurface* tile = shown_tile()) {
        out->hires_window_x = tile->x0;
        out->hires_window_w = tile->width;
        out->hires_fbo_w = tile->width * tile->scale;
        out->hires_fbo_h = VRAM_H * tile->scale;
    }
    u64 bytes = 0;
    for (int i = 0; i < g_targets->tiles.count; i++)
        bytes += u64(g_targets->tiles.surfaces[i].width) * VRAM_H * 8 * u64(g_gl.out_scale) * u64(g_gl.out_scale);
    out->hires_window_mib = i32(bytes >> 20);
    return 1;
}
