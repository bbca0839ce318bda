// Decides whether pictures are generated, and draws and shows them.
//
// The guest's new frame is drawn into the window's picture, but not shown yet. Until it is due, the pictures between the last
// frame and this one are shown.
#include "runtime/frame_generation/generator.h"
#include "runtime/frame_generation/frame_generation.h"
#include "runtime/frame_generation/frame_list.h"
#include "runtime/frame_generation/picture_timer.h"
#include "runtime/frame_generation/reprojection.h"
#include "runtime/opengl/gl_thread.h"
#include "runtime/present/gl_pictures.h"
#include "runtime/present/gl_present.h"
#include "runtime/render/render_thread.h"
#include "textures/textures.h"

#include <algorithm>
#include <cmath>
#include <utility>

FgReport g_fg_report;
FgSettings g_fg_settings;

constexpr double SHARE = 0.85;                      // share of a frame's time that drawing may take
constexpr double RECENTLY = 0.5, A_MOMENT = 0.0005; // in seconds
static double seconds(u64 ns) { return double(ns) * 1e-9; }
static u64 nanoseconds(double s) { return u64(s * 1e9); }

namespace {

// The pictures between two frames that aren't shown yet.
struct Pending {
    const FgList *older, *newer;
    bool moves_older; // set if the triangles of the older frame are drawn, not those of the newer one
    u64 backpressure;
    std::vector<u8> present; // the guest's request to show the newer frame
};

// Keeps track of when the guest changes from one picture to the next.
struct Flip {
    bool any;
    int x, y;
    int vblanks; // number of vertical blanks since the last change
    int length;  // number of vertical blanks for which the previous frame was shown
    bool broken;
};

} // namespace

static Pending s_pending;
static FgTimetable s_times;
static Flip s_flip;
static GlTarget s_held; // the guest's new picture, which isn't shown yet
static bool s_is_held;
// Copies of the guest's picture from VRAM and of its wide picture. The guest soon draws over the originals.
static GlTarget s_middle, s_whole;
static GlSurface s_surface, s_wide_surface;
static FgCamFit s_fit;
static std::vector<FgVertexPlace> s_places;
static FgBreaker s_breaker;
static FgCost s_cost;
static FgCeiling s_ceiling;
static u64 s_last_shown; // when a generated picture was shown last
static double s_swap_s;  // average time that a swap takes, in seconds
static HostLedger s_ledger_before;
static PictureCost s_last_cost;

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
    gl_reset_state();
    if (size.w != s_held.w || size.h != s_held.h) clear_window();
    bind_window();
    p_glBindFramebuffer(GL_READ_FRAMEBUFFER, s_held.fbo);
    p_glBlitFramebuffer(0, 0, s_held.w, s_held.h, 0, 0, s_held.w, s_held.h, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    swap_window();
    g_fg_report.real++;
}

static void end_pending() {
    if (!s_times.n) return;
    g_fg_report.flushed += s_times.k <= s_times.n;
    s_times.end(rt_now_ns());
    fg_keep_lists(nullptr, nullptr);
    show_held();
}

// --- Drawing a picture ---

static bool fit_surfaces(const FgList& list) {
    const auto fit = [](GlSurface& surface, int width) {
        if (surface.is_like(width, g_targets->vram.scale)) return true;
        free_surface(surface);
        fg_cost_cold(&s_cost, 2);
        return make_surface(&surface, 0, width, g_targets->vram.scale);
    };
    return fit(s_surface, VRAM_W) && (!list.wide || fit(s_wide_surface, g_targets->wide.width));
}

