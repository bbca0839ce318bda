// When pictures are generated, and how one is drawn and shown.
//
// The guest's new frame is drawn into the window's picture but not shown yet. Until it is due, those between it and the
// frame before are.
#include "runtime/frame_generation/generator.h"
#include "runtime/frame_generation/frame_generation.h"
#include "runtime/frame_generation/frame_list.h"
#include "runtime/frame_generation/reprojection.h"
#include "runtime/opengl/gl_thread.h"
#include "runtime/present/gl_present_local.h"
#include "runtime/present/render_thread.h"
#include "runtime/render/software.h"
#include "textures/textures.h"

#include <cmath>
#include <utility>

FgReport g_fg_report;
FgSettings g_fg_settings;

constexpr double SHARE = 0.85; // of a frame's time that drawing may take
constexpr double RECENTLY = 0.5;
static double seconds(u64 ns) { return double(ns) * 1e-9; }
static u64 nanoseconds(double s) { return u64(s * 1e9); }

namespace {

struct Pending { // pictures between two frames
    const FgList *older, *newer;
    int n, k; // how many; the next one, from 1
    u64 t0, step, period, due;
    bool moves_older; // its triangles, not the newer frame's
    u64 backpressure;
    std::vector<u8> present; // the guest's request to show the newer one
};

struct Flips { // from one of the guest's pictures to the next
    bool any;
    int x, y;
    int vblanks; // since the last one
    int length;  // vblanks that the frame before was shown
    bool broken;
};

} // namespace

static Pending s_pending;
static Flips s_flips;
static GlTarget s_held; // the guest's picture, drawn and not shown yet
static bool s_is_held;
static GlSurface s_surface, s_wide_surface;
static FgCamFit s_fit;
static std::vector<FgVertexPlace> s_places;
static FgBreaker s_breaker;
static FgCost s_cost;
static FgCeiling s_ceiling;
static u64 s_last_shown;
static double s_swap_s;
static HostLedger s_ledger_before;

// --- The guest's own picture ---

static bool hold_instead() {
    const WindowSize size = window_size();
    fit_target(s_held, size.w, size.h);
    copy_window(whole(size), s_held);
    return s_is_held = true;
}

