// Measures the time that the sound chip takes to mix a second of guest time: 44,100 frames.
#include "runtime/devices/spu/spu_shadow.h"
#include "tests/spu_rig.h"
#include <benchmark/benchmark.h>

using namespace spu_rig;

static constexpr int GUEST_FRAMES_PER_SECOND = 60;
static constexpr u32 ALL_VOICES = 0xFFFFFF;

// Sets up the reverb of a hall: reflections, combs and all-pass filters that are spread over some 80 KiB.
static void set_up_reverb() {
    static constexpr u16 HALL[32] = {0x01A5, 0x0139, 0x6000, 0x5000, 0x4C00, 0xB800, 0xBC00, 0xC000, 0x6000, 0x5C00, 0x15BA,
                                     0x11BB, 0x14C2, 0x10BD, 0x11BC, 0x0DC1, 0x11C0, 0x0DC3, 0x0DC0, 0x09C1, 0x0BC4, 0x07C1,
                                     0x0A00, 0x06CD, 0x09C2, 0x05C1, 0x05C0, 0x041A, 0x0274, 0x013A, 0x8000, 0x8000};
    spu_write(REVERB_START, (0x80000 - 0xADE0) / 8);
    for (u32 i = 0; i < 32; ++i) spu_write(0x1F801DC0 + 2 * i, HALL[i]);
    spu_write(REVERB_LEFT, 0x3000);
    spu_write(REVERB_RIGHT, 0x3000);
    spu_write(REVERB_VOICES, 0xFFFF);
    spu_write(REVERB_VOICES + 2, 0xFF);
}

static void play(int voices, u16 control) {
    power_on(control);
    for (int i = 0; i < voices; ++i) {
        const u32 start = 0x1000 + i * 0x1000;
        upload(start, tone(2800, 40 + 7 * i, 3000));
        set_up_voice(i, start, static_cast<u16>(0x600 + i * 0x123), 0x0800);
    }
    key(KEY_ON, ALL_VOICES >> (24 - voices) & (voices ? ALL_VOICES : 0));
}

// Mixes a second of guest time in `pieces` equal parts.
static void run(benchmark::State& state, int pieces) {
    for (auto _ : state) {
        for (int i = 0; i < pieces; ++i) {
            pass_frames(44100 / pieces);
            spu_catch_up();
        }
    }
    state.counters["us/guest_s"] =
        benchmark::Counter(state.iterations() * 1e-6, benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
}

static void idle(benchmark::State& state) {
    play(0, 0xC000);
    run(state, GUEST_FRAMES_PER_SECOND);
}
BENCHMARK(idle)->Unit(benchmark::kMicrosecond);

static void voices(benchmark::State& state) {
    play(24, 0xC000);
    run(state, GUEST_FRAMES_PER_SECOND);
}
BENCHMARK(voices)->Unit(benchmark::kMicrosecond);

static void voices_and_reverb(benchmark::State& state) {
    play(24, 0xC080);
    set_up_reverb();
    run(state, GUEST_FRAMES_PER_SECOND);
}
BENCHMARK(voices_and_reverb)->Unit(benchmark::kMicrosecond);

// The guest waits for an interrupt of the sound chip, so every frame is mixed separately.
static void voices_and_reverb_with_interrupt(benchmark::State& state) {
    play(24, 0xC0C0);
    set_up_reverb();
    run(state, 44100);
}
BENCHMARK(voices_and_reverb_with_interrupt)->Unit(benchmark::kMicrosecond);

// All voices are silent, but the memory that they still read may trigger an interrupt.
static void silent_voices_with_interrupt(benchmark::State& state) {
    play(24, 0xC040);
    key(KEY_OFF, ALL_VOICES);
    run(state, GUEST_FRAMES_PER_SECOND);
}
BENCHMARK(silent_voices_with_interrupt)->Unit(benchmark::kMicrosecond);

static void voices_and_reverb_finely(benchmark::State& state) {
    spu_shadow_set_enabled(true);
    play(24, 0xC080);
    set_up_reverb();
    run(state, GUEST_FRAMES_PER_SECOND);
    spu_shadow_set_enabled(false);
}
BENCHMARK(voices_and_reverb_finely)->Unit(benchmark::kMicrosecond);
