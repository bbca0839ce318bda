// The Vulkan renderer: how the console's video memory reaches the card. The software renderer's copy is the truth; the card
// holds its words for textures, and the picture at the internal resolution.
#include "runtime/vulkan/vk_local.h"

#include "runtime/render/software.h"

#include <array>
#include <utility>

static u16* s_vram;
static std::vector<Rect> s_uploads; // changed without drawing

// Drawn, and not yet among the words for textures: a box for each texture page, or a texture and a picture drawn far from each
// other would send all that lies between them.
constexpr int PAGE_WIDTH = 64, PAGE_HEIGHT = 256, PAGES_A_ROW = VRAM_WIDTH / PAGE_WIDTH;
using PageBoxes = std::array<Rect, size_t(PAGES_A_ROW) * 2>;
static PageBoxes s_raw_behind = [] {
    PageBoxes boxes;
    boxes.fill(NOWHERE);
    return boxes;
}();

void vk_vram_init(u16* vram) { s_vram = vram; }

// --- What has to go up ---

void up_add(Rect r) {
    r = r.clipped(ALL_OF_VRAM);
    if (r.empty()) return;
    for (Rect& known : s_uploads) {
        if (known.contains(r)) return;
        const bool same_rows = known.y0 == r.y0 && known.y1 == r.y1, same_columns = known.x0 == r.x0 && known.x1 == r.x1;
        const bool beside = r.x0 <= known.x1 + 1 && r.x1 >= known.x0 - 1, below = r.y0 <= known.y1 + 1 && r.y1 >= known.y0 - 1;
        if (!r.contains(known) && !(same_rows && beside) && !(same_columns && below)) continue;
        known = known.with(r);
        return;
    }
    constexpr size_t MOST = 64;
    if (s_uploads.size() == MOST) {
        if (g_vk.ready) {
            vk_flush_cpu_upload();
        } else {
            for (const Rect& known : s_uploads) r = r.with(known);
            s_uploads.clear();
        }
    }
    s_uploads.push_back(r);
}

void up_add_transfer(int x, int y, int w, int h) {
    if (w <= 0 || h <= 0) return;
    x &= VRAM_WIDTH - 1, y &= VRAM_HEIGHT - 1;
    const int right = x + std::min(w, int(VRAM_WIDTH)), bottom = y + std::min(h, int(VRAM_HEIGHT));
    const Rect columns[] = {{x, 0, std::min(right, int(VRAM_WIDTH)) - 1, 0}, {0, 0, right - int(VRAM_WIDTH) - 1, 0}};
    const Rect rows[] = {{0, y, 0, std::min(bottom, int(VRAM_HEIGHT)) - 1}, {0, 0, 0, bottom - int(VRAM_HEIGHT) - 1}};
    for (const Rect& row : rows)
        for (const Rect& column : columns) up_add({column.x0, row.y0, column.x1, row.y1});
}

// --- Going up ---

static VkBufferImageCopy region_of(const Rect& r, VkDeviceSize offset) {
    VkBufferImageCopy region = {};
    region.bufferOffset = offset;
    region.imageSubresource = {VK_IMAGE_ASPECT_COLOR_BIT, 0, 0, 1};
    region.imageOffset = {r.x0, r.y0, 0};
    region.imageExtent = {u32(r.w()), u32(r.h()), 1};
    return region;
}

static void send(VulkanImage& image, VulkanBuffer& from, const std::vector<VkBufferImageCopy>& regions) {
    img_to(image, VK_IMAGE_LAYOUT_TRANSFER_DST_OPTIMAL);
    p_vkCmdCopyBufferToImage(vk_commands(), from.buffer, image.image, image.layout, u32(regions.size()), regions.data());
    img_to(image, VK_IMAGE_LAYOUT_SHADER_READ_ONLY_OPTIMAL);
}

// Each rectangle begins at an even pixel: copies have to be aligned to four bytes.
static size_t pixels_of(const Rect& r) { return (size_t(r.w()) * size_t(r.h()) + 1) & ~size_t(1); }

static bool send_words(const std::vector<Rect>& rects) {
    size_t total = 0, at = 0;
    for (const Rect& r : rects) total += pixels_of(r);
    vk_commands(); // staging belongs to the frame that is being recorded
    VulkanBuffer* staging = make_staging(total * 2);
    if (!staging) return false;
    std::vector<VkBufferImageCopy> regions;
    for (const Rect& r : rects) {
        u16* to = static_cast<u16*>(staging->map) + at;
        for (int y = r.y0; y <= r.y1; y++, to += r.w()) std::copy_n(s_vram + size_t(y) * VRAM_WIDTH + r.x0, r.w(), to);
        regions.push_back(region_of(r, at * 2));
        at += pixels_of(r);
    }
    send(g_targets.raw, *staging, regions);
    return true;
}

