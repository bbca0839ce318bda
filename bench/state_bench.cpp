// Measures what savestates cost the player: the time that the guest stands still, and the memory that rewind takes.
#include "runtime/state/rewind.h"
#include "runtime/state/state_polls.h"
#include "tests/state_rig.h"

#include <benchmark/benchmark.h>

static CPUState* start() {
    CPUState* cpu = busy::power_on();
    if (!busy::load(cpu, busy::first_state())) abort();
    return cpu;
}
static void next_frame(CPUState* cpu, int frames = 1) { busy::run_to_frame(cpu, interrupts_vblank_count() + u64(frames)); }

// Measures the part of a save that blocks the emulation thread. The rest runs in the background.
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

// Measures how long it takes to keep a state for rewind, which happens every quarter of a second.
static void keep_states(benchmark::State& state, CPUState* cpu) {
    psx_rewind_configure(0, 0);
    psx_rewind_set_depth(200);
    psx_rewind_set_enabled(true);
    for (auto _ : state) {
        state.PauseTiming();
        next_frame(cpu, 15);
        for (int i = 0; i < 15; i++) psx_rewind_note_frame();
        state.ResumeTiming();
        psx_rewind_poll(cpu, cpu->pc);
    }
    state.counters["MiB"] = double(psx_rewind_memory()) / (1 << 20);
    state.counters["states"] = psx_rewind_snap_count();
    psx_rewind_shutdown();
}

static void rewind_busy_guest(benchmark::State& state) { keep_states(state, start()); }
BENCHMARK(rewind_busy_guest)->Unit(benchmark::kMillisecond)->Iterations(200);

// Measures rewind in the built-in title, whose demo starts by itself. Run this in the build folder.
static void rewind_title(benchmark::State& state) {
    constexpr u64 DEMO = 35 * 60;
    CPUState* cpu = machine_init("guest/openbios.bin", nullptr);
    cdrom_init("title/title.cue");
    if (!cdrom_has_disc()) return state.SkipWithError("the title isn't built");
    busy::run_to_frame(cpu, DEMO);
    keep_states(state, cpu);
}
BENCHMARK(rewind_title)->Unit(benchmark::kMillisecond)->Iterations(200);
