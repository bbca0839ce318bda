// Limits how far the game draws. Right before the instructions that game.toml lists, a register is clamped to an upper limit. A
// mod turns this on.
#pragma once

#include "runtime/include/plugin_api.h"

struct DrawDistanceSite {
    u32 address;
    u32 instruction; // word that must be at the address; otherwise the site does nothing
    u32 reg;         // number of the register to clamp, 1 to 31
    i32 limit;
};

// Replaces all sites. At most 256 are kept. Returns how many there are now.
int psx_draw_distance_set_clamp_sites(const DrawDistanceSite* sites, i32 count);
// Turns the clamp on or off. Returns false if there are no sites.
bool psx_draw_distance_enable_clamp(bool on);
