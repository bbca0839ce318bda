// Measures the host's part of a frame, from VRAM to the window, without waiting. Set SDL_VIDEODRIVER=x11
// to measure with a real window.
#include "runtime/frame/frame.h"
#include "runtime/gpu/gpu.h"
#include "runtime/host/session.h"
#include "runtime/window/cadence.h"
#include "runtime/window/picture.h"

#include <benchmark/benchmark.h>
#include <cstdlib>

namespace {

// The argument selects the picture's size: 1 for 640 x 480, 0 for 320 x 240.
void host_frame(benchmark::State& state) {
    setenv("SDL_VIDEODRIVER", "dummy", 0);
    setenv("SDL_AUDIODRIVER", "dummy", 0);
    gpu_init();
    if (!session_start({})) return state.SkipWithError("no window");
    g_frame_period_ms = 0;
    gpu_write_gp1(0x06000000 | 608 | 3168 << 12);
    gpu_write_gp1(0x07000000 | 16 | 256 << 10);
    gpu_write_gp1(0x08000000 | (state.range(0) ? 0x27 : 0x01));
    gpu_write_gp1(0x03000000);
    for (auto _ : state) sdl_vblank_present();
    session_end();
}
BENCHMARK(host_frame)->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

} // namespace
