// What of VRAM was kept before a render pass, and what may be written for that.
#pragma once

// Whether a pass may change a rectangle of VRAM: pixels, corners not included in x + w and y + h.
enum VramWrite { VRAM_WRITE_ALLOWED, VRAM_WRITE_KEEP_FIRST, VRAM_WRITE_REFUSED };

struct PassRect {
    int x, y, w, h;
    bool contains(const PassRect& r) const { return r.x >= x && r.y >= y && r.x + r.w <= x + w && r.y + r.h <= y + h; }
};

// `kept`: rectangles that will be put back. Clips `rect` to VRAM; when it has to be kept first and there is room for
// one more only, it becomes all of VRAM.
VramWrite render_pass_vram_policy(const PassRect* kept, int count, int room, PassRect* rect);
