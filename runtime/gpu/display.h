// Displayed pixels: what the guest's picture looks like when it leaves VRAM, 15-bit or 24-bit.
#pragma once

#include "runtime/gpu/gpu.h"

// --- single pixels, for captures, thumbnails and digests ---
// White is 248 here, unless a screen model colours it.
void gpu_display_pixel_rgb(const GpuDisplayInfo* d, u32 x, u32 y, u8* r, u8* g, u8* b);
u32 gpu_display_pixel_argb(const GpuDisplayInfo* d, u32 x, u32 y); // 0xFFRRGGBB
void gpu_display_pixel_rgb_in(const u16* vram_copy, const GpuDisplayInfo* d, u32 x, u32 y, u8* r, u8* g,
                              u8* b);

// --- one line of a 15-bit picture, for the window ---
// 0xFFRRGGBB with white at 255, or as the screen model has it.
void gpu_scanout_row(const GpuDisplayInfo* d, u32 line, u32* dst, u32 width);

// --- the screen model ---
enum GpuScreenKind { GPU_SCREEN_RAW, GPU_SCREEN_CRT, GPU_SCREEN_COMPOSITE, GPU_SCREEN_TRINITRON };
void gpu_set_screen_kind(int kind); // PSX_SCREEN=name overrides it

// --- 24-bit pictures: movies ---
// Fills width x frame_height pixels; returns the picture lines among them. trailing_margin columns at the right are
// blanked, or more when the guest hasn't uploaded that far yet.
u32 gpu_depth24_stage_scanout(const GpuDisplayInfo* d, u32* dst, u32 width, u32 trailing_margin);
void gpu_depth24_present_row(const GpuDisplayInfo* d, u32 row, u32* dst, u32 width);
u32 gpu_depth24_rgb_limit(u32 x, u32 count); // how many of count pixels from column x were uploaded
void gpu_depth24_upload_span_reset();
int gpu_depth24_present_hold_tick(); // 1: this vertical blank's 24-bit picture is not to be shown
void gpu_depth24_on_savestate_loaded();