// Copies strips of the guest's picture to where the camera's motion has uncovered the edge of a view. `area` is the display,
// including the margins of a wide picture.
static void fill_gaps(const float gaps[FG_VIEWS][4], const VramRect& area, const FgSpot& from, const FgSpot& to) {
    for (u32 i = 0; i < s_fit.views; i++) {
        const float* r = s_fit.view[i].rect;
        const VramRect v = {int(r[0]), int(r[1]), int(r[2]), int(r[3])};
        const auto strip = [&](int side, int most) {
            return gaps[i][side] > 0 ? std::min(int(std::ceil(gaps[i][side])) + 1, most) : 0;
        };
        const auto fill = [&](int x, int y, int w, int h) {
            const VramRect part = vram_rect(x, y, w, h).clipped(area);
            if (part.valid()) fg_copy_area(from.at(part.x0, part.y0), to.at(part.x0, part.y0), part.width(), part.height());
        };
        const int right = strip(2, v.width()), bottom = strip(3, v.height());
        fill(v.x0, v.y0, strip(0, v.width()), v.height());
        fill(v.x0, v.y0, v.width(), strip(1, v.height()));
        fill(v.x1 + 1 - right, v.y0, right, v.height());
        fill(v.x0, v.y1 + 1 - bottom, v.width(), bottom);
    }
}

static int wide_slot_of(const FgList& list) {
    for (int i = 0; list.wide && i < WIDE_SLOTS; i++)
        if (g_targets->wide.slots[i].fbo && g_targets->wide.slots[i].base == list.display.x0) return i;
    return -1;
}

namespace {

// The place of a picture: the part that the console shows, and the whole wide picture with its margins.
struct Spots {
    FgSpot middle, whole;
};

} // namespace

// Returns the targets for drawing a frame again. VRAM and the displayed wide picture are replaced with surfaces of our own.
// Other wide pictures stay the guest's, because they may appear within this one.
static GlTargets own_targets(const FgList& source, int slot) {
    GlTargets own = g_guest_targets;
    own.vram = s_surface;
    own.only_shown = true;
    own.stencil_stale.add(source.display);
    own.depth.clear_wanted = true;
    std::fill(std::begin(own.present_dirty), std::end(own.present_dirty), ~u64(0));
    own.wide.current = -1;
    if (slot < 0) return own;
    static_cast<GlSurface&>(own.wide.slots[slot]) = s_wide_surface;
    const GlWide& then = source.wide_state; // the settings for wide pictures at the beginning of the frame
    if (then.current >= 0 && then.key == source.display.x0) own.wide.current = slot;
    own.wide.key = then.key;
    own.wide.view = then.view;
    return own;
}

static Spots own_spots(const FgList& list) {
    return {{s_surface.fbo, list.display.x0, list.display.y0}, {s_wide_surface.fbo, 0, list.display.y0}};
}

// Returns the place of the guest's own picture.
static Spots guest_spots(const FgList& list, int slot) {
    const GLuint wide = slot < 0 ? 0 : g_guest_targets.wide.slots[slot].fbo;
    return {{g_guest_targets.vram.fbo, list.display.x0, list.display.y0}, {wide, 0, list.display.y0}};
}

static Spots kept_spots() { return {{s_middle.fbo, 0, 0}, {s_whole.fbo, 0, 0}}; }

static void copy_picture(const Spots& from, const Spots& to, const FgList& list, int slot) {
    fg_copy_area(from.middle, to.middle, list.display.width(), list.display.height());
    if (slot >= 0) fg_copy_area(from.whole, to.whole, list.wide_width, list.display.height());
}

static void keep_picture(const FgList& list) {
    const int slot = wide_slot_of(list), scale = g_targets->vram.scale, h = list.display.height() * scale;
    fit_target(s_middle, list.display.width() * scale, h);
    if (slot >= 0) fit_target(s_whole, list.wide_width * scale, h);
    copy_picture(guest_spots(list, slot), kept_spots(), list, slot);
}

static bool picture_fits(const FgList& list, int slot) {
    const int scale = g_targets->vram.scale; // the scale may have changed since the copies were made
    return s_middle.w == list.display.width() * scale && (slot < 0 || s_whole.w == list.wide_width * scale);
}

