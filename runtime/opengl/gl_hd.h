// Textures other than the console's: replacements from texture packs, and texture banks from mods.
#pragma once

#include "runtime/opengl/gl_draw.h"

struct SelectedBank {
    GLuint texture; // 0 if no bank is selected
    bool live_clut; // true if palettes come from VRAM
    u32 number;
};
extern SelectedBank g_bank;
// Returns whether each triangle with this blending mode needs a batch of its own.
bool bank_draws_alone(int semi);

// Returns the texture that replaces the one of a triangle, and completes the vertices for it. Returns 0 if there is none, or if
// hd_native_authority is off.
GLuint hd_texture_for(const GpuShape& shape, TexturedVertex v[3]);
void forget_banks();
