// Synchronizes the VRAM in memory with the VRAM on the card. What the guest sends goes to memory first, and to the card before
// it is needed there; what the card draws is copied back when it is read.
#include "platform/clock.h"
#include "runtime/netplay/netplay.h"
#include "runtime/opengl/gl_backend.h"
#include "runtime/opengl/gl_draw.h"

#include <cstdlib>

static GlUploadCosts s_costs;

static u16* vram_at(const VramRect& r) { return g_gl.vram + r.y0 * VRAM_W + r.x0; }

// --- Written by the card ---

void mark_gpu_written(const VramRect& rect) {
    const VramRect r = rect.clipped(ALL_VRAM);
    if (!r.valid()) return;
    g_targets->unpacked.add(r);
    if (g_gl.depth24_skip_up) depth24_note_outdated(r);
    if (!g_gl.cpu_authority()) g_targets->cpu_dirty.add(r);
}

bool software_draws() {
    const bool another_view = g_gl.pass_active || g_targets->only_shown;
    return !g_gl.raster_ok || g_gl.depth24_skip_up || (g_gl.cpu_authority() && !another_view);
}

// --- To the card ---

void gl_mark_glow(bool on) { g_gl.bcls_on = on; }

void gl_draw_into(GlTargets* targets) { g_targets = targets ? targets : &g_guest_targets; }

void gl_begin_pass(const VramRect& rect, bool (*refuses)(const char* what, const VramRect& rect)) {
    g_gl.pass_rect = rect;
    g_gl.pass_refuses = refuses;
    g_gl.pass_active = true;
}
void gl_end_pass() { g_gl.pass_active = false; }

bool pass_refuses(const char* what, const VramRect& rect) {
    return g_gl.pass_active && g_gl.pass_refuses && g_gl.pass_refuses(what, rect);
}

static void send_words(const VramRect& r, const u16* words, int down = 0) {
    p_glActiveTexture(GL_TEXTURE0);
    p_glBindTexture(GL_TEXTURE_2D, g_gl.raw_tex);
    p_glPixelStorei(GL_UNPACK_ROW_LENGTH, VRAM_W);
    p_glPixelStorei(GL_UNPACK_ALIGNMENT, 2);
    p_glTexSubImage2D(GL_TEXTURE_2D, 0, r.x0, r.y0 + down, r.width(), r.height(), GL_RED_INTEGER, GL_UNSIGNED_SHORT,
                      words + r.y0 * VRAM_W + r.x0);
    p_glPixelStorei(GL_UNPACK_ALIGNMENT, 4);
    p_glPixelStorei(GL_UNPACK_ROW_LENGTH, 0);
}

// Converts VRAM's 15-bit pixels to the surfaces' RGBA8, with the mask bit as alpha, and uploads them.
static void send_colors(const VramRect& r) {
    static u32 s_colors[VRAM_W * VRAM_H];
    const u64 start = monotonic_ns();
    for (int y = 0; y < r.height(); y++) {
        const u16* words = vram_at(r) + y * VRAM_W;
        u32* out = s_colors + y * r.width();
        for (int x = 0; x < r.width(); x++) {
            const u32 p = words[x], mask = p & 0x8000 ? 0xFF000000 : 0;
            out[x] = surface_channel(p & 31) | surface_channel(p >> 5 & 31) << 8 | surface_channel(p >> 10 & 31) << 16 | mask;
        }
    }
    s_costs.convert_ns += monotonic_ns() - start;
    p_glActiveTexture(GL_TEXTURE0);
    p_glBindTexture(GL_TEXTURE_2D, g_gl.up_tex);
    p_glTexSubImage2D(GL_TEXTURE_2D, 0, r.x0, r.y0, r.width(), r.height(), GL_RGBA, GL_UNSIGNED_BYTE, s_colors);
}

static void show_uploads(const std::vector<VramRect>& rects) {
    std::vector<BlitRect> shown;
    for (const VramRect& r : rects) {
        send_colors(r);
        shown.push_back({r});
    }
    const u64 start = monotonic_ns();
    const auto show = [&](const Place& place) {
        begin_place(place);
        draw_blit(place, {g_gl.up_tex, place.scale, false, false}, shown);
    };
    show(whole_place(g_targets->vram));
    each_tile([&](const Place& tile) { show(tile); });
    for (const VramRect& r : rects) wide_update(r);
    gl_reset_state();
    s_costs.blit_ns += monotonic_ns() - start;
}

