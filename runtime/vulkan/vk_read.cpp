// The Vulkan renderer: its pictures back in memory, as large as they are drawn. For whoever looks; the guest never does.
#include "runtime/vulkan/vk_local.h"

#include "runtime/render/software.h"
#include "runtime/vulkan/vk_backend.h"

// `area` lies within the surface. `out`: 0xFFRRGGBB, rows `stride` pixels apart.
static u32 read_surface(Surface& surface, const Rect& area, u32* out, size_t stride) {
    const u32 s = u32(g_vk.scale), w = u32(area.w()) * s, h = u32(area.h()) * s;
    vk_flush_cpu_upload();
    flush_batches();
    vk_commands();
    const VulkanBuffer* copy = make_staging(VkDeviceSize(w) * h * 4);
    if (!copy) return 0;
    VkBufferImageCopy region = {};
    region.imageSubresource = {VK_IMAGE_ASPECT_COLOR_BIT, 0, 0, 1};
    region.imageOffset = {i32(u32(area.x0) * s), i32(u32(area.y0) * s), 0};
    region.imageExtent = {w, h, 1};
    img_to(surface.color, VK_IMAGE_LAYOUT_TRANSFER_SRC_OPTIMAL);
    p_vkCmdCopyImageToBuffer(vk_commands(), surface.color.image, surface.color.layout, copy->buffer, 1, &region);
    vk_submit_and_wait();
    const u32* from = static_cast<const u32*>(copy->map); // red lowest
    for (u32 y = 0; y < h; y++, out += stride)
        for (u32 x = 0; x < w; x++, from++)
            out[x] = 0xFF000000 | (*from & 0xFF) << 16 | (*from & 0xFF00) | (*from >> 16 & 0xFF);
    return w * h;
}

u32 vkb_render_display_hires(u32* out, u32 pitch, int x, int y, int w, int h) {
    if (!g_vk.ready) return sw_render_display(out, pitch, x, y, w, h);
    constexpr int WIDTH = VRAM_WIDTH, HEIGHT = VRAM_HEIGHT;
    if (w <= 0 || h <= 0 || w > WIDTH || h > HEIGHT) return 0;
    x &= WIDTH - 1;
    y &= HEIGHT - 1;
    // In up to four parts, where it goes on at VRAM's other edges.
    const size_t stride = pitch / sizeof(u32), s = size_t(g_vk.scale);
    u32 written = 0;
    for (int top = 0, rows; top < h; top += rows) {
        const int from_y = (y + top) & (HEIGHT - 1);
        rows = std::min(h - top, HEIGHT - from_y);
        for (int left = 0, columns; left < w; left += columns) {
            const int from_x = (x + left) & (WIDTH - 1);
            columns = std::min(w - left, WIDTH - from_x);
            written += read_surface(g_targets.vram, {from_x, from_y, from_x + columns - 1, from_y + rows - 1},
                                    out + size_t(top) * s * stride + size_t(left) * s, stride);
        }
    }
    return written;
}

u32 vkb_render_wide_display(u32* out, u32 pitch, int key, int y, int h) {
    Surface* surface = g_vk.ready ? wide_surface_of(key) : nullptr;
    if (!surface) return 0;
    const Rect rows = Rect{0, y, surface->columns - 1, y + h - 1}.clipped({0, 0, surface->columns - 1, int(VRAM_HEIGHT) - 1});
    return rows.empty() ? 0 : read_surface(*surface, rows, out, pitch / sizeof(u32));
}
