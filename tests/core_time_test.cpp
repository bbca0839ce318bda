// Tests guest time: the cost of instructions and loads, the instruction cache, timers, and device events at their exact cycle.
#include "common/bytes.h"
#include "runtime/core/cycle_scale.h"
#include "runtime/core/cycle_windows.h"
#include "runtime/core/cycles.h"
#include "runtime/core/events.h"
#include "runtime/core/icache.h"
#include "runtime/core/interrupts.h"
#include "runtime/core/latency.h"
#include "runtime/core/timers.h"
#include "runtime/gpu/gpu.h"
#include "runtime/memory/memory.h"
#include "tests/guest_rig.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

enum : u32 { V0 = 2, T0 = 8, T1 = 9, NONE = NO_LOAD };

struct CoreTime : testing::Test {
    CPUState* cpu = power_on();
    u64 start = 0;

    void begin() { start = psx_cycle_count; }
    u64 passed() const { return psx_cycle_count - start; }
};

// --- Instructions ---

struct Op {
    enum { STEP, LOAD, MFC0 } kind;
    u32 reg;
    u32 address = 0;
};

void run(CPUState* cpu, const Op& op) {
    switch (op.kind) {
    case Op::STEP: return psx_cyc_step(cpu, op.reg, NONE, NONE);
    case Op::LOAD: psx_cyc_load_word(cpu, op.address, op.reg); return;
    case Op::MFC0: psx_cyc_step(cpu, NONE, NONE, NONE); return psx_cyc_mfc0(cpu, op.reg);
    }
}

TEST_F(CoreTime, SomeInstructionsAfterALoadAreFree) {
    const struct {
        const char* what;
        std::vector<Op> ops;
        u64 cycles;
    } cases[] = {
        {"plain instructions", {{Op::STEP, T0}, {Op::STEP, T0}}, 2},
        {"a load", {{Op::LOAD, T0}}, 1 + 7},
        {"a second load right behind it", {{Op::LOAD, T0}, {Op::LOAD, T1}}, 1 + 7 + 1 + 5},
        {"the same register twice", {{Op::LOAD, T0}, {Op::LOAD, T0}}, 1 + 7 + 1 + 5},
        {"the next instruction pays, five more don't, the seventh does",
         {{Op::LOAD, T0},
          {Op::STEP, T1},
          {Op::STEP, T1},
          {Op::STEP, T1},
          {Op::STEP, T1},
          {Op::STEP, T1},
          {Op::STEP, T1},
          {Op::STEP, T1}},
         1 + 7 + 1 + 0 + 1},
        {"touching the register ends it after that instruction",
         {{Op::LOAD, T0}, {Op::STEP, T1}, {Op::STEP, T0}, {Op::STEP, T1}},
         1 + 7 + 1 + 0 + 1},
        {"MFC0 counts as a load that took no time", {{Op::MFC0, T0}, {Op::LOAD, T1}}, 1 + 1 + 5},
    };
    for (const auto& c : cases) {
        psx_cycles_resync_after_restore(cpu, false);
        begin();
        for (const Op& op : c.ops) run(cpu, op);
        EXPECT_EQ(passed(), c.cycles) << c.what;
    }
}

TEST_F(CoreTime, LoadTimesDependOnTheAddress) {
    const struct {
        const char* what;
        u32 address;
        u32 word, half, byte, lwc2; // cycles if the previous instruction isn't a load
    } cases[] = {
        {"main RAM", 0x80010000, 7, 7, 7, 6},   {"scratchpad", 0x1F800000, 0, 0, 0, 0},
        {"BIOS ROM", 0xBFC00000, 4, 4, 4, 3},   {"SPU", 0x1F801C00, 40, 20, 20, 39},
        {"CD-ROM", 0x1F801800, 28, 16, 10, 27}, {"GPU", 0x1F801814, 5, 5, 5, 4},
        {"interrupts", 0x1F801070, 5, 5, 5, 4}, {"unused registers", 0x1F801030, 4, 4, 4, 3},
    };
    auto cost = [&](auto load, u32 address) {
        psx_cycles_resync_after_restore(cpu, false);
        begin();
        load(address);
        return passed();
    };
    for (const auto& c : cases) {
        EXPECT_EQ(cost([&](u32 a) { psx_cyc_load_word(cpu, a, T0); }, c.address), c.word + 1) << c.what;
        EXPECT_EQ(cost([&](u32 a) { psx_cyc_load_half(cpu, a, T0); }, c.address), c.half + 1) << c.what;
        EXPECT_EQ(cost([&](u32 a) { psx_cyc_load_byte(cpu, a, T0); }, c.address), c.byte + 1) << c.what;
        EXPECT_EQ(cost([&](u32 a) { psx_cyc_lwc2_read(cpu, a); }, c.address), c.lwc2) << c.what;
    }
}

