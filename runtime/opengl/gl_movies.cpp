// Avoids uploads to the card while a movie plays. A 24-bit display means a movie, whose pictures the host takes from memory.
// Memory is then authoritative, and whole movie frames aren't sent to the card.
//
// After the movie, the card's copy of these areas is updated. So is everything that the card has drawn or copied in the
// meantime, because it may come from such a frame.
#include "runtime/gpu/gpu.h"
#include "runtime/opengl/gl_draw.h"
#include "runtime/present/gl_present.h"

static VramUploads s_outdated; // areas in which the card's VRAM may be out of date

static bool shows_movie() { return !on_render_thread() && gpu_display_is_depth24(); }

static VramRect displayed_words() {
    GpuDisplayInfo info;
    gpu_get_display_info(&info);
    const int words = std::max(8, (info.width * 3 + 1) >> 1); // a pixel takes one and a half words
    return vram_rect(info.x & (VRAM_W - 1), info.y & (VRAM_H - 1), words, std::max(info.height, 1));
}

void depth24_upload_policy() {
    if (shows_movie()) {
        if (g_gl.depth24_skip_up) return;
        flush_batches(SITE_MOVIE);
        flush_cpu_upload();
        ensure_cpu();
        s_outdated.take();
        g_gl.depth24_skip_up = true;
        return;
    }
    if (!g_gl.depth24_skip_up) return;
    g_gl.depth24_skip_up = false;
    for (const VramRect& r : s_outdated.take()) up_add(r);
    flush_cpu_upload();
    gl_renderer_invalidate_present();
}

// Returns whether an upload is skipped. While a movie is shown, this applies to uploads that overlap the displayed area and
// are at least half as large.
bool depth24_skips_upload(int x, int y, int w, int h) {
    if (!g_gl.depth24_skip_up || !shows_movie() || (w <= 256 && h <= 256)) return false;
    const VramRect shown = displayed_words();
    const VramRect upload = vram_rect(x & (VRAM_W - 1), y & (VRAM_H - 1), w, h);
    const int lines = shown.height();
    const bool as_high = h >= lines - 8 && h <= lines + 16 && w >= shown.width() * 3 >> 2;
    if (!shown.overlaps(upload) || (!as_high && i64(w) * h < i64(shown.width()) * lines / 2)) return false;
    each_part(x, y, w, h, depth24_note_outdated);
    return true;
}

void depth24_note_outdated(const VramRect& rect) { s_outdated.add(rect); }
