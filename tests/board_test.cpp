// Tests how reads and writes of the processor reach the devices.
#include "runtime/core/cycles.h"
#include "runtime/gpu/state.h"
#include "runtime/include/bios_backend.h"
#include "runtime/memory/memory_local.h"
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
        u32 address, word, half, byte; // values at the address, 2 bytes after it and 1 byte after it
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

// The runtime needs the source of the shell's drawing commands, so that their corners keep their precise positions. It only
// reports the source if the instruction at the end of the shell's loop is the same as in the image.
TEST(Board, ItIsKnownWhereTheRetailShellTakesItsDrawingCommandsFrom) {
    CPUState* cpu = power_on();
    constexpr u32 STORE = 0x80050B1C, STORE_IN_ROM = 0x38B1C, WORD = 0x80012344;
    const auto source = [&](u32 crc) {
        psx_bios_image.crc32 = crc;
        cpu->gpr[mips::A0] = WORD + 4;
        cpu->gpr[mips::T0] = 0x1F801810;
        run_from(cpu, STORE);
        return g_gpu.gp0_cmd_source_addr;
    };
    place(STORE, {mips::sw(mips::ZERO, 0, mips::T0), mips::jr(mips::ZERO), mips::NOP});
    memcpy(bios_rom + STORE_IN_ROM, g_psx_ram + (STORE & 0x1FFFFF), 4);
    EXPECT_EQ(source(0x37157331), WORD & 0x1FFFFF);
    EXPECT_EQ(source(0), 0x1F801810u) << "another image";
}

// A timer that raises no interrupt has no event when it reaches its target, so its state must be computed when it is read.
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
