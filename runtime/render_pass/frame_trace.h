// Records where render passes spend their time. There is one record for each attempt to draw a picture, with the attempt's
// result and the time of each stage. PSX_FRAME_TRACE=1 turns this on. PSX_FRAME_TRACE_CAP sets the number of records: 64 to
// 4096, 2048 by default.
#pragma once

#include "common/ring.h"

#include <string>

// The stages that the passes themselves time. Plugins may time any stage.
enum FrameTraceStage : u32 {
    FRAME_TRACE_BETWEEN = 0, // time since the last attempt to draw a stereo pair began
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
    FRAME_TRACE_PUBLISHED = 1, // a new picture was published
    FRAME_TRACE_STALE = 2,     // there is no new picture
    FRAME_TRACE_SHED = 4,      // the attempt was skipped for lack of time
    FRAME_TRACE_FAILED = 8,    // `failure` says why
    FRAME_TRACE_SCENE = 32,    // a plugin left a note
    FRAME_TRACE_UNTIMED = 128, // the attempt ended before any stage
    FRAME_TRACE_REUSED = 256   // an earlier checkpoint was used again
};
std::string psx_frame_trace_flag_names(u32 flags); // returns the names in this form: "stale|failed"

struct FrameTraceRecord {
    u64 open_ms, guest_frame, guest_cycle, attempt;
    u64 pair; // number of the latest stereo pair
    // Time since the last attempt that produced a picture. 0 if this attempt has produced one, or if there was none yet.
    u64 pair_age_ms;
    u32 stages_us[FRAME_TRACE_STAGES];
    struct {
        u32 cycles; // guest cycles
        u32 prims, tex_prims;
    } eyes[2]; // a single picture uses the left eye's entry
    u32 vram_leaks;
    u64 tex_bytes;     // uploaded to the card
    u32 shed, shed_ms; // number of attempts skipped in a row, and for how long
    i32 failed_eye;    // -1 if no eye failed, or if it isn't known
    u32 flags;
    char note[24], failure[24];
};
extern Ring<FrameTraceRecord> g_frame_trace;

void psx_frame_trace_reset(); // call when a session begins

// --- For one attempt. Nothing is recorded unless the trace is on and psx_frame_trace_open() was called ---
void psx_frame_trace_open(u64 attempt);
void psx_frame_trace_add(u32 stage, u64 ns);
void psx_frame_trace_guest(int eye, u64 cycles, u32 vram_leaks, bool reused); // call when the guest has drawn
void psx_frame_trace_shed(u32 streak, u32 ms);
void psx_frame_trace_pair(u64 pair, int failed_eye);
void psx_frame_trace_commit(bool good, const char* failure); // `failure` may be null
u64 psx_frame_trace_untimed();                               // number of records with FRAME_TRACE_UNTIMED

// These functions are for plugins (runtime/include/plugin_pictures.h). They return false if there is no attempt, or no such
// stage.
bool psx_frame_trace_note(const char* text);
bool psx_frame_trace_stage_begin(u32 stage);
bool psx_frame_trace_stage_end(u32 stage); // also returns false if the stage hasn't begun
