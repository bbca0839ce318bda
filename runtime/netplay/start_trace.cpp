#include "runtime/netplay/start_trace.h"

#include "common/log.h"
#include "platform/clock.h"
#include "platform/environment.h"
#include "runtime/devices/sio/pads.h"

#include <cstring>

// --- Switches ---

namespace {
struct Switch {
    const char* variable;
    const char* announcement = nullptr;
    int on = -1; // -1 until the variable has been read
};
} // namespace

static int is_on(Switch& s) {
    if (s.on < 0) {
        s.on = strcmp(env_text(s.variable), "1") == 0;
        if (s.on && s.announcement) log_error("%s", s.announcement);
    }
    return s.on;
}

int psx_start_bisect_enabled() {
    static Switch s = {"PSX_START_BISECT", "start-bisect ON (PSX_START_BISECT=1 — every SDL/cap/stage/sio Start sample; "
                                           "hold Start 1s offline + online; compare streams)"};
    return is_on(s);
}
int psx_start_bisect_no_gc_update_in_admit() {
    static Switch s = {"PSX_START_BISECT_NO_GC_UPDATE_IN_ADMIT", "start-bisect NO GameControllerUpdate in admit spin"};
    return is_on(s);
}
int psx_start_bisect_no_tiphold_capture() {
    static Switch s = {"PSX_START_BISECT_NO_TIPHOLD_CAPTURE", "start-bisect NO TipHold capture refresh"};
    return is_on(s);
}
int psx_start_bisect_no_catchup() {
    static Switch s = {"PSX_START_BISECT_NO_CATCHUP", "start-bisect NO catch-up budget"};
    return is_on(s);
}
int psx_start_bisect_no_replay_produce() {
    static Switch s = {"PSX_START_BISECT_NO_REPLAY_PRODUCE", "start-bisect NO Replay tip produce"};
    return is_on(s);
}
int psx_start_bisect_spin_log() {
    static Switch s = {"PSX_START_BISECT_SPIN"};
    return is_on(s);
}
int psx_start_consumer_enabled() {
    static Switch s = {"PSX_START_CONSUMER", "start-consumer ON (PSX_START_CONSUMER=1 — per-sim Start bit at SIO apply; "
                                             "hold Start offline + online; compare game-visible timelines)"};
    return is_on(s);
}

// --- Lines ---

static u32 wall_ms() { return u32(monotonic_ns() / 1'000'000); }
static const char* bit_text(int bit) { return bit < 0 ? "na" : bit ? "1" : "0"; }

void psx_start_bisect_log(const char* path, u32 sim, int sdl, int cap, int deb, int sio, int latch, int tip_hold, int resim) {
    if (!psx_start_bisect_enabled()) return;
    static u32 s_lines;
    log_error("start-bisect n=%u mode=%s path=%s wall_ms=%u sim=%u sdl=%s cap=%s deb=%s sio=%s latch=%d tip_hold=%d resim=%d",
              ++s_lines, "offline", path ? path : "?", wall_ms(), sim, bit_text(sdl), bit_text(cap), bit_text(deb),
              bit_text(sio), latch != 0, tip_hold != 0, resim != 0);
}

u32 psx_start_consumer_offline_frame() {
    static u32 s_frames;
    return psx_start_consumer_enabled() ? ++s_frames : 0;
}

void psx_start_consumer_note(u32 slot, u32 sim, u16 buttons) {
    static struct {
        bool noted, held;
        u32 sim;
    } s_last[3];
    static u32 s_lines;
    if (!psx_start_consumer_enabled() || slot >= 3) return;
    auto& last = s_last[slot];
    const bool held = ~buttons & PAD_START, changed = last.noted && held != last.held;
    if (last.noted && sim == last.sim && !changed) return;
    last = {true, held, sim};
    log_error("start-consumer n=%u mode=%s sim=%u slot=%d start=%d edge=%s buttons=%04x wall_ms=%u resim=%d", ++s_lines,
              "offline", sim, int(slot), held,
              !changed ? "-"
              : held   ? "↓"
                       : "↑",
              buttons, wall_ms(), 0);
}
