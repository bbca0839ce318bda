// Functions that the command files share with each other, and with the report about a game that hangs.
#pragma once

#include "runtime/debug_server/reply.h"
#include "runtime/gpu/gpu.h"

#include <map>
#include <vector>

// --- Pictures ---
struct DebugPicture {
    u32 width = 0, height = 0;
    std::vector<u8> rgb;
    int scale = 0; // pixels of the picture per console pixel; 0 if unknown
};
// Returns the part of `vram` that the console shows.
DebugPicture picture_of(const u16* vram, const GpuDisplayInfo& display);
bool write_picture(const char* path, const DebugPicture& picture);
// Writes the game's picture to a PNG file, as wide as it is shown. Returns null, or the reason why this failed.
const char* write_display(const char* path, u32* width, u32* height);

const char* renderer_name(); // name of the active renderer
bool capture_is_frozen();    // true while the records that led to a marked moment are kept
struct ShownFrames {
    u32 first, last; // both are 0 if there are none
};
ShownFrames shown_frames(); // the range of frames that the command display_ring_get can return

// Returns the addresses without code that the guest has jumped to recently, and how often it jumped to each of them.
std::map<u32, u32> count_unknown_addresses();

// --- The latest entries of recorders, as an array ---
void add_latest_stores(DebugReply& reply, const char* key, int count); // stores into watched memory
void add_latest_plain_stores(DebugReply& reply, const char* key, int count);
void add_latest_frames(DebugReply& reply, const char* key, int count);
void add_latest_thread_events(DebugReply& reply, const char* key, int count);
void add_latest_functions(DebugReply& reply, const char* key, int count);
void add_latest_device_events(DebugReply& reply, const char* key, int count);
