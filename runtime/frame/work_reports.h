// Performance reports in the log. PSX_FRAME_REPORT_MS=N reports speed and load every N milliseconds. PSX_RUNTIME_PERF_DIAG=1
// reports where the time goes, every PSX_RUNTIME_PERF_DIAG_MS (default 5000) and, with PSX_BENCH_WINDOW=FIRST:LAST, once for
// these frames.
#pragma once

#include "common/types.h"

// Capture: looking for code that isn't translated yet. Compile: passing it on, and loading the results.
enum WorkKind { WORK_GUEST, WORK_WAIT, WORK_CAPTURE, WORK_COMPILE, WORK_KINDS };
void note_work(WorkKind kind, u64 ns);

// Call before and after the host's part of each frame.
void work_reports_frame_begins();
void work_reports_frame_ends();
