// Measures drawing lists, table clearing and movie data that pass through the DMA controller of a
// machine that is otherwise idle.
#include "runtime/core/cycles.h"
#include "runtime/devices/dma/dma.h"
#include "tests/guest_rig.h"
#include "tests/mdec_rig.h"

#include <benchmark/benchmark.h>

namespace {

enum : u32 { START = 1 << 24, FROM_RAM = 1, BLOCKS = 1 << 9, LIST = 2 << 9 };

void start(int channel, u32 address, u32 blocks, u32 mode) {
    const u32 base = 0x1F801080 + 16 * channel;
    psx_write_word(base, address);
    psx_write_word(base + 4, blocks);
    psx_write_word(base + 8, START | mode);
}

void power_up(bool exact) {
    power_on();
    psx_write_word(0x1F8010F0, 0x08888888);
    dma_set_exact_stepping(exact);
}

// Sends 20,000 words, as many as a busy 3D scene sends per frame. All commands are no-operations, so
// that the drawing isn't measured.
void drawing_list(benchmark::State& state, bool exact) {
    constexpr u32 NODES = 4000, WORDS = 5;
    power_up(exact);
    for (u32 i = 0; i < NODES; i++) {
        const u32 address = 0x80000 + i * 4 * WORDS;
        psx_write_word(address, (WORDS - 1) << 24 | (i + 1 < NODES ? address + 4 * WORDS : 0xFFFFFF));
    }
    for (auto _ : state) start(2, 0x80000, 0, FROM_RAM | LIST);
    state.SetItemsProcessed(state.iterations() * NODES * WORDS);
}
BENCHMARK_CAPTURE(drawing_list, runs, false)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(drawing_list, single_words, true)->Unit(benchmark::kMicrosecond);

void ordering_table(benchmark::State& state) {
    power_up(false);
    for (auto _ : state) start(6, 0x90000, 4096, 2);
    state.SetItemsProcessed(state.iterations() * 4096);
}
BENCHMARK(ordering_table)->Unit(benchmark::kMicrosecond);

// Sends a 320 x 240 frame to the movie decoder and receives its pixels, while the processor only waits.
void movie_frame(benchmark::State& state, bool exact) {
    using namespace mdec_rig;
    power_up(exact);
    set_up();
    std::vector<u16> codes = encode(test_picture(320, 240), 4);
    codes.resize((codes.size() + 63) / 64 * 64, END_OF_BLOCK);
    psx_host_write_word(0x100000, DECODE_15 | u32(codes.size() / 2));
    psx_host_write_block(0x100004, codes.data(), u32(codes.size() * 2));
    for (auto _ : state) {
        start(1, 0x140000, 32 | 1200 << 16, BLOCKS);
        start(0, 0x100000, u32(codes.size() / 2) + 1, FROM_RAM);
        while (psx_read_word(0x1F801098) & START) psx_advance_cycles(4000);
    }
}
BENCHMARK_CAPTURE(movie_frame, runs, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(movie_frame, single_words, true)->Unit(benchmark::kMillisecond);

} // namespace
