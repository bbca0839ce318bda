// Applies the disc speed that mods have set (plugin_api.h).
#pragma once

void psx_mod_apply_disc_speed(); // call again once the drive has power and a disc
