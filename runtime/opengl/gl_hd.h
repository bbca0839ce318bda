// Other pictures in place of the console's textures: replaced ones, and banks that mods bring.
#pragma once

#include "runtime/opengl/gl_draw.h"

struct SelectedBank {
    GLuint texture; // 0: none
    bool live_clut; // palettes from VRAM
    u32 number;
};
extern SelectedBank g_bank;
bool bank_draws_alone(int semi); // each triangle a batch of its own

// The texture that replaces what a triangle shows, noted in its vertices; 0: none does. Only with HD-native authority.
GLuint hd_texture_for(const GpuShape& shape, TexturedVertex v[3]);
void forget_banks();
