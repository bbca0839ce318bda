// How the console's 32,768 colors look on a television: one table, made once from the tube's gamma, brightness and
// phosphors.
#pragma once

#include "common/types.h"

struct ColorLutParams {
    int kind;        // GpuScreenKind
    double strength; // below 0: the model's own
    int primaries;   // of the output: 1 Display P3, else sRGB
};
struct ColorLut {
    u8 rgb[32768][3];
    u8 passthrough; // 1: colors as they are
};

bool screen_kind_from_name(const char* name, int* kind);  // raw, crt, composite, trinitron
ColorLut* color_lut_create(const ColorLutParams* params); // null: out of memory
void color_lut_destroy(ColorLut* lut);
int color_lut_is_passthrough(const ColorLut* lut);
void color_lut_map555(const ColorLut* lut, u16 color, u8* r, u8* g, u8* b);
