// The operations of GL_BACKEND (runtime/render/backend.h). The render thread also uses them to execute its records.
#pragma once

#include "common/types.h"
#include "runtime/render/backend.h"

extern const GpuBackend GL_BACKEND;    // draws
extern const GpuBackend GL_RT_BACKEND; // records commands for the render thread

// gl_context.cpp
void glb_init(u16* vram);
void glb_set_scale(int scale);
int glb_scale();

// gl_state.cpp
int glb_set_texture_filter(int mode);
int glb_texture_filter();

// gl_copy.cpp
void glb_fill_rect(int x, int y, int w, int h, u16 color);
void glb_copy_rect(int sx, int sy, int dx, int dy, int w, int h, GpuMaskBits mask);

// gl_shapes.cpp
void glb_draw(const GpuShape& shape);

// gl_vram.cpp
u32 glb_render_display(u32* out, u32 pitch, int x, int y, int w, int h);
u32 glb_render_display_hires(u32* out, u32 pitch, int x, int y, int w, int h);
u16 glb_vram_read(int x, int y);
void glb_vram_transfer_in(int x, int y, int w, int h, const u16* src);
void glb_vram_transfer_out(int x, int y, int w, int h, u16* dst);

// gl_wide.cpp
void glb_wide_configure(int width, int margin);
void glb_wide_set_view(int enabled, int shift, int pad_left, int pad_right);
void* glb_wide_set_target(int key);
void glb_wide_disable_target();
void glb_wide_clear(int key, int y, int h, u16 color);
void glb_wide_clear_margins(int key, int y, int h, u16 color, int sides);
u32 glb_render_wide_display(u32* out, u32 pitch, int key, int y, int h);
u32 glb_wide_dump_full(u32* out, u32 capacity, int* width, int* height, int key);
void glb_wide_feedback_rect(int key, int sx, int sy, const GpuShape& rect);
