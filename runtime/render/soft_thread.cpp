// Runs the software renderer on the render thread. Operations that only change pixels are recorded, and executed there in the
// same order. All other operations first wait until that is done.
#include "runtime/render/soft_thread.h"

#include "runtime/gpu/dirty_rows.h"
#include "runtime/render/render_thread.h"
#include "runtime/render/software.h"
#include "runtime/render/texture_notes.h"

#include <cstring>
#include <new>
#include <thread>
#include <tuple>

static bool s_runs;

// Returns true if operations are recorded. They aren't while dirty rows or texture packs are in use, which depend on what has
// already been drawn, nor with wide surfaces, whose rules change without a call.
static bool records() { return s_runs && !g_psx_vram_dirty_tracking && !gpu_hd_textures_active() && !sw_wide_width(); }

using CarryOut = void (*)(const void* payload); // each payload begins with the function that executes it

template <auto OPERATION> struct Answered;
template <typename Answer, typename... Args, Answer (*OPERATION)(Args...)> struct Answered<OPERATION> {
    static Answer call(Args... args) {
        soft_thread_finish();
        return OPERATION(args...);
    }
};

template <auto OPERATION> struct Recorded;
template <typename... Args, void (*OPERATION)(Args...)> struct Recorded<OPERATION> {
    struct Payload {
        CarryOut carry_out;
        std::tuple<std::decay_t<Args>...> arguments;
    };
    static void call(Args... args) {
        void* room = records() ? rt_cmd_begin(1, 0, sizeof(Payload)) : nullptr;
        if (!room) return Answered<OPERATION>::call(args...);
        new (room) Payload{carry_out, {args...}};
        rt_cmd_commit();
    }
    static void carry_out(const void* payload) { std::apply(OPERATION, static_cast<const Payload*>(payload)->arguments); }
};

namespace {

struct Transfer { // the transfer's pixels follow this struct in the record
    CarryOut carry_out;
    int x, y, w, h;
};

} // namespace

static void carry_out_transfer(const void* payload) {
    const auto* t = static_cast<const Transfer*>(payload);
    sw_vram_transfer_in(t->x, t->y, t->w, t->h, reinterpret_cast<const u16*>(t + 1));
}
static void record_transfer(int x, int y, int w, int h, const u16* src) {
    if (!src || w <= 0 || h <= 0) return;
    const size_t bytes = size_t(w) * size_t(h) * sizeof(u16);
    void* room = records() ? rt_cmd_begin(1, 0, u32(sizeof(Transfer) + bytes)) : nullptr;
    if (!room) return Answered<sw_vram_transfer_in>::call(x, y, w, h, src);
    new (room) Transfer{carry_out_transfer, x, y, w, h};
    std::memcpy(static_cast<u8*>(room) + sizeof(Transfer), src, bytes);
    rt_cmd_commit();
}

template <auto OPERATION> static constexpr auto LATER = Recorded<OPERATION>::call;
template <auto OPERATION> static constexpr auto NOW = Answered<OPERATION>::call;

static constexpr GpuBackend TABLE = {
    .name = "software",
    .init = NOW<sw_renderer_init>,
    .set_scale = NOW<sw_renderer_set_scale>,
    .scale = sw_renderer_scale,
    .set_texture_filter = NOW<sw_set_texture_filter>,
    .texture_filter = sw_texture_filter,
    .fill_rect = LATER<sw_fill_rect>,
    .copy_rect = LATER<sw_copy_rect>,
    .draw = LATER<sw_draw>,
    .render_display = NOW<sw_render_display>,
    .render_display_hires = NOW<sw_render_display_hires>,
    .vram_read = NOW<sw_vram_read>,
    .vram_transfer_in = record_transfer,
    .vram_transfer_out = NOW<sw_vram_transfer_out>,
    .wide_configure = NOW<sw_wide_configure>,
    .wide_set_view = NOW<sw_wide_set_view>,
    .wide_set_target = NOW<sw_wide_set_target>,
    .wide_disable_target = NOW<sw_wide_disable_target>,
    .wide_clear = NOW<sw_wide_clear>,
    .wide_clear_margins = NOW<sw_wide_clear_margins>,
    .render_wide_display = NOW<sw_render_wide_display>,
    .wide_dump_full = NOW<sw_wide_dump_full>,
    .hd_texture_note = nullptr,
    .vram_upload_open = nullptr,
    .wide_feedback_rect = NOW<sw_wide_feedback_rect>,
};

const GpuBackend* soft_thread_start() {
    constexpr u64 RING_BYTES = 1 << 20;
    constexpr int FRAMES_AHEAD = 1; // has no effect, because the ends of frames aren't recorded
    // The thread soon stops checking for work and sleeps, because the guest often draws nothing for long.
    constexpr int LOOKS = 50;
    const auto execute = [](void*, const RtRecordHeader*, const void* payload) {
        (*static_cast<const CarryOut*>(payload))(payload);
    };
    const auto bind = [](void*, bool) {}; // there is no graphics context
    if (!s_runs && std::thread::hardware_concurrency() > 1)
        s_runs = rt_start({RING_BYTES, FRAMES_AHEAD, execute, bind, nullptr, nullptr, LOOKS});
    return s_runs ? &TABLE : &SW_BACKEND;
}

void soft_thread_stop() {
    if (s_runs) rt_stop();
    s_runs = false;
}

void soft_thread_finish() {
    if (s_runs && !rt_on_render_thread()) rt_drain();
}
