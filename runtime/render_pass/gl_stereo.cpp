#include "runtime/render_pass/gl_stereo.h"

#include "common/log.h"
#include "common/png.h"
#include "runtime/core/timers.h"
#include "runtime/gpu/display.h"
#include "runtime/render_pass/gl_passes_local.h"
#include "runtime/render_pass/render_pass.h"

#include <cstdio>
#include <cstring>
#include <utility>

static struct StereoPair {
    GlTarget eyes[2];
    PassRect rect;
    u32 captured; // eyes whose pictures have been taken, one bit each
    u64 serial, guest_cycle;
    GteRenderView views[2];
} s_pairs[2];
static int s_shown;
static bool s_valid; // true if there is a pair to show
static u32 s_mode;
static u64 s_presents;
static GlTarget s_read_back;

constexpr int MOST_DUMPED = 100;
static struct {
    char folder[400];
    int left, count;
    StereoCapture captures[MOST_DUMPED];
} s_dump;

static StereoPair& staged() { return s_pairs[!s_shown]; }

// --- To the window ---

static void free_all() {
    for (StereoPair& pair : s_pairs)
        for (GlTarget& eye : pair.eyes) free_target(eye);
    free_target(s_read_back);
    pass_vram_end();
    s_valid = false;
}

static bool is_fresh(u64 made, u64 now) {
    constexpr u64 FRAMES = 24;
    return now >= made && now - made <= FRAMES * g_psx_vblank_cycles;
}

static bool choose(const PresentRequest& r, EyePictures* out) {
    const StereoPair& pair = s_pairs[s_shown];
    const int scale = g_targets->vram.scale;
    if (!s_valid || s_mode == STEREO_OFF || g_gl.pass_active || !is_fresh(pair.guest_cycle, r.guest_cycle)) return false;
    if (r.w != pair.rect.w || r.h != pair.rect.h || pair.eyes[0].w != r.w * scale) return false;
    *out = {{pair.eyes[0].tex, pair.eyes[1].tex}, scale};
    s_presents++;
    return true;
}

static void forget() {
    s_valid = false;
    for (StereoPair& pair : s_pairs) pair.captured = 0;
}

// --- Whether eyes can be drawn ---

int gl_renderer_stereo_unavailable() {
    gl_enter("stereo_unavailable");
    GpuDisplayInfo display;
    gpu_get_display_info(&display);
    if (!g_gl.ctx || !g_gl.raster_ok || !g_targets->vram.fbo || display.is_24bit) return PASS_IMPOSSIBLE;
    const bool refused = g_gl.cpu_authority() || g_gl.hiw || g_targets->wide.width > 0 || pass_is_refused();
    return refused ? PASS_REFUSED : PASS_READY;
}

// --- One eye ---

void gl_renderer_stereo_stage_reset() {
    gl_enter("stereo_stage_reset");
    staged().captured = 0;
}

static const char* begin(const PassRect& r, bool restored) {
    static const StereoPresenter OURS = {choose, forget, free_all};
    if (const char* reason = pass_vram_check(r, gl_renderer_stereo_unavailable())) return reason;
    if (const char* reason = pass_vram_begin(r, restored)) return reason;
    staged().rect = r;
    g_stereo_presenter = &OURS;
    return nullptr;
}

int gl_renderer_stereo_begin(int x, int y, int w, int h, int restored) {
    gl_enter("stereo_begin");
    return pass_note_begin(w * g_targets->vram.scale, h * g_targets->vram.scale, begin({x, y, w, h}, restored != 0));
}