TEST_F(CoreTime, MultiplyAndDivideResultsAreWaitedFor) {
    const struct {
        u32 operand, unsigned_latency, signed_latency;
    } operands[] = {{0, 7, 7},          {0x7FF, 7, 7},        {0x800, 10, 10}, {0xFFFFF, 10, 10},
                    {0x100000, 14, 14}, {(u32)-0x800, 14, 7}, {~0u, 14, 7},    {0x80000000, 14, 14}};
    for (const auto& o : operands) {
        EXPECT_EQ(psx_mult_latency_u(o.operand), o.unsigned_latency) << o.operand;
        EXPECT_EQ(psx_mult_latency_s((i32)o.operand), o.signed_latency) << o.operand;
    }
    const struct { u32 elapsed, waited; } reads[] = {{0, 37}, {10, 27}, {35, 2}, {36, 0}, {37, 0}, {100, 0}};
    for (const auto& r : reads) {
        psx_muldiv_set(cpu, DIVIDE_LATENCY);
        psx_cyc_charge(r.elapsed);
        begin();
        psx_muldiv_stall(cpu);
        EXPECT_EQ(passed(), r.waited) << r.elapsed;
    }
}

TEST_F(CoreTime, GeometryCommandsWaitForThePreviousOne) {
    enum : u32 { RTPS = 1, NCLIP = 6 };
    begin();
    psx_gte_set(cpu, psx_gte_cmd_latency(0x4A180000 | RTPS));
    EXPECT_EQ(passed(), 0u);
    psx_gte_set(cpu, psx_gte_cmd_latency(0x4B400000 | NCLIP));
    EXPECT_EQ(passed(), 14u);
    psx_gte_read(cpu, T0);
    EXPECT_EQ(passed(), 14u + 7);
    EXPECT_EQ(cpu->load_latency, 7u);
    psx_gte_stall(cpu);
    EXPECT_EQ(passed(), 14u + 7);
}

TEST_F(CoreTime, InstructionCacheMissesTakeTime) {
    const struct {
        const char* what;
        u32 pc, cycles;
    } fetches[] = {
        {"third word: the line's rest is read", 0x80010008, 5},
        {"that rest is there now", 0x8001000C, 0},
        {"its beginning isn't", 0x80010000, 7},
        {"now it is whole", 0x80010008, 0},
        {"4 KiB further is the same place", 0x80011000, 7},
        {"so the first line is gone", 0x80010000, 7},
        {"another segment is another address", 0x00010000, 7},
        {"uncached code never stays", 0xBFC00000, 4},
        {"and pays each time", 0xBFC00000, 4},
    };
    psx_icache_reset();
    for (const auto& f : fetches) {
        begin();
        psx_icache_fetch(cpu, f.pc);
        EXPECT_EQ(passed(), f.cycles) << f.what;
    }

    // Flushes a line as the kernel does, with a store while the cache is isolated and the tag test is on.
    psx_icache_isc_store(0x804, 0x00010000, 0);
    begin();
    psx_icache_fetch(cpu, 0x00010004);
    EXPECT_EQ(passed(), 6u);
    psx_icache_isc_store(0, 0x00010000, 0); // has no effect, because the cache is off
    begin();
    psx_icache_fetch(cpu, 0x00010004);
    EXPECT_EQ(passed(), 0u);
}

