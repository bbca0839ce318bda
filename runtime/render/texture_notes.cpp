#include "runtime/render/texture_notes.h"

#include "runtime/render/backend.h"
#include "runtime/render/features.h"
#include "runtime/render/software.h"

#include <algorithm>

TextureNotes g_texture_notes;

void texture_note_arrived(int op, int x, int y, int w, int h, int sx, int sy) {
    switch (op) {
    case TEXTURES_CHANGED:
    case TEXTURES_UPLOAD_BEGINS: return gpu_hd_textures_invalidate(x, y, w, h);
    case TEXTURES_UPLOADED: return gpu_hd_textures_track_upload(x, y, w, h);
    case TEXTURES_COPY_BEGINS: return gpu_hd_textures_begin_copy(sx, sy, x, y, w, h);
    case TEXTURES_COPY_ENDED: return gpu_hd_textures_end_copy();
    }
}

void note_drawn(int left, int top, int right, int bottom) {
    int x1, y1, x2, y2;
    gr_get_draw_area(&x1, &y1, &x2, &y2);
    left = std::max(left, x1), top = std::max(top, y1), right = std::min(right, x2), bottom = std::min(bottom, y2);
    if (left <= right && top <= bottom) note_vram(TEXTURES_CHANGED, left, top, right - left + 1, bottom - top + 1);
}

void note_triangle(int x0, int y0, int x1, int y1, int x2, int y2) {
    note_drawn(std::min({x0, x1, x2}), std::min({y0, y1, y2}), std::max({x0, x1, x2}), std::max({y0, y1, y2}));
}
void note_line(int x0, int y0, int x1, int y1) { note_triangle(x0, y0, x1, y1, x1, y1); }

// Renderers that replace textures ask the pack themselves; for the others, dumps are all there is.
static void observe(const TextureLimits& t, u16 clut_x, u16 clut_y, u16 texpage) {
    if (gr_features().textures || !gpu_hd_textures_dump_enabled()) return;
    const int texels[4] = {t.u_min, t.v_min, t.u_max, t.v_max};
    gpu_hd_textures_observe_draw(texpage, clut_x, clut_y, texels, g_texture_notes.window, g_texture_notes.semi);
}

void note_textured_triangle(const Corners& x, const Corners& y, const Corners& u, const Corners& v, u16 clut_x, u16 clut_y,
                            u16 texpage) {
    observe(sw_tri_uv_limits(x.data(), y.data(), u.data(), v.data(), g_texture_notes.perspective), clut_x, clut_y, texpage);
    g_texture_notes.perspective = false;
    note_triangle(x[0], y[0], x[1], y[1], x[2], y[2]);
}

void note_textured_rect(int x, int y, int w, int h, int u0, int v0, int u1, int v1, u16 clut_x, u16 clut_y, u16 texpage) {
    observe(sw_rect_uv_limits(u0, v0, u1, v1), clut_x, clut_y, texpage);
    note_drawn(x, y, x + w - 1, y + h - 1);
}
