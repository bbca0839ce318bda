#include "runtime/render/texture_notes.h"

#include "runtime/render/backend.h"
#include "runtime/render/features.h"
#include "runtime/render/software.h"

void texture_note_arrived(int op, int x, int y, int w, int h, int sx, int sy) {
    switch (op) {
    case TEXTURES_CHANGED:
    case TEXTURES_UPLOAD_BEGINS: return gpu_hd_textures_invalidate(x, y, w, h);
    case TEXTURES_UPLOADED: return gpu_hd_textures_track_upload(x, y, w, h);
    case TEXTURES_COPY_BEGINS: return gpu_hd_textures_begin_copy(sx, sy, x, y, w, h);
    case TEXTURES_COPY_ENDED: return gpu_hd_textures_end_copy();
    }
}

// Tells the texture pack which texels are drawn, so that it can dump them. Renderers that replace textures query the pack
// themselves.
static void observe(const GpuShape& shape) {
    if (!shape.textured || gr_features().textures || !gpu_hd_textures_dump_enabled()) return;
    const TextureLimits t = sw_uv_limits(shape);
    const int texels[4] = {t.u_min, t.v_min, t.u_max, t.v_max};
    const GpuTexture& from = shape.texture;
    gpu_hd_textures_observe_draw(from.page, from.clut_x, from.clut_y, texels, shape.rules.texture_window,
                                 shape.rules.blending >= 0);
}

void note_drawn(const GpuShape& shape) {
    observe(shape);
    const VramRect drawn = shape.box().clipped(shape.rules.area);
    if (drawn.valid()) note_vram(TEXTURES_CHANGED, drawn.x0, drawn.y0, drawn.width(), drawn.height());
}
