// Measures switches between host stacks, and jump points, which the run loop and every interrupt set.
#include "platform/fibers.h"
#include "platform/jump.h"
#include <benchmark/benchmark.h>

static PsxFiber* s_main;

static void answer(void*) {
    for (;;) psx_fiber_switch(s_main);
}

static void fiber_round_trip(benchmark::State& state) {
    s_main = psx_fiber_convert_thread();
    PsxFiber* fiber = psx_fiber_create(64 * 1024, answer, nullptr);
    for (auto _ : state) psx_fiber_switch(fiber);
    psx_fiber_destroy(fiber);
}
BENCHMARK(fiber_round_trip);

static void fiber_create_and_destroy(benchmark::State& state) {
    s_main = psx_fiber_convert_thread();
    for (auto _ : state) {
        PsxFiber* fiber = psx_fiber_create(1024 * 1024, answer, nullptr);
        psx_fiber_switch(fiber);
        psx_fiber_destroy(fiber);
    }
}
BENCHMARK(fiber_create_and_destroy);

static JumpPoint s_point;

static void jump_point_set(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(jump_set(s_point));
}
BENCHMARK(jump_point_set);

__attribute__((noinline)) static void leave() { jump_to(s_point, 1); }

__attribute__((noinline)) static void set_and_leave() {
    if (jump_set(s_point) == 0) leave();
}

static void jump_set_and_taken(benchmark::State& state) {
    for (auto _ : state) set_and_leave();
}
BENCHMARK(jump_set_and_taken);
