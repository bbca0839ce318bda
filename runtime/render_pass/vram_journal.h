// Decides which parts of VRAM a render pass may write to. They have to be saved first.
#pragma once

// Whether a pass may change a rectangle of VRAM. KEEP_FIRST means that the rectangle has to be saved first.
enum VramWrite { VRAM_WRITE_ALLOWED, VRAM_WRITE_KEEP_FIRST, VRAM_WRITE_REFUSED };

struct PassRect {
    int x, y, w, h;
    bool contains(const PassRect& r) const { return r.x >= x && r.y >= y && r.x + r.w <= x + w && r.y + r.h <= y + h; }
};

// Clips `rect` to VRAM, and returns whether a pass may change it. `kept` lists the `count` rectangles that have been saved, out
// of at most `room`. If `rect` has to be saved and takes up the last place, it is enlarged to all of VRAM.
VramWrite render_pass_vram_policy(const PassRect* kept, int count, int room, PassRect* rect);
