// A capture on the disk.
#pragma once

#include "runtime/overlay/evidence.h"

#include <string>

struct CaptureHistory {
    bool enabled = false;
    std::string folder; // for copies that nobody replaces; may be empty
    std::string game_id, session;
    u32 sequence = 0;
    u64 last_signature = 0;
};

// Puts a capture into the folder PATH.d, unless it is there, and in place of PATH. False with a message on the log when the
// disk refuses.
bool capture_file_write(const std::string& path, const std::vector<CapturedWindow>& windows, const char* reason,
                        CaptureHistory& history);