static void redraw(const FgPair& frames, float t, const FgList& newer, int slot, const Spots& spots) {
    const int h = newer.display.height(), left = newer.left();
    float gaps[FG_VIEWS][4];
    fg_replay(frames, t, gaps);
    const Spots guests = kept_spots();
    fill_gaps(gaps, vram_rect(0, 0, newer.display.width(), h), guests.middle, spots.middle);
    if (slot < 0) return;
    fill_gaps(gaps, vram_rect(left, 0, newer.width(), h), guests.whole.at(-left, 0), spots.whole.at(-left, 0));
}

// Draws the picture for `phase`, a position between the two frames. Returns false if too much of it would be wrong.
static bool draw_moved(const FgPair& frames, float phase, const FgList& newer, int slot, const Spots& spots) {
    if (g_fg_settings.reproject) {
        const RpResult result = !s_fit.ok   ? RP_CANT
                                : slot >= 0 ? fg_reproject(frames, phase, spots.whole, &spots.middle)
                                            : fg_reproject(frames, phase, spots.middle, nullptr);
        g_fg_report.skipped_unplaced += result == RP_UNPLACED;
        g_fg_report.reprojected += result == RP_DRAWN;
        g_fg_report.not_reprojected += result == RP_CANT;
        if (result != RP_CANT) return result == RP_DRAWN;
    }
    redraw(frames, s_pending.moves_older ? 1 - phase : phase, newer, slot, spots);
    return true;
}

// Shows the generated picture in the same way as the guest's own picture will be shown.
static void show_generated() {
    g_present_kind.generated = true;
    g_instead_of_swap = [] {
        picture_timer_card_done();
        return false;
    };
    gl_present_replay(s_pending.present.data());
    g_instead_of_swap = nullptr;
    g_present_kind.generated = false;
}

// Draws and shows the picture for `phase`, a position between the two frames. If the older frame's triangles are used, the
// picture is drawn at that frame's place in VRAM. The guest may already be drawing its next frame there, but on another
// surface.
static bool draw_picture_at(float phase) {
    const FgList &newer = *s_pending.newer, &older = *s_pending.older;
    const FgList &source = s_pending.moves_older ? older : newer, &other = s_pending.moves_older ? newer : older;
    const int slot = wide_slot_of(newer);
    const bool wide_fits = !newer.wide || (slot >= 0 && newer.wide_width == g_targets->wide.width);
    if (!source.valid || !other.valid || g_gl.hiw || !wide_fits || !picture_fits(newer, slot) || !fit_surfaces(newer))
        return false;

    flush_drawing(SITE_GENERATED);
    flush_cpu_upload();
    pack_drawn();
    const KeepGuestRules keep;
    const Spots spots = own_spots(source);
    copy_picture(kept_spots(), spots, newer, slot);
    GlTargets own = own_targets(source, slot);
    gl_draw_into(&own);
    // VRAM has changed since the frame was drawn, so its textures must not be dumped now.
    gpu_hd_textures_suppress_dumps(true);
    const bool drawn = draw_moved({source, other, s_fit, s_places}, phase, newer, slot, spots);
    gpu_hd_textures_suppress_dumps(false);
    if (drawn) {
        if (source.display.y0 != newer.display.y0 || source.display.x0 != newer.display.x0)
            copy_picture(spots, own_spots(newer), newer, slot);
        show_generated();
    }
    gl_draw_into(nullptr);
    return drawn;
}

// --- Showing pictures when they are due ---

static bool has_shown_recently(u64 now) { return now - s_last_shown < nanoseconds(RECENTLY); }

// Reduces the number of generated pictures. Called when the guest has to wait for this thread.
static void fall_behind(u64 now) {
    if (!has_shown_recently(now)) return;
    g_fg_report.trips_behind++;
    fg_ceiling_trip(&s_ceiling, s_times.n ? s_times.n : g_fg_report.last_n, seconds(now));
}

