// Changes the internal scale while the game runs: makes new surfaces, and copies the old ones' pixels.
#include "common/log.h"
#include "platform/clock.h"
#include "platform/environment.h"
#include "runtime/opengl/gl_draw.h"
#include "runtime/present/gl_present.h"
#include "runtime/render/render_thread.h"

#include <atomic>

HostLedger g_host_ledger;

static bool s_wanted; // true if the host has turned on dynamic resolution
static DynresStats s_stats;
static std::atomic_flag s_stats_lock;
static std::atomic<int> s_told_scale; // the last scale that was requested from the render thread

template <typename Change> static void with_stats(Change change) {
    while (s_stats_lock.test_and_set(std::memory_order_acquire)) {
    }
    change(s_stats);
    s_stats_lock.clear(std::memory_order_release);
}

static bool possible() { return g_gl.ctx && g_gl.raster_ok && !g_gl.hiw && !g_gl.cpu_auth_dual; }

// --- The change ---

// Copies a surface to one with another scale. Each new pixel shows the old one at the same place.
static void rescale(const GlSurface& from, const GlSurface& to) {
    GLuint& program = g_gl.rescale_prog;
    if (!program) program = build_program(GLSL_WHOLE_VIEWPORT, RESCALE_FRAGMENT);
    begin_place(whole_place(to));
    p_glDisable(GL_BLEND);
    p_glUseProgram(program);
    p_glUniform1i(p_glGetUniformLocation(program, "u_old"), from.scale);
    p_glUniform1i(p_glGetUniformLocation(program, "u_new"), to.scale);
    p_glActiveTexture(GL_TEXTURE0);
    p_glBindTexture(GL_TEXTURE_2D, from.tex);
    p_glBindVertexArray(g_gl.empty_vao);
    p_glDrawArrays(GL_TRIANGLES, 0, 3);
    gl_reset_state();
}

static void rescale_wide(int scale) {
    for (GlWideSlot& slot : g_targets->wide.slots) {
        GlWideSlot larger = {};
        if (!slot.fbo) continue;
        if (!wide_make_slot(&larger, slot.base, scale)) {
            // The slot's display buffer is shown in 4:3 until there is room for a wide picture again.
            free_surface(slot);
            slot = {};
            continue;
        }
        rescale(slot, larger);
        larger.stencil_stale = vram_rect(0, 0, g_targets->wide.width, VRAM_H);
        free_surface(slot);
        slot = larger;
        with_stats([](DynresStats& s) { s.wide_reallocs++; });
    }
    GlWide& w = g_targets->wide;
    if (w.current >= 0 && !w.slots[w.current].fbo) w.current = -1;
}

int dyn_apply(int level) {
    GlRenderer& g = g_gl;
    GlTargets& t = *g_targets;
    const int old = t.vram.scale, scale = std::clamp(level, 1, std::max(g.alloc_scale, 1));
    if (!possible() || !g.alloc_scale) return 0;
    if (scale == old) return 1;
    if (!gl_draws_for_guest()) {
        g.dyn_pending = scale;
        with_stats([](DynresStats& s) { s.deferred++; });
        return 0;
    }
    const u64 start = monotonic_ns();
    flush_drawing(SITE_SCALE);
    flush_cpu_upload();
    pack_drawn();
    const u64 drained = monotonic_ns();
    GlSurface s;
    if (!make_surface(&s, 0, VRAM_W, scale)) {
        log_info("dynamic resolution %dx -> %dx refused (the surface could not be allocated)", old, scale);
        with_stats([](DynresStats& st) { st.refused++; });
        return 0;
    }
    rescale(t.vram, s);
    free_surface(t.vram);
    t.vram = s;
    g.out_scale = scale;
    const u64 copied = monotonic_ns();
    rescale_wide(scale);
    t.stencil_stale = ALL_VRAM;
    if (g_draw.rules.mask.check) rebuild_mask_stencils();
    std::fill(std::begin(t.present_dirty), std::end(t.present_dirty), ~u64(0));

    const u64 end = monotonic_ns();
    const auto ms = [](u64 from, u64 to) { return double(to - from) / 1e6; };
    with_stats([&](DynresStats& st) {
        st.steps++;
        st.hr_reallocs++;
        st.last_from = old, st.last_to = scale;
        st.last_ms = ms(start, end);
        st.last_prep_ms = ms(start, drained), st.last_vram_ms = ms(drained, copied), st.last_wide_ms = ms(copied, end);
    });
    static const bool s_timing = env_on("PSX_DYNRES_TIMING");
    if (s_timing)
        log_info("dynamic resolution %dx -> %dx in %.2f ms (drain %.2f, VRAM %.2f, wide %.2f)", old, scale, ms(start, end),
                 ms(start, drained), ms(drained, copied), ms(copied, end));
    return 1;
}

