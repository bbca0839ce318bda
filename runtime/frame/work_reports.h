// Performance reports in the log.
//
// PSX_FRAME_REPORT_MS=N reports speed and load every N milliseconds. PSX_RUNTIME_PERF_DIAG=1 reports where the time goes, every
// PSX_RUNTIME_PERF_DIAG_MS milliseconds (5000 by default). If PSX_BENCH_WINDOW=FIRST:LAST is also set, there is one more report
// for these frames.
#pragma once

#include "common/types.h"

// The kinds of work whose time is measured. WORK_CAPTURE looks for code that isn't translated yet. WORK_COMPILE passes that
// code on, and loads the results.
enum WorkKind { WORK_GUEST, WORK_WAIT, WORK_CAPTURE, WORK_COMPILE, WORK_KINDS };
void note_work(WorkKind kind, u64 ns);

// Call before and after the host's part of each frame.
void work_reports_frame_begins();
void work_reports_frame_ends();
