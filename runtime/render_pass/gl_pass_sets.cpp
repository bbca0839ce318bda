// Keeps the pictures that passes have drawn, and shows them in the window when they are due.
#include "common/png.h"
#include "runtime/core/cycles.h"
#include "runtime/core/timers.h"
#include "runtime/gpu/display.h"
#include "runtime/render_pass/gl_passes_local.h"
#include "runtime/render_pass/phases.h"

#include <cstdio>
#include <cstring>

enum { SETS = 3, MOST_FRAMES = MOST_PHASES + 1 }; // a set's first frame is the guest's own picture

struct PassSet {
    bool open;          // the set is being filled or shown
    bool ready;         // the guest now shows the frame that these pictures follow
    u64 serial, opened; // `opened` is a guest cycle
    VramRect rect;      // the part of VRAM that the passes draw into
    PassPicture picture;
    bool flip_shown; // value of s_flip_shown when the set was opened
    u32 period;      // number of guest frames that the set fills
    u32 count;
    u32 phases[MOST_FRAMES]; // in ascending order; the first is 0
    double start, length;    // in ns; valid once the set is ready
};
static PassSet s_sets[SETS];
static GlTarget s_pictures[SETS][MOST_FRAMES];
static int s_shown = -1, s_filling = -1;
static u64 s_serial;
static bool s_flip_shown;

static struct {
    char folder[400];
    int left;
    u64 number;
} s_dump;

int gl_renderer_pass_set_flip_shown(int on) {
    gl_enter("pass_set_flip_shown");
    return s_flip_shown = on != 0;
}

// --- Filling ---

u32 pass_set_room(int w, int h) {
    constexpr u64 MEMORY = 256 << 20;
    const u64 size = u64(w) * u64(h) * 4 * SETS;
    const u64 room = size ? MEMORY / size : u64{MOST_FRAMES};
    return room < 2 ? 0 : u32(std::min<u64>(room, MOST_FRAMES)) - 1;
}

static GLuint surface_of(const PassPicture& p) {
    if (p.path == PATH_VRAM) return g_targets->vram.fbo;
    for (int i = 0; i < WIDE_SLOTS; i++) {
        if (!g_targets->wide.slots[i].fbo || g_targets->wide.slots[i].base != p.x) continue;
        wide_blit_center(i);
        return g_targets->wide.slots[i].fbo;
    }
    return 0;
}