static u32 as_color(u16 word) {
    const auto channel = [&](int shift) {
        const u32 c = word >> shift & 31u;
        return c << 3 | c >> 2;
    };
    return channel(0) | channel(5) << 8 | channel(10) << 16 | (word & 0x8000 ? 0xFF000000 : 0);
}

static bool send_colors(const std::vector<Rect>& rects) {
    size_t total = 0, at = 0;
    for (const Rect& r : rects) total += pixels_of(r);
    VulkanBuffer* staging = make_staging(total * 4);
    if (!staging) return false;
    std::vector<VkBufferImageCopy> regions;
    for (const Rect& r : rects) {
        u32* to = static_cast<u32*>(staging->map) + at;
        for (int y = r.y0; y <= r.y1; y++) {
            const u16* from = s_vram + size_t(y) * VRAM_WIDTH + r.x0;
            for (int x = 0; x < r.w(); x++) *to++ = as_color(from[x]);
        }
        regions.push_back(region_of(r, at * 4));
        at += pixels_of(r);
    }
    send(g_targets.upload, *staging, regions);
    return true;
}

void draw_blit(VkDescriptorSet image, DrawPush push, bool only_mask) {
    const VkCommandBuffer cb = vk_commands();
    p_vkCmdBindDescriptorSets(cb, VK_PIPELINE_BIND_POINT_GRAPHICS, g_targets.draw_layout, 0, 1, &image, 0, nullptr);
    p_vkCmdBindPipeline(cb, VK_PIPELINE_BIND_POINT_GRAPHICS, get_pipeline(DRAW_BLIT, 0, MASK_WRITE, only_mask));
    for (u32 mask = 0; mask < 2; mask++) {
        push.pass = int(mask) + 1;
        p_vkCmdSetStencilReference(cb, VK_STENCIL_FACE_FRONT_AND_BACK, mask);
        p_vkCmdPushConstants(cb, g_targets.draw_layout, VK_SHADER_STAGE_VERTEX_BIT | VK_SHADER_STAGE_FRAGMENT_BIT, 0,
                             sizeof push, &push);
        p_vkCmdDraw(cb, 6, 1, 0, 0);
        g_vk.perf.blit++;
    }
}

void vk_flush_cpu_upload() {
    if (s_uploads.empty() || !g_vk.ready || !s_vram) return;
    std::vector<Rect> rects;
    rects.swap(s_uploads);
    flush_batches(); // what was drawn earlier lies below
    constexpr size_t MOST_STAGING = 256;
    if (vk_frame().staging.size() >= MOST_STAGING) vk_submit_and_wait(); // a guest may upload for long and show nothing
    g_vk.perf.upload++;
    if (!send_words(rects) || !send_colors(rects)) return;
    for (const Rect& r : rects) {
        begin_surface(g_targets.vram, r);
        DrawPush push = {};
        push.half_width = VRAM_WIDTH / 2;
        const i32 box[4] = {r.x0, r.y0, r.x1 + 1, r.y1 + 1};
        std::copy_n(box, 4, push.box);
        push.window[0] = g_vk.scale;
        draw_blit(g_targets.upload_set, push, false);
        end_surface();
    }
}

// --- What was drawn is a texture now ---

// Each texture page that the rectangle touches: its box, and its place.
template <typename F> static void each_page(const Rect& rect, F visit) {
    const Rect r = rect.clipped(ALL_OF_VRAM);
    if (r.empty()) return;
    for (int row = r.y0 / PAGE_HEIGHT; row <= r.y1 / PAGE_HEIGHT; row++)
        for (int column = r.x0 / PAGE_WIDTH; column <= r.x1 / PAGE_WIDTH; column++) {
            const int x = column * PAGE_WIDTH, y = row * PAGE_HEIGHT;
            visit(s_raw_behind[size_t(row * PAGES_A_ROW + column)], Rect{x, y, x + PAGE_WIDTH - 1, y + PAGE_HEIGHT - 1});
        }
}

void note_drawn(const Rect& rect) {
    each_page(rect, [&](Rect& behind, const Rect& page) { behind = behind.with(rect.clipped(page)); });
}

void refresh_textures(const Rect& needed) {
    std::vector<Rect> boxes;
    each_page(needed, [&](Rect& behind, const Rect&) {
        if (behind.meets(needed)) boxes.push_back(std::exchange(behind, NOWHERE));
    });
    if (boxes.empty()) return;
    flush_batches();
    g_vk.perf.pack++;
    if (send_words(boxes)) return;
    for (const Rect& box : boxes) note_drawn(box);
}

