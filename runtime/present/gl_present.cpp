// Shows the guest's picture in the window, from the renderer's surfaces.
#include "runtime/present/gl_present_local.h"

#include "runtime/core/cycles.h"
#include "runtime/core/traps.h"
#include "runtime/gpu/timeline.h"
#include "runtime/present/screenshot_queue.h"
#include "runtime/window/cadence.h"

#include <iterator>
#include <utility>

static struct {
    int aspect_num = 4, aspect_den = 3;
    PresentPath last = PATH_NONE; // what the window shows
    VramRect last_rect;
    ScreenPart last_part;
    bool last_is_43 = true;
    int forced; // number of pictures to draw even if they look the same
    PresentCounts counts;
} s_present;

PresentKindNow g_present_kind;
const StereoPresenter* g_stereo_presenter;

// The window's picture without text. It is shown again while the guest is paused.
static GlTarget s_hold, s_joined;
static bool s_hold_valid;

// --- What has changed ---

static u64 columns_of(const VramRect& r) {
    const int first = r.x0 / 16, last = r.x1 / 16;
    return (~u64{0} >> (63 - (last - first))) << first;
}

static bool is_dirty(const VramRect& rect) {
    const VramRect r = rect.clipped(ALL_VRAM);
    for (int row = r.y0 / 16; r.valid() && row <= r.y1 / 16; row++)
        if (g_targets->present_dirty[row] & columns_of(r)) return true;
    return false;
}

static void clear_dirty(const VramRect& rect) {
    const VramRect r = rect.clipped(ALL_VRAM);
    for (int row = r.y0 / 16; r.valid() && row <= r.y1 / 16; row++) g_targets->present_dirty[row] &= ~columns_of(r);
}

bool gl_renderer_present_rect_dirty(int x, int y, int w, int h) {
    gl_enter("present_rect_dirty");
    return is_dirty(vram_rect(x, y, w, h));
}

static bool is_same(const VramRect& a, const VramRect& b) {
    return a.x0 == b.x0 && a.y0 == b.y0 && a.x1 == b.x1 && a.y1 == b.y1;
}

// Makes sure that some more frames are drawn after the window's size has changed. The window is empty then, and the display may
// take a while to show the new size.
static void watch_window_size() {
    constexpr int SETTLES_WITHIN = 30;
    static WindowSize s_size;
    const WindowSize size = window_size();
    if (size.w != s_size.w || size.h != s_size.h) s_present.forced = SETTLES_WITHIN;
    s_size = size;
}

// Returns whether a picture may look different from the last one. If not, it needn't be drawn.
static bool needs_drawing(PresentPath path, const VramRect& rect, bool dirty) {
    return dirty || s_present.forced > 0 || s_present.last != path || !is_same(rect, s_present.last_rect) ||
           overlays_wanted() || psx_present_vsync_owns_cadence() || interpolation_runs() || present_shot_wanted();
}

void note_shown(PresentPath path, const VramRect& rect, const VramRect& watched) {
    s_present.last = path;
    s_present.last_rect = rect;
    if (s_present.forced > 0) s_present.forced--;
    clear_dirty(watched);
}

static void draw_next(int pictures) {
    s_present.last = PATH_NONE;
    s_present.forced = std::max(s_present.forced, pictures);
}

void gl_present_redraw() { draw_next(2); }

void gl_renderer_invalidate_present() {
    gl_enter("invalidate_present");
    if (g_stereo_presenter) g_stereo_presenter->forget();
    draw_next(8); // more than can be queued for the display
    s_hold_valid = false;
    interpolation_reset();
}

PresentCounts gl_renderer_present_probe_take() {
    gl_enter("present_probe_take");
    PresentCounts counts = std::exchange(s_present.counts, {});
    counts.forced = s_present.forced;
    return counts;
}

// --- Settings ---

void gl_renderer_set_display_aspect(int num, int den) {
    gl_enter("set_display_aspect");
    const bool valid = num > 0 && den > 0;
    s_present.aspect_num = valid ? num : 4;
    s_present.aspect_den = valid ? den : 3;
    gl_present_redraw();
}

