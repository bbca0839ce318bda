// How fast discs are read and loads go by, as mods may want it. 0: refused.
#pragma once

#include "common/types.h"

// So many times the console's speed, 1 to 1024; or 0 and a number of sectors each frame, 1 to 256.
int psx_mod_set_disc_speed(u32 divisor, u32 instant);
void psx_mod_apply_disc_speed(); // once more, when the drive got its power or its disc
// Loads run so many times as fast, 0: as fast as the host can, and go on so for some frames after the load.
int psx_mod_set_load_acceleration(u32 multiplier, u32 release_frames);