void refresh_mask_stencil(Surface& surface) {
    if (!surface.mask_behind) return;
    surface.mask_behind = false;
    VulkanImage& copy = g_targets.scratch;
    img_to(surface.color, VK_IMAGE_LAYOUT_TRANSFER_SRC_OPTIMAL);
    img_to(copy, VK_IMAGE_LAYOUT_TRANSFER_DST_OPTIMAL);
    VkImageCopy region = {};
    region.srcSubresource = region.dstSubresource = {VK_IMAGE_ASPECT_COLOR_BIT, 0, 0, 1};
    region.extent = {u32(surface.columns * g_vk.scale), VRAM_HEIGHT * u32(g_vk.scale), 1};
    p_vkCmdCopyImage(vk_commands(), surface.color.image, surface.color.layout, copy.image, copy.layout, 1, &region);
    img_to(copy, VK_IMAGE_LAYOUT_SHADER_READ_ONLY_OPTIMAL);
    begin_surface(surface, {0, 0, surface.columns - 1, int(VRAM_HEIGHT) - 1});
    DrawPush push = {};
    push.half_width = float(surface.columns) / 2;
    push.box[2] = surface.columns;
    push.box[3] = VRAM_HEIGHT;
    push.window[0] = 1;
    draw_blit(g_targets.scratch_set, push, true);
    end_surface();
}

// --- The table's operations ---

void vkb_vram_write(int x, int y, u16 value) {
    sw_vram_write(x, y, value);
    up_add_transfer(x, y, 1, 1);
}

void vkb_vram_transfer_in(int x, int y, int w, int h, const u16* src) {
    sw_vram_transfer_in(x, y, w, h, src);
    up_add_transfer(x, y, w, h);
}

void vkb_fill_rect(int x, int y, int w, int h, u16 color) {
    const Rect r = Rect{x, y, x + w - 1, y + h - 1}.clipped(ALL_OF_VRAM);
    if (g_vk.ready && !r.empty() && x + w <= int(VRAM_WIDTH) && y + h <= int(VRAM_HEIGHT)) {
        vk_flush_cpu_upload();
        flush_batches();
        begin_surface(g_targets.vram, r);
        const u32 c = as_color(color & 0x7FFF);
        VkClearAttachment clear[2] = {};
        clear[0].aspectMask = VK_IMAGE_ASPECT_COLOR_BIT;
        for (int i = 0; i < 3; i++) clear[0].clearValue.color.float32[i] = float(c >> 8 * i & 255) / 255;
        clear[1].aspectMask = VK_IMAGE_ASPECT_STENCIL_BIT;
        const u32 s = u32(g_vk.scale);
        const VkClearRect where = {{{i32(u32(r.x0) * s), i32(u32(r.y0) * s)}, {u32(r.w()) * s, u32(r.h()) * s}}, 0, 1};
        p_vkCmdClearAttachments(vk_commands(), 2, clear, 1, &where);
        end_surface();
        note_drawn(r);
        return sw_fill_rect(x, y, w, h, color);
    }
    sw_fill_rect(x, y, w, h, color);
    up_add_transfer(x, y, w, h);
}

// Copies inside VRAM keep the resolution they were drawn at.
void vkb_copy_rect(int sx, int sy, int dx, int dy, int w, int h) {
    const Rect from = {sx, sy, sx + w - 1, sy + h - 1}, to = {dx, dy, dx + w - 1, dy + h - 1};
    const bool simple = g_vk.ready && !from.empty() && ALL_OF_VRAM.contains(from) && ALL_OF_VRAM.contains(to) &&
                        !from.meets(to) && // the console copies row by row, over what it still has to read
                        !g_vkdraw.mask_set && !g_vkdraw.mask_check;
    if (simple) {
        vk_flush_cpu_upload();
        flush_batches();
        g_vk.perf.copy++;
        const i32 s = g_vk.scale;
        VulkanImage &picture = g_targets.vram.color, &copy = g_targets.scratch;
        VkImageCopy region = {};
        region.srcSubresource = region.dstSubresource = {VK_IMAGE_ASPECT_COLOR_BIT, 0, 0, 1};
        region.srcOffset = {sx * s, sy * s, 0};
        region.dstOffset = {dx * s, dy * s, 0};
        region.extent = {u32(w * s), u32(h * s), 1};
        img_to(picture, VK_IMAGE_LAYOUT_TRANSFER_SRC_OPTIMAL);
        img_to(copy, VK_IMAGE_LAYOUT_TRANSFER_DST_OPTIMAL);
        p_vkCmdCopyImage(vk_commands(), picture.image, picture.layout, copy.image, copy.layout, 1, &region);
        img_to(copy, VK_IMAGE_LAYOUT_TRANSFER_SRC_OPTIMAL);
        img_to(picture, VK_IMAGE_LAYOUT_TRANSFER_DST_OPTIMAL);
        region.srcOffset = region.dstOffset;
        p_vkCmdCopyImage(vk_commands(), copy.image, copy.layout, picture.image, picture.layout, 1, &region);
        g_targets.vram.mask_behind = true;
        note_drawn(to);
    }
    sw_copy_rect(sx, sy, dx, dy, w, h);
    if (!simple) up_add_transfer(dx, dy, w, h);
}
