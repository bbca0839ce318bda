// Numbers in the game's own instructions that mods may choose. The title lists the instructions in groups, each with the
// values that it can take ([[mod_immediate.sites]] in game.toml); a plugin chooses for each group. The game's code in
// memory stays as it is.
#pragma once

#include "runtime/include/plugin_api.h"

constexpr u32 IMMEDIATE_GROUPS = 64;

// --- Start-up ---
namespace PSXTovelV4 {
struct ModImmediateSite;
}
// Returns how many are kept.
int psx_mod_immediate_set_sites(const PSXTovelV4::ModImmediateSite* sites, int count);
int psx_mod_immediate_site_count();
void psx_mod_immediate_reset(); // everything is the game's own again
void psx_mod_immediate_begin_activation();
void psx_mod_immediate_end_activation(); // the choice is in force
// The instruction to run in place of `word`.
u32 psx_mod_immediate_patch(u32 address, u32 word);
