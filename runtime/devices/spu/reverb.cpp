// The reverb, which consists of reflections, comb filters and all-pass filters. They work in a ring buffer that extends to the
// end of sound RAM.
#include "runtime/devices/spu/spu_local.h"

#include "common/bytes.h"

namespace {

// The places in the work area that each step accesses. Each name stands for two places: left, then right.
enum Place {
    // For a reflection to the same side: its destination, the sample before that, and its source.
    SAME = 0,
    SAME_BEFORE = 2,
    SAME_SOURCE = 4,
    // For a reflection to the other side: its destination, the sample before that, and its source.
    CROSS = 6,
    CROSS_BEFORE = 8,
    CROSS_SOURCE = 10,
    COMB = 12, // four comb filters
    PASS_1 = 20,
    PASS_1_BACK = 22,
    PASS_2 = 24,
    PASS_2_BACK = 26,
    PLACES = 28,
};

} // namespace

// Offsets of the configuration registers.
enum : u32 {
    PASS_1_SHIFT = 0x1C0,
    PASS_2_SHIFT = 0x1C2,
    REFLECTION_FACTOR = 0x1C4,
    COMB_FACTOR = 0x1C6,
    WALL_FACTOR = 0x1CE,
    PASS_1_FACTOR = 0x1D0,
    PASS_2_FACTOR = 0x1D2,
    SAME_PLACE = 0x1D4,
    COMB_1_PLACE = 0x1D8,
    COMB_2_PLACE = 0x1DC,
    SAME_SOURCE_PLACE = 0x1E0,
    CROSS_PLACE = 0x1E4,
    COMB_3_PLACE = 0x1E8,
    COMB_4_PLACE = 0x1EC,
    CROSS_SOURCE_PLACE = 0x1F0,
    PASS_1_PLACE = 0x1F4,
    PASS_2_PLACE = 0x1F8,
    INPUT_FACTOR = 0x1FC,
};

static i32 s_distance[PLACES]; // from the current address to each place, within the work area

// Returns whether a step accesses this place. If the reverb is off, nothing is written, and some places are never read.
static bool is_touched(int place) {
    const int pair = place & ~1;
    const bool only_written = pair == SAME || pair == CROSS || pair == PASS_1 || pair == PASS_2;
    return !only_written || spu_reg(REG_CONTROL) & CONTROL_REVERB;
}

static u32 area_start() { return spu_reg(REG_REVERB_START) * 8; }

void spu_reverb_setup() {
    const i32 size = static_cast<i32>(SPU_RAM_BYTES - area_start());
    const auto place = [size](int at, u32 reg, i32 back = 0) {
        for (u32 side = 0; side < 2; ++side) {
            const i32 distance = (spu_reg(reg + 2 * side) * 8 - back) % size;
            s_distance[at + side] = distance < 0 ? distance + size : distance;
        }
    };
    place(SAME, SAME_PLACE);
    place(SAME_BEFORE, SAME_PLACE, 2);
    place(SAME_SOURCE, SAME_SOURCE_PLACE);
    place(CROSS, CROSS_PLACE);
    place(CROSS_BEFORE, CROSS_PLACE, 2);
    place(CROSS_SOURCE, CROSS_SOURCE_PLACE);
    place(COMB, COMB_1_PLACE);
    place(COMB + 2, COMB_2_PLACE);
    place(COMB + 4, COMB_3_PLACE);
    place(COMB + 6, COMB_4_PLACE);
    place(PASS_1, PASS_1_PLACE);
    place(PASS_1_BACK, PASS_1_PLACE, spu_reg(PASS_1_SHIFT) * 8);
    place(PASS_2, PASS_2_PLACE);
    place(PASS_2_BACK, PASS_2_PLACE, spu_reg(PASS_2_SHIFT) * 8);
}

static i32 load(i32 address) { return static_cast<i16>(load_le16(g_spu_ram + address)); }
static void store(i32 address, i32 sample) { store_le16(g_spu_ram + address, static_cast<u16>(clamp16(sample))); }
static i32 scale(i64 sample, u32 factor_reg) { return static_cast<i32>(sample * spu_signed_reg(factor_reg) >> 15); }

static void move_on() {
    const u32 next = (g_spu.reverb_address + 2) % SPU_RAM_BYTES;
    g_spu.reverb_address = std::max(next, area_start());
}

static i32 address_of(int place) {
    const i32 address = static_cast<i32>(g_spu.reverb_address) + s_distance[place];
    return address >= static_cast<i32>(SPU_RAM_BYTES) ? address - static_cast<i32>(SPU_RAM_BYTES - area_start()) : address;
}

u32 spu_reverb_frames_to_touch(u32 first) {
    if (first < area_start()) return NEVER;
    const i32 size = static_cast<i32>(SPU_RAM_BYTES - area_start());
    i32 nearest = size;
    for (int i = 0; i < PLACES; ++i) {
        if (!is_touched(i)) continue;
        const i32 distance = static_cast<i32>(first) - address_of(i);
        const bool inside = distance <= 0 && distance > -8;
        nearest = std::min(nearest, inside ? 0 : distance < 0 ? distance + size : distance);
    }
    // The current address moves by two bytes every two frames.
    return static_cast<u32>(nearest) + (g_spu.reverb_phase ^ 1);
}

void spu_reverb_step(i32 left, i32 right) {
    const bool writes = spu_reg(REG_CONTROL) & CONTROL_REVERB;
    if (!writes && !spu_irq_enabled() && spu_reg_pair(REG_REVERB_LEFT) == 0) { // nothing to hear or to change
        g_spu.reverb_out[0] = g_spu.reverb_out[1] = 0;
        move_on();
        return;
    }

    i32 at[PLACES];
    for (int i = 0; i < PLACES; ++i) at[i] = address_of(i);
    for (int i = 0; i < PLACES && spu_irq_enabled(); ++i)
        if (is_touched(i)) spu_irq_check(at[i], 2);

    const i32 input[2] = {scale(left, INPUT_FACTOR), scale(right, INPUT_FACTOR + 2)};
    if (writes) {
        const auto reflect = [&](int to, int before, int source, i32 in) {
            const i32 old = load(at[before]);
            const i32 change = in + scale(load(at[source]), WALL_FACTOR) - old;
            store(at[to], old + scale(change, REFLECTION_FACTOR));
        };
        for (int side = 0; side < 2; ++side) reflect(SAME + side, SAME_BEFORE + side, SAME_SOURCE + side, input[side]);
        for (int side = 0; side < 2; ++side) reflect(CROSS + side, CROSS_BEFORE + side, CROSS_SOURCE + 1 - side, input[side]);
    }

    i32 out[2] = {};
    for (int side = 0; side < 2; ++side)
        for (u32 comb = 0; comb < 4; ++comb) out[side] += scale(load(at[COMB + 2 * comb + side]), COMB_FACTOR + 2 * comb);

    const auto all_pass = [&](int to, int back, u32 factor) {
        for (int side = 0; side < 2; ++side) {
            out[side] -= scale(load(at[back + side]), factor);
            if (writes) store(at[to + side], out[side]);
            out[side] = load(at[back + side]) + scale(clamp16(out[side]), factor);
        }
    };
    all_pass(PASS_1, PASS_1_BACK, PASS_1_FACTOR);
    all_pass(PASS_2, PASS_2_BACK, PASS_2_FACTOR);

    for (u32 side = 0; side < 2; ++side) g_spu.reverb_out[side] = scale(clamp16(out[side]), REG_REVERB_LEFT + 2 * side);
    move_on();
}
