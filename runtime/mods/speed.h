// How fast discs are read, as mods want it (plugin_api.h).
#pragma once

void psx_mod_apply_disc_speed(); // call again when the drive has got its power or its disc
