// Where render passes spend their time: a record for each attempt, with its result and the time of each stage.
// PSX_FRAME_TRACE=1 turns it on, PSX_FRAME_TRACE_CAP sets the number of records: 64 to 4096, by default 2048.
#pragma once

#include "common/ring.h"

#include <string>

// Plugins may time any stage; the passes themselves time these.
enum FrameTraceStage : u32 {
    FRAME_TRACE_BETWEEN = 0, // since the last stereo pair
    FRAME_TRACE_PAIR,        // the whole pair
    FRAME_TRACE_BEGIN,       // saving the machine
    FRAME_TRACE_GUEST,
    FRAME_TRACE_END, // taking the picture
    FRAME_TRACE_RESTORE,
    FRAME_TRACE_STAGES = 29
};
constexpr u32 FRAME_TRACE_EYE_STAGES = 4; // added to a stage's number for the right eye
const char* psx_frame_trace_stage_name(u32 stage);

enum FrameTraceFlag : u32 {
    FRAME_TRACE_PUBLISHED = 1, // there is a new picture
    FRAME_TRACE_STALE = 2,     // there is none
    FRAME_TRACE_SHED = 4,      // it was left out for lack of time
    FRAME_TRACE_FAILED = 8,    // `failure` says why
    FRAME_TRACE_SCENE = 32,    // a plugin left a note
    FRAME_TRACE_UNTIMED = 128, // it ended before any stage
    FRAME_TRACE_REUSED = 256   // an earlier checkpoint was used again
};
std::string psx_frame_trace_flag_names(u32 flags); // "stale|failed"

struct FrameTraceRecord {
    u64 open_ms, guest_frame, guest_cycle, attempt;
    u64 pair;        // the latest stereo pair
    u64 pair_age_ms; // since the last attempt with a picture; 0: this one has, or none had
    u32 stages_us[FRAME_TRACE_STAGES];
    struct {
        u32 cycles; // of the guest
        u32 prims, tex_prims;
    } eyes[2]; // a single picture counts as the left one's
    u32 vram_leaks;
    u64 tex_bytes;     // uploaded to the card
    u32 shed, shed_ms; // attempts that were left out in a row, and for how long
    i32 failed_eye;    // -1: none, or not known
    u32 flags;
    char note[24], failure[24];
};
extern Ring<FrameTraceRecord> g_frame_trace;

void psx_frame_trace_reset(); // call when a session begins

// --- For one attempt. Nothing is recorded unless the trace is on and psx_frame_trace_open() was called ---
void psx_frame_trace_open(u64 attempt);
void psx_frame_trace_add(u32 stage, u64 ns);
void psx_frame_trace_guest(int eye, u64 cycles, u32 vram_leaks, bool reused); // call when it has drawn
void psx_frame_trace_shed(u32 streak, u32 ms);
void psx_frame_trace_pair(u64 pair, int failed_eye);
void psx_frame_trace_commit(bool good, const char* failure); // `failure` may be null
u64 psx_frame_trace_untimed();                               // how many records are FRAME_TRACE_UNTIMED

// For plugins (runtime/include/plugin_pictures.h); false: there is no attempt, or no such stage.
bool psx_frame_trace_note(const char* text);
bool psx_frame_trace_stage_begin(u32 stage);
bool psx_frame_trace_stage_end(u32 stage); // also false if it didn't begin