static bool capture(GlTarget& eye, const PassRect& r) {
    constexpr u64 MEMORY = 256 << 20, PICTURES = 4;
    const int s = g_targets->vram.scale, w = r.w * s, h = r.h * s;
    if (u64(w) * u64(h) * 4 * PICTURES > MEMORY) return false;
    if (fit_target(eye, w, h)) g_pass_allocations++;
    gl_reset_state();
    drain_errors();
    p_glBindFramebuffer(GL_READ_FRAMEBUFFER, g_targets->vram.fbo);
    p_glBindFramebuffer(GL_DRAW_FRAMEBUFFER, eye.fbo);
    p_glBlitFramebuffer(r.x * s, r.y * s, r.x * s + w, r.y * s + h, 0, 0, w, h, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    return p_glGetError() == GL_NO_ERROR;
}

int gl_renderer_stereo_end(int eye, int ok) {
    gl_enter("stereo_end");
    if (!g_gl.pass_active) return 0;
    pass_flush();
    const bool taken = ok && (eye == 0 || eye == 1) && capture(staged().eyes[eye], staged().rect);
    if (taken) staged().captured |= 1u << eye;
    pass_vram_put_back();
    return taken || !ok;
}

// --- A pair ---

static bool is_complete(const StereoPair& pair) {
    return pair.captured == 3 && pair.eyes[0].w == pair.eyes[1].w && pair.eyes[0].h == pair.eyes[1].h;
}

static std::vector<u8> read_rgb(const GlTarget& eye) {
    std::vector<u8> rgb(size_t(eye.w) * size_t(eye.h) * 3);
    p_glBindFramebuffer(GL_READ_FRAMEBUFFER, eye.fbo);
    p_glPixelStorei(GL_PACK_ALIGNMENT, 1);
    p_glReadPixels(0, 0, eye.w, eye.h, GL_RGB, GL_UNSIGNED_BYTE, rgb.data());
    p_glPixelStorei(GL_PACK_ALIGNMENT, 4);
    return rgb;
}

static void dump_picture(const StereoPair& pair, const char* name, int w, const std::vector<u8>& rgb) {
    char path[480];
    snprintf(path, sizeof path, "%s/p%06llu_%s.png", s_dump.folder, static_cast<unsigned long long>(pair.serial), name);
    if (!png_write(path, u32(w), u32(pair.eyes[0].h), 3, rgb.data())) log_error("stereo dump failed: %s", path);
}

static void dump(const StereoPair& pair) {
    const int w = pair.eyes[0].w, h = pair.eyes[0].h;
    const size_t row = size_t(w) * 3;
    const std::vector<u8> left = read_rgb(pair.eyes[0]), right = read_rgb(pair.eyes[1]);
    std::vector<u8> both(left.size() * 2);
    for (size_t y = 0; y < size_t(h); y++) {
        memcpy(&both[2 * y * row], &left[y * row], row);
        memcpy(&both[(2 * y + 1) * row], &right[y * row], row);
    }
    dump_picture(pair, "left", w, left);
    dump_picture(pair, "right", w, right);
    dump_picture(pair, "sbs", 2 * w, both);
    s_dump.captures[s_dump.count++] = {pair.serial, pair.guest_cycle, u32(w), u32(h), {pair.views[0], pair.views[1]}};
    s_dump.left--;
}

int gl_renderer_stereo_publish(u64 serial, u64 guest_cycle, const GteRenderView (&views)[2]) {
    gl_enter("stereo_publish");
    StereoPair& pair = staged();
    if (!is_complete(pair)) return 0;
    pair.serial = serial;
    pair.guest_cycle = guest_cycle;
    std::copy(views, views + 2, pair.views);
    if (s_dump.left > 0) dump(pair);
    s_shown = !s_shown;
    s_valid = true;
    return 1;
}

int gl_renderer_stereo_stage_readback_pair(u32 w, u32 h, void* to) {
    gl_enter("stereo_stage_readback_pair");
    const StereoPair& pair = staged();
    if (w < 1 || w > VRAM_W || h < 1 || h > VRAM_H || !to || pair.captured != 3) return 0;
    const int width = int(w), height = int(h);
    fit_target(s_read_back, width, 2 * height);
    gl_reset_state();
    for (int i = 0; i < 2; i++) {
        const GlTarget& eye = pair.eyes[i];
        p_glBindFramebuffer(GL_READ_FRAMEBUFFER, eye.fbo);
        p_glBindFramebuffer(GL_DRAW_FRAMEBUFFER, s_read_back.fbo);
        p_glBlitFramebuffer(0, 0, eye.w, eye.h, 0, i * height, width, (i + 1) * height, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    }
    p_glBindFramebuffer(GL_READ_FRAMEBUFFER, s_read_back.fbo);
    p_glReadPixels(0, 0, width, 2 * height, GL_RGBA, GL_UNSIGNED_BYTE, to);
    return 1;
}

int gl_renderer_stereo_set_presentation(u32 mode) {
    gl_enter("stereo_set_presentation");
    if (mode > STEREO_SIDE_BY_SIDE) return 0;
    if (std::exchange(s_mode, mode) != mode) gl_present_redraw();
    return 1;
}

void gl_renderer_stereo_reset() {
    gl_enter("stereo_reset");
    forget();
    s_mode = STEREO_OFF;
    s_presents = 0;
    s_dump.left = s_dump.count = 0;
}

// --- Reports ---

void gl_renderer_stereo_diag(StereoDiag* out) {
    gl_enter("stereo_diag");
    const StereoPair& pair = s_pairs[s_shown];
    *out = {pair.serial,       pair.guest_cycle, s_presents,          s_valid,
            staged().captured, s_mode,           u32(pair.eyes[0].w), u32(pair.eyes[0].h)};
}

void gl_renderer_stereo_dump_arm(const char* folder, int pairs) {
    gl_enter("stereo_dump_arm");
    const bool valid = folder && *folder && strlen(folder) < sizeof s_dump.folder && pairs > 0;
    s_dump.left = valid ? std::min(pairs, MOST_DUMPED) : 0;
    if (!valid) return;
    s_dump.count = 0;
    snprintf(s_dump.folder, sizeof s_dump.folder, "%s", folder);
}

int gl_renderer_stereo_capture_records(StereoCapture* to, int room) {
    gl_enter("stereo_capture_records");
    const int count = std::clamp(room, 0, s_dump.count);
    if (to) std::copy_n(s_dump.captures, count, to);
    return to ? count : 0;
}
