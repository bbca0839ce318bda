// Saves and restores the VRAM that passes draw into. VRAM exists several times: as the surface at the internal scale, and as
// the console's words on the graphics card and in memory.
#include "common/log.h"
#include "platform/environment.h"
#include "runtime/gpu/display.h"
#include "runtime/opengl/gl_draw.h"
#include "runtime/render_pass/gl_passes_local.h"
#include "runtime/render_pass/render_pass.h"
#include "runtime/render_pass/vram_journal.h"
#include "textures/textures.h"

#include <cstdlib>
#include <cstring>
#include <iterator>

u32 g_pass_allocations;
PassCounts g_pass_counts;

static PassBeginDiag s_diag;
static u32 s_leaks;
static int s_refuses = -1; // -1 until PSX_RENDER_PASS_REFUSE has been read

// --- Surfaces for saved pixels ---

struct KeptSurface {
    GLuint tex, fbo, rb;
    int w, h;
};

static bool fit_surface(KeptSurface& s, GLenum format, int w, int h) {
    if (s.fbo && s.w == w && s.h == h) return true;
    free_surface(&s.tex, &s.fbo, &s.rb);
    drain_errors();
    s.w = w, s.h = h;
    s.tex = make_texture(format, w, h);
    if (format == GL_RGBA8) {
        p_glGenRenderbuffers(1, &s.rb);
        p_glBindRenderbuffer(GL_RENDERBUFFER, s.rb);
        p_glRenderbufferStorage(GL_RENDERBUFFER, GL_DEPTH24_STENCIL8, w, h);
    }
    g_pass_allocations++;
    if (p_glGetError() == GL_NO_ERROR && make_fbo(&s.fbo, s.tex, s.rb)) return true;
    free_surface(&s.tex, &s.fbo, &s.rb);
    return false;
}

constexpr GLbitfield COLORS = GL_COLOR_BUFFER_BIT, THE_REST = GL_STENCIL_BUFFER_BIT | GL_DEPTH_BUFFER_BIT;

static void copy_pixels(GLuint from, int x, int y, GLuint to, int to_x, int to_y, int w, int h, GLbitfield what) {
    p_glBindFramebuffer(GL_READ_FRAMEBUFFER, from);
    p_glBindFramebuffer(GL_DRAW_FRAMEBUFFER, to);
    p_glBlitFramebuffer(x, y, x + w, y + h, to_x, to_y, to_x + w, to_y + h, what, GL_NEAREST);
}

// --- Rectangles of VRAM ---

struct KeptRect {
    KeptSurface scaled, words;
    u16* pixels;
    size_t room; // number of pixels that `pixels` has room for
};
enum { MOST_KEPT = 65 }; // most rectangles that can be saved; the first one is the pass's own
static KeptRect s_kept[MOST_KEPT];
static PassRect s_rects[MOST_KEPT];
static int s_count;
static int s_scale; // scale of the surface when the rectangles were saved

static bool keep(const PassRect& r) {
    KeptRect& k = s_kept[s_count];
    const int s = g_targets->vram.scale;
    const size_t size = size_t(r.w) * size_t(r.h);
    if (!fit_surface(k.scaled, GL_RGBA8, r.w * s, r.h * s) || !fit_surface(k.words, GL_R16UI, r.w, r.h)) return false;
    if (k.room < size) {
        void* grown = realloc(k.pixels, size * sizeof(u16));
        if (!grown) return false;
        k.pixels = static_cast<u16*>(grown);
        k.room = size;
    }
    gl_reset_state();
    copy_pixels(g_targets->vram.fbo, r.x * s, r.y * s, k.scaled.fbo, 0, 0, r.w * s, r.h * s, COLORS | THE_REST);
    copy_pixels(g_gl.raw_fbo, r.x, r.y, k.words.fbo, 0, 0, r.w, r.h, COLORS);
    for (int y = 0; y < r.h; y++) memcpy(k.pixels + y * r.w, g_gl.vram + (r.y + y) * VRAM_W + r.x, size_t(r.w) * sizeof(u16));
    s_rects[s_count++] = r;
    return true;
}

static void put_back(const KeptRect& k, const PassRect& r, GLbitfield what) {
    const int s = s_scale;
    copy_pixels(k.scaled.fbo, 0, 0, g_targets->vram.fbo, r.x * s, r.y * s, r.w * s, r.h * s, what);
    copy_pixels(k.words.fbo, 0, 0, g_gl.raw_fbo, r.x, r.y, r.w, r.h, COLORS);
    for (int y = 0; y < r.h; y++) memcpy(g_gl.vram + (r.y + y) * VRAM_W + r.x, k.pixels + y * r.w, size_t(r.w) * sizeof(u16));
}

