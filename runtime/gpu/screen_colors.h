// Computes how the console's 32,768 colors look on a television. The result is a single table, which is made once from the
// gamma, brightness and phosphors of the tube.
#pragma once

#include "common/types.h"

struct ColorLutParams {
    int kind;        // GpuScreenKind, but not GPU_SCREEN_RAW, which needs no table
    double strength; // if negative, the model's default is used
    int primaries;   // primaries of the output: 1 for Display P3, otherwise sRGB
};
struct ColorLut {
    u8 rgb[32768][3];
};

// Converts a name to a GpuScreenKind: raw, crt, composite or trinitron. Returns false for any other name.
bool screen_kind_from_name(const char* name, int* kind);
// Returns null if there isn't enough memory.
ColorLut* color_lut_create(const ColorLutParams* params);
void color_lut_destroy(ColorLut* lut);
void color_lut_map555(const ColorLut* lut, u16 color, u8* r, u8* g, u8* b);
