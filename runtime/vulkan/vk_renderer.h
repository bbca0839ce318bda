// The Vulkan renderer. The software renderer draws what the guest can read back, exactly as on the console. The graphics card
// draws the picture that the player sees, at the internal resolution. All functions must be called on the emulation thread.
#pragma once

#include "runtime/render/features.h"

struct SDL_Window;
int vk_renderer_init_context(SDL_Window* window); // returns 0 on failure; the log says why
void vk_renderer_shutdown();
const GpuBackend* vk_backend_get();
extern const GpuFeatures VK_FEATURES;

void vk_renderer_set_present_mode(int interval); // 0 never waits for the display
void vk_renderer_set_display_aspect(int num, int den);
void vk_renderer_set_accurate_blending(int on); // 1 blends colors in the console's steps of 5 bits

// These show a picture with the menus over it. Those with a result return 0 if there is no picture to show.
int vk_renderer_present_vram(int x, int y, int w, int h, ScreenPart part, int smooth, int force_4_3);
int vk_renderer_present_wide(int base_x, int y, int h, ScreenPart part, int smooth);
void vk_renderer_present_cpu(const u32* pixels, int w, int h, ScreenPart part, int smooth, int force_4_3); // 0xAARRGGBB
void vk_renderer_present_blank();
int vk_renderer_present_again(); // shows the last picture again

int vk_perf_json(char* text, int size, u32 max_frames); // writes times and counts of the latest frames