// --- What a pass draws into ---

// Passes draw into the guest's VRAM, because textures and memory belong to it. For wide pictures, they have copies of their
// own.
static GlTargets s_own;
static GlSurface s_wide[WIDE_SLOTS];

static bool make_own(const PassRect& r) {
    s_own = g_guest_targets;
    for (int i = 0; i < WIDE_SLOTS; i++) {
        GlWideSlot& slot = s_own.wide.slots[i];
        GlSurface& own = s_wide[i];
        if (!slot.fbo || slot.base < r.x || slot.base >= r.x + r.w) continue;
        if (!own.is_like(slot.width, slot.scale)) {
            free_surface(own);
            g_pass_allocations++;
            if (!make_surface(&own, 0, slot.width, slot.scale)) return false;
        }
        const int s = slot.scale, y = r.y * s;
        gl_reset_state();
        copy_pixels(slot.fbo, 0, y, own.fbo, 0, y, slot.width * s, r.h * s, COLORS | THE_REST);
        static_cast<GlSurface&>(slot) = own;
    }
    return true;
}

// Copies the pass's wide pictures over the guest's.
static void keep_wide_pictures(const PassRect& r) {
    for (int i = 0; i < WIDE_SLOTS; i++) {
        const GlWideSlot &own = s_own.wide.slots[i], &guests = g_guest_targets.wide.slots[i];
        const int s = own.scale, y = r.y * s;
        if (own.fbo != guests.fbo) copy_pixels(own.fbo, 0, y, guests.fbo, 0, y, own.width * s, r.h * s, COLORS);
    }
}

void pass_vram_end() {
    const auto free_kept = [](KeptSurface& s) { free_surface(&s.tex, &s.fbo, &s.rb); };
    for (KeptRect& k : s_kept) {
        free_kept(k.scaled);
        free_kept(k.words);
        free(k.pixels);
        k = {};
    }
    for (GlSurface& s : s_wide) free_surface(s);
    s_count = 0;
}

// --- Whether a pass can run ---

bool pass_is_refused() {
    if (s_refuses < 0) {
        s_refuses = env_on("PSX_RENDER_PASS_REFUSE");
        if (s_refuses) log_info("render passes refused by the backend (PSX_RENDER_PASS_REFUSE, debug)");
    }
    return s_refuses != 0;
}

int gl_renderer_pass_force_refuse(int on) {
    gl_enter("pass_force_refuse");
    return s_refuses = on != 0;
}

int gl_renderer_pass_unavailable() {
    gl_enter("pass_unavailable");
    const InterpolationNow now = interpolation_now();
    if (!g_gl.ctx || !g_gl.raster_ok || !now.follows_frames || now.guest_hz <= 0) return PASS_IMPOSSIBLE;
    // Passes can run during a netplay match. The software renderer draws the guest's VRAM then, but it doesn't draw what passes
    // draw.
    if (g_gl.hd_native_authority || g_gl.depth24_skip_up || g_gl.hiw || pass_is_refused()) return PASS_REFUSED;
    return now.has_frame ? PASS_READY : PASS_BUSY;
}
int gl_renderer_pass_ready() { return gl_renderer_pass_unavailable() == PASS_READY; }

int gl_renderer_local_view_unavailable() {
    gl_enter("local_view_unavailable");
    if (!g_gl.ctx || !g_gl.raster_ok || gpu_display_is_depth24()) return PASS_IMPOSSIBLE;
    // The guest must not be able to read a view that only this player sees.
    return g_gl.cpu_auth_dual && !g_gl.hiw && !pass_is_refused() ? PASS_READY : PASS_REFUSED;
}

// --- Writes outside of the pass's rectangle ---

static bool refuse_write(const char* what, const VramRect& rect) {
    bool refused = false;
    each_part(rect.x0, rect.y0, rect.width(), rect.height(), [&](const VramRect& part) {
        PassRect r = {part.x0, part.y0, part.width(), part.height()};
        const VramWrite policy = render_pass_vram_policy(s_rects, s_count, MOST_KEPT, &r);
        if (policy == VRAM_WRITE_ALLOWED) return;
        if (policy == VRAM_WRITE_KEEP_FIRST) {
            pass_flush();
            if (keep(r)) {
                g_pass_counts.journaled++;
                return;
            }
        }
        if (s_leaks++ < 8)
            log_info("render pass refused %s %d,%d %dx%d outside %d,%d %dx%d", what, r.x, r.y, r.w, r.h, s_rects[0].x,
                     s_rects[0].y, s_rects[0].w, s_rects[0].h);
        refused = true;
    });
    return refused;
}

