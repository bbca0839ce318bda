// The Vulkan renderer: surfaces wider than the console's picture, one for each display buffer.
#include "runtime/vulkan/vk_local.h"

#include "runtime/render/software.h"
#include "runtime/render/wide_rules.h"
#include "runtime/vulkan/vk_backend.h"

static struct {
    int width, margin; // native pixels; width 0: off
    struct {
        Surface surface;
        int base;
        bool used;
    } slots[4];
    int current = -1, current_base;
    int view_shift, view_pad_left, view_pad_right;
} s_wide;

int wide_width() { return s_wide.width; }
int wide_margin() { return s_wide.margin; }

void wide_free_all() {
    if (g_vk.device) vk_submit_and_wait();
    for (auto& slot : s_wide.slots) {
        if (slot.used) destroy_surface(slot.surface);
        slot.used = false;
    }
    s_wide.current = -1;
}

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
        return i;
    }
    return -1;
}

WideTarget wide_target() {
    if (s_wide.current < 0) return {};
    const int right = s_wide.width - std::max(s_wide.view_pad_right, 0) - 1, inner = s_wide.width - 2 * s_wide.margin;
    return {&s_wide.slots[s_wide.current].surface,
            s_wide.view_shift + s_wide.margin - s_wide.current_base,
            {std::max(s_wide.view_pad_left, 0), g_vkdraw.area.y0, right, g_vkdraw.area.y1},
            wide_backdrop_stretch(s_wide.width, inner) - 1,
            float(s_wide.current_base) + float(inner) / 2};
}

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
    if (!enabled) shift = pad_left = pad_right = 0;
    if (shift == s_wide.view_shift && pad_left == s_wide.view_pad_left && pad_right == s_wide.view_pad_right) return;
    flush_batches();
    s_wide.view_shift = shift;
    s_wide.view_pad_left = pad_left;
    s_wide.view_pad_right = pad_right;
}

void* vkb_wide_set_target(int base_x) {
    if (s_wide.current < 0 || s_wide.slots[s_wide.current].base != base_x) {
        flush_batches();
        s_wide.current = wide_surf_for(base_x);
    }
    s_wide.current_base = base_x;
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
