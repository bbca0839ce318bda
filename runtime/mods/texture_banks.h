// Textures supplied by mods (plugin_pictures.h), for the GPU and its renderers.
#pragma once

#include "common/types.h"

extern bool g_mod_texture_packets;                           // a mod has allocated memory for texture packets
u32 mod_texture_packet_bank(u32 address, const u32* packet); // 0: it names none
bool mod_texture_packet_precision(u32 address, float weights[3], float corners[6]);
const u16* mod_texture_bank_pixels(u32 bank, int* width, int* height); // null: there is no such bank
bool mod_texture_bank_batchable(u32 bank, int mask_check, u32 blend);
void mod_texture_banks_reset(); // back to no resolver and no batching
