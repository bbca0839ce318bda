// Measures geometry commands per second. The registers hold what a game would put there: a slowly turning model in view.
#include "runtime/gte/gte.h"
#include "runtime/widescreen/primitives.h"
#include "runtime/widescreen/widescreen.h"

#include <benchmark/benchmark.h>

namespace {

CPUState model_in_view() {
    CPUState cpu{};
    const u32 rotation[] = {0x0DB30800, 0x00000000, 0xF6ED0C00, 0x08000A00, 0x00000AAA};
    for (u32 i = 0; i < 5; i++) gte_write_ctrl(&cpu, i, rotation[i]);
    const u32 translation[] = {40, u32(-25), 1200};
    for (u32 i = 0; i < 3; i++) gte_write_ctrl(&cpu, 5 + i, translation[i]);
    gte_write_ctrl(&cpu, 24, 160 << 16);
    gte_write_ctrl(&cpu, 25, 120 << 16);
    gte_write_ctrl(&cpu, 26, 320);
    gte_write_ctrl(&cpu, 27, u32(-0x2000));
    gte_write_ctrl(&cpu, 28, 0x1400000);
    for (u32 i = 0; i < 5; i++) gte_write_ctrl(&cpu, 8 + i, rotation[i]);
    for (u32 i = 0; i < 5; i++) gte_write_ctrl(&cpu, 16 + i, 0x08000800);
    for (u32 i = 0; i < 3; i++) gte_write_ctrl(&cpu, 13 + i, 0x400);
    gte_write_data(&cpu, 6, 0x20808080);
    return cpu;
}

// Runs the command again and again. Each round moves the vertices a little, as loads from a model would.
void run(benchmark::State& state, u32 command) {
    CPUState cpu = model_in_view();
    u32 n = 0;
    for (auto _ : state) {
        n++;
        gte_write_data(&cpu, 0, (n & 0xFF) << 16 | (n >> 3 & 0xFF));
        gte_write_data(&cpu, 1, n & 0x7F);
        if (command == 0x0280030) {
            gte_write_data(&cpu, 2, (n & 0x7F) << 16 | (n >> 2 & 0xFF));
            gte_write_data(&cpu, 3, n & 0x3F);
            gte_write_data(&cpu, 4, (n & 0x1F) << 16 | (n >> 1 & 0xFF));
            gte_write_data(&cpu, 5, n & 0xFF);
        }
        psx_hle_gte_execute(&cpu, command);
        benchmark::DoNotOptimize(gte_read_data(&cpu, 14));
    }
    state.SetItemsProcessed(state.iterations());
}

// Projects vertices for a wide picture, with or without moving the HUD to its corners.
void run_wide(benchmark::State& state, bool has_corners) {
    gpu_ws_configure(16, 9, 0, 0, WS_NATIVE_WIDE);
    gpu_ws_set_nw_hud_corners(has_corners);
    run(state, 0x0280030);
    gpu_ws_configure(4, 3, 0, 0, WS_OFF);
}

BENCHMARK_CAPTURE(run, RTPS, 0x0180001);
BENCHMARK_CAPTURE(run, RTPT, 0x0280030);
BENCHMARK_CAPTURE(run_wide, RTPT, false);
BENCHMARK_CAPTURE(run_wide, RTPT_display, true);
BENCHMARK_CAPTURE(run, NCLIP, 0x1400006);
BENCHMARK_CAPTURE(run, MVMVA, 0x0480012);
BENCHMARK_CAPTURE(run, NCDS, 0x0E80413);
BENCHMARK_CAPTURE(run, NCCT, 0x118043F);
BENCHMARK_CAPTURE(run, AVSZ3, 0x158002D);

} // namespace
