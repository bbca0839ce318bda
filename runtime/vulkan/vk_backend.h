// The operations of VK_BACKEND. runtime/render/backend.h describes them.
#pragma once

#include "runtime/render/shape.h"

int vkb_set_texture_filter(int mode);
int vkb_texture_filter();

void vkb_draw(const GpuShape& shape);
void vkb_fill_rect(int x, int y, int w, int h, u16 color);
void vkb_copy_rect(int sx, int sy, int dx, int dy, int w, int h, GpuMaskBits mask);
void vkb_vram_transfer_in(int x, int y, int w, int h, const u16* src);

u32 vkb_render_display_hires(u32* out, u32 pitch, int x, int y, int w, int h);
u32 vkb_render_wide_display(u32* out, u32 pitch, int key, int y, int h);

void vkb_wide_configure(int width, int margin);
void vkb_wide_set_view(int enabled, int shift, int pad_left, int pad_right);
void* vkb_wide_set_target(int base_x);
void vkb_wide_disable_target();
void vkb_wide_clear(int base_x, int y, int h, u16 color);
void vkb_wide_clear_margins(int base_x, int y, int h, u16 color, int sides);