static u64 tick(u64 now) {
    FgTimetable& t = s_times;
    if (!t.n) return 0;
    const i64 ahead = rt_frames_ahead();
    const bool backed_up = rt_backpressure_events() != s_pending.backpressure, between = t.k <= t.n;
    if ((ahead >= 1 || backed_up) && !g_fg_settings.forced && between) {
        if (ahead >= 2 && !backed_up) fall_behind(now);
        (backed_up ? g_fg_report.ended_backpressure : g_fg_report.ended_ahead)++;
        end_pending();
        return 0;
    }
    if (now < t.due) return t.due;
    if (between && !fg_kept_textures_ready() && !g_fg_settings.forced) return now + nanoseconds(A_MOMENT);
    const double phase = g_fg_settings.forced && between ? double(t.k) / (t.n + 1) : t.phase(now);
    if (phase <= 0) {
        g_fg_report.ended_phase += between;
        end_pending();
        return 0;
    }
    frame_cost_pause();
    picture_timer_begin();
    const bool drawn = draw_picture_at(float(phase));
    picture_timer_end(drawn);
    g_fg_report.generated += drawn;
    if (drawn) s_last_shown = now;
    frame_cost_resume();
    t.next(now);
    return t.due;
}

// Shows all pending pictures, however late they are.
static void finish_forced() {
    while (g_fg_settings.forced && s_times.n) {
        s_times.due = 0;
        tick(rt_now_ns());
    }
}

// --- The guest shows a frame ---

static void trip(const char* reason, double now) {
    fg_breaker_trip(&s_breaker, now, reason);
    fg_ceiling_trip(&s_ceiling, g_fg_report.last_n, now);
}

// Checks whether generated pictures may have caused problems since the last frame.
static void look_for_trouble(u64 now, bool stale) {
    // Longest time that the guest may wait for the render thread, as a share of the frame's duration.
    constexpr double MOST_WAITING = 0.25;
    constexpr u64 CHEAP_NS = 3000000;
    static u64 s_waited_before;
    const bool recently = has_shown_recently(now), cheap = g_fg_settings.reproject && s_last_cost.cpu_ns < CHEAP_NS;
    if (g_fg_settings.late.exchange(false)) {
        const bool counts = recently && !cheap;
        (counts ? g_fg_report.trips_late : g_fg_report.ignored_late)++;
        if (counts) trip("guest late", seconds(now));
    }
    const u64 waited = rt_backpressure_ns(), before = std::exchange(s_waited_before, waited);
    // A lower value than before means that a new render thread has started to count from 0.
    if (waited > before) {
        const bool counts = recently && seconds(waited - before) > MOST_WAITING * s_flip.length / g_fg_settings.guest_hz;
        (counts ? g_fg_report.trips_backed_up : g_fg_report.ignored_backpressure)++;
        if (counts) trip("queue backed up", seconds(now));
    }
    if (stale) fall_behind(now);
}

static void collect_costs(double budget) {
    while (picture_timer_take(&s_last_cost)) {
        fg_cost_add(&s_cost, seconds(s_last_cost.ns()), budget);
        g_fg_report.measured++;
        g_fg_report.cost_ns += s_last_cost.ns();
    }
}

// Returns null if pictures can be generated between these two frames, or else the reason why they can't.
static const char* unfit(const FgList* older, const FgList* newer) {
    if (!older || !older->valid) return "older list invalid";
    if (!newer || !newer->valid) return "newer list invalid";
    if (older->display.width() != newer->display.width() || older->display.height() != newer->display.height())
        return "display size changed";
    if (older->wide != newer->wide || older->wide_width != newer->wide_width) return "wide width changed";
    if (older->once || newer->once) return "drawn in steps that can't be repeated";
    return nullptr;
}

