// Measures the host time that is spent on counting guest cycles, updating the devices, and handling their interrupts.
#include "runtime/core/cycles.h"
#include "runtime/core/interrupts.h"
#include "tests/guest_rig.h"

#include <benchmark/benchmark.h>

using namespace mips;

// Charges ten instructions one by one; two of them are loads.
static void charge_block(benchmark::State& state) {
    CPUState* cpu = power_on();
    for (auto _ : state) {
        for (u32 i = 0; i < 2; i++) {
            benchmark::DoNotOptimize(psx_cyc_load_word(cpu, 0x80010000, T0));
            psx_cyc_step(cpu, T1, T2, NO_LOAD);
            psx_cyc_step(cpu, T0, T1, NO_LOAD);
            psx_cyc_step(cpu, T1, T2, NO_LOAD);
            psx_cyc_step(cpu, T1, NO_LOAD, NO_LOAD);
        }
        psx_cycle_count = 0;
    }
    state.SetItemsProcessed((i64)state.iterations() * 10);
}
BENCHMARK(charge_block);

// Runs a second of guest time in blocks of 20 cycles. The argument is the period of a timer interrupt, or 0 for none.
static void guest_second(benchmark::State& state) {
    CPUState* cpu = power_on();
    if (u32 period = (u32)state.range(0)) {
        psx_write_word(0x1F801108, period);
        psx_write_word(0x1F801104, 0x58);
    }
    for (auto _ : state) {
        u64 end = psx_cycle_count + CYCLES_PER_SECOND;
        while (psx_cycle_count < end) {
            psx_cyc_charge(20);
            psx_block_end(cpu, 0x80010000);
            if (i_stat) psx_write_word(0x1F801070, 0);
        }
    }
}
BENCHMARK(guest_second)->Arg(0)->Arg(10000)->Arg(1000)->Unit(benchmark::kMillisecond);

// Measures the whole way from an interrupt to its handler and back, including the handler.
static void interrupt(benchmark::State& state) {
    CPUState* cpu = power_on();
    place(0x80000080, {lui(K0, 0x1F80), sw(ZERO, 0x1070, K0), mfc0(K0, EPC), NOP, jr(K0), RFE});
    psx_write_word(0x1F801074, 1 << IRQ_TIMER0);
    for (auto _ : state) {
        cpu->cop0[SR] = 0x401;
        psx_irq_raise(IRQ_TIMER0, 0);
        psx_cyc_charge(200);
        psx_block_end(cpu, 0x80010000);
    }
    state.counters["taken"] = (double)psx_interrupt_stats().deliveries[IRQ_TIMER0] / (double)state.iterations();
}
BENCHMARK(interrupt);