TEST_F(CoreTime, SavestatesHoldEachWordOfTheInstructionCache) {
    psx_icache_reset();
    psx_icache_fetch(cpu, 0x80010FF8);
    u8 saved[ICACHE_SNAPSHOT_BYTES];
    psx_icache_snapshot_write(saved);
    EXPECT_EQ(load_le32(saved + 0xFF4), 0x80010FF6u) << "2 more: not there";
    EXPECT_EQ(load_le32(saved + 0xFF8), 0x80010FF8u);
    psx_icache_reset();
    psx_icache_snapshot_read(saved);
    begin();
    psx_icache_fetch(cpu, 0x80010FFC);
    EXPECT_EQ(passed(), 0u);
    psx_icache_fetch(cpu, 0x80010FF4);
    EXPECT_EQ(passed(), 6u);
    begin();
    psx_icache_fetch(cpu, 0x00000000);
    EXPECT_EQ(passed(), 7u) << "empty lines stay empty";
}

TEST_F(CoreTime, AFasterProcessorKeepsFractionsOfCycles) {
    psx_guest_cycle_scale_set(100);
    EXPECT_EQ(psx_guest_cycle_scale(), 64u);
    psx_guest_cycle_scale_set(0);
    EXPECT_EQ(psx_guest_cycle_scale(), 1u);
    psx_guest_cycle_scale_set(4);
    begin();
    for (int i = 0; i < 1001; i++) psx_cyc_charge(1);
    EXPECT_EQ(passed(), 250u);
    psx_cyc_charge(3);
    EXPECT_EQ(passed(), 251u);

    // A gate in guest RAM turns the scale off until a vertical blank finds the expected value there.
    EXPECT_TRUE(psx_guest_cycle_scale_ram_gate_add(0x80020000, 2, 0xFFFF00FF, 0x1234));
    EXPECT_EQ(psx_guest_cycle_scale(), 1u);
    psx_host_write_half(0x80020000, 0x5634);
    psx_guest_cycle_scale_vblank();
    EXPECT_EQ(psx_guest_cycle_scale(), 4u);
    for (u32 address : {0x80020001u, 0x1F800000u}) EXPECT_FALSE(psx_guest_cycle_scale_ram_gate_add(address, 2, 0, 0));
    EXPECT_FALSE(psx_guest_cycle_scale_ram_gate_add(0x80020000, 3, 0, 0));
    for (int i = 1; i < 8; i++) EXPECT_TRUE(psx_guest_cycle_scale_ram_gate_add(0x80020000, 4, 0, 0));
    EXPECT_FALSE(psx_guest_cycle_scale_ram_gate_add(0x80020000, 4, 0, 0));
    psx_guest_cycle_scale_ram_gate_clear();

    psx_guest_cycle_scale_set_gated(1);
    EXPECT_EQ(psx_guest_cycle_scale(), 1u);
    psx_guest_cycle_scale_gate_open(1);
    EXPECT_EQ(psx_guest_cycle_scale(), 4u);
    psx_guest_cycle_scale_set_gated(0);
    psx_guest_cycle_scale_set(1);
}

// --- Devices ---

std::vector<u64> s_vblanks;

TEST_F(CoreTime, DeviceEventsHappenAtTheirExactCycle) {
    s_vblanks.clear();
    gpu_set_vblank_callback([] { s_vblanks.push_back(psx_get_cycle_count()); });
    psx_cyc_charge(3 * g_psx_vblank_cycles + 5);
    psx_block_end(cpu, 0x80010000);
    EXPECT_EQ(s_vblanks, (std::vector<u64>{564480, 2 * 564480, 3 * 564480}));
    EXPECT_EQ(psx_cycle_count, 3 * 564480 + 5u);
    EXPECT_EQ(i_stat & 1, 1u);

    // Nothing happens until the event's exact cycle.
    s_vblanks.clear();
    psx_cyc_charge(564480 - 6);
    psx_block_end(cpu, 0x80010000);
    EXPECT_TRUE(s_vblanks.empty());
    psx_cyc_charge(1);
    psx_block_end(cpu, 0x80010000);
    EXPECT_EQ(s_vblanks.size(), 1u);
    gpu_set_vblank_callback(nullptr);
}

