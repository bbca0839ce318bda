// The operations of the Vulkan renderer. The software renderer provides everything that the guest reads.
#include "runtime/vulkan/vk_backend.h"

#include "runtime/render/software.h"
#include "runtime/vulkan/vk_local.h"

#include <SDL3/SDL_video.h>

static void vkb_init(u16* vram) {
    flush_batches();
    vk_vram_init(vram);
    sw_renderer_init(vram);
    vk_up_add(ALL_VRAM);
}

// Only has an effect before the renderer starts.
static void vkb_set_scale(int scale) {
    if (!g_vk.ready && scale >= 1 && scale <= int(MAX_SCALE_VK)) g_vk.scale = scale;
}
static int vkb_scale() { return g_vk.scale; }

extern constinit const GpuBackend VK_BACKEND = {
    .name = "vulkan",
    .init = vkb_init,
    .set_scale = vkb_set_scale,
    .scale = vkb_scale,
    .set_texture_filter = vkb_set_texture_filter,
    .texture_filter = vkb_texture_filter,
    .fill_rect = vkb_fill_rect,
    .copy_rect = vkb_copy_rect,
    .draw = vkb_draw,
    .render_display = sw_render_display,
    .render_display_hires = vkb_render_display_hires,
    .vram_read = sw_vram_read,
    .vram_transfer_in = vkb_vram_transfer_in,
    .vram_transfer_out = sw_vram_transfer_out,
    .wide_configure = vkb_wide_configure,
    .wide_set_view = vkb_wide_set_view,
    .wide_set_target = vkb_wide_set_target,
    .wide_disable_target = vkb_wide_disable_target,
    .wide_clear = vkb_wide_clear,
    .wide_clear_margins = vkb_wide_clear_margins,
    .render_wide_display = vkb_render_wide_display,
    .wide_dump_full = nullptr,
    .hd_texture_note = nullptr,
    .vram_upload_open = nullptr,
    .wide_feedback_rect = nullptr,
};

static constexpr GpuWindow WINDOW = {
    .flags = []() -> u64 { return SDL_WINDOW_VULKAN; },
    .start = vk_renderer_init_context,
    .end = vk_renderer_shutdown,
    .set_aspect = vk_renderer_set_display_aspect,
    .set_swap_interval = vk_renderer_set_present_mode,
    .show_vram =
        [](const ShownPicture& p) { return vk_renderer_present_vram(p.x, p.y, p.w, p.h, p.part, p.smooth, p.is_43) != 0; },
    .show_wide = [](const ShownPicture& p) { return vk_renderer_present_wide(p.x, p.y, p.h, p.part, p.smooth) != 0; },
    .show = [](const u32* pixels, const ShownPicture& p,
               bool is_movie) { vk_renderer_present_cpu(pixels, p.w, p.h, p.part, p.smooth && !is_movie, p.is_43); },
    .show_blank = vk_renderer_present_blank,
    .show_again = [] { return vk_renderer_present_again() != 0; },
    .forget = nullptr,
    .is_changed = nullptr,
    .take_counts = nullptr,
    .fit_wide_aspect = nullptr,
};

extern constinit const GpuFeatures VK_FEATURES = {
    .most_scale = int(MAX_SCALE_VK),
    .set_accurate_blending = vk_renderer_set_accurate_blending,
    .window = &WINDOW,
};

const GpuBackend* vk_backend_get() { return &VK_BACKEND; }
