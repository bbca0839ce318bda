// The three root counters, and the lengths of frames and lines in the current video standard.
#pragma once

#include "common/types.h"

void timers_init();

// Registers 0x1F801100..0x1F80112F.
u32 timers_read(u32 address);
void timers_write(u32 address, u32 value);

void timers_advance(u32 cycles);    // `cycles` mustn't go beyond the next event
u32 timers_cycles_to_event();       // all ones if there is none
u32 timers_cycles_to_irq(u32 mask); // the interrupt may come later than this; all ones if there is none

struct TimersSnapshot {
    u16 counts[3];
    u16 targets[3];
    u32 modes[3];
    u32 toggles[3];
    u32 remainders[3]; // time since the last tick of a divided clock, in cycles; for the dot clock, in elevenths of a cycle
};
void timers_get_snapshot(TimersSnapshot* out);
void timers_set_snapshot(const TimersSnapshot& in);
u64 timers_fired(u32 timer); // number of the timer's interrupts so far

// --- Video standard ---
extern u32 g_psx_vblank_cycles; // cycles per frame
extern u32 g_psx_hblank_cycles; // cycles per line
extern u32 g_psx_lines_per_frame;
int psx_video_timing_set_pal(int pal); // returns 1 if the video standard has changed
int psx_video_timing_is_pal();
u32 psx_video_timing_generation();        // increases with each change of the standard
void psx_video_timing_set_dot(u32 ticks); // ticks of the video clock per dot; timer 0 can count dots
