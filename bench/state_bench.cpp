// What a state costs the player: the time that the guest stands still, and the memory that rewind takes.
#include "runtime/state/history.h"
#include "runtime/state/rewind.h"
#include "runtime/state/self_check.h"
#include "tests/state_rig.h"

#include <benchmark/benchmark.h>

static CPUState* start() {
    CPUState* cpu = busy::power_on();
    if (!busy::load(cpu, busy::first_state())) abort();
    return cpu;
}
static void next_frame(CPUState* cpu, int frames = 1) {
    busy::run_to_frame(cpu, interrupts_vblank_count() + u64(frames));
}

// On the emulation thread; the rest of a save goes on beside it.
static void copy_for_a_slot(benchmark::State& state) {
    CPUState* cpu = start();
    StateBytes out;
    for (auto _ : state) boot_state_save_raw(cpu, 0, 0, out);
    state.counters["bytes"] = double(out.size());
}
BENCHMARK(copy_for_a_slot)->Unit(benchmark::kMillisecond);

static void pack_a_slot(benchmark::State& state) {
    const StateBytes raw = busy::save(start());
    StateBytes packed;
    for (auto _ : state) packed = boot_state_compress(raw);
    state.counters["bytes"] = double(packed.size());
}
BENCHMARK(pack_a_slot)->Unit(benchmark::kMillisecond);

static void load_a_slot(benchmark::State& state) {
    CPUState* cpu = start();
    for (auto _ : state) busy::load(cpu, busy::first_state());
}
BENCHMARK(load_a_slot)->Unit(benchmark::kMillisecond);

// Taking a state for rewind, with a quarter of a second between two.
static void keep_for_rewind(benchmark::State& state) {
    CPUState* cpu = start();
    StateHistory history;
    history.set_limit(200);
    const auto put = [](void* to, const void* data, size_t size) { static_cast<StateHistory*>(to)->put(data, size); };
    for (auto _ : state) {
        state.PauseTiming();
        next_frame(cpu, 15);
        state.ResumeTiming();
        history.begin();
        boot_state_visit(cpu, 0, 0, put, &history);
        history.end();
    }
    state.counters["MiB"] = double(history.memory()) / (1 << 20);
    state.counters["states"] = double(history.count());
}
BENCHMARK(keep_for_rewind)->Unit(benchmark::kMillisecond)->Iterations(250);
