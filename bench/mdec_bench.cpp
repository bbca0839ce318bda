// Measures the time to decode a movie frame of 320 x 240 from codes to pixels, through the functions
// that the two DMA channels call.
#include "runtime/devices/mdec/mdec_local.h"
#include "tests/mdec_rig.h"

#include <benchmark/benchmark.h>

using namespace mdec_rig;

namespace {

void frame(benchmark::State& state, const MdecPaths& paths, u32 command, int scale) {
    const std::vector<u16> codes = encode(test_picture(320, 240), scale);
    set_up();
    g_mdec_paths = paths;
    std::vector<u8> pixels(320 * 240 * 3);
    for (auto _ : state) {
        send(command, codes);
        mdec_dma_read_words(pixels.data(), u32(pixels.size() / 4));
        benchmark::DoNotOptimize(pixels.data());
    }
    state.counters["codes"] = double(codes.size());
}

BENCHMARK_CAPTURE(frame, 15bit, MDEC_FAST, DECODE_15, 4)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(frame, 24bit, MDEC_FAST, DECODE_24, 4)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(frame, 24bit_finest, MDEC_FAST, DECODE_24, 1)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(frame, 24bit_plain_code, MDEC_PLAIN, DECODE_24, 4)->Unit(benchmark::kMillisecond);

} // namespace