static bool capture(const PassPicture& p, GlTarget& to) {
    const GLuint from = surface_of(p);
    const int s = g_gl.out_scale, x = p.path == PATH_VRAM ? p.x * s : 0;
    if (!from) return false;
    if (fit_target(to, p.w * s, p.h * s)) g_pass_allocations++;
    gl_reset_state();
    p_glBindFramebuffer(GL_READ_FRAMEBUFFER, from);
    p_glBindFramebuffer(GL_DRAW_FRAMEBUFFER, to.fbo);
    p_glBlitFramebuffer(x, p.y * s, x + p.w * s, (p.y + p.h) * s, 0, 0, p.w * s, p.h * s, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    return true;
}

static int choose_set() {
    u32 busy = 0;
    u64 serials[SETS];
    for (int i = 0; i < SETS; i++) {
        busy |= u32(s_sets[i].open) << i;
        serials[i] = s_sets[i].serial;
    }
    return render_pass_generation_write(s_shown, busy, serials, SETS);
}

static const char* open_set(const VramRect& rect, u32 period) {
    const InterpolationNow now = interpolation_now();
    const CapturedFrame& f = now.frame;
    GpuDisplayInfo display;
    gpu_get_display_info(&display);
    const int top = display.pad_top; // number of lines that are cut off at the top
    if (top + f.h > rect.height() || (f.path == PATH_VRAM && f.w > rect.width())) return "capture_size";
    if (now.w != f.w * g_gl.out_scale || now.h != f.h * g_gl.out_scale) return "capture_size";
    if (!pass_set_room(now.w, now.h)) return "generation_slot_cap";
    s_filling = choose_set();
    PassSet& set = s_sets[s_filling];
    set = {};
    set.picture = {f.path, rect.x0, rect.y0 + top, f.w, f.h};
    if (!capture(set.picture, s_pictures[s_filling][0])) return "generation_texture";
    set.serial = ++s_serial;
    set.opened = psx_get_cycle_count();
    set.rect = rect;
    set.flip_shown = s_flip_shown;
    set.period = std::max(period, 1u);
    set.count = 1;
    set.open = true;
    return nullptr;
}

static void end() {
    for (auto& set : s_pictures)
        for (GlTarget& picture : set) free_target(picture);
    pass_vram_end();
}

const char* pass_set_begin(const VramRect& rect, bool opens, u32 period) {
    static const BetweenPictures OURS = {pass_sets_begin_frame, pass_sets_show, pass_sets_close, end};
    g_between_pictures = &OURS;
    if (opens) return open_set(rect, period);
    const bool goes_on = s_filling >= 0 && s_sets[s_filling].open && !s_sets[s_filling].ready;
    const VramRect& r = s_sets[std::max(s_filling, 0)].rect;
    const bool same = r.x0 == rect.x0 && r.y0 == rect.y0 && r.x1 == rect.x1 && r.y1 == rect.y1;
    return goes_on && same ? nullptr : "generation_state";
}

void pass_set_add(u32 phase) {
    PassSet& set = s_sets[s_filling];
    GlTarget* pictures = s_pictures[s_filling];
    const u32 last = set.count;
    if (!set.open || set.ready || last > pass_set_room(pictures[0].w, pictures[0].h)) return;
    if (!capture(set.picture, pictures[last])) return;
    u32 at = last;
    for (; at > 1 && set.phases[at - 1] > phase; at--) {
        set.phases[at] = set.phases[at - 1];
        std::swap(pictures[at], pictures[at - 1]);
    }
    set.phases[at] = phase;
    set.count++;
}

// --- Showing ---

void pass_sets_close() {
    for (PassSet& set : s_sets) set.open = false;
}

// Returns true if the set is due now that the guest shows this frame.
static bool belongs_to(const PassSet& set, const CapturedFrame& frame) {
    const PassPicture& p = set.picture;
    if (p.path != frame.path || p.w != frame.w || p.h != frame.h) return false;
    const bool same_place = p.x == frame.shown.x0 && p.y == frame.shown.y0;
    return same_place != set.flip_shown;
}

static bool is_outdated(const PassSet& set) {
    const u64 now = psx_get_cycle_count();
    return now < set.opened || now - set.opened > u64(4) * g_psx_vblank_cycles * set.period;
}

static int find_set(const CapturedFrame& frame) {
    u32 matching = 0;
    u64 serials[SETS];
    for (int i = 0; i < SETS; i++) {
        PassSet& set = s_sets[i];
        serials[i] = set.serial;
        if (!set.open || set.ready) continue;
        if (is_outdated(set))
            set.open = false;
        else if (belongs_to(set, frame))
            matching |= 1u << i;
    }
    return render_pass_generation_oldest(matching, serials, SETS);
}

static void dump(int index) {
    const PassSet& set = s_sets[index];
    for (u32 i = 0; i < set.count; i++) {
        const GlTarget& picture = s_pictures[index][i];
        std::vector<u8> rgb(size_t(picture.w) * size_t(picture.h) * 3);
        p_glBindFramebuffer(GL_FRAMEBUFFER, picture.fbo);
        p_glPixelStorei(GL_PACK_ALIGNMENT, 1);
        p_glReadPixels(0, 0, picture.w, picture.h, GL_RGB, GL_UNSIGNED_BYTE, rgb.data());
        p_glPixelStorei(GL_PACK_ALIGNMENT, 4);
        char path[480];
        snprintf(path, sizeof path, "%s/g%03llu_%02u_a%05u.png", s_dump.folder, static_cast<unsigned long long>(s_dump.number),
                 i, set.phases[i]);
        png_write(path, u32(picture.w), u32(picture.h), 3, rgb.data());
    }
    s_dump.number++;
    s_dump.left--;
}

void pass_sets_begin_frame(const CapturedFrame& frame, bool fresh) {
    if (!fresh) return;
    const int next = find_set(frame);
    if (s_shown >= 0 && s_sets[s_shown].open) {
        s_sets[s_shown].open = false;
        g_pass_counts.unmatched += next < 0;
    }
    if (next < 0) return;
    s_shown = next;
    PassSet& set = s_sets[next];
    const FrameInterpolationSchedule schedule = interpolation_now().schedule;
    set.ready = true;
    set.start = schedule.start;
    set.length = set.period * (schedule.end - schedule.start);
    // The guest's own picture has to be taken again, because the frame wasn't finished the first time.
    if (!set.flip_shown) capture(set.picture, s_pictures[next][0]);
    g_pass_counts.promotions++;
    if (s_dump.left > 0) dump(next);
}

bool pass_sets_show(u64 due) {
    constexpr double LATE = 1 + 1.0 / 64;
    if (s_shown < 0) return false;
    PassSet& set = s_sets[s_shown];
    if (!set.open || !set.ready || set.length <= 0) return false;
    const double position = (double(due) - set.start) / set.length;
    u32 lo, hi;
    float part;
    if (!render_pass_gen_select_mode(set.phases, set.count, position, interpolation_holds(), &lo, &hi, &part)) {
        set.open = false;
        g_pass_counts.expired++;
        return false;
    }
    interpolation_show(s_pictures[s_shown][lo], s_pictures[s_shown][hi], hi == lo ? 1 : part);
    g_pass_counts.presents++;
    g_pass_counts.blends += hi != lo;
    g_pass_counts.late += position > LATE;
    return true;
}

void gl_renderer_pass_service_presents() {
    gl_enter("pass_service_presents");
    if (!g_gl.pass_active && gl_renderer_pass_ready()) g_pass_counts.early += interpolation_catch_up();
}

// --- Reports ---

u32 pass_frames_shown() { return s_shown >= 0 && s_sets[s_shown].open ? s_sets[s_shown].count : 0; }

u32 gl_renderer_pass_image_textures(u64* bytes) {
    gl_enter("pass_image_textures");
    u32 count = 0;
    u64 size = 0;
    for (auto& set : s_pictures)
        for (const GlTarget& picture : set) {
            count += picture.tex != 0;
            size += u64(picture.w) * u64(picture.h) * 4;
        }
    if (bytes) *bytes = size;
    return count;
}

int gl_renderer_pass_dump_arm(const char* folder, int sets) {
    gl_enter("pass_dump_arm");
    const bool valid = folder && *folder && strlen(folder) < sizeof s_dump.folder && sets > 0;
    s_dump.left = valid ? sets : 0;
    if (valid) snprintf(s_dump.folder, sizeof s_dump.folder, "%s", folder);
    return valid;
}