static void show_held() {
    if (!std::exchange(s_is_held, false)) return;
    const WindowSize size = window_size();
    gl_rest();
    if (size.w != s_held.w || size.h != s_held.h) clear_window();
    bind_window();
    p_glBindFramebuffer(GL_READ_FRAMEBUFFER, s_held.fbo);
    p_glBlitFramebuffer(0, 0, s_held.w, s_held.h, 0, 0, s_held.w, s_held.h, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    swap_window();
    g_fg_report.real++;
}

static void end_pending() {
    if (!s_pending.n) return;
    g_fg_report.flushed += s_pending.k <= s_pending.n;
    s_pending.n = 0;
    fg_keep_lists(nullptr, nullptr);
    show_held();
}

// --- Drawing a picture ---

static bool fit_surfaces(const FgList& list) {
    const auto fit = [](GlSurface& surface, int width) {
        if (surface.fbo && surface.scale == g_gl.hr_scale && surface.width == width) return true;
        free_surface(&surface.tex, &surface.fbo, &surface.rb);
        fg_cost_cold(&s_cost, 2);
        return make_surface(&surface, 0, width, g_gl.hr_scale);
    };
    return fit(s_surface, VRAM_W) && (!list.wide || fit(s_wide_surface, g_gl.wide.width));
}

struct Spot {
    GLuint fbo;
    int x, y; // in native pixels
    Spot at(int dx, int dy) const { return {fbo, x + dx, y + dy}; }
};
static void copy_area(const Spot& from, const Spot& to, int w, int h) {
    const int s = g_gl.hr_scale;
    p_glDisable(GL_SCISSOR_TEST);
    p_glBindFramebuffer(GL_READ_FRAMEBUFFER, from.fbo);
    p_glBindFramebuffer(GL_DRAW_FRAMEBUFFER, to.fbo);
    p_glBlitFramebuffer(from.x * s, from.y * s, (from.x + w) * s, (from.y + h) * s, to.x * s, to.y * s,
                        (to.x + w) * s, (to.y + h) * s, GL_COLOR_BUFFER_BIT, GL_NEAREST);
}

// Where the camera's motion has opened a strip at a view's edge, the guest's picture shows through.
static void fill_gaps(const float gaps[FG_VIEWS][4], int width, int height, const Spot& from,
                      const Spot& to) {
    for (u32 i = 0; i < s_fit.views; i++) {
        const float* r = s_fit.view[i].rect;
        const VramRect v =
            VramRect{int(r[0]), int(r[1]), int(r[2]), int(r[3])}.clipped({0, 0, width - 1, height - 1});
        const auto strip = [&](int side, int most) {
            return gaps[i][side] > 0 ? std::min(int(std::ceil(gaps[i][side])) + 1, most) : 0;
        };
        const auto fill = [&](int x, int y, int w, int h) {
            if (w > 0 && h > 0) copy_area(from.at(x, y), to.at(x, y), w, h);
        };
        const int right = strip(2, v.width()), bottom = strip(3, v.height());
        fill(v.x0, v.y0, strip(0, v.width()), v.height());
        fill(v.x0, v.y0, v.width(), strip(1, v.height()));
        fill(v.x1 + 1 - right, v.y0, right, v.height());
        fill(v.x0, v.y1 + 1 - bottom, v.width(), bottom);
    }
}

namespace {

// The renderer as the guest's next frame has it, back in place when a picture is done.
class KeepRenderer {
public:
    KeepRenderer()
        : m_gl(g_gl), m_draw(g_draw), m_precise(g_precise), m_depth(g_depth), m_rules(g_recorded_rules) {}
    ~KeepRenderer() {
        g_gl = m_gl;
        g_draw = m_draw;
        g_precise = m_precise;
        g_depth = m_depth;
        g_recorded_rules = m_rules;
        const GlGuestState& s = m_draw;
        sw_set_semi_transparency(s.blend, s.blend_mode);
        sw_set_mask_bits(s.mask_set, s.mask_check);
        sw_set_texture_window(s.window);
        sw_set_color_modulation(s.mod_r, s.mod_g, s.mod_b, s.mod_raw);
        sw_set_draw_area(s.area.x0, s.area.y0, s.area.x1, s.area.y1);
        sw_set_draw_offset(s.offset_x, s.offset_y);
    }
    const GlRenderer& gl() const { return m_gl; }

private:
    GlRenderer m_gl;
    GlDrawState m_draw;
    PreciseTriangle m_precise;
    DepthProgress m_depth;
    WideRules m_rules;
};

} // namespace

static int wide_slot_of(const FgList& list) {
    for (int i = 0; list.wide && i < WIDE_SLOTS; i++)
        if (g_gl.wide.slots[i].fbo && g_gl.wide.slots[i].base == list.display.x0) return i;
    return -1;
}

// The newer frame's picture with everything in it moved. The triangles may be the older frame's: then it is drawn in that
// one's place, where the guest may already be busy with its next frame, but not on this surface.
static bool draw_picture_at(float phase) {
    const FgList &newer = *s_pending.newer, &older = *s_pending.older;
    const FgList &source = s_pending.moves_older ? older : newer,
                 &other = s_pending.moves_older ? newer : older;
    const int slot = wide_slot_of(newer), w = newer.display.width(), h = newer.display.height();
    const bool wide_fits = !newer.wide || (slot >= 0 && older.display.x0 == newer.display.x0);
    if (!source.valid || !other.valid || g_gl.hiw || !wide_fits || !fit_surfaces(newer)) return false;

    flush_drawing(SITE_GENERATED);
    flush_cpu_upload();
    pack_flush();
    const KeepRenderer keep;
    const Spot real = {g_gl.hr_fbo, newer.display.x0, newer.display.y0};
    const Spot drawn = {s_surface.fbo, source.display.x0, source.display.y0};
    copy_area(real, drawn, w, h);
    g_gl.hr_tex = s_surface.tex, g_gl.hr_fbo = s_surface.fbo, g_gl.hr_rb = s_surface.rb;
    g_gl.wide.current = -1;
    const Spot wide_drawn = {s_wide_surface.fbo, 0, source.display.y0};
    if (slot >= 0) {
        GlWideSlot& wide = g_gl.wide.slots[slot];
        copy_area({wide.fbo, 0, newer.display.y0}, wide_drawn, g_gl.wide.width, h);
        wide.tex = s_wide_surface.tex, wide.fbo = s_wide_surface.fbo, wide.rb = s_wide_surface.rb;
    }
    g_gl.stencil_stale.add(source.display);
    g_gl.fg_drawing = true;
    g_gl.dyn_pending = 0;
    g_depth.clear_wanted = true;
    float gaps[FG_VIEWS][4];
    std::vector<bool> again;
    const bool bent = g_fg_settings.reproject && s_fit.ok && !newer.wide &&
                      fg_reproject({older, newer, s_fit, s_places}, phase, s_surface.fbo, &again);
    (bent ? g_fg_report.reprojected : g_fg_report.not_reprojected) += g_fg_settings.reproject;
    gpu_hd_textures_suppress_dumps(true); // VRAM has gone on since the frame
    fg_replay(source, other, s_fit, s_places, s_pending.moves_older ? 1 - phase : phase, gaps,
              bent ? &again : nullptr);
    gpu_hd_textures_suppress_dumps(false);
    fill_gaps(gaps, w, h, real, drawn);
    if (source.display.y0 != newer.display.y0 || source.display.x0 != newer.display.x0) {
        copy_area(drawn, {s_surface.fbo, newer.display.x0, newer.display.y0}, w, h);
        if (slot >= 0) copy_area(wide_drawn, {s_wide_surface.fbo, 0, newer.display.y0}, g_gl.wide.width, h);
    }

    // Shown as the guest's own picture will be.
    g_present_kind = {true, g_fg_report.flips};
    std::fill(std::begin(g_gl.present_dirty), std::end(g_gl.present_dirty), ~u64(0));
    gl_present_replay(s_pending.present.data());
    g_present_kind = {false, g_fg_report.flips};
    return true;
}

// --- Time passes ---

static u64 tick(u64 now) {
    Pending& p = s_pending;
    if (!p.n) return 0;
    const bool ahead = rt_frames_ahead() >= 1, crowded = ahead || rt_backpressure_events() != p.backpressure;
    if (crowded && !g_fg_settings.forced && p.k <= p.n) {
        (ahead ? g_fg_report.ended_ahead : g_fg_report.ended_backpressure)++;
        end_pending();
        return 0;
    }
    if (now < p.due) return p.due;
    const double phase = p.k > p.n ? 0 : fg_clock_phase(now - p.t0, p.step, p.period);
    if (phase <= 0) {
        g_fg_report.ended_phase += p.k <= p.n;
        end_pending();
        return 0;
    }
    frame_cost_pause();
    const u64 start = rt_now_ns(), swaps = g_host_ledger.swap_ns;
    if (draw_picture_at(float(phase))) {
        g_fg_report.generated++;
        s_last_shown = now;
        const u64 cost = rt_now_ns() - start - (g_host_ledger.swap_ns - swaps);
        fg_cost_add(&s_cost, seconds(cost), SHARE * seconds(p.period));
        g_fg_report.measured++;
        g_fg_report.cost_ns += cost;
    }
    frame_cost_resume();
    p.k++;
    return p.due = fg_next_due(p.due, now, p.step);
}

// --- The guest shows a frame ---

static void trip(const char* reason, double now) {
    fg_breaker_trip(&s_breaker, now, reason);
    fg_ceiling_trip(&s_ceiling, g_fg_report.last_n, now);
}

// What it means that there can't be pictures between these two; null: there can.
static const char* unfit(const FgList* older, const FgList* newer) {
    if (!older || !older->valid) return "older list invalid";
    if (!newer || !newer->valid) return "newer list invalid";
    if (older->display.width() != newer->display.width() ||
        older->display.height() != newer->display.height())
        return "display size changed";
    if (older->wide != newer->wide || older->wide_width != newer->wide_width) return "wide width changed";
    return nullptr;
}

static int plan(double now, double period, bool stale) {
    const double refresh = g_fg_settings.refresh_hz;
    g_fg_report.slots = fg_slots(period, refresh);
    const double real = g_fg_report.real_s = s_flips.length * g_frame_cost_averages.cpu_s + s_swap_s;
    if (g_fg_settings.forced) return std::max(g_fg_report.slots, 2) - 1;
    auto& none = g_fg_report.no_room;
    const bool held = now < seconds(g_fg_settings.hold_until), open = fg_breaker_open(&s_breaker, now);
    if (!open || stale || held) {
        (!open ? none.breaker : stale ? none.stale : none.held)++;
        return 0;
    }
    const double cost = fg_cost_estimate(&s_cost, now, SHARE * period - real - s_swap_s);
    const int n = fg_plan(period, fg_plan_hz(period, refresh), real, cost > 0 ? s_swap_s + cost : 0, SHARE,
                          fg_ceiling_get(&s_ceiling, now));
    none.room += n == 0;
    return n;
}

// How the camera moved between the frames; forwards, it is the older frame that shows more of what comes into view.
static bool fit_frames(const FgList& older, const FgList& newer, int n) {
    FgCamParams params;
    if (g_fg_settings.reproject) {
        params.allow_partial = params.freeze_small_views = true;
        params.min_inlier_share = 0.3f;
        s_pending.moves_older = false;
        return fg_cam_fit(older.prims, newer.prims, params, &s_fit, &s_places);
    }
    fg_cam_fit(newer.prims, older.prims, params, &s_fit, &s_places);
    const FgViewFit* main = &s_fit.view[0];
    for (const FgViewFit& view : s_fit.view)
        if (view.gathered > main->gathered) main = &view;
    s_pending.moves_older = s_fit.ok && main->t[2] > 0;
    if (!s_pending.moves_older) fg_cam_fit(older.prims, newer.prims, params, &s_fit, &s_places);
    if (!s_fit.ok) return false;
    const FgPrimList& prims = s_pending.moves_older ? older.prims : newer.prims;
    std::vector<float> x(prims.size() * 3), y(prims.size() * 3);
    fg_cam_place(prims, &s_fit, s_places, 1.0f / float(n + 1), x.data(), y.data(), nullptr);
    if (s_fit.clamped) s_fit.message = "camera passes through geometry";
    return !s_fit.clamped;
}

static void measure_swaps() {
    const HostLedger now = g_host_ledger;
    const u64 swaps = now.swaps - s_ledger_before.swaps;
    if (swaps) s_swap_s += 0.1 * (seconds(now.swap_ns - s_ledger_before.swap_ns) / double(swaps) - s_swap_s);
    s_ledger_before = now;
}

static bool present(const void* payload, u32 bytes, bool stale) {
    const PresentRequest request = recorded_request(payload);
    const u64 start = rt_now_ns();
    const double now = seconds(start);
    measure_swaps();
    if (std::exchange(s_flips.broken, false)) {
        fg_history_break(true);
        s_flips.any = false;
    }
    fg_note_display(vram_rect(request.x, request.y, request.w, request.h));
    s_flips.vblanks++;
    if (s_flips.any && s_flips.x == request.x && s_flips.y == request.y) {
        g_fg_report.dups++;
        return s_pending.n > 0; // it is on its way
    }
    end_pending();
    g_fg_report.flips++;
    s_flips = {true, request.x, request.y, 0, s_flips.any ? std::min(s_flips.vblanks, 4) : 1, false};

    FgHistory& h = g_fg_history;
    if (h.capturing.valid() && h.capturing.x0 == request.x && h.capturing.y0 == request.y) {
        fg_rotate();
        h.capturing = {};
    }
    const bool shown = h.newer && h.newer->display.x0 == request.x && h.newer->display.y0 == request.y;
    if (shown) h.newer->wide = request.wide && wide_slot_for(request.x) >= 0;

    const bool recently = start - s_last_shown < nanoseconds(RECENTLY);
    if (g_fg_settings.late.exchange(false) && recently) trip("guest late", now);

    const double period = s_flips.length / g_fg_settings.guest_hz;
    const char* reason = shown ? unfit(h.older, h.newer) : "newer list is another buffer";
    const int n = reason || g_gl.hiw ? 0 : plan(now, period, stale);
    g_fg_report.last_n = 0;
    g_fg_report.no_plan = reason ? reason : n ? "" : "no room";
    if (!n) {
        g_fg_report.not_planned++;
        return false;
    }
    if (!fit_frames(*h.older, *h.newer, n) && !g_fg_settings.forced) {
        g_fg_report.rejected++;
        g_fg_report.reject = s_fit.message;
        return false;
    }
    g_fg_report.fit = s_fit;

    g_instead_of_swap = hold_instead;
    gl_present_replay(payload);
    g_instead_of_swap = nullptr;
    if (g_fg_settings.reproject) rp_keep_picture(*h.newer, g_gl.hr_fbo);
    if (!s_is_held) return true; // it looked like the one before, and nothing was drawn
    const u64 step = nanoseconds(fg_step_s(period, g_fg_settings.refresh_hz, n));
    Pending& p = s_pending;
    p.older = h.older, p.newer = h.newer;
    p.n = g_fg_report.last_n = n;
    p.k = 1;
    p.t0 = start, p.step = step, p.period = nanoseconds(period);
    if (p.due < start || p.due > start + step) p.due = start;
    p.backpressure = rt_backpressure_events();
    p.present.assign(static_cast<const u8*>(payload), static_cast<const u8*>(payload) + bytes);
    fg_keep_lists(p.older, p.newer);
    rt_tick_at(tick(rt_now_ns()));
    return true;
}

static void release() {
    end_pending();
    s_flips.broken = true;
}

static void boundary() {
    static FgPace s_pace;
    const double period = 1 / g_fg_settings.guest_hz;
    if (fg_pace_note(&s_pace, seconds(rt_now_ns()), period, 2 * period)) g_fg_settings.late = true;
}

static void end() { gl_renderer_set_frame_generation(0); }

const FrameGenerator FRAME_GENERATOR = {fg_capture, present, tick, release, boundary, end};

// --- Start and end; the emulation thread has the context ---

void fg_start() {
    const bool reproject = g_fg_settings.reproject; // trouble with it is over sooner
    fg_breaker_init(&s_breaker, reproject ? 0.1 : 0.5, reproject ? 1 : 8, reproject ? 1 : 2);
    fg_cost_init(&s_cost, 2, 16);
    s_cost.clamp_spikes = reproject;
    fg_ceiling_init(&s_ceiling, 15, 2);
    s_flips = {};
    fg_history_break(false);
}

void fg_end() {
    s_pending.n = 0;
    s_is_held = false;
    fg_keep_lists(nullptr, nullptr);
    if (!g_gl.ctx) return;
    for (GlSurface* surface : {&s_surface, &s_wide_surface}) {
        free_surface(&surface->tex, &surface->fbo, &surface->rb);
        *surface = {};
    }
    free_target(s_held);
    rp_free();
}

FgPacing fg_pacing() { return {s_breaker, s_cost, s_ceiling, s_swap_s, s_flips.length}; }
