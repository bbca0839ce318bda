// Shows the Vulkan renderer's pictures. Only movies are finished here first.
#include "runtime/frame/present_local.h"
#include "runtime/host/window.h"
#include "runtime/vulkan/vk_renderer.h"

#include <SDL3/SDL.h>

static u64 window_flags() { return SDL_WINDOW_VULKAN; }

static void set_aspect() { vk_renderer_set_display_aspect(g_video_aspect_num, g_video_aspect_den); }

static bool start() {
    set_aspect();
    return vk_renderer_init_context(g_sdl_window) != 0;
}

static bool show_vram(const GpuDisplayInfo& d, const Picture& picture) {
    return vk_renderer_present_vram(d.x, d.y, d.width, d.height, picture.lines, g_video_aa, picture.is_43);
}

static bool show_wide(const GpuDisplayInfo& d, const Picture& picture) {
    return vk_renderer_present_wide(wide_key(d), d.y, d.height, picture.lines, g_video_aa);
}

static void show(const Picture& p) {
    vk_renderer_present_cpu(p.pixels, p.width, p.height, p.lines, g_video_aa && !p.movie, p.is_43);
}

static bool show_again() { return vk_renderer_present_again(); }

const Presenter VULKAN_PRESENTER = {window_flags,
                                    start,
                                    vk_renderer_shutdown,
                                    show_vram,
                                    show_wide,
                                    show,
                                    vk_renderer_present_blank,
                                    show_again,
                                    vk_renderer_set_present_mode,
                                    set_aspect};