TEST_F(CoreTime, DevicesStopWhileTimeIsFrozen) {
    psx_cyc_charge(1000);
    psx_devices_service_to_now();
    PsxCycleWindowSave save, second;
    static int overruns;
    overruns = 0;
    ASSERT_TRUE(psx_cycle_freeze_begin(&save, 2000000, [] { overruns++; }));
    EXPECT_FALSE(psx_cycle_uncharged_begin(&second, 0));
    for (int i = 0; i < 300; i++) {
        psx_cyc_charge(10000);
        psx_block_end(cpu, 0x80010000);
    }
    EXPECT_EQ(i_stat, 0u);
    EXPECT_EQ(overruns, 1);
    psx_cycle_freeze_end(&save);
    EXPECT_EQ(psx_cycle_count, 1000u);

    // If a host call takes longer than allowed, its time is charged after all.
    ASSERT_TRUE(psx_cycle_uncharged_begin(&save, 5000));
    psx_cyc_charge(4000);
    EXPECT_EQ(psx_cycle_uncharged_counted(), 4000u);
    EXPECT_TRUE(psx_cycle_uncharged_end(&save));
    EXPECT_EQ(psx_cycle_count, 1000u);
    ASSERT_TRUE(psx_cycle_uncharged_begin(&save, 5000));
    psx_cyc_charge(600000);
    psx_block_end(cpu, 0x80010000);
    EXPECT_FALSE(psx_cycle_uncharged_end(&save));
    EXPECT_EQ(psx_cycle_count, 601000u);
    psx_devices_service_to_now();
    EXPECT_EQ(i_stat & 1, 1u);
}

// --- Timers ---

enum : u32 { COUNT = 0x1F801100, MODE = 0x1F801104, TARGET = 0x1F801108, EACH = 0x10 };

TEST_F(CoreTime, TimersCountTheClockThatTheirModeSelects) {
    const struct {
        u32 timer, mode, cycles, count;
    } cases[] = {
        {0, 0, 100, 100},        {0, 0x100, 104, 16}, {1, 0, 65536 + 7, 7}, {1, 0x100, 3 * 2146 - 1, 2},
        {1, 0x100, 3 * 2146, 3}, {2, 0, 9, 9},        {2, 0x200, 31, 3},    {2, 0x100, 31, 31},
    };
    for (const auto& c : cases) {
        psx_write_word(MODE + EACH * c.timer, c.mode);
        for (u32 left = c.cycles; left;) { // the steps are uneven, so that the timer has to keep the remainder
            u32 step = left < 1000 ? 1 : 999;
            psx_cyc_charge(step);
            psx_devices_service_to_now();
            left -= step;
        }
        EXPECT_EQ(psx_read_word(COUNT + EACH * c.timer), c.count) << c.timer << " " << c.mode;
    }
}

TEST_F(CoreTime, TheDotClockDependsOnThePicturesWidth) {
    enum : u32 { PICTURE = 0x1F801814, DISPLAY_MODE = 8u << 24, DOTS = 0x100, CYCLES = 4000 };
    const struct {
        u32 mode, dots;
    } cases[] = {{0, 628}, {1, 785}, {2, 1257}, {3, 1571}, {0x40, 897}}; // for widths of 256, 320, 512, 640 and 368 pixels
    for (const auto& c : cases) {
        psx_write_word(PICTURE, DISPLAY_MODE | c.mode);
        psx_write_word(MODE, DOTS);
        psx_cyc_charge(CYCLES);
        psx_devices_service_to_now();
        EXPECT_EQ(psx_read_word(COUNT), c.dots) << c.mode;
    }
}

TEST_F(CoreTime, TimersFollowTheBlanksAsTheirModeSays) {
    enum : u32 { LINE = 2146, FRAME = 564480, PAUSE = 1, RESTART = 3, ONLY = 5, START = 7, LINES = 0x100 };
    const struct {
        u32 timer, mode, since_vblank, cycles, count;
    } cases[] = {
        {0, PAUSE, 0, LINE, LINE - LINE / 4},
        {0, PAUSE, 262 * LINE, 2 * LINE, 2 * (LINE - LINE / 4) - FRAME % LINE}, // the frame's last blank is a little longer
        {0, RESTART, 700, 5 * LINE, 700},
        {0, ONLY, 700, 2 * LINE - 600, 100},
        {0, ONLY, 700, 2 * LINE, 0}, // in this mode, the timer is 0 outside of blanks
        {0, START, 700, 5 * LINE, 4 * LINE + 700},
        {1, PAUSE | LINES, 0, FRAME, 240},
        {1, RESTART | LINES, FRAME - 10, 3 * LINE + 10, 3},
        {1, ONLY | LINES, FRAME / 2, FRAME / 2 + 5 * LINE, 5},
        {1, START, FRAME - 1000, 1009, 9},
        {2, PAUSE, 0, 3000, 0},
        {2, RESTART, 0, 3000, 3000},
        {2, ONLY, 0, 3000, 3000},
        {2, START, 0, FRAME, 0},
    };
    for (const auto& c : cases) {
        for (const u32 longest_step : {~0u, 777u}) {
            interrupts_set_cycles_since_vblank(c.since_vblank);
            psx_write_word(MODE + EACH * c.timer, c.mode);
            for (u32 left = c.cycles, step; left; left -= step) {
                step = std::min(left, longest_step);
                psx_cyc_charge(step);
                psx_devices_service_to_now();
            }
            EXPECT_EQ(psx_read_word(COUNT + EACH * c.timer), c.count) << c.timer << " " << c.mode << " " << c.since_vblank;
        }
    }
}