bool gl_renderer_fit_wide_aspect(int width, int* num, int* den) {
    if (!g_gl.raster_ok || g_gl.max_dim <= 0 || width <= 0) return false;
    const int scale = std::max({g_gl.out_scale, g_gl.alloc_scale, 1});
    const int widest = g_gl.max_dim < VRAM_H * scale ? 1 : g_gl.max_dim / scale;
    return narrow_aspect(width, widest, num, den);
}

// --- From an empty window to a shown picture ---

WindowRect fit_window_picture(bool is_43, ScreenPart part) {
    const WindowSize size = window_size();
    const int num = is_43 ? 4 : s_present.aspect_num, den = is_43 ? 3 : s_present.aspect_den;
    return display_fit_part(display_fit(size.w, size.h, num, den), part);
}

// Clears the window, and draws the bezel around a black screen.
static void clear_screen() {
    const WindowRect screen = fit_window_picture(s_present.last_is_43, {});
    clear_window();
    if (!draw_bezel()) return;
    p_glEnable(GL_SCISSOR_TEST);
    p_glScissor(screen.x, screen.y, screen.w, screen.h);
    clear_window();
    p_glDisable(GL_SCISSOR_TEST);
}

WindowRect begin_picture(bool is_43, ScreenPart part) {
    const WindowSize size = window_size();
    const WindowRect fit = fit_window_picture(is_43, part);
    s_present.last_is_43 = is_43;
    gl_reset_state();
    if (leaves_bars(fit, size.w, size.h)) clear_screen();
    return fit;
}

static void show() {
    draw_overlays();
    keep_small_picture();
    swap_window();
    s_present.counts.shown++;
}

static void hold_window() {
    const WindowSize size = window_size();
    fit_target(s_hold, size.w, size.h);
    copy_window(whole(size), s_hold);
    s_hold_valid = true;
}

void finish_picture(PresentPath path, const VramRect& source, const WindowRect& fit) {
    const bool has_effects = path == PATH_VRAM || path == PATH_WIDE || path == PATH_BLEND;
    if (has_effects) postfx_present(!g_present_kind.generated, fit);
    log_picture(path, source, fit);
    if (!g_present_kind.generated) hold_window();
    show();
}

bool gl_renderer_present_hold_last() {
    gl_enter("present_hold_last");
    if (!g_gl.ctx || !s_hold_valid) return false;
    use_overlays(collect_overlays());
    const WindowSize size = window_size();
    gl_reset_state();
    clear_window();
    // The window's shape may have changed since the picture was kept.
    draw_bezel();
    PictureSource held = whole_texture(s_hold.tex, s_hold.w, s_hold.h);
    held.from_window = true;
    draw_picture(held, display_fit(size.w, size.h, s_hold.w, s_hold.h), {.plain = true});
    gpu_timeline_note(GPU_TIMELINE_PRESENT, TIMELINE_OTHER, 0);
    show();
    return true;
}

void gl_renderer_present_blank() {
    gl_enter("present_blank");
    if (!g_gl.ctx) return;
    use_overlays(collect_overlays());
    interpolation_reset();
    gl_reset_state();
    clear_screen();
    finish_picture(PATH_BLANK, {}, whole(window_size()));
    note_shown(PATH_BLANK, {}, {});
}

// --- Surfaces ---

static ShownSurface shown_from(const GlSurface& s, int x, int y) {
    return {s.tex, s.fbo, s.rb, float(s.width), VRAM_H, x - s.x0, y, s.scale};
}

static ShownSurface vram_surface(int x, int y, int w) {
    const GlSurface* tile = hiw_ensure(x, x + w);
    return shown_from(tile ? *tile : g_targets->vram, x, y);
}

