// How the processor's accesses reach the devices.
#include "runtime/core/cycles.h"
#include "tests/guest_rig.h"

#include <gtest/gtest.h>

namespace {

enum : u32 {
    CONTROL = 0x1F801000,
    DMA_COUNT = 0x1F8010E4,
    TIMER_MODE = 0x1F801104,
    TARGET = 0x1F801108,
    GPU_STATUS = 0x1F801814
};

u64 open_accesses() { return g_io_openbus_reads + g_io_openbus_writes; }

TEST(Board, EachDeviceHasItsOwnAccessWidths) {
    power_on();
    constexpr u32 WRITTEN = 0x81828384;
    const struct {
        const char* what;
        u32 address, word, half, byte; // read back from the address, from 2 and from 1 byte after it
        u32 open;                      // how many of the four accesses hit open bus
    } cases[] = {
        {"memory control", CONTROL, WRITTEN, 0x8182, 0x83, 0},
        {"DMA", DMA_COUNT, WRITTEN, 0x8182, 0x83, 0},
        {"a timer's target", TARGET, 0x8384, 0, 0, 1},
        {"a voice's pitch and start", 0x1F801C04, WRITTEN, 0x8182, 0, 1},
        {"the GPU's status", GPU_STATUS, 0x14800000, 0, 0, 2},
        {"the other expansion", 0x1F802040, 0, 0, 0, 1},
        {"nothing", 0x1F801064, 0, 0, 0, 4},
    };
    for (const auto& c : cases) {
        const u64 before = open_accesses();
        psx_write_word(c.address, c.address == GPU_STATUS ? 0 : WRITTEN);
        EXPECT_EQ(psx_read_word(c.address), c.word) << c.what;
        EXPECT_EQ(psx_read_half(c.address + 2), c.half) << c.what;
        EXPECT_EQ(psx_read_byte(c.address + 1), c.byte) << c.what;
        EXPECT_EQ(open_accesses() - before, c.open) << c.what;
    }
}

TEST(Board, NarrowWritesChangeOnlyTheirBytes) {
    power_on();
    for (u32 address : {u32(CONTROL), u32(DMA_COUNT)}) {
        psx_write_word(address, 0x11223344);
        psx_write_half(address + 2, 0x5566);
        psx_write_byte(address + 1, 0x77);
        EXPECT_EQ(psx_read_word(address), 0x55667744u);
    }
    psx_write_half(TARGET, 0x1234);
    psx_write_byte(TARGET + 1, 0x56);
    EXPECT_EQ(psx_read_half(TARGET), 0x5634u);
}

// A timer that raises no interrupt has no event when it reaches its target.
TEST(Board, TimersAreUpToDateWhenRead) {
    constexpr u32 REACHED_TARGET = 1 << 11;
    power_on();
    psx_write_half(TARGET, 100);
    psx_write_half(TIMER_MODE, 0);
    psx_cycle_count += 99;
    EXPECT_FALSE(psx_read_half(TIMER_MODE) & REACHED_TARGET);
    psx_cycle_count += 1;
    EXPECT_TRUE(psx_read_half(TIMER_MODE) & REACHED_TARGET);
}

} // namespace
