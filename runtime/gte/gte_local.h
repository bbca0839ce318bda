// Geometry engine: declarations that its files share.
//
// Commands work directly on the registers in CPUState. These are always kept in canonical form: 16-bit registers are extended
// to 32 bits, as they read back, and derived registers are up to date.
#pragma once

#include "runtime/include/cpu_state.h"

#include <algorithm>

enum GteData {
    VXY0 = 0, // each vector takes two words: x and y, then z
    RGBC = 6,
    OTZ = 7,
    IR0 = 8,
    IR1 = 9,
    SXY0 = 12,
    SXY1 = 13,
    SXY2 = 14,
    SXYP = 15,
    SZ0 = 16,
    SZ1 = 17,
    SZ2 = 18,
    SZ3 = 19,
    RGB0 = 20,
    RGB1 = 21,
    RGB2 = 22,
    MAC0 = 24,
    MAC1 = 25,
    IRGB = 28,
    ORGB = 29,
    LZCS = 30,
    LZCR = 31,
};

enum GteCtrl {
    ROTATION = 0, // each matrix is nine halfwords in a row, row by row
    TRANSLATION = 5,
    LIGHT = 8,
    BACKGROUND = 13,
    LIGHT_COLOR = 16,
    FAR_COLOR = 21,
    OFX = 24,
    OFY = 25,
    PLANE = 26, // distance of the projection plane
    DQA = 27,
    DQB = 28,
    ZSF3 = 29,
    ZSF4 = 30,
    FLAG = 31,
};

enum GteFlag : u32 {
    FLAG_ERROR = 1u << 31, // set if any error has occurred that guests usually check for
    FLAG_ERROR_CAUSES = 0x7F87E000,
    FLAG_MAC1_ABOVE = 1u << 30, // the flags for MAC2 and MAC3 are the next lower bits
    FLAG_MAC1_BELOW = 1u << 27,
    FLAG_IR1 = 1u << 24,
    FLAG_RED = 1u << 21,
    FLAG_DEPTH = 1u << 18,
    FLAG_DIVISION = 1u << 17,
    FLAG_MAC0_ABOVE = 1u << 16,
    FLAG_MAC0_BELOW = 1u << 15,
    FLAG_SX = 1u << 14,
    FLAG_SY = 1u << 13,
    FLAG_IR0 = 1u << 12,
};

// For access to the halfwords of register words.
typedef i16 __attribute__((may_alias)) GteHalf;
inline const GteHalf* gte_halves(const u32* words) { return reinterpret_cast<const GteHalf*>(words); }

// The state of a command while it runs.
struct GteOp {
    u32* data;
    const u32* ctrl;
    u32 flag;     // errors that have occurred so far
    int shift;    // 12 when results keep the registers' 4.12 format, 0 when they are whole products
    i32 ir_floor; // lowest value of IR1..IR3

    GteOp(CPUState* cpu, u32 command)
        : data(cpu->gte_data), ctrl(cpu->gte_ctrl), flag(0), shift(command & (1u << 19) ? 12 : 0),
          ir_floor(command & (1u << 10) ? 0 : -0x8000) {}
};

// Clamps the value, and sets `flag` if that changed it.
inline i32 gte_clamp(GteOp& op, i32 value, i32 low, i32 high, u32 flag) {
    if (u32(value) - u32(low) <= u32(high) - u32(low)) return value;
    op.flag |= flag;
    return value < low ? low : high;
}

// Checks a sum for MAC1..MAC3 and wraps it to 44 bits. Call after every addition.
inline i64 gte_wrap44(GteOp& op, i64 sum, int row) {
    if (sum > (i64(1) << 43) - 1) op.flag |= FLAG_MAC1_ABOVE >> row;
    if (sum < -(i64(1) << 43)) op.flag |= FLAG_MAC1_BELOW >> row;
    return i64(u64(sum) << 20) >> 20;
}

inline void gte_check_mac0(GteOp& op, i64 value) {
    if (value == i32(value)) return;
    op.flag |= value > 0 ? FLAG_MAC0_ABOVE : FLAG_MAC0_BELOW;
}

// The result of gte_transform(): three sums of translation * 4096 + matrix * vector. `translation` may be null.
struct GteSums {
    i64 row[3];
};
inline GteSums gte_transform(GteOp& op, const GteHalf* matrix, i32 x, i32 y, i32 z, const u32* translation) {
    GteSums sums;
    for (int r = 0; r < 3; r++) {
        const GteHalf* m = matrix + 3 * r;
        const i64 products = i64(m[0] * x) + i64(m[1] * y) + m[2] * z;
        if (!translation) {
            sums.row[r] = products;
            continue;
        }
        const i32 t = i32(translation[r]);
        if (u32(t) + 0x7FF00000u <= 0xFFE00000u) { // too far from the limits for any sum to overflow
            sums.row[r] = i64(t) * 4096 + products;
            continue;
        }
        i64 sum = gte_wrap44(op, i64(t) * 4096 + m[0] * x, r);
        sum = gte_wrap44(op, sum + m[1] * y, r);
        sums.row[r] = gte_wrap44(op, sum + m[2] * z, r);
    }
    return sums;
}

// Updates IRGB and ORGB, which contain IR1..IR3 as a 15-bit color.
inline void gte_derive_color(u32* data) {
    u32 color = 0;
    for (int i = 0; i < 3; i++) color |= u32(std::clamp(i32(data[IR1 + i]) >> 7, 0, 31)) << (5 * i);
    data[IRGB] = data[ORGB] = color;
}

inline void gte_push_screen(u32* data, u32 xy) {
    data[SXY0] = data[SXY1];
    data[SXY1] = data[SXY2];
    data[SXY2] = data[SXYP] = xy;
}

// Runs the perspective transformation for the first `vertices` input vectors.
void gte_project(GteOp& op, int vertices);
