// Measures guests that wait for a device, in loops that do nothing but read one of its registers. The rate is a
// multiple of the console's speed.
#include "runtime/core/cycles.h"
#include "tests/guest_rig.h"

#include <benchmark/benchmark.h>

using namespace mips;

static void poll(benchmark::State& state, u32 offset) {
    enum : u32 { LOOP = 0x80010000, READS = 1000000 };
    CPUState* cpu = power_on();
    place(LOOP, {lw(T1, (i32)offset, T0), NOP, addiu(T2, T2, -1), bne(T2, ZERO, -4), NOP, jr(RA), NOP});
    const u64 start = psx_cycle_count;
    for (auto _ : state) {
        cpu->gpr[T0] = 0x1F801000;
        cpu->gpr[T2] = READS;
        cpu->gpr[RA] = 0;
        run_from(cpu, LOOP);
    }
    const double seconds = (double)(psx_cycle_count - start) / CYCLES_PER_SECOND;
    state.counters["console"] = benchmark::Counter(seconds, benchmark::Counter::kIsRate);
    state.SetItemsProcessed((i64)state.iterations() * READS);
}
BENCHMARK_CAPTURE(poll, interrupts, 0x70)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(poll, serial_port, 0x44)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(poll, drawing_dma, 0xA8)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(poll, timer, 0x110)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(poll, gpu, 0x814)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(poll, movie_decoder, 0x824)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(poll, scratchpad, -0x1000)->Unit(benchmark::kMillisecond);
