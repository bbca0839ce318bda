// Reads the Vulkan renderer's pictures back at full resolution, for the host. The guest never needs them.
#include "runtime/vulkan/vk_local.h"

#include "runtime/render/software.h"
#include "runtime/vulkan/vk_backend.h"

// Copies an area of the surface to `out` as 0xFFRRGGBB. The area must be inside the surface. The rows of `out` are `stride`
// pixels apart. Returns the number of pixels, or 0 if there is no memory for the copy.
static u32 read_surface(Surface& surface, const VramRect& area, u32* out, size_t stride) {
    const u32 s = u32(g_vk.scale), w = u32(area.width()) * s, h = u32(area.height()) * s;
    vk_flush_cpu_upload();
    flush_batches();
    const Staging copy = make_staging(VkDeviceSize(w) * h * 4);
    if (!copy.map) return 0;
    VkBufferImageCopy region = {};
    region.bufferOffset = copy.offset;
    region.imageSubresource = {VK_IMAGE_ASPECT_COLOR_BIT, 0, 0, 1};
    region.imageOffset = {i32(u32(area.x0) * s), i32(u32(area.y0) * s), 0};
    region.imageExtent = {w, h, 1};
    img_to(surface.color, VK_IMAGE_LAYOUT_TRANSFER_SRC_OPTIMAL);
    p_vkCmdCopyImageToBuffer(vk_commands(), surface.color.image, surface.color.layout, copy.buffer, 1, &region);
    vk_submit_and_wait();
    const u32* from = static_cast<const u32*>(copy.map); // red is in the lowest byte
    // With accurate blending, the low 3 bits of each color are 0. The high 3 bits are copied there, so that white is white.
    const u32 spread = g_vkdraw.accurate ? 0x070707 : 0;
    for (u32 y = 0; y < h; y++, out += stride)
        for (u32 x = 0; x < w; x++, from++) {
            const u32 pixel = (*from & 0xFF) << 16 | (*from & 0xFF00) | (*from >> 16 & 0xFF);
            out[x] = 0xFF000000 | pixel | (pixel >> 5 & spread);
        }
    return w * h;
}

u32 vkb_render_display_hires(u32* out, u32 pitch, int x, int y, int w, int h) {
    if (!g_vk.ready) return sw_render_display(out, pitch, x, y, w, h);
    if (w <= 0 || h <= 0 || w > VRAM_W || h > VRAM_H) return 0;
    const size_t stride = pitch / sizeof(u32), s = size_t(g_vk.scale);
    u32 written = 0;
    each_part(x, y, w, h, [&](const VramRect& part) {
        const size_t to_x = size_t((part.x0 - x) & (VRAM_W - 1)) * s, to_y = size_t((part.y0 - y) & (VRAM_H - 1)) * s;
        written += read_surface(g_vktargets.vram, part, out + to_y * stride + to_x, stride);
    });
    return written;
}

u32 vkb_render_wide_display(u32* out, u32 pitch, int key, int y, int h) {
    Surface* surface = g_vk.ready ? wide_surface_of(key) : nullptr;
    if (!surface || pitch != u32(surface->columns * g_vk.scale) * sizeof(u32)) return 0;
    const VramRect rows = vram_rect(0, y, surface->columns, h).clipped(vram_rect(0, 0, surface->columns, VRAM_H));
    if (!rows.valid()) return 0;
    vk_flush_cpu_upload();
    flush_batches();
    return read_surface(*wide_picture(key, rows.y0, rows.height()), rows, out, pitch / sizeof(u32));
}