u32 gl_renderer_pass_leaks() { return s_leaks; }

// --- A pass ---

static bool is_kept_already(const PassRect& r) {
    return s_count && s_scale == g_targets->vram.scale && s_rects[0].contains(r) && r.contains(s_rects[0]);
}

static bool keep_only(const PassRect& r) {
    s_count = 0;
    s_scale = g_targets->vram.scale;
    return keep(r);
}

const char* pass_vram_check(const PassRect& r, int status) {
    s_diag.status = status;
    if (status != PASS_READY) return "gl_status";
    if (g_gl.pass_active) return "gl_active";
    if (r.x < 0 || r.y < 0 || r.w < 1 || r.h < 1 || r.x + r.w > VRAM_W || r.y + r.h > VRAM_H) return "rect_range";
    pass_flush();
    return nullptr;
}

const char* pass_vram_begin(const PassRect& r, bool restored) {
    const bool reused = restored && is_kept_already(r);
    if ((!reused && !keep_only(r)) || !make_own(r)) {
        s_count = 0;
        return "backup";
    }
    g_pass_counts.backups_reused += reused;
    gl_draw_into(&s_own);
    gl_begin_pass(vram_rect(r.x, r.y, r.w, r.h), refuse_write);
    return nullptr;
}

void pass_flush() {
    flush_drawing(SITE_PASS);
    flush_cpu_upload();
}

void pass_vram_put_back(bool keeps_picture) {
    gl_draw_into(nullptr);
    gl_reset_state();
    if (keeps_picture) keep_wide_pictures(s_rects[0]);
    for (int i = s_count; i--;) put_back(s_kept[i], s_rects[i], keeps_picture && i == 0 ? THE_REST : COLORS | THE_REST);
    for (int i = 0; i < s_count; i++) gpu_hd_textures_restage(s_rects[i].x, s_rects[i].y, s_rects[i].w, s_rects[i].h);
    s_count = !keeps_picture; // the next pass may use the first saved rectangle again
    gl_end_pass();
}

int pass_note_begin(int w, int h, const char* reason) {
    s_diag.reason = reason;
    s_diag.capture_w = w;
    s_diag.capture_h = h;
    return !reason;
}

static const char* begin(const PassRect& r, bool opens, u32 period, bool restored) {
    if (const char* reason = pass_vram_check(r, gl_renderer_pass_unavailable())) return reason;
    if (const char* reason = pass_set_begin(vram_rect(r.x, r.y, r.w, r.h), opens, period)) return reason;
    return pass_vram_begin(r, restored);
}

int gl_renderer_pass_begin(int x, int y, int w, int h, int opens, u32 period, int restored) {
    gl_enter("pass_begin");
    const InterpolationNow now = interpolation_now();
    return pass_note_begin(now.w, now.h, begin({x, y, w, h}, opens != 0, period, restored != 0));
}

void gl_renderer_pass_begin_diag(PassBeginDiag* out) { *out = s_diag; }

void gl_renderer_pass_end(u32 phase, int ok) {
    gl_enter("pass_end");
    if (!g_gl.pass_active) return;
    pass_flush();
    if (ok && phase) pass_set_add(phase);
    pass_vram_put_back();
}

// --- One player's own view ---

int gl_renderer_local_view_begin(int x, int y, int w, int h) {
    gl_enter("local_view_begin");
    const PassRect r = {x, y, w, h};
    const char* reason = pass_vram_check(r, gl_renderer_local_view_unavailable());
    if (!reason) pack_drawn(vram_rect(x, y, w, h)); // must happen now, because later it would pack this view instead
    if (!reason) reason = pass_vram_begin(r, false);
    return pass_note_begin(w * g_targets->vram.scale, h * g_targets->vram.scale, reason);
}

int gl_renderer_local_view_end(int ok) {
    gl_enter("local_view_end");
    if (!g_gl.pass_active) return 0;
    pass_flush();
    pass_vram_put_back(ok != 0);
    if (ok) coh_record(COH_DRAW, g_gl.pass_rect);
    return ok;
}
