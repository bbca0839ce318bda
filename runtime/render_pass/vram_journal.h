// Which parts of VRAM a render pass may write to, because they have been saved.
#pragma once

// Whether a pass may change a rectangle of VRAM; KEEP_FIRST: only after saving it.
enum VramWrite { VRAM_WRITE_ALLOWED, VRAM_WRITE_KEEP_FIRST, VRAM_WRITE_REFUSED };

struct PassRect {
    int x, y, w, h;
    bool contains(const PassRect& r) const { return r.x >= x && r.y >= y && r.x + r.w <= x + w && r.y + r.h <= y + h; }
};

// `kept`: rectangles that have been saved. Clips `rect` to VRAM. If `rect` has to be saved first, and there is room for only
// one more, it becomes all of VRAM.
VramWrite render_pass_vram_policy(const PassRect* kept, int count, int room, PassRect* rect);