// A displayed area that goes beyond VRAM's right or lower edge wraps around. Its parts are joined in a texture first.
static ShownSurface joined_surface(const VramRect& shown) {
    const int w = shown.width(), h = shown.height(), from = g_targets->vram.scale, to = g_gl.out_scale;
    fit_target(s_joined, w * to, h * to);
    p_glBindFramebuffer(GL_READ_FRAMEBUFFER, g_targets->vram.fbo);
    p_glBindFramebuffer(GL_DRAW_FRAMEBUFFER, s_joined.fbo);
    for (int left : {0, VRAM_W})
        for (int top : {0, VRAM_H}) {
            const VramRect p = vram_rect(shown.x0 - left, shown.y0 - top, w, h).clipped(ALL_VRAM);
            if (!p.valid()) continue;
            const int x = p.x0 + left - shown.x0, y = p.y0 + top - shown.y0;
            p_glBlitFramebuffer(p.x0 * from, p.y0 * from, (p.x1 + 1) * from, (p.y1 + 1) * from, x * to, y * to,
                                (x + p.width()) * to, (y + p.height()) * to, GL_COLOR_BUFFER_BIT, GL_NEAREST);
        }
    return {s_joined.tex, s_joined.fbo, 0, float(w), float(h), 0, 0, to};
}

static int find_wide_slot(int base) {
    for (int i = 0; g_targets->wide.width > 0 && i < WIDE_SLOTS; i++)
        if (g_targets->wide.slots[i].fbo && g_targets->wide.slots[i].base == base) return i;
    return -1;
}

static ShownSurface wide_surface(int index, int y, int h) {
    GlWideSlot& slot = g_targets->wide.slots[index];
    wide_blit_center(index);
    const bool shown_before = slot.shown_y0 < slot.shown_y1;
    slot.shown_y0 = shown_before ? std::min(slot.shown_y0, y) : y;
    slot.shown_y1 = shown_before ? std::max(slot.shown_y1, y + h) : y + h;
    return shown_from(slot, 0, y);
}

// --- Presenting them ---

static void note_for_effects(const ShownSurface& surface, const PresentRequest& r, PresentPath path, int w) {
    postfx_note_source(surface, w, r.h);
    if (path != PATH_WIDE || !wide_shows_vram() || g_gl.hiw) return;
    const int margin = g_targets->wide.margin, middle = w - 2 * margin;
    postfx_note_center(vram_surface(r.x, r.y, middle), middle, r.h, w, margin);
}

static void show_surface(const ShownSurface& surface, const PresentRequest& r, PresentPath path, const VramRect& rect,
                         bool dirty) {
    const bool is_43 = path == PATH_VRAM && (r.is_43 || r.wide); // without its margins a wide picture is 4:3
    const int w = rect.width();
    if (!g_present_kind.generated) note_for_effects(surface, r, path, w); // generated pictures only have colors
    if (interpolation_runs()) {
        interpolation_present({surface.fbo, surface.x, surface.y, w, r.h, r.part, r.smooth, is_43, path, rect, dirty});
        postfx_forget_source(); // the guest will draw into that surface again
        return;
    }
    const WindowRect fit = begin_picture(is_43, r.part);
    draw_picture({surface.tex, surface.extent_w, surface.extent_h, surface.x, surface.y, w, r.h, surface.scale, true}, fit,
                 {.linear = r.smooth});
    finish_picture(path, rect, fit);
}

// Shows the pictures for both eyes side by side, each in the shape of a single picture. Returns false if there are none.
static bool show_eyes(const PresentRequest& r, const VramRect& rect) {
    EyePictures eyes;
    if (!g_stereo_presenter || !g_stereo_presenter->choose(r, &eyes)) return false;
    const WindowSize size = window_size();
    const WindowRect fit = display_fit(size.w, size.h, 2 * s_present.aspect_num, s_present.aspect_den);
    const int half = fit.w / 2;
    const WindowRect places[] = {{fit.x, fit.y, half, fit.h}, {fit.x + half, fit.y, fit.w - half, fit.h}};
    gl_reset_state();
    clear_window();
    for (int i = 0; i < 2; i++)
        draw_picture({eyes.tex[i], float(r.w), float(r.h), 0, 0, r.w, r.h, eyes.scale, true},
                     display_fit_part(places[i], r.part), {});
    finish_picture(PATH_STEREO, rect, fit);
    note_shown(PATH_STEREO, rect, rect);
    return true;
}

