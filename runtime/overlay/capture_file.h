// Writes captures to the disk.
#pragma once

#include "runtime/overlay/evidence.h"

#include <string>

struct CaptureHistory {
    bool enabled = false;
    std::string folder; // for permanent copies; may be empty
    std::string game_id, session;
    u32 sequence = 0;
    u64 last_signature = 0;
};

// Writes a capture to PATH, and to the folder PATH.d unless it is already there. Returns false if that fails; the log says why.
bool capture_file_write(const std::string& path, const std::vector<CapturedWindow>& windows, const char* reason,
                        CaptureHistory& history);
