// Textures supplied by mods (plugin_pictures.h), as the GPU and its renderers use them.
#pragma once

#include "common/types.h"

// Set once a mod has allocated memory for texture packets.
extern bool g_mod_texture_packets;
// Returns the bank that the packet names, or 0.
u32 mod_texture_packet_bank(u32 address, const u32* packet);
bool mod_texture_packet_precision(u32 address, float weights[3], float corners[6]);
// Returns the bank's pixels, or null if there is no such bank.
const u16* mod_texture_bank_pixels(u32 bank, int* width, int* height);
bool mod_texture_bank_batchable(u32 bank, int mask_check, u32 blend);
void mod_texture_banks_reset(); // removes the resolver and turns off batching
