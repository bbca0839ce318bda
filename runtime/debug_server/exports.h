// What the command files share with each other, and with the dump of a game that hangs.
#pragma once

#include "runtime/debug_server/reply.h"
#include "runtime/gpu/gpu.h"

#include <map>
#include <vector>

// --- Pictures ---
struct DebugPicture {
    u32 width = 0, height = 0;
    std::vector<u8> rgb;
    int scale = 0; // its pixels per console pixel; 0: unknown
};
// The part of `vram` that the console shows.
DebugPicture picture_of(const u16* vram, const GpuDisplayInfo& display);
bool write_picture(const char* path, const DebugPicture& picture);
// Writes the game's picture, as wide as it is shown, as a PNG file. Returns null, or why it failed.
const char* write_display(const char* path, u32* width, u32* height);

const char* renderer_name(); // of the active renderer
bool capture_is_frozen();    // a moment was marked, and the records that led to it are kept
struct ShownFrames {
    u32 first, last; // 0, 0: none
};
ShownFrames shown_frames(); // the frames that the command display_ring_get can return

std::map<u32, u32> count_unknown_addresses(); // by address: how often the guest has jumped there recently

// --- The latest entries of recorders, as an array ---
void add_latest_stores(DebugReply& reply, const char* key, int count); // into watched memory
void add_latest_plain_stores(DebugReply& reply, const char* key, int count);
void add_latest_frames(DebugReply& reply, const char* key, int count);
void add_latest_thread_events(DebugReply& reply, const char* key, int count);
void add_latest_functions(DebugReply& reply, const char* key, int count);
void add_latest_device_events(DebugReply& reply, const char* key, int count);
