// Lets mods change immediate operands of the game's instructions. The title lists these instructions in groups, with the values
// that are possible for each one ([[mod_immediate.sites]] in game.toml). A plugin then selects a value for a group. The
// instructions in memory aren't changed.
#pragma once

#include "runtime/include/plugin_api.h"

constexpr u32 IMMEDIATE_GROUPS = 64;

// --- Start-up ---
namespace PSXTovelV4 {
struct ModImmediateSite;
}
// Sets the title's instructions. Leaves out invalid ones, and returns the number of those that are kept.
int psx_mod_immediate_set_sites(const PSXTovelV4::ModImmediateSite* sites, int count);
void psx_mod_immediate_reset(); // restores the game's own values
void psx_mod_immediate_begin_activation();
void psx_mod_immediate_end_activation(); // puts the selected values into effect
// Returns the instruction to run in place of `word`.
u32 psx_mod_immediate_patch(u32 address, u32 word);
