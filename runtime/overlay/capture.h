// Captures guest code that ran interpreted, so that the translator can make libraries from it: every few seconds while new code
// runs, before such code is replaced, and at the end of a run.
//
// The latest capture is a JSON file. The newest ones are also kept, without duplicates, in a folder of the same name with ".d"
// appended. A thread of its own writes them. If writing fails, capturing stops.
#pragma once

#include "common/types.h"

#include <string>

// Returns false if the path is too long.
bool overlay_capture_set_path(const std::string& path);
// Keeps a log of all captures beside the file, and copies of them in `folder` if that isn't empty.
void overlay_capture_configure_history(bool enabled, const std::string& folder, const std::string& game_id);
void overlay_capture_set_enabled(bool on);

// Call at each vertical blank. Returns true if a capture has been written since the last call, so that there is something to
// compile.
bool overlay_autocapture_tick();
// Call when code that hasn't been captured is about to be replaced.
void overlay_capture_preserve();
// Captures all new code. Returns false if there is none, or if a capture couldn't be written.
bool overlay_capture_write_json();

bool overlay_capture_is_writing();
// Waits until the latest capture is written. Older captures that are still pending are dropped.
void overlay_capture_wait_pending();

struct OverlayCaptureCounts {
    u32 captures; // taken in this run
    u32 windows;  // stretches of code in these captures
    u64 pace;     // blocks that were interpreted between the last two checks for new code
};
OverlayCaptureCounts overlay_capture_counts();
bool overlay_capture_is_enabled();
// Returns the milliseconds since the last check for new code, or 0 before the first check.
u64 overlay_autocapture_ms_since_sample();
