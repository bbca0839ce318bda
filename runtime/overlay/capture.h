// Writes down the guest code that ran interpreted, so that the translator can make libraries of it: every few seconds while
// something new runs, before other code takes its place, and at the end of a run.
//
// The last capture is a JSON file; the newest ones are kept, once each, in the folder of the same name with ".d" behind it. The
// writing happens on a thread of its own, and captures end when the disk refuses one.
#pragma once

#include "common/types.h"

#include <string>

// False when the path is too long.
bool overlay_capture_set_path(const std::string& path);
// A log of all captures beside the file, and copies in another folder if one is named.
void overlay_capture_configure_history(bool enabled, const std::string& folder, const std::string& game_id);
void overlay_capture_set_enabled(bool on);

// At each vertical blank. True when a capture was finished since: there is something to compile.
bool overlay_autocapture_tick();
// Code that nobody captured is about to be replaced.
void overlay_capture_preserve();
// What is new now. False when nothing is.
bool overlay_capture_write_json();

bool overlay_capture_is_writing();
void overlay_capture_wait_pending(); // until the last one is written. Others that still wait are dropped

struct OverlayCaptureCounts {
    u32 captures; // taken in this run
    u32 windows;  // stretches of code in them
    u64 pace;     // blocks that were interpreted between the last two looks for news
};
OverlayCaptureCounts overlay_capture_counts();
bool overlay_capture_is_enabled();
u64 overlay_autocapture_ms_since_sample(); // since it looked for news; 0 before the first time
