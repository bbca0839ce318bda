// The displayed picture: what the guest's pixels in VRAM look like on the screen, in 15-bit and 24-bit modes.
#pragma once

#include "runtime/gpu/gpu.h"

#include <cstddef>

// --- What a television shows ---
// Returns the area of the picture, without the black lines around a movie.
GpuDisplayInfo gpu_get_shown_picture();

// The part of the screen that the picture covers, in lines of a field and ticks of the video clock. A size of 0 means the whole
// screen.
struct ScreenPart {
    i32 lines = 0, ticks = 0;
    i32 lower = 0, right = 0; // distance from the middle of the screen to the middle of the picture
    bool operator==(const ScreenPart&) const = default;
};
ScreenPart gpu_display_screen_part();

// An area of the screen, relative to its upper left corner.
struct ScreenArea {
    int x, y, w, h;
};
ScreenArea gpu_place_on_screen(ScreenPart part, int screen_w, int screen_h);

// Pass gpu_get_vram() to the functions below that take VRAM. Only that copy is the same with every renderer.

// --- Single pixels, for captures, thumbnails and digests ---
// Returns the color of a displayed pixel. White is 248, unless a screen model changes it.
void gpu_display_pixel_rgb_in(const u16* vram, const GpuDisplayInfo* d, u32 x, u32 y, u8* r, u8* g, u8* b);
// Draws the whole picture, scaled to this size. The result is black while the display is off.
void gpu_display_thumbnail(u32* to, u32 width, u32 height);

// --- The screen model ---
enum GpuScreenKind { GPU_SCREEN_RAW, GPU_SCREEN_CRT, GPU_SCREEN_COMPOSITE, GPU_SCREEN_TRINITRON };
// Chooses the screen model, a GpuScreenKind. PSX_SCREEN=name overrides it.
void gpu_set_screen_kind(int kind);
// Applies the screen model to pixels that a renderer has scanned out (gr_render_display and the like).
void gpu_color_scanout(u32* pixels, size_t count);
// Applies the screen model to the pixels of a 24-bit picture.
void gpu_color_movie(u32* pixels, size_t count);
// Returns a table with what the screen model makes of each of the console's 32,768 colors (red, green, blue), or null if it
// changes nothing. `changes` receives how often the table has changed so far.
const u8* gpu_screen_colors(u32* changes);

// --- 24-bit pictures: movies ---
// Fills width x frame_height pixels, and returns how many of these lines belong to the picture. trailing_margin columns at the
// right are blanked, or more if the guest hasn't uploaded that far yet.
u32 gpu_depth24_stage_scanout(const u16* vram, const GpuDisplayInfo* d, u32* dst, u32 width, u32 trailing_margin);
void gpu_depth24_upload_span_reset();
// Returns 1 if the 24-bit picture of the latest vertical blank must not be shown.
int gpu_depth24_present_hold_tick();
void gpu_depth24_on_savestate_loaded();