TEST_F(CoreTime, TimersInterruptAsTheirModeSays) {
    enum : u32 { RESET = 8, AT_TARGET = 0x10, AT_OVERFLOW = 0x20, REPEAT = 0x40, TOGGLE = 0x80 };
    const struct {
        const char* what;
        u32 mode, target, cycles;
        u64 fired;
        u32 count, mode_after;
    } cases[] = {
        {"once at the target", RESET | AT_TARGET, 100, 1000, 1, 0, 0xC18},
        {"again and again", RESET | AT_TARGET | REPEAT, 100, 1050, 10, 50, 0xC58},
        {"every second time when toggling", RESET | AT_TARGET | REPEAT | TOGGLE, 100, 350, 3, 50, 0x8D8},
        {"at the overflow", AT_OVERFLOW | REPEAT, 100, 65536 * 2 + 5, 2, 5, 0x1C60},
        {"at both", AT_TARGET | AT_OVERFLOW | REPEAT, 100, 65536, 2, 0, 0x1C70},
        {"a target of 0 is the overflow", RESET | AT_TARGET | REPEAT, 0, 65536, 1, 0, 0x1C58},
        {"silently", RESET, 7, 65536 * 5, 0, 65536 * 5 % 7, 0xC08},
    };
    for (const auto& c : cases) {
        psx_write_word(TARGET + EACH * 2, c.target);
        psx_write_word(MODE + EACH * 2, c.mode);
        u64 before = timers_fired(2);
        psx_cyc_charge(c.cycles);
        psx_devices_service_to_now();
        EXPECT_EQ(timers_fired(2) - before, c.fired) << c.what;
        EXPECT_EQ(psx_read_word(COUNT + EACH * 2), c.count) << c.what;
        EXPECT_EQ(psx_read_word(MODE + EACH * 2), c.mode_after) << c.what;
        EXPECT_EQ(psx_read_word(MODE + EACH * 2), c.mode_after & ~0x1800u) << c.what;
    }
}

TEST_F(CoreTime, AnEventThatARegisterWriteSetUpIsNotMissed) {
    constexpr u32 ONLY_IN_BLANKS = 5, CYCLES_TO_BLANK = 1000;
    for (const bool waits_for_blank : {false, true}) {
        interrupts_set_cycles_since_vblank(2 * g_psx_hblank_cycles - CYCLES_TO_BLANK);
        psx_write_word(TARGET, 300);
        psx_write_word(MODE, 0x58 | (waits_for_blank ? ONLY_IN_BLANKS : 0));
        i_stat = 0;
        const u64 due = psx_cycle_count + (waits_for_blank ? CYCLES_TO_BLANK : 0) + 300;
        while (!(i_stat & 1u << IRQ_TIMER0)) {
            psx_cyc_charge(1);
            psx_block_end(cpu, 0x80010000);
            ASSERT_LE(psx_cycle_count, due);
        }
        EXPECT_EQ(psx_cycle_count, due);
    }
}

TEST_F(CoreTime, TheVideoStandardSetsTheFrameLength) {
    u32 generation = psx_video_timing_generation();
    EXPECT_EQ(psx_video_timing_set_pal(1), 1);
    EXPECT_EQ(psx_video_timing_set_pal(1), 0);
    EXPECT_EQ(psx_video_timing_generation(), generation + 1);
    EXPECT_EQ(g_psx_vblank_cycles, 677376u);
    psx_video_timing_set_pal(0);
    EXPECT_EQ(g_psx_vblank_cycles, 564480u);
}

} // namespace
