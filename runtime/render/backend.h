// The renderers: one table of operations for each, and the gr_ functions through which the console's GPU calls the selected
// one. An operation that is null in the table is skipped and returns 0.
//
// Coordinates are VRAM pixels. 15-bit colors are in VRAM's format: red in the lowest bits, the mask in bit 15.
#pragma once

#include "common/types.h"
#include "runtime/render/shape.h"

// clang-format off
struct GpuBackend {
    const char* name;
    void (*init)(u16* vram);
    void (*set_scale)(int scale);
    int (*scale)();
    int (*set_texture_filter)(int mode);
    int (*texture_filter)();
    void (*fill_rect)(int x, int y, int w, int h, u16 color);
    void (*copy_rect)(int sx, int sy, int dx, int dy, int w, int h, GpuMaskBits mask);
    void (*draw)(const GpuShape& shape);
    // Reads the displayed area as 0xFFRRGGBB pixels. `pitch` is in bytes. Returns the number of pixels written.
    u32 (*render_display)(u32* out, u32 pitch, int x, int y, int w, int h);
    u32 (*render_display_hires)(u32* out, u32 pitch, int x, int y, int w, int h); // at the internal scale
    u16 (*vram_read)(int x, int y);
    void (*vram_transfer_in)(int x, int y, int w, int h, const u16* src);
    void (*vram_transfer_out)(int x, int y, int w, int h, u16* dst);
    // Wide surfaces. Each display buffer has a canvas that is wider than the console's picture. `key` is the buffer's x in
    // VRAM.
    void (*wide_configure)(int width, int margin); // turns wide surfaces off if `width` is 0 or less
    void (*wide_set_view)(int enabled, int shift, int pad_left, int pad_right);
    void* (*wide_set_target)(int key);
    void (*wide_disable_target)();
    void (*wide_clear)(int key, int y, int h, u16 color);
    void (*wide_clear_margins)(int key, int y, int h, u16 color, int sides); // in `sides`, bit 0 is left and bit 1 is right
    // Reads rows of a wide surface. Returns 0 if there is none, or if its rows aren't `pitch` bytes long: the picture's width may
    // have changed since the guest drew it.
    u32 (*render_wide_display)(u32* out, u32 pitch, int key, int y, int h);
    u32 (*wide_dump_full)(u32* out, u32 capacity, int* width, int* height, int key);
    void (*hd_texture_note)(int op, int a, int b, int c, int d, int e, int f);
    void (*vram_upload_open)(int open);
    // Draws `rect` with texels from the canvas for `key`.
    void (*wide_feedback_rect)(int key, int sx, int sy, const GpuShape& rect);
};
// clang-format on

extern const GpuBackend SW_BACKEND;

struct ProjectedVertex {
    double x, y, w; // position in VRAM multiplied by w, and w itself; the near plane is at w = 1
    double u, v;
    double r, g, b; // 0 to 1
};
// Optional operations beyond the console's own; a renderer has all of them or none.
struct GpuBackendExtras {
    // Selects a texture bank for the textured draws that follow, or none if `bank` is 0.
    int (*select_texture_bank)(u32 bank);
    // Selects a texture bank, but takes the palettes from VRAM.
    int (*select_texture_bank_live_clut)(u32 bank);
    void (*note_wide_triangle_recovery)(int kept);
    int (*wants_depth)();     // returns whether the renderer uses vertices' depths now
    int (*draws_projected)(); // returns whether draw_projected_triangle works now
    void (*draw_projected_triangle)(const ProjectedVertex triangle[3], const GpuShape& shape); // ignores the shape's corners
};

// --- Choosing ---
enum { GR_SOFTWARE, GR_OPENGL, GR_VULKAN };
void gr_set_backend(int code);       // falls back to software if it isn't available
int gr_backend();                    // returns the renderer that is really in use
const GpuBackendExtras* gr_extras(); // returns null if the renderer has none
void gr_refresh_backend();           // call after the selected renderer has changed its table
void gr_init(u16* vram);
// Waits until the software renderer has drawn everything. Must be called before accessing VRAM directly instead of through the
// functions below.
void gr_finish();

// --- Settings ---
void gr_set_scale(int scale);
// Returns the scale that was requested. The renderer's own scale may be lower.
int gr_wanted_scale();
int gr_scale();
int gr_set_texture_filter(int mode);
int gr_texture_filter();

// --- Drawing ---
void gr_fill_rect(int x, int y, int w, int h, u16 color);
void gr_copy_rect(int sx, int sy, int dx, int dy, int w, int h, GpuMaskBits mask = {});
void gr_draw(const GpuShape& shape);

// --- Video memory and scan-out ---
u32 gr_render_display(u32* out, u32 pitch, int x, int y, int w, int h);
u32 gr_render_display_hires(u32* out, u32 pitch, int x, int y, int w, int h);
u16 gr_vram_read(int x, int y);
void gr_vram_transfer_in(int x, int y, int w, int h, const u16* src);
void gr_vram_transfer_out(int x, int y, int w, int h, u16* dst);
void gr_vram_upload_begin(int x, int y, int w, int h);
void gr_vram_upload_set_open(int open);

// --- Wide surfaces ---
int gr_wide_supported();
void gr_wide_configure(int width, int margin);
void gr_wide_set_view(int enabled, int shift, int pad_left, int pad_right);
void* gr_wide_set_target(int key);
void gr_wide_disable_target();
void gr_wide_clear(int key, int y, int h, u16 color);
void gr_wide_clear_margins(int key, int y, int h, u16 color, int sides);
u32 gr_render_wide_display(u32* out, u32 pitch, int key, int y, int h);
u32 gr_wide_dump_full(u32* out, u32 capacity, int* width, int* height, int key);
void gr_wide_feedback_rect(int key, int sx, int sy, const GpuShape& rect);
