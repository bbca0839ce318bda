// Windows in which guest code runs while guest time stands still. The cycle counter keeps running, as the code expects, but no
// device advances, no interrupt is taken, and the cycles are discarded at the end. Only one window can be open.
#pragma once

#include "common/types.h"
#include "runtime/core/cycle_scale.h"

extern int g_psx_guest_time_frozen;
extern int g_psx_render_pass_active; // set while the guest's drawing code runs once more, in a frozen window

struct PsxCycleWindowSave {
    u64 counter;
    CycleScaleSnapshot scale;
};

// Opens a window. If the guest runs for more than `budget` cycles, `overrun` is called once, at a block end or a register
// access, and may leave by a long jump. A budget of 0 means no limit. Both begin functions return 0 if a window is already
// open.
int psx_cycle_freeze_begin(PsxCycleWindowSave* save, u64 budget, void (*overrun)());
void psx_cycle_freeze_end(const PsxCycleWindowSave* save);

// Like psx_cycle_freeze_begin. But if the guest exceeds the budget, the whole window counts as guest time after all, and the
// end function returns 0.
int psx_cycle_uncharged_begin(PsxCycleWindowSave* save, u64 budget);
u64 psx_cycle_uncharged_counted(); // cycles since the window was opened; 0 outside such a window
int psx_cycle_uncharged_end(const PsxCycleWindowSave* save);

// Called by the device service at block ends and register accesses inside a window.
void psx_cycle_window_step();
