// Sends the console's video memory to the graphics card. The software renderer's copy is authoritative. The card has VRAM's
// words, for textures, and the picture at the internal resolution.
#include "runtime/vulkan/vk_local.h"

#include "runtime/render/software.h"
#include "runtime/vulkan/vk_backend.h"

static u16* s_vram;
static DrawnPages s_drawn;
static PendingCopies s_copies;

void vk_vram_init(u16* vram) { s_vram = vram; }

// --- Uploading words ---

static void finish_batches() {
    constexpr size_t MOST_STAGING = 64;
    const std::vector<StagingBlock>& staged = vk_frame().staging;
    flush_batches();
    if (staged.size() >= MOST_STAGING && staged.back().used)
        vk_submit_and_wait(); // the guest may draw for a long time without showing anything
}

static bool send_words(const std::vector<VramRect>& rects, const u16* words, int down) {
    // Each rectangle begins at an even pixel, because copies have to be aligned to four bytes.
    const auto pixels_of = [](const VramRect& r) { return (size_t(r.width()) * size_t(r.height()) + 1) & ~size_t(1); };
    size_t total = 0;
    for (const VramRect& r : rects) total += pixels_of(r);
    const Staging staging = make_staging(total * 2);
    if (!staging.map) return false;
    std::vector<VkBufferImageCopy> regions;
    size_t at = 0;
    for (const VramRect& r : rects) {
        u16* to = static_cast<u16*>(staging.map) + at;
        for (int y = r.y0; y <= r.y1; y++, to += r.width()) std::copy_n(words + y * VRAM_W + r.x0, r.width(), to);
        VkBufferImageCopy& region = regions.emplace_back();
        region.bufferOffset = staging.offset + at * 2;
        region.imageSubresource = {VK_IMAGE_ASPECT_COLOR_BIT, 0, 0, 1};
        region.imageOffset = {r.x0, r.y0 + down, 0};
        region.imageExtent = {u32(r.width()), u32(r.height()), 1};
        at += pixels_of(r);
    }
    VulkanImage& raw = g_vktargets.raw;
    img_to(raw, VK_IMAGE_LAYOUT_TRANSFER_DST_OPTIMAL);
    p_vkCmdCopyBufferToImage(vk_commands(), staging.buffer, raw.image, raw.layout, u32(regions.size()), regions.data());
    img_to(raw, VK_IMAGE_LAYOUT_SHADER_READ_ONLY_OPTIMAL);
    return true;
}

// --- Updating surfaces ---

static void show_uploads(const std::vector<VramRect>& rects) {
    flush_batches();
    const u32 first = add_rects(rects);
    draw_into(g_vktargets.vram, ALL_VRAM);
    DrawPush push = push_for(g_vktargets.vram);
    for (push.pass = 1; push.pass <= 2; push.pass++) { // first pixels without the mask bit, then those with it
        use_pipeline(DRAW_WORDS, BLEND_NONE, false, push.pass == 2);
        push_draw(push, first, u32(rects.size()) * 6);
        g_vk.perf.blit++;
    }
    vk_wide_update(rects);
}

// Draws rectangle `to` from the scratch image. Its source begins `x`, `y` native pixels from the image's corner.
static void draw_scratch(Surface& surface, const VramRect& to, int x, int y, DrawPush push, PipelineKind kind,
                         bool only_mask = false) {
    draw_into(surface, to);
    const i32 box[] = {to.x0, to.y0, to.x1 + 1, to.y1 + 1};
    std::copy_n(box, 4, push.box);
    push.source_x = (x - to.x0) * g_vk.scale;
    push.source_y = (y - to.y0) * g_vk.scale;
    const auto pass = [&](int pixels, bool leaves_mask) {
        push.pass = pixels;
        use_pipeline(kind, BLEND_NONE, push.check_mask, leaves_mask, only_mask);
        push_draw(push, 0, 6);
        g_vk.perf.blit++;
    };
    if (push.set_mask) return pass(0, true);
    if (only_mask || push.check_mask) { // first pixels without the mask bit, then those with it
        pass(1, false);
        return pass(2, true);
    }
    pass(0, false);
    surface.mask_outdated.add(to);
}

static void copy_to_scratch(Surface& surface, const VramRect& from, int x, int y) {
    const i32 s = g_vk.scale;
    VulkanImage &picture = surface.color, &copy = g_vktargets.scratch;
    VkImageCopy region = {};
    region.srcSubresource = region.dstSubresource = {VK_IMAGE_ASPECT_COLOR_BIT, 0, 0, 1};
    region.srcOffset = {from.x0 * s, from.y0 * s, 0};
    region.dstOffset = {x * s, y * s, 0};
    region.extent = {u32(from.width() * s), u32(from.height() * s), 1};
    img_to(picture, VK_IMAGE_LAYOUT_TRANSFER_SRC_OPTIMAL);
    img_to(copy, VK_IMAGE_LAYOUT_TRANSFER_DST_OPTIMAL);
    p_vkCmdCopyImage(vk_commands(), picture.image, picture.layout, copy.image, copy.layout, 1, &region);
}

