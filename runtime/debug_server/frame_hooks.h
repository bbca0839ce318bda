// Functions of the command files that the server calls at its start, and when a frame has ended. A frame's number is the count
// of vertical blanks before it, as everywhere else.
#pragma once

#include "runtime/include/cpu_state.h"

void record_frame(const CPUState& cpu, u32 frame); // adds the frame to the history
void check_watchpoints(u32 frame);
void record_accesses_of(u32 frame, CPUState* cpu);  // `frame` is the frame that begins now
void capture_frame(const CPUState& cpu, u32 frame); // `frame` is the frame that has just ended
void keep_display(u32 frame);                       // `frame` is the frame that has just ended
void pause_after_steps();
void override_pads(); // call at the vertical blank itself, before the guest reads the pads

// --- Settings from the environment ---
void read_initial_pause();   // PSX_DEBUG_PAUSED=1: the guest waits until the first request tells it to continue
void read_initial_pad();     // PSX_DEBUG_INITIAL_PAD_TYPE
void read_recorded_frame();  // PSX_RECORD_FRAME, PSX_READ_WATCH
void read_watched_stores();  // PSX_WTRACE_BOOT_RANGES
void read_function_filter(); // PSX_FN_FILTER
void read_initial_probes();  // PSX_PC_PROBE, PSX_CYC_WATCH=FROM-TO, PSX_CYC_WATCH_N

// --- What was requested ---
bool is_paused();
bool wants_quit();
