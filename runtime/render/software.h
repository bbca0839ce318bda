// The software renderer. It is the reference for what every primitive looks like: shapes, texels and shades are the console's,
// to the pixel. It is also the other renderers' model of VRAM.
//
// SW_BACKEND (backend.h) lists its operations. The functions here are for code that calls them directly, like other renderers.
#pragma once

#include "runtime/render/backend.h"

void sw_renderer_init(u16* vram);
constexpr int SW_MOST_SCALE = 4;
void sw_renderer_set_scale(int scale); // above 1, a larger shadow of VRAM is drawn as well
int sw_renderer_scale();
// Turns the use of AVX2 on or off. Returns 1 if it is now in use, which requires a processor that supports it.
int sw_set_avx2(int on);

// While this is on, drawing produces exactly the console's pixels: no filtering, no sub-pixel or perspective data.
void sw_set_faithful_authority(int on);
int sw_faithful_authority();
int sw_set_texture_filter(int mode); // returns the mode that is now in effect
int sw_texture_filter();

void sw_fill_rect(int x, int y, int w, int h, u16 value);
void sw_copy_rect(int sx, int sy, int dx, int dy, int w, int h, GpuMaskBits mask);
void sw_draw(const GpuShape& shape);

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

    // Wraps the range into the texture page. Coordinates that cross a multiple of 256 wrap somewhere inside the primitive, so
    // it may show any texel.
    TexelRange in_page() const { return low >> 8 == high >> 8 ? TexelRange{low & 255, high & 255} : TexelRange{0, 255}; }
    // Removes the texel at the end of the range, in the direction of drawing. The neighboring primitive starts there, so this
    // one never shows it.
    TexelRange towards(int direction) const {
        return {low + (low < high && direction < 0), high - (low < high && direction > 0)};
    }
};
// The rectangle of texels that a primitive may sample. Coordinates may exceed 255: they are clamped to these limits before they
// wrap, so that a filter doesn't sample the opposite edge of the page.
struct TextureLimits {
    int u_min, v_min, u_max, v_max;

    TextureLimits in_page() const {
        const TexelRange u = TexelRange{u_min, u_max}.in_page(), v = TexelRange{v_min, v_max}.in_page();
        return {u.low, v.low, u.high, v.high};
    }
};
// Returns the limits for a shape, wrapped into the page: 0 to 255.
TextureLimits sw_uv_limits(const GpuShape& shape);

// The `u` or `v` coordinate of a triangle or rectangle: its range, and how much it changes per console pixel to the right and
// down. The changes are multiplied by `area`, which is 0 if there is nothing to draw. In perspective they are mean values.
struct TexelAxis {
    TexelRange all;
    i64 right, down, area;
    bool perspective;

    int direction() const;    // returns 1 if the coordinate grows, -1 if it shrinks, 0 if it does both or neither
    TexelRange shown() const; // returns the texels that the console shows
    // Returns the texels that filters may sample, without those of neighboring primitives.
    TexelRange filtered() const;
    // Returns the offset to add to the coordinate if each console pixel is drawn as `scale` pixels. The console shows the
    // nearest texel, so the offset is half a texel. At higher scales, the last of these pixels must still show that texel, or
    // the neighboring texture would appear at the end. Steps are clamped to half a texel, which is enough.
    double moved(int scale) const;
};
TexelAxis sw_texel_axis(const GpuShape& shape, int GpuCorner::*texel);