// --- Requests ---

void dyn_start() {
    s_told_scale = g_gl.out_scale;
    if (!s_wanted || !possible() || g_targets->vram.scale < 2) return;
    g_gl.alloc_scale = g_targets->vram.scale;
    log_info("GL dynamic resolution: levels 1x..%dx (surfaces allocated at the level, ceiling %dx)", g_gl.alloc_scale,
             g_gl.alloc_scale);
}

int gl_renderer_set_dynamic_resolution(int on) {
    s_wanted = on != 0;
    if (!g_gl.ctx) return 0;
    gl_enter("set_dynamic_resolution");
    if (on && !g_gl.alloc_scale) dyn_start();
    if (!on && g_gl.alloc_scale) g_gl.dyn_pending = g_gl.alloc_scale; // returns to the highest scale
    return g_gl.alloc_scale;
}

int gl_renderer_dynamic_resolution_ceiling() { return s_wanted && g_gl.raster_ok ? g_gl.alloc_scale : 0; }
int gl_renderer_internal_scale_live_capable() { return possible(); }

int gl_renderer_step_internal_scale_now(int level) {
    if (!g_gl.alloc_scale || !g_gl.raster_ok) return 0;
    level = std::clamp(level, 1, g_gl.alloc_scale);
    const bool other_thread = g_gl.rth_on && !rt_held();
    if (other_thread && s_told_scale == level) return 1;
    s_told_scale = level;
    if (record_scale(level)) return 1;
    gl_enter("dyn_step");
    g_gl.dyn_pending = 0;
    return dyn_apply(level) && g_targets->vram.scale == level;
}

u32 gl_renderer_set_internal_scale_live(int scale) {
    gl_enter("set_internal_scale_live");
    if (!possible() || g_gl.pass_active) return 0;
    scale = largest_scale(std::clamp(scale, 1, 32));
    const int ceiling = g_gl.alloc_scale;
    g_gl.alloc_scale = scale;
    if (!dyn_apply(scale)) {
        g_gl.alloc_scale = ceiling;
        return 0;
    }
    if (!s_wanted) g_gl.alloc_scale = ceiling ? scale : 0;
    g_gl.dyn_pending = 0;
    g_gl.req_scale = s_told_scale = scale;
    return u32(scale);
}

void gl_renderer_dynres_stats(DynresStats* out) {
    with_stats([&](const DynresStats& s) { *out = s; });
    out->scale = out->ceiling = out->pending = 0;
    const bool other_thread = g_gl.rth_on && !rt_held();
    if (!g_gl.raster_ok) return;
    out->scale = other_thread ? int(s_told_scale) : g_targets->vram.scale;
    out->ceiling = gl_renderer_dynamic_resolution_ceiling();
    out->pending = other_thread ? 0 : g_gl.dyn_pending;
}

void gl_renderer_host_ledger(HostLedger* out) {
    const auto read = [](u64& sum) { return std::atomic_ref(sum).load(std::memory_order_relaxed); };
    HostLedger& l = g_host_ledger;
    *out = {read(l.wait_ns), read(l.pass_ns), read(l.interp_ns), read(l.swap_ns), read(l.interp_presents), read(l.swaps)};
}
