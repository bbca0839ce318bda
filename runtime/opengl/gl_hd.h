// Textures other than the console's: replacements from texture packs, and texture banks from mods.
#pragma once

#include "runtime/opengl/gl_draw.h"

struct SelectedBank {
    GLuint texture; // 0: none
    bool live_clut; // palettes from VRAM
    u32 number;
};
extern SelectedBank g_bank;
bool bank_draws_alone(int semi); // whether each triangle needs a batch of its own

// Returns the texture that replaces the one of a triangle, and completes the vertices for it; 0: none. Only with
// hd_native_authority.
GLuint hd_texture_for(const GpuShape& shape, TexturedVertex v[3]);
void forget_banks();
