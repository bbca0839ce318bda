// The GPU's counters and short histories, for debugging a guest.
#pragma once

#include "common/ring.h"

// --- Commands ---
struct GpuCommandCounts {
    u64 words; // everything written to the drawing port
    u64 nops, fills, draws, environment, copies;
    u32 by_opcode[256];
};
extern GpuCommandCounts g_gpu_counts;
extern u64 g_pollhack_vblank_count; // vertical blanks given to guests that poll for them

void gpu_note_command(const u32* words, int count, u32 source);

// The latest commands and writes to the control port, and where the guest was at that moment. Recorded while armed.
struct GpuCommandRecord {
    u32 frame;
    u32 source;           // guest address of its first word, or NO_SOURCE
    u32 pc, function;     // of the latest store that went through the bus; translated guest function that was entered last
    u32 ra;               // the guest's register then
    u32 count, words[12]; // of a polyline only the first one
};
struct GpuControlRecord {
    u32 frame, word, pc, function;
    u32 cpu_pc;                      // CPUState::pc, which translated code only sets when it returns
    u32 ra, sp, a0, a1, status, epc; // the guest's registers then
};
enum : u32 { GPU_COMMAND_RECORDS = 65536, GPU_CONTROL_RECORDS = 65536 };
extern Ring<GpuCommandRecord> g_gpu_commands;
extern Ring<GpuControlRecord> g_gpu_control_writes;
void gpu_note_control_write(u32 word);
void gpu_debug_arm(bool on); // both records, and the timeline (timeline.h)

// --- Transfers between guest and VRAM ---
struct GpuTransferRecord {
    u16 x, y, w, h;
    u32 first_words[4];
    u32 words;    // moved so far
    u32 function; // translated guest function that was entered last
    u32 frame;
    u32 sp, ra, s1, s2, a0, a1; // the guest's registers then,
    u32 stack[10];              // and what sp pointed at
};
extern GpuTransferRecord *g_gpu_upload_record, *g_gpu_download_record; // the transfers in progress; may be null
void gpu_note_upload(u16 x, u16 y, u16 w, u16 h);
void gpu_note_download(u16 x, u16 y, u16 w, u16 h);
inline void gpu_note_transfer_word(GpuTransferRecord* record, u32 word) {
    if (!record) return;
    if (record->words < 4) record->first_words[record->words] = word;
    record->words++;
}

u32 gpu_get_a0_count(); // the first 128 uploads since start
const GpuTransferRecord* gpu_get_a0_history(u32 index);
u64 gpu_get_c0_total();
u32 gpu_get_c0_count();                                 // the last 256 downloads
const GpuTransferRecord* gpu_get_c0_history(u32 index); // 0 is the oldest kept

// --- Vertical drawing offsets set during a frame: where a guest's buffers are ---
struct GpuDrawOffsets {
    i32 min, max;
    u32 count;
};
extern GpuDrawOffsets g_gpu_last_draw_offsets; // of the last frame that had any

// --- Shaded quads, while armed ---
struct GpuShadedQuad {
    i32 x[4], y[4];
    u32 colors[4];
};
extern bool g_gpu_shaded_quads_armed;
void gpu_arm_shaded_quad_capture();
void gpu_note_shaded_quad(const GpuShadedQuad& quad);
u32 gpu_get_shaded_quad_capture(const GpuShadedQuad** out); // disarms; up to 32
