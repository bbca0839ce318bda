// Records the latest pictures that reached the window: where they came from, and small copies of them.
#include "runtime/present/gl_present_local.h"

#include "common/ring.h"
#include "platform/clock.h"
#include "platform/environment.h"
#include "runtime/core/events.h"
#include "runtime/present/present_image_ring.h"
#include "runtime/present/video_telemetry.h"

static Ring<GlPresentRecord> s_pres_ring;

bool gl_renderer_pres_arm() {
    gl_enter("pres_arm");
    return s_pres_ring.arm(4096);
}

u64 gl_renderer_pres_total() {
    gl_enter("pres_total");
    return s_pres_ring.total();
}

int gl_renderer_pres_get(u64 index, GlPresentRecord* out) {
    gl_enter("pres_get");
    const GlPresentRecord* record = s_pres_ring.get(index);
    if (record) *out = *record;
    return record != nullptr;
}

static void read_pixel(int x, int y, u8 (&rgb)[3]) {
    p_glPixelStorei(GL_PACK_ALIGNMENT, 1);
    p_glReadPixels(x, y, 1, 1, GL_RGB, GL_UNSIGNED_BYTE, rgb);
    p_glPixelStorei(GL_PACK_ALIGNMENT, 4);
}

// Reads the colors in the middle of the window's picture and, for VRAM, in the middle of its source. This waits for the
// graphics card.
static void probe(GlPresentRecord& r) {
    r.gl_error = u16(p_glGetError());
    if (r.to_w > 0 && r.to_h > 0) {
        bind_window(GL_READ_FRAMEBUFFER);
        read_pixel(r.to_x + r.to_w / 2, r.to_y + r.to_h / 2, r.window_rgb);
    }
    if (r.kind != PATH_VRAM || !g_targets->vram.fbo) return;
    p_glBindFramebuffer(GL_READ_FRAMEBUFFER, g_targets->vram.fbo);
    read_pixel((r.x + r.w / 2) * g_targets->vram.scale, (r.y + r.h / 2) * g_targets->vram.scale, r.source_rgb);
}

void log_picture(PresentPath path, const VramRect& source, const WindowRect& fit) {
    const WindowSize window = window_size();
    psx_video_telemetry_compose(VIDEO_OPENGL, g_gl.out_scale, source.width(), source.height(), window.w, window.h, fit.w,
                                fit.h);
    if (!s_pres_ring.armed()) return;
    static const bool s_probes = env_is_1("PSX_GL_PRESENT_PROBE");
    GlPresentRecord r = {};
    r.frame = u32(interrupts_vblank_count());
    r.ms = u32(monotonic_ns() / 1000000);
    r.kind = u8(path);
    r.x = i16(source.x0), r.y = i16(source.y0), r.w = i16(source.width()), r.h = i16(source.height());
    r.to_x = i16(fit.x), r.to_y = i16(fit.y), r.to_w = i16(fit.w), r.to_h = i16(fit.h);
    if (s_probes) probe(r);
    s_pres_ring.push(r);
}

// --- Small copies ---

static GlTarget s_small;

void keep_small_picture() {
    if (!present_image_ring_accepting()) return;
    const WindowSize window = window_size();
    const int w = present_image_ring_thumb_w(window.w, window.h);
    fit_target(s_small, w, PRESENT_IMAGE_HEIGHT);
    copy_window(whole(window), s_small);
    std::vector<u8> pixels(size_t(w) * PRESENT_IMAGE_HEIGHT * 4);
    p_glBindFramebuffer(GL_READ_FRAMEBUFFER, s_small.fbo);
    p_glReadPixels(0, 0, w, PRESENT_IMAGE_HEIGHT, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
    present_image_ring_push(u32(interrupts_vblank_count()), pixels.data(), w, true);
}

void present_log_end() { free_target(s_small); }
