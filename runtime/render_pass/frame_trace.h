// Where the time of render passes goes: a record for every attempt, what became of it, and how long its stages took.
// PSX_FRAME_TRACE=1 has them kept, and PSX_FRAME_TRACE_CAP tells how many: 64 to 4096, usually 2048.
#pragma once

#include "common/ring.h"

#include <string>

// Plugins may time any stage; the passes themselves time these.
enum FrameTraceStage : u32 {
    FRAME_TRACE_BETWEEN = 0, // since the last stereo pair
    FRAME_TRACE_PAIR,        // all of it
    FRAME_TRACE_BEGIN,       // the machine is kept
    FRAME_TRACE_GUEST,
    FRAME_TRACE_END, // the picture is taken
    FRAME_TRACE_RESTORE,
    FRAME_TRACE_STAGES = 29
};
constexpr u32 FRAME_TRACE_EYE_STAGES = 4; // so much later begin the stages of the right eye
const char* psx_frame_trace_stage_name(u32 stage);

enum FrameTraceFlag : u32 {
    FRAME_TRACE_PUBLISHED = 1, // there is a picture
    FRAME_TRACE_STALE = 2,     // there is none
    FRAME_TRACE_SHED = 4,      // because there was no time for it
    FRAME_TRACE_FAILED = 8,    // and that has a reason
    FRAME_TRACE_SCENE = 32,    // a plugin left a note
    FRAME_TRACE_REUSED = 256   // the machine was kept already
};
std::string psx_frame_trace_flag_names(u32 flags); // "stale|failed"

struct FrameTraceRecord {
    u64 open_ms, guest_frame, guest_cycle, attempt;
    u64 pair_age_ms; // since the last attempt with a picture; 0: this one has, or none had
    u32 stages_us[FRAME_TRACE_STAGES];
    u32 cycles; // of the guest
    u32 prims, tex_prims, vram_leaks;
    u64 tex_bytes; // from memory to the card
    u32 flags;
    char note[24], failure[24];
};
extern Ring<FrameTraceRecord> g_frame_trace;

void psx_frame_trace_reset(); // a session begins

// --- For one attempt. Nothing happens without `open`, nor when nobody asked for the trace ---
void psx_frame_trace_open(u64 attempt);
void psx_frame_trace_add(u32 stage, u64 ns);
void psx_frame_trace_guest(u64 cycles, u32 vram_leaks, bool reused);
void psx_frame_trace_flag(u32 flags);
void psx_frame_trace_commit(bool good, const char* failure); // which may be null

// For plugins (runtime/include/plugin_pictures.h); false: there is no attempt, or no such stage.
bool psx_frame_trace_note(const char* text);
bool psx_frame_trace_stage_begin(u32 stage);
bool psx_frame_trace_stage_end(u32 stage); // false as well: it didn't begin
