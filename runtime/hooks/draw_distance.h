// Bounds a value that the game computes for how far it draws: at the instructions that game.toml names, a
// register is lowered to a limit right before the instruction runs. A mod switches it on.
#pragma once

#include "runtime/include/plugin_api.h"

struct DrawDistanceSite {
    u32 address;
    u32 instruction; // that must stand there, else nothing is done
    u32 reg;         // 1 to 31
    i32 limit;
};

// Replaces all sites; at most 256 are kept. Returns how many.
int psx_draw_distance_set_clamp_sites(const DrawDistanceSite* sites, i32 count);
