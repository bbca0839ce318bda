// Limits how far the game draws: right before the instructions that game.toml lists, a register is clamped to an
// upper limit. A mod turns this on.
#pragma once

#include "runtime/include/plugin_api.h"

struct DrawDistanceSite {
    u32 address;
    u32 instruction; // that must be there, otherwise nothing is done
    u32 reg;         // 1 to 31
    i32 limit;
};

// Replaces all sites; at most 256 are kept. Returns how many.
int psx_draw_distance_set_clamp_sites(const DrawDistanceSite* sites, i32 count);
