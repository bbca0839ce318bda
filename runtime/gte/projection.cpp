// Geometry engine: perspective transformation (RTPS, RTPT).
#include "runtime/gte/gte.h"
#include "runtime/gte/view.h"
#include "runtime/precision/precision.h"

#include <array>
#include <bit>

namespace {

// Makes the chip's table of first guesses for 1/d.
constexpr std::array<u8, 257> make_reciprocals() {
    std::array<u8, 257> table{};
    for (int i = 0; i <= 256; i++) table[i] = u8(std::max(0, (0x40000 / (i + 0x100) + 1) / 2 - 0x101));
    return table;
}
constexpr auto RECIPROCALS = make_reciprocals();

} // namespace

// Returns plane / depth as a 1.16 number. Like the chip, the function takes two Newton-Raphson steps, whose small errors guests
// can see.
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
    GteSeen seen;
    i64 x, y; // position on the screen, in 16.16 pixels
    u32 xy;
};

inline Projected project_vertex(GteOp& op, const GteHalf* v, u32 plane) {
    const GteSums sums = gte_transform(op, gte_halves(op.ctrl + ROTATION), v[0], v[1], v[2], op.ctrl + TRANSLATION);
    const GteSeen seen = gte_see(op, sums, plane);
    const i64 x = i64(seen.quotient) * seen.ir[0] + i32(op.ctrl[OFX]);
    const i64 y = i64(seen.quotient) * seen.ir[1] + i32(op.ctrl[OFY]);
    gte_check_mac0(op, x);
    gte_check_mac0(op, y);
    const i32 sx = gte_clamp(op, i32(x >> 16), -0x400, 0x3FF, FLAG_SX);
    const i32 sy = gte_clamp(op, i32(y >> 16), -0x400, 0x3FF, FLAG_SY);
    return {seen, x, y, u32(sy) << 16 | (u32(sx) & 0xFFFF)};
}

template <bool IS_FOLLOWED> void project(GteOp& op, int vertices) {
    const u32 plane = u16(op.ctrl[PLANE]);
    u32* data = op.data;
    Projected p;
    for (int i = 0; i < vertices; i++) {
        p = project_vertex(op, gte_halves(data + VXY0 + 2 * i), plane);
        gte_push_screen(data, p.xy);
        data[SZ0] = data[SZ1];
        data[SZ1] = data[SZ2];
        data[SZ2] = data[SZ3];
        data[SZ3] = p.seen.depth;
        if (!IS_FOLLOWED) continue;
        pgxp_gte_push_sxy(gte_near_position(p.x), gte_near_position(p.y), u16(p.seen.depth), p.xy);
        gte_note_position(p.xy, i32(p.x), i32(p.y));
    }
    for (int i = 0; i < 3; i++) {
        data[MAC1 + i] = u32(p.seen.mac[i]);
        data[IR1 + i] = u32(p.seen.ir[i]);
    }
    const i64 cue = i64(i32(op.ctrl[DQA])) * p.seen.quotient + i32(op.ctrl[DQB]);
    gte_check_mac0(op, cue);
    data[MAC0] = u32(cue);
    data[IR0] = u32(gte_clamp(op, i32(cue >> 12), 0, 0x1000, FLAG_IR0));
}

} // namespace

void gte_project(GteOp& op, int vertices) { project<false>(op, vertices); }
void gte_project_followed(GteOp& op, int vertices) { project<true>(op, vertices); }

GteLens gte_lens(const CPUState* cpu) {
    const u32* ctrl = cpu->gte_ctrl;
    const float plane = u16(ctrl[PLANE]);
    if (plane == 0) return GTE_DEFAULT_LENS;
    return {plane, float(i32(ctrl[OFX])) / 65536, float(i32(ctrl[OFY])) / 65536};
}
