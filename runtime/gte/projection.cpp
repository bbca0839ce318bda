// Geometry engine: perspective transformation (RTPS, RTPT).
#include "runtime/gte/gte.h"
#include "runtime/gte/view.h"

#include <array>
#include <bit>

namespace {

// First guesses of 1/d, as on the chip.
constexpr std::array<u8, 257> make_reciprocals() {
    std::array<u8, 257> table{};
    for (int i = 0; i <= 256; i++) table[i] = u8(std::max(0, (0x40000 / (i + 0x100) + 1) / 2 - 0x101));
    return table;
}
constexpr auto RECIPROCALS = make_reciprocals();

} // namespace

// plane / depth as 1.16, by two Newton-Raphson steps whose small errors guests can see.
u32 gte_divide(GteOp& op, u32 plane, u32 depth) {
    if (plane >= depth * 2) {
        op.flag |= FLAG_DIVISION;
        return 0x1FFFF;
    }
    const int zeros = std::countl_zero(u16(depth));
    const u32 d = depth << zeros;
    const u32 guess = RECIPROCALS[((d & 0x7FFF) + 0x40) >> 7] + 0x101;
    const u32 step = (0x2000080 - d * guess) >> 8;
    const u32 reciprocal = (0x80 + step * guess) >> 8;
    return u32(std::min<u64>(0x1FFFF, (u64(plane << zeros) * reciprocal + 0x8000) >> 16));
}

namespace {

struct Projected {
    i32 mac[3], ir[3];
    u32 depth, xy;
    u32 quotient; // plane / depth
};

inline Projected project_vertex(GteOp& op, const GteHalf* v, u32 plane) {
    const GteSums sums =
        gte_transform(op, gte_halves(op.ctrl + ROTATION), v[0], v[1], v[2], op.ctrl + TRANSLATION);
    Projected p;
    for (int i = 0; i < 3; i++) p.mac[i] = i32(sums.row[i] >> op.shift);
    p.ir[0] = gte_clamp(op, p.mac[0], op.ir_floor, 0x7FFF, FLAG_IR1);
    p.ir[1] = gte_clamp(op, p.mac[1], op.ir_floor, 0x7FFF, FLAG_IR1 >> 1);
    p.ir[2] = std::clamp(p.mac[2], op.ir_floor, 0x7FFF);
    const i32 z = i32(sums.row[2] >> 12);
    gte_clamp(op, z, -0x8000, 0x7FFF,
              FLAG_IR1 >> 2); // IR3's own check looks at the depth, whatever the shift

    p.depth = u32(gte_clamp(op, z, 0, 0xFFFF, FLAG_DEPTH));
    p.quotient = gte_divide(op, plane, p.depth);
    const i64 x = i64(p.quotient) * p.ir[0] + i32(op.ctrl[OFX]);
    const i64 y = i64(p.quotient) * p.ir[1] + i32(op.ctrl[OFY]);
    gte_check_mac0(op, x);
    gte_check_mac0(op, y);
    const i32 sx = gte_clamp(op, i32(x >> 16), -0x400, 0x3FF, FLAG_SX);
    const i32 sy = gte_clamp(op, i32(y >> 16), -0x400, 0x3FF, FLAG_SY);
    p.xy = u32(sy) << 16 | (u32(sx) & 0xFFFF);
    return p;
}

} // namespace

void gte_project(GteOp& op, int vertices) {
    const u32 plane = u16(op.ctrl[PLANE]);
    u32* data = op.data;
    Projected p;
    for (int i = 0; i < vertices; i++) {
        p = project_vertex(op, gte_halves(data + VXY0 + 2 * i), plane);
        gte_push_screen(data, p.xy);
        data[SZ0] = data[SZ1];
        data[SZ1] = data[SZ2];
        data[SZ2] = data[SZ3];
        data[SZ3] = p.depth;
    }
    for (int i = 0; i < 3; i++) {
        data[MAC1 + i] = u32(p.mac[i]);
        data[IR1 + i] = u32(p.ir[i]);
    }
    const i64 cue = i64(i32(op.ctrl[DQA])) * p.quotient + i32(op.ctrl[DQB]);
    gte_check_mac0(op, cue);
    data[MAC0] = u32(cue);
    data[IR0] = u32(gte_clamp(op, i32(cue >> 12), 0, 0x1000, FLAG_IR0));
}

GteLens gte_lens(const CPUState* cpu) {
    const u32* ctrl = cpu->gte_ctrl;
    const float plane = u16(ctrl[PLANE]);
    if (plane == 0) return GTE_USUAL_LENS;
    return {plane, float(i32(ctrl[OFX])) / 65536, float(i32(ctrl[OFY])) / 65536};
}
