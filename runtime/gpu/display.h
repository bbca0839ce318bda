// Displayed pixels: what the guest's picture looks like when it leaves VRAM, 15-bit or 24-bit.
#pragma once

#include "runtime/gpu/gpu.h"

#include <cstddef>

// --- What a television shows ---
GpuDisplayInfo gpu_get_shown_picture(); // the picture's own lines, without the black ones around a movie

// The part of the screen that the picture covers, in lines of a field and ticks of the video clock. 0: all of it.
struct ScreenPart {
    i32 lines = 0, ticks = 0;
    i32 lower = 0, right = 0; // how far its middle is from the screen's
    bool operator==(const ScreenPart&) const = default;
};
ScreenPart gpu_display_screen_part();

struct ScreenArea { // from the upper left
    int x, y, w, h;
};
ScreenArea gpu_place_on_screen(ScreenPart part, int screen_w, int screen_h);

// Where a function below takes VRAM, pass gpu_get_vram(): only that copy is the same with every renderer.

// --- Single pixels, for captures, thumbnails and digests ---
// White is 248 here, unless a screen model colors it.
void gpu_display_pixel_rgb_in(const u16* vram, const GpuDisplayInfo* d, u32 x, u32 y, u8* r, u8* g, u8* b);
// The whole picture, scaled to that size; black while the display is off.
void gpu_display_thumbnail(u32* to, u32 width, u32 height);

// --- The screen model ---
enum GpuScreenKind { GPU_SCREEN_RAW, GPU_SCREEN_CRT, GPU_SCREEN_COMPOSITE, GPU_SCREEN_TRINITRON };
void gpu_set_screen_kind(int kind); // PSX_SCREEN=name overrides it
// Applies the model to pixels that a renderer has scanned out (gr_render_display and the like).
void gpu_color_scanout(u32* pixels, size_t count);
void gpu_color_movie(u32* pixels, size_t count); // the same for 24-bit ones
// Returns what the model makes of each of the console's 32,768 colors (red, green, blue), or null if it changes nothing.
// `changes` counts how often the table has changed.
const u8* gpu_screen_colors(u32* changes);

// --- 24-bit pictures: movies ---
// Fills width x frame_height pixels, and returns how many of these lines belong to the picture. trailing_margin columns at the
// right are blanked, or more if the guest hasn't uploaded that far yet.
u32 gpu_depth24_stage_scanout(const u16* vram, const GpuDisplayInfo* d, u32* dst, u32 width, u32 trailing_margin);
void gpu_depth24_upload_span_reset();
int gpu_depth24_present_hold_tick(); // 1: this vertical blank's 24-bit picture is not to be shown
void gpu_depth24_on_savestate_loaded();