static int plan(double now, double period, bool stale) {
    const double refresh = g_fg_settings.refresh_hz;
    g_fg_report.slots = fg_slots(period, refresh);
    const double real = g_fg_report.real_s = s_flip.length * g_frame_cost_averages.cpu_s + s_swap_s;
    const double budget = SHARE * period - real - s_swap_s;
    collect_costs(budget);
    if (g_fg_settings.forced) return std::max(g_fg_report.slots, 2) - 1;
    auto& none = g_fg_report.no_room;
    const bool held = now < seconds(g_fg_settings.hold_until), open = fg_breaker_open(&s_breaker, now);
    if (!open || stale || held) {
        (!open ? none.breaker : stale ? none.stale : none.held)++;
        return 0;
    }
    const double cost = fg_cost_estimate(&s_cost, now, budget);
    const int n = fg_plan(period, fg_plan_hz(period, refresh), real, cost > 0 ? s_swap_s + cost : 0, SHARE,
                          fg_ceiling_get(&s_ceiling, now));
    none.room += n == 0;
    return n;
}

// Extends views that are as wide as the display into a wide picture's margins.
static void widen_views(const FgList& list) {
    for (u32 i = 0; list.wide && i < s_fit.views; i++) {
        float* rect = s_fit.view[i].rect;
        if (rect[0] > 0 || rect[2] < float(list.display.width() - 1)) continue;
        rect[0] -= float(list.wide_margin);
        rect[2] += float(list.wide_margin);
    }
}

static const FgViewFit& main_view() {
    const auto is_less = [](const FgViewFit& a, const FgViewFit& b) { return a.gathered < b.gathered; };
    return *std::max_element(s_fit.view, s_fit.view + FG_VIEWS, is_less);
}

static bool goes_on() {
    const FgVec way = fg_vec(main_view().t) * (s_pending.moves_older ? -1 : 1);
    if (!fg_ground_was_reset(std::exchange(g_fg_history.way, way), way)) return true;
    s_fit.message = "ground was reset";
    return false;
}

