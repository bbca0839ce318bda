// Tests sound RAM: transfers into and out of it, the values of registers when they are read, and the interrupt at an address.
#include "runtime/core/interrupts.h"
#include "runtime/devices/spu/spu_debug.h"
#include "runtime/memory/memory.h"
#include "spu_rig.h"
#include <functional>
#include <gtest/gtest.h>
#include <random>

using namespace spu_rig;

static constexpr u16 IRQ_ON = 1 << 6;

TEST(SpuMemory, TransfersStartAtTheTransferAddress) {
    power_on();
    spu_write(TRANSFER_ADDRESS, 0x1000 / 8);
    for (u32 i = 0; i < 0x400; ++i) spu_dma_write(i * 0x10003);
    spu_write(FIFO, 0xBEEF);
    EXPECT_EQ(spu_read(TRANSFER_ADDRESS), 0x1000 / 8) << "reads back as written";
    spu_write(TRANSFER_ADDRESS, 0x1000 / 8);
    for (u32 i = 0; i < 0x400; ++i) ASSERT_EQ(spu_dma_read(), i * 0x10003);
    EXPECT_EQ(spu_dma_read(), 0xBEEFu);
    u8 bytes[2];
    EXPECT_EQ(spu_ram_peek(0x2000, bytes, 2), 2u);
    EXPECT_EQ(bytes[0], 0xEF);
    EXPECT_EQ(spu_ram_peek(SPU_RAM_BYTES - 1, bytes, 2), 1u);
    EXPECT_EQ(spu_ram_peek(SPU_RAM_BYTES, bytes, 2), 0u);
}

TEST(SpuMemory, TransfersWrapAtTheEnd) {
    power_on();
    spu_write(TRANSFER_ADDRESS, 0xFFFF);
    for (int i = 0; i < 3; ++i) spu_write(FIFO, 0x1111); // leaves room for one halfword at the end
    spu_dma_write(0x22222222);                           // two halfwords don't fit there, and are lost
    spu_dma_write(0x33333333);                           // continues at the second halfword of sound RAM
    u16 end[4], start[3];
    spu_ram_peek(SPU_RAM_BYTES - 8, end, 8);
    spu_ram_peek(0, start, 6);
    EXPECT_EQ(end[2], 0x1111);
    EXPECT_EQ(end[3], 0);
    EXPECT_EQ(start[0], 0);
    EXPECT_EQ(start[1], 0x3333);
    EXPECT_EQ(start[2], 0x3333);
}

TEST(SpuMemory, RegistersReadBack) {
    power_on();
    struct Case {
        u32 address;
        u16 written, read;
    };
    static constexpr Case CASES[] = {
        {0x1F801C04, 0xABCD, 0xABCD}, // pitch
        {0x1F801C0C, 0x1234, 0},      // read only: the envelope's level
        {0x1F801D90, 0x5555, 0x5555}, // pitch modulation
        {0x1F801D9C, 0xFFFF, 0},      // end flags
        {0x1F801DAC, 0x0004, 0x0004}, // transfer control
        {0x1F801DAE, 0xFFFF, 0},      // status
        {0x1F801DB4, 0x1357, 0x1357}, // volume of the external input
        {0x1F801DB8, 0xFFFF, 0x7FFE}, // current main volume
        {0x1F801DFE, 0x8000, 0x8000}, // reverb input
        {0x1F801E02, 0x7777, 0},      // current volume of a voice
        {0x1F801E60, 0x7777, 0},      // there is no register here
        {0x1F801FFE, 0x7777, 0},
    };
    for (const Case& c : CASES) {
        spu_write(c.address, c.written);
        EXPECT_EQ(spu_read(c.address), c.read) << std::hex << c.address;
    }
    spu_write(CONTROL, 0xC03F);
    EXPECT_EQ(spu_read(STATUS), 0x3F | 1 << 7);
    pass_frames(256);
    EXPECT_EQ(spu_read(STATUS), 0x3F | 1 << 7 | 1 << 11) << "the capture buffers' second half";
    pass_frames(256);
    EXPECT_EQ(spu_read(STATUS), 0x3F | 1 << 7);
}

// --- Interrupt ---

static bool line_raised() {
    spu_catch_up();
    const bool raised = i_stat >> IRQ_SPU & 1;
    i_stat = 0;
    return raised;
}