static bool send_uploads(const std::vector<VramRect>& rects, const u16* words, int down) {
    s_costs.flushes++;
    s_costs.rects += rects.size();
    const u64 start = monotonic_ns();
    for (const VramRect& r : rects) {
        if (!down) coh_record(COH_FLUSH, r);
        send_words(r, words, down);
        s_costs.pixels += u64(r.width()) * r.height();
    }
    s_costs.upload_ns += monotonic_ns() - start;
    return true;
}

CardUploads g_gl_uploads({.memory = []() -> const u16* { return g_gl.raster_ok ? g_gl.vram : nullptr; },
                          .shows_texels = [] { return g_textured.count > 0; },
                          .finish = [] { flush_drawing(SITE_UPLOAD); },
                          .send = send_uploads,
                          .show = show_uploads});

void up_add(const VramRect& rect) { g_gl_uploads.add(rect); }
void flush_cpu_upload() { g_gl_uploads.flush(); }

// --- Into the card's words ---

void pack_drawn(const VramRect& rect) {
    if (!g_gl.raster_ok || g_targets->only_shown || !g_targets->unpacked.has(rect)) return;
    drain_queue();
    // Otherwise packing would overwrite uploads that the surface doesn't show yet.
    g_gl_uploads.show();
    for (const VramRect& r : g_targets->unpacked.take(rect)) {
        coh_record(COH_PACK, r);
        // While textures are replaced, the VRAM in memory is exact, so its words are sent to the card.
        g_gl.hd_native_authority ? send_words(r, g_gl.vram) : pack_surface(r);
    }
}

// --- Back into memory ---

static void read_words(const VramRect& r, u16* out, int row_length) {
    p_glBindFramebuffer(GL_FRAMEBUFFER, g_gl.raw_fbo);
    p_glPixelStorei(GL_PACK_ROW_LENGTH, row_length);
    p_glPixelStorei(GL_PACK_ALIGNMENT, 2);
    p_glReadPixels(r.x0, r.y0, r.width(), r.height(), GL_RED_INTEGER, GL_UNSIGNED_SHORT, out);
    p_glPixelStorei(GL_PACK_ALIGNMENT, 4);
    p_glPixelStorei(GL_PACK_ROW_LENGTH, 0);
}

void ensure_cpu() {
    if (!g_gl.raster_ok || !g_targets->cpu_dirty.valid() || on_render_thread()) return;
    if (!g_gl.cpu_authority() && !psx_netplay_active()) {
        flush_batches(SITE_READ);
        flush_cpu_upload();
        pack_drawn(g_targets->cpu_dirty);
        read_words(g_targets->cpu_dirty, vram_at(g_targets->cpu_dirty), VRAM_W);
        coh_record(COH_ENSURE, g_targets->cpu_dirty);
    }
    g_targets->cpu_dirty = {};
}

void gl_renderer_set_cpu_auth_dual(int on) {
    gl_enter("set_cpu_auth_dual");
    if (on) ensure_cpu(); // the software renderer continues from memory's contents
    g_gl.cpu_auth_dual = on != 0;
}

// --- Looking at the card's words ---

static bool read_card(const VramRect& r, u16* out, GlCoherence kind) {
    if (!g_gl.raster_ok || !r.valid() || r.x0 < 0 || r.y0 < 0 || r.x1 >= VRAM_W || r.y1 >= VRAM_H) return false;
    flush_batches(SITE_READ);
    flush_cpu_upload();
    g_targets->unpacked.add(r);
    pack_drawn(r);
    coh_record(kind, r);
    read_words(r, out, 0);
    return true;
}

int gl_renderer_fbo_peek(int x, int y, int w, int h, u16* out) {
    gl_enter("fbo_peek");
    if (!inside_vram(x, y, w, h)) return 0;
    return read_card(vram_rect(x, y, w, h), out, COH_PEEK);
}

