// The GPU's counters and short histories, for debugging a guest.
#pragma once

#include "common/ring.h"

// --- Commands ---
struct GpuCommandCounts {
    u64 words; // number of words written to the drawing port
    u64 nops, fills, draws, environment, copies;
    u32 by_opcode[256];
};
extern GpuCommandCounts g_gpu_counts;
// Number of early vertical blanks that were given to guests that poll for them.
extern u64 g_pollhack_vblank_count;

void gpu_note_command(const u32* words, int count, u32 source);

// The latest commands and writes to the control port, and where the guest was at that moment. They are only recorded while
// armed.
struct GpuCommandRecord {
    u32 frame;
    u32 source; // guest address of the command's first word, or NO_SOURCE
    // Address of the latest store that went through the bus, and the translated guest function that was entered last.
    u32 pc, function;
    u32 ra;               // the guest's ra at that moment
    u32 count, words[12]; // for a polyline, only its first word is recorded
};
struct GpuControlRecord {
    u32 frame, word, pc, function;
    u32 cpu_pc;                      // CPUState::pc: 0 in interpreted code, and not up to date in translated code
    u32 ra, sp, a0, a1, status, epc; // the guest's registers at that moment
};
enum : u32 { GPU_COMMAND_RECORDS = 65536, GPU_CONTROL_RECORDS = 65536 };
extern Ring<GpuCommandRecord> g_gpu_commands;
extern Ring<GpuControlRecord> g_gpu_control_writes;
void gpu_note_control_write(u32 word);
// Starts or stops both records, and the timeline (timeline.h).
void gpu_debug_arm(bool on);

// --- Transfers between guest and VRAM ---
struct GpuTransferRecord {
    u16 x, y, w, h;
    u32 first_words[4];
    u32 words;    // number of words moved so far
    u32 function; // translated guest function that was entered last
    u32 frame;
    u32 sp, ra, s1, s2, a0, a1; // the guest's registers at that moment
    u32 stack[10];              // the words to which sp points
};
// The records of the transfers in progress. May be null.
extern GpuTransferRecord *g_gpu_upload_record, *g_gpu_download_record;
void gpu_note_upload(u16 x, u16 y, u16 w, u16 h);
void gpu_note_download(u16 x, u16 y, u16 w, u16 h);
inline void gpu_note_transfer_word(GpuTransferRecord* record, u32 word) {
    if (!record) return;
    if (record->words < 4) record->first_words[record->words] = word;
    record->words++;
}

// Returns the number of uploads in the history, which keeps the first 128 since start-up.
u32 gpu_get_a0_count();
const GpuTransferRecord* gpu_get_a0_history(u32 index);
u64 gpu_get_c0_total();
// Returns the number of downloads in the history, which keeps the last 256.
u32 gpu_get_c0_count();
// Returns a download from the history. Index 0 is the oldest one.
const GpuTransferRecord* gpu_get_c0_history(u32 index);

// --- Vertical drawing offsets set during a frame: where a guest's buffers are ---
struct GpuDrawOffsets {
    i32 min, max;
    u32 count;
};
// The drawing offsets of the last frame in which the guest has set any.
extern GpuDrawOffsets g_gpu_last_draw_offsets;

// --- Shaded quads, while armed ---
struct GpuShadedQuad {
    i32 x[4], y[4];
    u32 colors[4];
};
extern bool g_gpu_shaded_quads_armed;
void gpu_arm_shaded_quad_capture();
void gpu_note_shaded_quad(const GpuShadedQuad& quad);
// Ends the capture, and returns the number of quads in it, at most 32.
u32 gpu_get_shaded_quad_capture(const GpuShadedQuad** out);
