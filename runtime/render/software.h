// The software renderer: the reference for what every primitive looks like, and the other renderers' model of
// VRAM. Shapes, texels and shades are the console's, to the pixel.
// SW_BACKEND (backend.h) lists its operations; the functions here are for other renderers, which call them directly.
#pragma once

#include "runtime/render/backend.h"

void sw_renderer_init(u16* vram);
constexpr int SW_MOST_SCALE = 4;
void sw_renderer_set_scale(int scale); // above 1 a larger shadow of VRAM is drawn as well
int sw_renderer_scale();
int sw_set_avx2(int on); // only if the processor supports it; returns what is in effect

// Faithful authority: no filtering, no sub-pixel or perspective data. Other renderers turn it on around draws that must produce
// exactly the console's pixels.
void sw_set_faithful_authority(int on);
int sw_faithful_authority();
int sw_set_texture_filter(int mode); // returns what is in effect
int sw_texture_filter();

void sw_fill_rect(int x, int y, int w, int h, u16 value);
void sw_copy_rect(int sx, int sy, int dx, int dy, int w, int h, GpuMaskBits mask);
void sw_draw(const GpuShape& shape);

void sw_vram_write(int x, int y, u16 value);
u16 sw_vram_read(int x, int y);
void sw_vram_transfer_in(int x, int y, int w, int h, const u16* src);
void sw_vram_transfer_out(int x, int y, int w, int h, u16* dst);
u32 sw_render_display(u32* out, u32 pitch, int x, int y, int w, int h);
u32 sw_render_display_hires(u32* out, u32 pitch, int x, int y, int w, int h);

void sw_wide_configure(int width, int margin);
void sw_wide_set_view(int enabled, int shift, int pad_left, int pad_right);
void* sw_wide_set_target(int key);
void sw_wide_disable_target();
void sw_wide_clear(int key, int y, int h, u16 color);
void sw_wide_clear_margins(int key, int y, int h, u16 color, int sides);
u32 sw_render_wide_display(u32* out, u32 pitch, int key, int y, int h);
u32 sw_wide_dump_full(u32* out, u32 capacity, int* width, int* height, int key);
void sw_wide_feedback_rect(int key, int sx, int sy, const GpuShape& rect);
int sw_wide_width();

struct TexelRange {
    int low, high;

    // Coordinates that cross a multiple of 256 wrap somewhere inside the primitive, so it may show any texel.
    TexelRange in_page() const { return low >> 8 == high >> 8 ? TexelRange{low & 255, high & 255} : TexelRange{0, 255}; }
    // The texel at the end of the range, in the direction of drawing, is where the neighboring primitive starts; it is never
    // drawn.
    TexelRange towards(int direction) const {
        return {low + (low < high && direction < 0), high - (low < high && direction > 0)};
    }
};
// Texture rectangle (u min, v min, u max, v max) that a primitive's sampling stays within. Coordinates may go beyond 255: they
// are clamped to the limits first, and wrap afterwards, so that a filter doesn't sample the page's opposite edge.
struct TextureLimits {
    int u_min, v_min, u_max, v_max;

    TextureLimits in_page() const {
        const TexelRange u = TexelRange{u_min, u_max}.in_page(), v = TexelRange{v_min, v_max}.in_page();
        return {u.low, v.low, u.high, v.high};
    }
};
TextureLimits sw_uv_limits(const GpuShape& shape); // wrapped into the page, 0 to 255

// The `u` or `v` of a triangle or rectangle: its range, and how much it changes per console pixel, times `area`. `area` is 0 if
// there is nothing to draw. In perspective these are mean values.
struct TexelAxis {
    TexelRange all;
    i64 right, down, area;
    bool perspective;

    int direction() const;       // 1 or -1; 0: it goes both ways or none
    TexelRange shown() const;    // by the console
    TexelRange filtered() const; // what filters may sample: nothing of a neighboring primitive
    // Returns what to add to the coordinate, with `scale` pixels for one of the console's. The console shows the nearest texel,
    // so that is half a texel. At higher scales, the last of a console pixel's finer pixels must still show that texel, or the
    // neighboring texture would appear at the end. Steps are clamped to half a texel, which is enough.
    double moved(int scale) const;
};
TexelAxis sw_texel_axis(const GpuShape& shape, int GpuCorner::*texel);
