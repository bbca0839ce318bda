// Textures that mods bring, drawn through the game's own drawing lists: a bank is a picture of up to a texture page's four
// times four, and a shaded textured triangle in memory from here names it in the two bytes that the console ignores
// (the top ones of the second and third colour). Only OpenGL can show them.
#pragma once

#include "common/types.h"

// --- For plugins; 0: refused ---
bool psx_mod_texture_banks_supported(); // by the renderer, as it is set now
// Banks 1 to 65535, up to 1024 by 512 pixels as VRAM has them. A bank never changes; the same again is fine.
int psx_mod_define_texture_bank(u32 bank, u32 width, u32 height, const u16* pixels);
void psx_mod_set_texture_bank_resolver(void (*resolver)(u32 bank)); // defines what is missing; null removes
void psx_mod_set_texture_bank_batching(int on);                     // triangles may be drawn together
// Guest memory for such triangles, at most 16 times. Behind the nine words there may be places with a fraction:
// 0x48545031, three perspective weights (above 0, up to 1), and x and y of each corner, all floats.
u32 psx_mod_alloc_texture_packet_memory(u32 size, u32 alignment);

// --- For the picture chip and its renderers ---
extern bool g_mod_texture_packets; // there is such memory
u32 mod_texture_packet_bank(u32 address, const u32* packet); // 0: it names none
bool mod_texture_packet_precision(u32 address, float weights[3], float corners[6]);
const u16* mod_texture_bank_pixels(u32 bank, int* width, int* height); // null: there is no such bank
bool mod_texture_bank_batchable(u32 bank, int mask_check, u32 blend);
void mod_texture_banks_reset(); // start-up: no resolver, no batching
