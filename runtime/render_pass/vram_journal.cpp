#include "runtime/render_pass/vram_journal.h"

#include "runtime/gpu/gpu.h"

#include <algorithm>

VramWrite render_pass_vram_policy(const PassRect* kept, int count, int room, PassRect* rect) {
    const int right = std::min(rect->x + rect->w, VRAM_W), bottom = std::min(rect->y + rect->h, VRAM_H);
    const int x = std::max(rect->x, 0), y = std::max(rect->y, 0);
    *rect = {x, y, right - x, bottom - y};
    if (rect->w <= 0 || rect->h <= 0) return VRAM_WRITE_ALLOWED;
    for (int i = 0; i < count; i++)
        if (kept[i].contains(*rect)) return VRAM_WRITE_ALLOWED;
    if (count >= room) return VRAM_WRITE_REFUSED;
    if (count == room - 1) *rect = {0, 0, VRAM_W, VRAM_H};
    return VRAM_WRITE_KEEP_FIRST;
}
