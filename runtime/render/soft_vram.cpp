// Operations on video memory itself: fills, copies, transfers and scan-out. They wrap at VRAM's edges, ignore the drawing area,
// and also update the shadow at the internal scale.
#include "runtime/render/soft_local.h"

#include <cstring>

static u16* vram_row(int y) { return g_soft.vram + size_t(u32(y) % VRAM_H) * VRAM_W; }

// These return the shadow's stride, and the first of the shadow's rows that show native row `y`.
static size_t hires_stride() { return size_t(VRAM_W) * g_soft.scale; }
static u16* hires_rows(int y) { return g_soft.hires + size_t(u32(y) % VRAM_H) * g_soft.scale * hires_stride(); }

// Copies a rectangle of VRAM into the shadow, where every native pixel becomes a square of pixels.
static void enlarge_into_shadow(int x, int y, int w, int h) {
    if (!g_soft.hires) return;
    const int s = g_soft.scale;
    for (int i = 0; i < h; i++) {
        const u16* native = vram_row(y + i);
        u16* rows = hires_rows(y + i);
        each_piece(x, w, [&](int column, int, int count) {
            u16* out = rows + column * s;
            for (int j = 0; j < count * s; j++) out[j] = native[column + j / s];
            for (int r = 1; r < s; r++) std::memcpy(out + r * hires_stride(), out, size_t(count) * s * sizeof(u16));
        });
    }
}

void soft_refresh_shadow() {
    if (g_soft.vram) enlarge_into_shadow(0, 0, VRAM_W, VRAM_H);
}

static void written(int x, int y, int w, int h) {
    if (g_psx_vram_dirty_tracking) gpu_vram_dirty_mark_rect(x, y, w, h);
    enlarge_into_shadow(x, y, w, h);
    soft_wide_note_vram(x, y, w, h);
}

void sw_fill_rect(int x, int y, int w, int h, u16 value) {
    w = std::min(w, VRAM_W);
    h = std::min(h, VRAM_H);
    for (int i = 0; i < h; i++) {
        u16* row = vram_row(y + i);
        each_piece(x, w, [&](int column, int, int count) { std::fill_n(row + column, count, value); });
    }
    written(x, y, w, h);
}

// --- Copy ---

namespace {

// One row of a copy. It is read completely before the destination is written, so that copying a rectangle onto itself doesn't
// smear.
struct CopyRow {
    u16 native[VRAM_W];
    u16 hires[SW_MOST_SCALE][VRAM_W * SW_MOST_SCALE];
};

} // namespace
static CopyRow s_copy_row;

static void read_copy_row(int x, int y, int w) {
    const int s = g_soft.scale;
    each_piece(x, w, [&](int column, int done, int count) {
        std::memcpy(s_copy_row.native + done, vram_row(y) + column, count * sizeof(u16));
        for (int r = 0; g_soft.hires && r < s; r++)
            std::memcpy(s_copy_row.hires[r] + done * s, hires_rows(y) + r * hires_stride() + column * s,
                        size_t(count) * s * sizeof(u16));
    });
}

static void write_copy_row(int x, int y, int w, GpuMaskBits mask) {
    const u16 set = mask.set ? MASK_BIT : 0, check = mask.check ? MASK_BIT : 0;
    const int s = g_soft.scale;
    each_piece(x, w, [&](int column, int done, int count) {
        u16* row = vram_row(y) + column;
        const u16* source = s_copy_row.native + done;
        // The shadow goes first, because the mask test depends on the native pixel's old value.
        for (int r = 0; g_soft.hires && r < s; r++) {
            u16* out = hires_rows(y) + r * hires_stride() + column * s;
            for (int j = 0; j < count * s; j++)
                if (!(row[j / s] & check)) out[j] = s_copy_row.hires[r][done * s + j] | set;
        }
        for (int j = 0; j < count; j++) row[j] = row[j] & check ? row[j] : source[j] | set;
    });
}

void sw_copy_rect(int sx, int sy, int dx, int dy, int w, int h, GpuMaskBits mask) {
    w = std::min(w, VRAM_W);
    for (int i = 0; i < h; i++) {
        read_copy_row(sx, sy + i, w);
        write_copy_row(dx, dy + i, w, mask);
    }
    if (g_psx_vram_dirty_tracking) gpu_vram_dirty_mark_rect(dx, dy, w, h);
    soft_wide_note_vram(dx, dy, w, h);
}

// --- Transfers: stored exactly as given ---

u16 sw_vram_read(int x, int y) { return vram_row(y)[u32(x) % VRAM_W]; }

void sw_vram_transfer_in(int x, int y, int w, int h, const u16* src) {
    if (!src || !g_soft.vram || w <= 0 || h <= 0) return;
    for (int i = 0; i < h; i++) {
        u16* row = vram_row(y + i);
        const u16* source = src + size_t(i) * w;
        each_piece(x, w,
                   [&](int column, int done, int count) { std::memcpy(row + column, source + done, count * sizeof(u16)); });
    }
    written(x, y, w, h);
}

void sw_vram_transfer_out(int x, int y, int w, int h, u16* dst) {
    if (!dst || !g_soft.vram || w <= 0 || h <= 0) return;
    for (int i = 0; i < h; i++) {
        const u16* row = vram_row(y + i);
        u16* out = dst + size_t(i) * w;
        each_piece(x, w, [&](int column, int done, int count) { std::memcpy(out + done, row + column, count * sizeof(u16)); });
    }
}

// --- Scan-out ---

static u32* next_line(u32* out, u32 pitch) { return reinterpret_cast<u32*>(reinterpret_cast<u8*>(out) + pitch); }

u32 sw_render_display(u32* out, u32 pitch, int x, int y, int w, int h) {
    if (w <= 0 || h <= 0) return 0;
    for (int i = 0; i < h; i++, out = next_line(out, pitch)) {
        const u16* row = vram_row(y + i);
        each_piece(x, w, [&](int column, int done, int count) {
            for (int j = 0; j < count; j++) out[done + j] = scanout_color(row[column + j]);
        });
    }
    return u32(w) * u32(h);
}

u32 sw_render_display_hires(u32* out, u32 pitch, int x, int y, int w, int h) {
    if (!g_soft.hires) return sw_render_display(out, pitch, x, y, w, h);
    if (w <= 0 || h <= 0) return 0;
    const int s = g_soft.scale;
    for (int i = 0; i < h * s; i++, out = next_line(out, pitch)) {
        const u16* row = hires_rows(y + i / s) + i % s * hires_stride();
        each_piece(x, w, [&](int column, int done, int count) {
            for (int j = 0; j < count * s; j++) out[done * s + j] = scanout_color(row[column * s + j]);
        });
    }
    return u32(w) * s * u32(h) * s;
}