void refresh_mask_stencil(Surface& surface) {
    const VramRect outdated = surface.mask_outdated.clipped(vram_rect(0, 0, surface.columns, VRAM_H));
    surface.mask_outdated = {};
    if (!outdated.valid()) return;
    copy_to_scratch(surface, outdated, 0, 0);
    img_to(g_vktargets.scratch, VK_IMAGE_LAYOUT_SHADER_READ_ONLY_OPTIMAL);
    draw_scratch(surface, outdated, 0, 0, push_for(surface), DRAW_COPY, true);
}

// --- What changed ---

static bool send_uploads(const std::vector<VramRect>& rects, const u16* words, int down) {
    g_vk.perf.upload++;
    return send_words(rects, words, down);
}

CardUploads g_vk_uploads({.memory = []() -> const u16* { return g_vk.ready ? s_vram : nullptr; },
                          .shows_texels = textured_batch_waits,
                          .finish = finish_batches,
                          .send = send_uploads,
                          .show = show_uploads});

void vk_up_add(const VramRect& rect) { g_vk_uploads.add(rect); }
void vk_flush_cpu_upload() { g_vk_uploads.flush(); }

void note_drawn(const VramRect& rect) { s_drawn.add(rect); }

static void refresh_drawn(const VramRect& needed) {
    if (!s_drawn.has(needed)) return;
    finish_batches();
    g_vk.perf.pack++;
    const std::vector<VramRect> boxes = s_drawn.take(needed);
    if (send_words(boxes, s_vram, 0)) return;
    for (const VramRect& box : boxes) note_drawn(box);
}

TexelsMoved refresh_textures(const VramRect& texels, const VramRect& palette) {
    const TexelsMoved moved = g_vk_uploads.before_showing(texels, palette);
    if (!moved.texels.down) refresh_drawn(texels);
    if (!moved.palette.down) refresh_drawn(palette);
    return moved;
}

// --- The table's operations ---

void vkb_vram_transfer_in(int x, int y, int w, int h, const u16* src) {
    sw_vram_transfer_in(x, y, w, h, src);
    if (w > 0 && h > 0) each_part(x, y, w, h, vk_up_add);
}

void vkb_fill_rect(int x, int y, int w, int h, u16 color) {
    if (g_vk.ready && w > 0 && h > 0) {
        vk_flush_cpu_upload();
        flush_batches();
        each_part(x, y, w, h, [&](const VramRect& part) {
            clear_surface(g_vktargets.vram, part, color);
            note_drawn(part);
            vk_wide_update({part});
        });
    }
    sw_fill_rect(x, y, w, h, color);
}

// Makes the pending copies inside VRAM. They keep the resolution at which the source was drawn.
void vk_make_copies() {
    const std::vector<VramCopy> copies = s_copies.take();
    if (copies.empty()) return;
    Surface& surface = g_vktargets.vram;
    if (copies[0].mask_check) refresh_mask_stencil(surface);
    for (const VramCopy& c : copies)
        c.each_source([&](const VramRect& part, int x, int y) { copy_to_scratch(surface, part, c.left + x, y); });
    img_to(g_vktargets.scratch, VK_IMAGE_LAYOUT_SHADER_READ_ONLY_OPTIMAL);
    DrawPush push = push_for(surface);
    push.set_mask = copies[0].mask_set;
    push.check_mask = copies[0].mask_check;
    std::vector<VramRect> written;
    for (const VramCopy& c : copies) {
        g_vk.perf.copy++;
        push.repeat = copy_repeat(c, c.left);
        const PipelineKind kind = c.repeats() ? DRAW_REPEATED_COPY : DRAW_COPY;
        c.each_destination([&](const VramRect& part, int x, int y) {
            draw_scratch(surface, part, c.left + x, y, push, kind);
            written.push_back(part);
        });
    }
    vk_wide_update(written);
}

static void copy_on_card(const VramCopy& copy) {
    vk_flush_cpu_upload();
    flush_triangles();
    if (!s_copies.add(copy, VRAM_W)) {
        vk_make_copies();
        s_copies.add(copy, VRAM_W);
    }
    copy.each_destination([](const VramRect& part, int, int) { note_drawn(part); });
}

void vkb_copy_rect(int sx, int sy, int dx, int dy, int w, int h, GpuMaskBits mask) {
    if (g_vk.ready && w > 0 && h > 0) copy_on_card({sx, sy, dx, dy, w, h, mask.set, mask.check});
    sw_copy_rect(sx, sy, dx, dy, w, h, mask);
}