// Finds the camera's motion between the frames. If the camera moves forwards, the triangles of the older frame are used,
// because that frame shows more. Returns false if no pictures can be generated.
static bool fit_frames(const FgList& older, const FgList& newer, int n) {
    FgCamParams params;
    if (g_fg_settings.reproject) {
        params.allow_partial = params.freeze_small_views = true;
        params.min_inlier_share = 0.3f;
        s_pending.moves_older = false;
        const bool ok = fg_cam_fit(older.prims, newer.prims, params, &s_fit, &s_places);
        widen_views(newer);
        return ok && goes_on();
    }
    fg_cam_fit(newer.prims, older.prims, params, &s_fit, &s_places);
    // Each display buffer has its own wide picture, so both frames have to be in the same buffer.
    const bool in_place = !newer.wide || older.display.x0 == newer.display.x0;
    s_pending.moves_older = s_fit.ok && main_view().t[2] > 0 && in_place;
    if (!s_pending.moves_older) fg_cam_fit(older.prims, newer.prims, params, &s_fit, &s_places);
    widen_views(newer);
    if (!s_fit.ok || !goes_on()) return false;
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

static void keep_for_bending(const FgList& list) {
    const int slot = wide_slot_of(list);
    if (slot >= 0)
        rp_keep_picture(list, {g_targets->wide.slots[slot].fbo, 0, list.display.y0});
    else
        rp_keep_picture(list, {g_targets->vram.fbo, list.display.x0, list.display.y0});
}

// Adds the frame that was drawn for this picture to the history. Returns false if the history doesn't have that frame.
static bool take_frame(const PresentRequest& request) {
    FgHistory& h = g_fg_history;
    const auto is_shown = [&](const VramRect& area) { return area.x0 == request.x && area.y0 == request.y; };
    if (h.capturing.valid() && is_shown(h.capturing)) {
        fg_rotate();
        h.capturing = {};
    }
    if (!h.newer || !is_shown(h.newer->display)) return false;
    h.newer->wide = request.wide && wide_slot_for(request.x) >= 0;
    return true;
}

// Finds the camera's motion between the last two frames, and returns how many pictures to show between them. Returns 0 if there
// is no time for any, or if they would look wrong.
static int prepare_pictures(bool has_frame, double now, double period, bool stale) {
    const FgHistory& h = g_fg_history;
    const char* reason = has_frame ? unfit(h.older, h.newer) : "newer list is another buffer";
    const int n = reason || g_gl.hiw ? 0 : plan(now, period, stale);
    g_fg_report.last_n = 0;
    g_fg_report.no_plan = reason ? reason : n ? "" : "no room";
    if (!n) {
        g_fg_report.not_planned++;
        return 0;
    }
    const u64 start = rt_now_ns();
    g_fg_report.fits = fit_frames(*h.older, *h.newer, n);
    g_fg_report.fit_s = seconds(rt_now_ns() - start);
    if (!g_fg_report.fits && !g_fg_settings.forced) {
        g_fg_report.rejected++;
        g_fg_report.reject = s_fit.message;
        return 0;
    }
    g_fg_report.fit = s_fit;
    return n;
}

static bool present(const void* payload, u32 bytes, bool stale) {
    const PresentRequest request = recorded_request(payload);
    const u64 start = rt_now_ns();
    const double now = seconds(start);
    measure_swaps();
    if (std::exchange(s_flip.broken, false)) {
        fg_history_break(true);
        s_flip.any = false;
    }
    fg_note_display(vram_rect(request.x, request.y, request.w, request.h));
    s_flip.vblanks++;
    if (s_flip.any && s_flip.x == request.x && s_flip.y == request.y) {
        g_fg_report.dups++;
        return s_times.n > 0; // true if the picture is already pending
    }
    finish_forced();
    end_pending();
    g_present_kind.flip = ++g_fg_report.flips;
    s_flip = {true, request.x, request.y, 0, s_flip.any ? std::min(s_flip.vblanks, 4) : 1, false};
    const bool has_frame = take_frame(request);
    look_for_trouble(start, stale);
    const double period = s_flip.length / g_fg_settings.guest_hz;
    const int n = prepare_pictures(has_frame, now, period, stale);
    if (!n) return false;

    g_instead_of_swap = hold_instead;
    gl_present_replay(payload);
    g_instead_of_swap = nullptr;
    const FgHistory& h = g_fg_history;
    if (g_fg_settings.reproject) keep_for_bending(*h.newer);
    if (!s_is_held) return true; // the picture looked like the previous one, so nothing was drawn
    keep_picture(*h.newer);
    Pending& p = s_pending;
    p.older = h.older, p.newer = h.newer;
    s_times.begin(start, period, g_fg_settings.refresh_hz, n);
    g_fg_report.last_n = n;
    p.backpressure = rt_backpressure_events();
    p.present.assign(static_cast<const u8*>(payload), static_cast<const u8*>(payload) + bytes);
    fg_keep_lists(p.older, p.newer);
    rt_tick_at(tick(rt_now_ns()));
    return true;
}

static void release() {
    end_pending();
    s_flip.broken = true;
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
    // With this method, problems are over sooner, so the pauses after them are shorter.
    const bool reproject = g_fg_settings.reproject;
    fg_breaker_init(&s_breaker, reproject ? 0.1 : 0.5, reproject ? 1 : 8, reproject ? 1 : 2);
    fg_cost_init(&s_cost, 2, 16);
    s_cost.clamp_spikes = reproject;
    fg_ceiling_init(&s_ceiling, 15, 2);
    s_flip = {};
    fg_history_break(false);
}

void fg_end() {
    s_times = {};
    s_is_held = false;
    fg_keep_lists(nullptr, nullptr);
    if (!g_gl.ctx) return;
    for (GlSurface* surface : {&s_surface, &s_wide_surface}) {
        free_surface(*surface);
        *surface = {};
    }
    for (GlTarget* target : {&s_held, &s_middle, &s_whole}) free_target(*target);
    picture_timer_free();
    rp_free();
}

FgPacing fg_pacing() { return {s_breaker, s_cost, s_ceiling, s_last_cost, s_swap_s, s_flip.length}; }
