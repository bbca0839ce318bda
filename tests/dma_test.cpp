// Tests the DMA controller in a whole machine: what it transfers, when a transfer is complete, and which interrupts it raises.
#include "common/crc32.h"
#include "runtime/core/cycles.h"
#include "runtime/core/events.h"
#include "runtime/core/interrupts.h"
#include "runtime/devices/dma/dma.h"
#include "runtime/devices/dma/dma_debug.h"
#include "runtime/gpu/gpu.h"
#include "tests/guest_rig.h"
#include "tests/mdec_rig.h"

#include <gtest/gtest.h>

namespace {

enum Channel { MDEC_IN, MDEC_OUT, GPU, CDROM, SPU, PIO, OTC };
enum : u32 { DPCR = 0x1F8010F0, DICR = 0x1F8010F4, START = 1 << 24, FROM_RAM = 1, BLOCKS = 1 << 9, LIST = 2 << 9 };
enum : u32 { DMA_LINE = 1 << IRQ_DMA };

u32 reg(int channel, int offset) { return 0x1F801080 + 16 * channel + offset; }
u32 chcr(int channel) { return psx_read_word(reg(channel, 8)); }

void start(int channel, u32 address, u32 blocks, u32 mode) {
    psx_write_word(reg(channel, 0), address);
    psx_write_word(reg(channel, 4), blocks);
    psx_write_word(reg(channel, 8), START | mode);
}

void power_up() {
    power_on();
    psx_write_word(DPCR, 0x0FEDCBA8 | 0x08888888);
    psx_write_word(DICR, 0x00FF0000); // all interrupts on
    i_stat = 0;
}

// Returns the number of guest cycles until the channel raises its interrupt.
u64 cycles_to_interrupt() {
    const u64 before = psx_cycle_count;
    while (!(i_stat & DMA_LINE)) {
        psx_advance_cycles(1);
        if (psx_cycle_count - before > 10000000) return 0;
    }
    return psx_cycle_count - before;
}

TEST(DmaInterrupts, AreRaisedOnlyWhenTheMasterFlagRises) {
    struct Step {
        u32 written;
        bool raised;
        u32 reads;
    };
    power_up();
    i_stat = 0;
    start(OTC, 0x100010, 4, 2); // completes immediately and sets flag 30
    EXPECT_EQ(psx_read_word(DICR), 0xC0FF0000u);
    EXPECT_TRUE(i_stat & DMA_LINE);
    const Step steps[] = {
        {0x007F0000, false, 0x407F0000}, // the master switch is off: bit 31 is clear
        {0x00FF0000, true, 0xC0FF0000},  // the master switch is on again: bit 31 is set
        {0x00FF8000, false, 0xC0FF8000}, // forcing the interrupt changes nothing while the flag is set
        {0x40FF0000, false, 0x00FF0000}, // a 1 clears the flag
        {0x00008000, true, 0x80008000},  // bit 15 forces the interrupt
        {0x0000003F, false, 0x0000003F},
    };
    for (const Step& step : steps) {
        i_stat = 0;
        psx_write_word(DICR, step.written);
        EXPECT_EQ(bool(i_stat & DMA_LINE), step.raised) << std::hex << step.written;
        EXPECT_EQ(psx_read_word(DICR), step.reads) << std::hex << step.written;
    }

    psx_write_word(DICR, 0x00FF0000);
    start(OTC, 0x100010, 4, 2);
    i_stat = 0;
    start(PIO, 0x100010, 4, FROM_RAM); // a second flag raises no new interrupt while the first is still set
    EXPECT_EQ(psx_read_word(DICR), 0xE0FF0000u);
    EXPECT_FALSE(i_stat & DMA_LINE);
    psx_write_byte(DICR + 3, 0x20); // a byte write only clears flags in that byte
    EXPECT_EQ(psx_read_word(DICR), 0xC0FF0000u);
}

TEST(DmaChannels, StartOnlyIfTheyAreEnabled) {
    power_up();
    psx_write_word(0x100010, 0x12345678);
    psx_write_word(DPCR, 0);
    start(OTC, 0x100010, 4, 2);
    EXPECT_EQ(psx_read_word(0x100010), 0x12345678u);
    EXPECT_EQ(chcr(OTC), START | 2);
    psx_write_word(DPCR, 0x08888888);
    EXPECT_EQ(psx_read_word(0x100010), 0x0010000Cu);
    EXPECT_EQ(chcr(OTC), 2u);

    psx_write_word(0x100010, 0x12345678);
    psx_write_word(DPCR, 0);
    psx_write_word(DPCR, 0x08888888); // no transfer is pending, so none begins
    psx_write_byte(reg(OTC, 8), 2);   // this byte doesn't contain the start bit
    EXPECT_EQ(psx_read_word(0x100010), 0x12345678u);
}

TEST(DmaOrderingTable, IsLinkedDownwards) {
    power_up();
    start(OTC, 0x100010, 4, 2);
    const u32 expected[] = {0xFFFFFF, 0x100004, 0x100008, 0x10000C};
    for (int i = 0; i < 4; i++) EXPECT_EQ(psx_read_word(0x100004 + 4 * i), expected[i]) << i;
    EXPECT_EQ(psx_read_word(reg(OTC, 0)), 0x100010u);

    start(OTC, 0x4, 3, 2); // the table reaches past the lower end of RAM
    EXPECT_EQ(psx_read_word(0x4), 0x000000u);
    EXPECT_EQ(psx_read_word(0x0), 0xFFFFFCu);
    EXPECT_EQ(psx_read_word(0x1FFFFC), 0xFFFFFFu);
}

// The frame has to end even if a guest does nothing but start transfers. Otherwise, the window would stop responding.
TEST(DmaTransfers, DontKeepAFrameFromEnding) {
    for (const int channel : {GPU, SPU, PIO, OTC}) {
        power_up();
        const u64 frames = interrupts_vblank_count();
        int begun = 0;
        for (; interrupts_vblank_count() == frames && begun < 100; begun++) start(channel, 0x100000, 0, FROM_RAM);
        EXPECT_GT(begun, 16) << channel; // the first transfers take no guest time
        EXPECT_LT(begun, 100) << channel;
    }
}

TEST(DmaTransfers, TakeTheExpectedTime) {
    struct Case {
        const char* name;
        int channel;
        u32 blocks, mode;
        u64 cycles;
        u32 madr;
    };
    const Case cases[] = {
        {"sound upload", SPU, 0x00010010, FROM_RAM | BLOCKS, 768, 0x100040},
        {"sound download", SPU, 0x00020008, BLOCKS, 768, 0x100040},
        {"picture data", GPU, 0x00040004, FROM_RAM | BLOCKS, 16, 0x100040},
        {"picture data, backwards", GPU, 8, FROM_RAM | 2, 8, 0x0FFFE0},
        {"no words for the GPU", GPU, 0x00000010, FROM_RAM | BLOCKS, 0, 0x100000},
        {"nothing comes from the GPU by hand", GPU, 4, 0, 0, 0x100000},
        {"unconnected", PIO, 16, 0, 0, 0x100040},
    };
    for (const Case& c : cases) {
        power_up();
        start(c.channel, 0x100000, c.blocks, c.mode);
        EXPECT_EQ(chcr(c.channel) >> 24 & 1, c.cycles != 0) << c.name;
        EXPECT_EQ(dma_cycles_to_deliverable_irq(DMA_LINE), c.cycles ? c.cycles : ~0u) << c.name;
        EXPECT_EQ(cycles_to_interrupt(), c.cycles) << c.name;
        EXPECT_EQ(chcr(c.channel), c.mode) << c.name;
        EXPECT_EQ(psx_read_word(reg(c.channel, 0)), c.madr) << c.name;
    }
    power_up();
    start(SPU, 0x100000, 0x10, FROM_RAM | BLOCKS);
    psx_write_word(reg(SPU, 8), 0); // cancels the transfer
    psx_advance_cycles(10000);
    EXPECT_EQ(psx_read_word(DICR), 0x00FF0000u);
}

TEST(DmaTransfers, InsaneLengthsEndTheProgram) {
    power_up();
    start(SPU, 0, 0x01000800, BLOCKS); // all of RAM
    EXPECT_TRUE(chcr(SPU) & START);
    EXPECT_EXIT(start(SPU, 0, 0x01010800, BLOCKS), testing::ExitedWithCode(1),
                "DMA ch4 insane transfer length 0x80800 words "
                "\\(MADR=0x00000000 BCR=0x01010800 CHCR=0x01000200\\)");
}

// --- Drawing lists ---

// Builds a list of rectangles, in which every third node is empty. Returns its first address, and sets `cycles` to the time
// that sending the list takes.
u32 build_list(int nodes, u32* cycles) {
    u32 address = 0x80000, first = address;
    *cycles = 0;
    for (int i = 0; i < nodes; i++) {
        const u32 words = i % 3 == 2 ? 0 : 3;
        const u32 next = i + 1 < nodes ? address + 4 * (words + 5) : 0xFFFFFF;
        psx_write_word(address, words << 24 | next);
        if (words) {
            psx_write_word(address + 4, 0x60000010 | (u32(i) * 0x030711 & 0xFFFFFF));
            psx_write_word(address + 8, u32(i * 7 % 400) << 16 | u32(i * 13 % 900));
            psx_write_word(address + 12, u32(i % 31 + 1) << 16 | u32(i % 17 + 1));
        }
        address = next;
        *cycles += words + 1;
    }
    return first;
}

void open_draw_area() {
    for (u32 word : {0xE3000000u, 0xE4000000u | 511 << 10 | 1023, 0xE5000000u}) gpu_write_gp0(word);
}

TEST(DmaDrawingLists, StallTheProcessorUntilTheyEnd) {
    for (int nodes : {1, 3, 20000}) {
        u32 cycles, pictures[3];
        u64 interrupts[2];
        for (int exact = 0; exact < 2; exact++) {
            power_up();
            open_draw_area();
            dma_set_exact_stepping(exact);
            const u32 list = build_list(nodes, &cycles);
            const u64 before = psx_cycle_count;
            start(GPU, list, 0, FROM_RAM | LIST);
            EXPECT_EQ(psx_cycle_count - before, cycles);
            EXPECT_EQ(chcr(GPU), FROM_RAM | LIST);
            EXPECT_EQ(psx_read_word(reg(GPU, 0)), 0xFFFFFFu);
            EXPECT_FALSE(dma_gpu_linked_list_active());
            pictures[exact] = crc32_compute(gpu_get_vram(), gpu_get_vram_bytes());
            interrupts[exact] = i_stat;
        }
        dma_set_exact_stepping(false);
        EXPECT_EQ(pictures[0], pictures[1]);
        EXPECT_EQ(interrupts[0], interrupts[1]);

        power_up();
        open_draw_area();
        for (u32 node = build_list(nodes, &cycles); node != 0xFFFFFF; node = psx_read_word(node) & 0xFFFFFF)
            for (u32 i = 1; i <= psx_read_word(node) >> 24; i++) psx_write_word(0x1F801810, psx_read_word(node + 4 * i));
        pictures[2] = crc32_compute(gpu_get_vram(), gpu_get_vram_bytes());
        EXPECT_NE(gpu_vram_peek(0, 0), 0);
        EXPECT_EQ(pictures[0], pictures[2]) << "word by word";
    }
}

TEST(DmaDrawingLists, DontDelayOtherDevices) {
    // The vertical blank comes while the list is being sent, and the guest's frame doesn't get longer.
    power_up();
    u32 cycles;
    const u32 list = build_list(20000, &cycles);
    psx_advance_cycles(interrupts_cycles_to_vblank() - cycles / 2);
    i_stat = 0;
    const u64 before = psx_cycle_count;
    start(GPU, list, 0, FROM_RAM | LIST);
    EXPECT_EQ(psx_cycle_count - before, cycles);
    EXPECT_TRUE(i_stat & 1);
    EXPECT_EQ(interrupts_get_cycles_since_vblank(), cycles - cycles / 2);
}

TEST(DmaDrawingLists, EndAtALinkOutsideRam) {
    power_up();
    psx_write_word(0x80000, 0x800000);
    start(GPU, 0x80000, 0, FROM_RAM | LIST);
    EXPECT_EQ(dma_debug_list_stats().nodes_last, 1u);
}

TEST(DmaDrawingLists, AreAbortedIfTheyNeverEnd) {
    power_up();
    psx_write_word(0x80000, 0x80000);
    start(GPU, 0x80000, 0, FROM_RAM | LIST);
    EXPECT_FALSE(dma_gpu_linked_list_active());
    EXPECT_EQ(psx_read_word(reg(GPU, 0)), 0x80000u);
    EXPECT_EQ(dma_debug_list_stats().nodes_last, 0x40000u);
}

// --- Movies ---

struct MovieRun {
    u64 fed, drained; // number of cycles until each channel is done
    u32 crc;
    bool operator==(const MovieRun&) const = default;
};

std::vector<u16> movie_codes() {
    std::vector<u16> codes = mdec_rig::encode(mdec_rig::test_picture(64, 48), 8);
    codes.resize((codes.size() + 63) / 64 * 64, mdec_rig::END_OF_BLOCK);
    return codes;
}

std::vector<u8> decoded_directly() {
    mdec_rig::set_up();
    mdec_rig::send(mdec_rig::DECODE_15, movie_codes());
    return mdec_rig::receive();
}

// Decodes a picture with both channels running at once, as in games. The output is fetched in slices.
MovieRun play_picture(bool exact, u32 out_step) {
    using namespace mdec_rig;
    power_up();
    set_up();
    dma_set_exact_stepping(exact);
    const std::vector<u16> codes = movie_codes();
    psx_host_write_word(0x100000, DECODE_15 | u32(codes.size() / 2));
    psx_host_write_block(0x100004, codes.data(), u32(codes.size() * 2));

    const u32 words = 64 * 48 / 2;
    const u64 before = psx_cycle_count;
    MovieRun run{};
    start(MDEC_OUT, 0x140000, 32 | (words / 2 / 32) << 16, BLOCKS | out_step);
    start(MDEC_IN, 0x100000, u32(codes.size() / 2) + 1, FROM_RAM);
    for (int slice = 0; slice < 2; slice++) {
        while (!(psx_read_word(DICR) & 0x02000000)) {
            psx_advance_cycles(1);
            if (!run.fed && psx_read_word(DICR) & 0x01000000) run.fed = psx_cycle_count - before;
        }
        psx_write_word(DICR, 0x02FF0000);
        if (slice == 0) start(MDEC_OUT, 0x150000, 32 | (words / 2 / 32) << 16, BLOCKS | out_step);
    }
    run.drained = psx_cycle_count - before;
    run.crc = crc32_compute(g_psx_ram + 0x130000, 0x40000);
    dma_set_exact_stepping(false);
    return run;
}

TEST(DmaMovies, RunsOfWordsTakeAsLongAsSingleWords) {
    for (u32 step : {0u, 2u}) {
        const MovieRun runs = play_picture(false, step);
        EXPECT_EQ(runs, play_picture(true, step));
        EXPECT_EQ(runs.drained, runs.fed + 14 * (64 * 48 / 2) - 1);
    }
    const std::vector<u8> direct = decoded_directly();
    play_picture(false, 0);
    const u8* halves[] = {g_psx_ram + 0x140000, g_psx_ram + 0x150000};
    for (int i = 0; i < 2; i++) EXPECT_EQ(0, memcmp(halves[i], direct.data() + i * direct.size() / 2, direct.size() / 2)) << i;
}

TEST(DmaHostBlocks, AreWrittenCompletelyOrNotAtAll) {
    power_up();
    const u8 block[8] = {1, 2, 3, 4, 5, 6, 7, 8};
    EXPECT_TRUE(dma_host_cdrom_write(0x801FFFF8, block, 8, 5));
    EXPECT_EQ(psx_read_word(0x1FFFFC), 0x08070605u);
    EXPECT_TRUE(dma_host_cdrom_write(0x1000, nullptr, 0, 5));
    EXPECT_FALSE(dma_host_cdrom_write(0x1000, nullptr, 4, 5));
    EXPECT_FALSE(dma_host_cdrom_write(0x1002, block, 4, 5));
    EXPECT_FALSE(dma_host_cdrom_write(0x1000, block, 6, 5));
    EXPECT_FALSE(dma_host_cdrom_write(0x1FFFFC, block, 8, 5));
    EXPECT_EQ(psx_read_word(0x1FFFFC), 0x08070605u);
}

} // namespace