void present_now(const PresentRequest& r) {
    if (!g_gl.ctx || !g_gl.raster_ok || r.w <= 0 || r.h <= 0) return;
    const int slot = r.wide ? find_wide_slot(r.x) : -1;
    const PresentPath path = slot < 0 ? PATH_VRAM : PATH_WIDE;
    postfx_note_lens(r.lens);
    flush_drawing(slot < 0 ? SITE_PRESENT_VRAM : SITE_PRESENT_WIDE);
    flush_cpu_upload();
    constexpr int NEW_FRAME = 4;
    depth_request_clear(NEW_FRAME);

    const int y = std::max(r.y, 0);
    const VramRect rect = vram_rect(r.x, r.y, slot < 0 ? r.w : g_targets->wide.width, r.h);
    const bool goes_round = slot < 0 && (rect.x1 >= VRAM_W || rect.y1 >= VRAM_H);
    // A wide picture may also change outside of what the console would show.
    const VramRect watched = goes_round ? ALL_VRAM : slot < 0 ? rect : VramRect{0, r.y, VRAM_W - 1, r.y + r.h - 1};
    const bool dirty = is_dirty(watched);
    watch_window_size();
    // The picture may be at another place on the screen, even if nothing else has changed.
    const bool has_moved = std::exchange(s_present.last_part, r.part) != r.part;
    const int source = slot < 0 ? TIMELINE_VRAM : TIMELINE_WIDE, size = rect.height() << 16 | rect.width();
    if (show_eyes(r, rect)) {
        gpu_timeline_note(GPU_TIMELINE_PRESENT, TIMELINE_OTHER, size);
    } else if (has_moved || needs_drawing(path, rect, dirty)) {
        const ShownSurface surface = goes_round ? joined_surface(rect)
                                     : slot < 0 ? vram_surface(r.x, r.y, r.w)
                                                : wide_surface(slot, y, r.h);
        show_surface(surface, r, path, rect, dirty);
        coh_record(COH_PRESENT, rect.clipped(ALL_VRAM));
        note_shown(path, rect, watched);
        gpu_timeline_note(GPU_TIMELINE_PRESENT, source, size);
    } else {
        s_present.counts.skipped++;
        gpu_timeline_note(GPU_TIMELINE_PRESENT_SKIP, source, size);
    }
    if (const int level = std::exchange(g_gl.dyn_pending, 0)) dyn_apply(level);
}

static void present(PresentRequest request) {
    if (!g_gl.ctx) return;
    follow_screen_colors();
    request.lens = debug_cpu_ptr ? gte_lens(debug_cpu_ptr) : GTE_DEFAULT_LENS;
    request.guest_cycle = psx_get_cycle_count();
    const Overlays overlays = collect_overlays();
    if (record_present(request, overlays)) return;
    gl_enter("present_oversize");
    use_overlays(overlays);
    present_now(request);
}

void gl_renderer_present_vram(int x, int y, int w, int h, ScreenPart part, bool smooth, bool is_43) {
    present({x, y, w, h, part, smooth, is_43, false, {}, 0});
}

void gl_renderer_present_wide_fbo(int base_x, int y, int w, int h, ScreenPart part, bool smooth) {
    present({base_x, y, w, h, part, smooth, false, true, {}, 0});
}

// --- Start and end ---

bool gl_present_start() {
    std::fill(std::begin(g_targets->present_dirty), std::end(g_targets->present_dirty), ~u64{0});
    draw_next(0);
    return picture_program_start();
}

void gl_present_end() {
    gl_present_thread_stop();
    gl_present_window_end();
    interpolation_end();
    if (g_stereo_presenter) g_stereo_presenter->end();
    postfx_end();
    overlays_end();
    movie_picture_end();
    present_log_end();
    free_target(s_joined);
    free_target(s_hold);
    s_hold_valid = false;
    picture_program_end();
}
