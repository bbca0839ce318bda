// The wide surfaces of the Vulkan renderer. They are wider than the console's picture. Display buffers that begin in the same
// column of VRAM share a surface.
#include "runtime/vulkan/vk_local.h"

#include "runtime/render/software.h"
#include "runtime/render/wide_rules.h"
#include "runtime/vulkan/vk_backend.h"

#include <utility>

static struct : WideLayout {
    struct {
        Surface surface;
        int base;
        bool used;
    } slots[4];
    int current = -1;
    bool showed_vram; // result of shows_vram() at the last call of vkb_wide_set_target
} s_wide;

int wide_width() { return s_wide.width; }
int wide_margin() { return s_wide.margin; }
static bool shows_vram() { return s_wide.shows_vram(g_wide_rules); }

void wide_free_all() {
    if (g_vk.device) vk_submit_and_wait();
    for (auto& slot : s_wide.slots) {
        if (slot.used) destroy_surface(slot.surface);
        slot.used = false;
    }
    s_wide.current = -1;
}

// --- The middle ---

// Copies rectangles of VRAM's picture into a wide one.
static void copy_vram(Surface& surface, int key, const std::vector<VramRect>& rects) {
    VulkanImage &from = g_vktargets.vram.color, &to = surface.color;
    const i32 s = g_vk.scale;
    std::vector<VkImageCopy> regions;
    VramRect brought;
    for (const VramRect& rect : rects)
        s_wide.at(key).each_piece(rect, [&](const VramRect& part, int column) {
            VkImageCopy& region = regions.emplace_back();
            region.srcSubresource = region.dstSubresource = {VK_IMAGE_ASPECT_COLOR_BIT, 0, 0, 1};
            region.srcOffset = {part.x0 * s, part.y0 * s, 0};
            region.dstOffset = {column * s, part.y0 * s, 0};
            region.extent = {u32(part.width() * s), u32(part.height() * s), 1};
            brought.add(vram_rect(column, part.y0, part.width(), part.height()));
        });
    if (regions.empty()) return;
    img_to(from, VK_IMAGE_LAYOUT_TRANSFER_SRC_OPTIMAL);
    img_to(to, VK_IMAGE_LAYOUT_TRANSFER_DST_OPTIMAL);
    p_vkCmdCopyImage(vk_commands(), from.image, from.layout, to.image, to.layout, u32(regions.size()), regions.data());
    // This must come last, because vk_commands() has drawn pending batches with the old value.
    surface.mask_outdated.add(brought);
}

void vk_wide_update(const std::vector<VramRect>& rects) {
    if (shows_vram()) return;
    for (auto& slot : s_wide.slots)
        if (slot.used) copy_vram(slot.surface, slot.base, rects);
}

VramRect vk_wide_drawn_over(const VramRect& box) {
    const VramRect& area = g_vkdraw.area;
    return s_wide.current < 0 ? box.clipped(area) : s_wide.drawn_over(box, area, g_wide_rules);
}

Surface* wide_picture(int base_x, int y, int h) {
    Surface* surface = wide_surface_of(base_x);
    if (surface && shows_vram()) copy_vram(*surface, base_x, {vram_rect(0, y, VRAM_W, h)});
    return surface;
}

// --- Surfaces ---

Surface* wide_surface_of(int base_x) {
    for (auto& slot : s_wide.slots)
        if (slot.used && slot.base == base_x) return &slot.surface;
    return nullptr;
}

static int wide_surf_for(int base_x) {
    if (s_wide.width <= 0 || !g_vk.ready) return -1;
    for (int i = 0; i < 4; i++)
        if (s_wide.slots[i].used && s_wide.slots[i].base == base_x) return i;
    for (int i = 0; i < 4; i++) {
        auto& slot = s_wide.slots[i];
        if (slot.used) continue;
        if (!make_surface(&slot.surface, s_wide.width)) {
            destroy_surface(slot.surface);
            return -1;
        }
        slot.base = base_x;
        slot.used = true;
        if (!shows_vram()) {
            vk_flush_cpu_upload();
            flush_batches();
            copy_vram(slot.surface, base_x, {ALL_VRAM});
        }
        return i;
    }
    return -1;
}

WideTarget wide_target() {
    if (s_wide.current < 0) return {};
    return {&s_wide.slots[s_wide.current].surface, s_wide.offset(), s_wide.drawn(g_vkdraw.area),
            s_wide.stretch(g_wide_rules) - 1, s_wide.middle()};
}

bool vk_wide_covered_by(int x, int w) { return s_wide.current >= 0 && s_wide.covered_by(x, w, g_wide_rules); }

void vkb_wide_configure(int width, int margin) {
    sw_wide_configure(width, margin);
    width = std::clamp(width, 0, VRAM_W);
    if (!g_vk.ready || (width == s_wide.width && margin == s_wide.margin)) return;
    flush_batches();
    if (width != s_wide.width) wide_free_all();
    s_wide.width = width;
    s_wide.margin = width ? margin : 0;
}

void vkb_wide_set_view(int enabled, int shift, int pad_left, int pad_right) {
    sw_wide_set_view(enabled, shift, pad_left, pad_right);
    const WideView view = wide_view(enabled, shift, pad_left, pad_right);
    if (s_wide.view == view) return;
    flush_batches();
    vk_flush_cpu_upload();
    s_wide.view = view;
}

void* vkb_wide_set_target(int base_x) {
    if (std::exchange(s_wide.showed_vram, shows_vram()) && !s_wide.showed_vram && g_vk.ready) {
        vk_flush_cpu_upload();
        flush_batches();
        vk_wide_update({ALL_VRAM}); // the middle is drawn separately from now on, and starts as a copy of VRAM
    }
    if (s_wide.current < 0 || s_wide.slots[s_wide.current].base != base_x) {
        flush_batches();
        s_wide.current = wide_surf_for(base_x);
    }
    s_wide.key = base_x;
    return s_wide.current < 0 ? nullptr : &s_wide.slots[s_wide.current];
}

void vkb_wide_disable_target() {
    if (s_wide.current >= 0) flush_batches();
    s_wide.current = -1;
}

static void clear_columns(Surface& surface, int x, int w, int y, int h, u16 color) {
    const VramRect r = vram_rect(x, y, w, h).clipped(vram_rect(0, 0, surface.columns, VRAM_H));
    if (!r.valid()) return;
    flush_batches();
    g_vk.perf.wclr++;
    clear_surface(surface, r, color);
}

void vkb_wide_clear(int base_x, int y, int h, u16 color) {
    const int slot = wide_surf_for(base_x);
    if (slot >= 0) clear_columns(s_wide.slots[slot].surface, 0, s_wide.width, y, h, color);
}

void vkb_wide_clear_margins(int base_x, int y, int h, u16 color, int sides) {
    const int slot = wide_surf_for(base_x);
    if (slot < 0 || s_wide.margin <= 0 || 2 * s_wide.margin >= s_wide.width) return;
    if (sides & 1) clear_columns(s_wide.slots[slot].surface, 0, s_wide.margin, y, h, color);
    if (sides & 2) clear_columns(s_wide.slots[slot].surface, s_wide.width - s_wide.margin, s_wide.margin, y, h, color);
}
