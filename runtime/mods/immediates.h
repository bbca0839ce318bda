// Immediate operands in the game's instructions that mods may choose. The title lists the instructions in groups, each with its
// possible values ([[mod_immediate.sites]] in game.toml); a plugin selects a value for each group. Memory isn't changed.
#pragma once

#include "runtime/include/plugin_api.h"

constexpr u32 IMMEDIATE_GROUPS = 64;

// --- Start-up ---
namespace PSXTovelV4 {
struct ModImmediateSite;
}
// Leaves out invalid sites, and returns the number of those that are kept.
int psx_mod_immediate_set_sites(const PSXTovelV4::ModImmediateSite* sites, int count);
int psx_mod_immediate_site_count();
void psx_mod_immediate_reset(); // back to the game's own values
void psx_mod_immediate_begin_activation();
void psx_mod_immediate_end_activation(); // the selection takes effect
// The instruction to run in place of `word`.
u32 psx_mod_immediate_patch(u32 address, u32 word);
