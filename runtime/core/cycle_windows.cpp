#include "runtime/core/cycle_windows.h"

#include "runtime/core/cycles.h"

int g_psx_guest_time_frozen, g_psx_render_pass_active;

static u64 s_start, s_budget;
static void (*s_overrun)();
static enum { CLOSED, FROZEN, UNCHARGED, THAWED } s_window;

enum : u64 { CHECK_INTERVAL = 16384 };

static int begin(PsxCycleWindowSave* save, u64 budget, void (*overrun)(), decltype(s_window) kind) {
    if (!save || s_window != CLOSED) return 0;
    *save = {psx_cycle_count, psx_guest_cycle_scale_snapshot()};
    s_start = psx_cycle_count;
    s_budget = budget;
    s_overrun = overrun;
    s_window = kind;
    g_psx_guest_time_frozen = 1;
    g_psx_render_pass_active = kind == FROZEN;
    psx_next_service_cycle = psx_cycle_count + CHECK_INTERVAL;
    return 1;
}

static void end(const PsxCycleWindowSave* save) {
    bool real_time = s_window == THAWED;
    s_window = CLOSED;
    g_psx_guest_time_frozen = g_psx_render_pass_active = 0;
    if (save && !real_time) psx_cycle_count = save->counter;
    psx_devices_changed();
}

int psx_cycle_freeze_begin(PsxCycleWindowSave* save, u64 budget, void (*overrun)()) {
    return begin(save, budget, overrun, FROZEN);
}

void psx_cycle_freeze_end(const PsxCycleWindowSave* save) {
    end(save);
    if (save) psx_guest_cycle_scale_restore(save->scale);
}

int psx_cycle_uncharged_begin(PsxCycleWindowSave* save, u64 budget) { return begin(save, budget, nullptr, UNCHARGED); }

u64 psx_cycle_uncharged_counted() { return s_window == UNCHARGED || s_window == THAWED ? psx_cycle_count - s_start : 0; }

int psx_cycle_uncharged_end(const PsxCycleWindowSave* save) {
    bool uncharged = save && s_window == UNCHARGED;
    end(save);
    return uncharged;
}

void psx_cycle_window_step() {
    psx_next_service_cycle = psx_cycle_count + CHECK_INTERVAL;
    if (!s_budget || psx_cycle_count - s_start <= s_budget) return;
    if (s_window == UNCHARGED) {
        s_window = THAWED;
        g_psx_guest_time_frozen = 0;
        psx_devices_changed();
    } else if (auto overrun = s_overrun) {
        s_overrun = nullptr;
        overrun();
    }
}