TEST(SpuMemory, AccessingTheWatchedAddressInterrupts) {
    struct Case {
        const char* name;
        u32 watched;
        std::function<void()> miss, hit;
    };
    const Case cases[] = {
        {"DMA write", 0x800, [] { spu_write(TRANSFER_ADDRESS, 0x7F8 / 8), spu_dma_write(0), spu_dma_write(0); },
         [] { spu_dma_write(0); }},
        {"DMA read", 0x800, [] { spu_write(TRANSFER_ADDRESS, 0x7F8 / 8), spu_dma_read(), spu_dma_read(); },
         [] { spu_dma_read(); }},
        {"FIFO", 0x800,
         [] {
             spu_write(TRANSFER_ADDRESS, 0x7F8 / 8);
             for (int i = 0; i < 4; ++i) spu_write(FIFO, 0);
         },
         [] { spu_write(FIFO, 0); }},
        {"transfer address", 0x800, [] { spu_write(TRANSFER_ADDRESS, 0x808 / 8); },
         [] { spu_write(TRANSFER_ADDRESS, 0x800 / 8); }},
        {"watched address itself", 0x800, [] { spu_write(TRANSFER_ADDRESS, 0x808 / 8); },
         [] { spu_write(IRQ_ADDRESS, 0x808 / 8); }},
        {"a voice's block", 0x2018, [] { key(KEY_ON, 1), pass_frames(28); }, [] { pass_frames(1); }},
        {"a block that nobody hears", 0x2018, [] { key(KEY_ON, 1), key(KEY_OFF, 1), pass_frames(28); }, [] { pass_frames(1); }},
        {"capture of CD audio", 0x100, [] { pass_frames(128); }, [] { pass_frames(1); }},
        {"capture of voice 3", 0xC00 + 0x100, [] { pass_frames(128); }, [] { pass_frames(1); }},
        {"the reverb's writing", 0x78000 + 0x400, // which it does only while it is on
         [] { spu_write(REVERB_START, 0xF000), spu_write(0x1F801DD4, 0x400 / 8), pass_frames(2); },
         [] { spu_write(CONTROL, ENABLED | IRQ_ON | 1 << 7), pass_frames(2); }},
    };
    for (const Case& c : cases) {
        power_on();
        upload(0x2000, tone(56, 2, 10000, LOOPS));
        set_up_voice(0, 0x2000);
        spu_write(IRQ_ADDRESS, static_cast<u16>(c.watched / 8));
        i_stat = 0;
        spu_write(CONTROL, ENABLED | IRQ_ON);
        c.miss();
        EXPECT_FALSE(line_raised()) << c.name;
        c.hit();
        EXPECT_TRUE(line_raised()) << c.name;
        EXPECT_TRUE(spu_read(STATUS) & 1 << 6) << c.name;

        pass_frames(44100);
        spu_write(TRANSFER_ADDRESS, spu_read(IRQ_ADDRESS));
        EXPECT_FALSE(line_raised()) << c.name << ": once until acknowledged";
        spu_write(CONTROL, ENABLED);
        EXPECT_FALSE(spu_read(STATUS) & 1 << 6) << c.name;
        spu_write(CONTROL, ENABLED | IRQ_ON);
        EXPECT_TRUE(line_raised()) << c.name << ": the transfer address still stands there";
    }
}

TEST(SpuMemory, PredictsTheNextInterrupt) {
    std::mt19937 random(2);
    const auto any = [&](u32 limit) { return static_cast<u16>(random() % limit); };
    int raised = 0;
    u64 looks = 0;
    for (int round = 0; round < 60; ++round) {
        const u32 seed = static_cast<u32>(random());
        u64 raised_at[2];
        for (int way = 0; way < 2; ++way) { // checks after each frame first, then only at the predicted times
            random.seed(seed);
            power_on();
            std::vector<u8> data(0x4000, 0x10); // a loud buzz
            for (size_t i = 0; i < data.size(); i += 16) data[i + 1] = static_cast<u8>(any(20) ? 0 : any(8));
            upload(0x1000, data);
            spu_write(REVERB_START, 0xF000);
            for (u32 i = 0; i < 32; ++i) spu_write(0x1F801DC0 + 2 * i, any(0x1000));
            for (int i = 0; i < 6; ++i) {
                set_up_voice(i, 0x1000 + any(0x400) * 16, any(0x3000));
                spu_write(voice(i, REPEAT), any(0xA00));
            }
            spu_write(PITCH_MODULATION, any(0x40));
            spu_write(NOISE, any(0x40));
            key(KEY_ON, 0x3F);
            static constexpr u32 AREAS[][2] = {{0, 0x1000}, {0x1000, 0x4000}, {0x78000, 0x8000}, {0x50000, 0x100}};
            const u32* area = AREAS[round % 4];
            spu_write(IRQ_ADDRESS, static_cast<u16>((area[0] + any(area[1])) / 8));
            spu_write(CONTROL, static_cast<u16>(ENABLED | IRQ_ON | any(2) << 7));
            i_stat = 0;
            const u64 end = psx_cycle_count + 44100 * SPU_CYCLES_PER_FRAME;
            while (!line_raised() && psx_cycle_count < end) {
                const u64 next = way == 0 ? psx_cycle_count + SPU_CYCLES_PER_FRAME : spu_next_irq_cycle();
                ASSERT_GT(next, psx_cycle_count);
                psx_cycle_count = std::min(next, end);
                looks += way;
            }
            raised_at[way] = psx_cycle_count;
            raised += way && psx_cycle_count < end;
        }
        EXPECT_EQ(raised_at[0], raised_at[1]) << round;
    }
    EXPECT_GT(raised, 30);
    EXPECT_LT(looks, 60 * 300u) << "or there would be no point in it";
}