int gl_renderer_vram_diff(GlVramDiff* out) {
    gl_enter("vram_diff");
    auto* words = static_cast<u16*>(malloc(VRAM_W * VRAM_H * sizeof(u16)));
    if (!words || !read_card(ALL_VRAM, words, COH_DIFF)) {
        free(words);
        return 0;
    }
    *out = {};
    VramRect around;
    for (int i = 0; i < VRAM_W * VRAM_H; i++) {
        if (words[i] == g_gl.vram[i]) continue;
        const int x = i % VRAM_W, y = i / VRAM_W;
        around.add({x, y, x, y});
        // Takes samples from all over VRAM, not just the first mismatches.
        if (out->mismatches++ % 977 == 0 && out->samples < 8) out->sample[out->samples++] = {x, y, g_gl.vram[i], words[i]};
    }
    out->x0 = around.x0, out->y0 = around.y0, out->x1 = around.x1, out->y1 = around.y1;
    free(words);
    return 1;
}

void gl_renderer_diag(GlPendingRects* out) {
    gl_enter("diag");
    VramRect uploads;
    for (const VramRect& r : g_gl_uploads.waiting()) uploads.add(r);
    const VramRect pack = g_targets->unpacked.around();
    *out = {g_targets->cpu_dirty.valid(), int(g_gl_uploads.waiting().size()), {}, pack.valid(), {}};
    const auto copy = [](const VramRect& r, int(&to)[4]) {
        if (r.valid()) to[0] = r.x0, to[1] = r.y0, to[2] = r.x1, to[3] = r.y1;
    };
    copy(uploads, out->up);
    copy(pack, out->pack);
}

void gl_renderer_runtime_diag(GlUploadCosts* out) {
    gl_enter("runtime_diag");
    *out = s_costs;
}

// --- The backend's operations ---

static void prepare_read() {
    if (!g_gl.raster_ok) return;
    depth24_upload_policy();
    ensure_cpu();
}

void glb_vram_transfer_in(int x, int y, int w, int h, const u16* src) {
    if (!src || w <= 0 || h <= 0 || pass_refuses("upload", vram_rect(x, y, w, h))) return;
    if (g_gl.raster_ok) depth24_upload_policy();
    sw_vram_transfer_in(x, y, w, h, src);
    if (!depth24_skips_upload(x, y, w, h)) each_part(x, y, w, h, up_add);
    coh_record(COH_UPLOAD, vram_rect(x, y, w, h));
}

u16 glb_vram_read(int x, int y) {
    prepare_read();
    return sw_vram_read(x, y);
}
void glb_vram_transfer_out(int x, int y, int w, int h, u16* dst) {
    prepare_read();
    sw_vram_transfer_out(x, y, w, h, dst);
}
u32 glb_render_display(u32* out, u32 pitch, int x, int y, int w, int h) {
    prepare_read();
    return sw_render_display(out, pitch, x, y, w, h);
}

// Reads the picture from the surface that has it at the output's scale, in parts that don't wrap at VRAM's edges.
u32 glb_render_display_hires(u32* out, u32 pitch, int x, int y, int w, int h) {
    if (!g_gl.raster_ok || g_gl.depth24_skip_up || g_gl.out_scale == 1) return glb_render_display(out, pitch, x, y, w, h);
    if (w <= 0 || h <= 0 || w > VRAM_W || h > VRAM_H) return 0;
    flush_drawing(SITE_READ);
    flush_cpu_upload();
    const int s = g_gl.out_scale;
    p_glPixelStorei(GL_PACK_ROW_LENGTH, GLint(pitch / sizeof(u32)));
    each_part(x, y, w, h, [&](const VramRect& part) {
        const int to_x = ((part.x0 - x) & (VRAM_W - 1)) * s, to_y = ((part.y0 - y) & (VRAM_H - 1)) * s;
        const GlSurface* tile = hiw_ensure(part.x0, part.x1 + 1);
        if (g_gl.hiw && !tile) return;
        p_glBindFramebuffer(GL_FRAMEBUFFER, tile ? tile->fbo : g_targets->vram.fbo);
        p_glReadPixels((part.x0 - (tile ? tile->x0 : 0)) * s, part.y0 * s, part.width() * s, part.height() * s, GL_BGRA,
                       GL_UNSIGNED_BYTE, out + size_t(to_y) * (pitch / sizeof(u32)) + to_x);
    });
    p_glPixelStorei(GL_PACK_ROW_LENGTH, 0);
    for (int row = 0; row < h * s; row++)
        for (int column = 0; column < w * s; column++) {
            u32& pixel = out[size_t(row) * (pitch / sizeof(u32)) + size_t(column)];
            pixel = full_color(pixel);
        }
    return u32(w * s) * u32(h * s);
}
