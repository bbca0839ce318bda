#include "runtime/gpu/diagnostics.h"

#include "runtime/core/dispatch.h"
#include "runtime/core/events.h"
#include "runtime/core/traps.h"
#include "runtime/gpu/gpu_local.h"
#include "runtime/gpu/timeline.h"
#include "runtime/include/guest_memory.h"
#include "runtime/include/guest_runtime.h"
#include "runtime/memory/memory.h"

#include <algorithm>
#include <iterator>

GpuCommandCounts g_gpu_counts;
u64 g_pollhack_vblank_count;

Ring<GpuCommandRecord> g_gpu_commands;
Ring<GpuControlRecord> g_gpu_control_writes;

void gpu_debug_arm(bool on) {
    if (on) {
        g_gpu_commands.arm(GPU_COMMAND_RECORDS);
        g_gpu_control_writes.arm(GPU_CONTROL_RECORDS);
        gpu_timeline_arm();
    } else {
        g_gpu_commands.disarm();
        g_gpu_control_writes.disarm();
        g_gpu_timeline_armed = false;
    }
}

enum { A0 = 4, A1, S1 = 17, S2, SP = 29, RA = 31 };

static void record_command(const u32* words, int count, u32 source) {
    GpuCommandRecord record = {u32(interrupts_vblank_count()),
                               source,
                               g_debug_last_store_pc,
                               g_guest_place.function,
                               debug_cpu_ptr ? debug_cpu_ptr->gpr[RA] : 0,
                               u32(count),
                               {}};
    std::copy_n(words, std::min<size_t>(size_t(count), std::size(record.words)), record.words);
    g_gpu_commands.push(record);
}

void gpu_note_control_write(u32 word) {
    if (!g_gpu_control_writes.armed()) return;
    static const CPUState s_none = {};
    const CPUState& cpu = debug_cpu_ptr ? *debug_cpu_ptr : s_none;
    const u32* gpr = cpu.gpr;
    g_gpu_control_writes.push({u32(interrupts_vblank_count()), word, g_debug_last_store_pc, g_guest_place.function, cpu.pc,
                               gpr[RA], gpr[SP], gpr[A0], gpr[A1], cpu.cop0[COP0_SR], cpu.cop0[COP0_EPC]});
}

void gpu_note_command(const u32* words, int count, u32 source) {
    if (g_gpu_commands.armed()) record_command(words, count, source);
    const u32 opcode = words[0] >> 24;
    GpuCommandCounts& counts = g_gpu_counts;
    counts.by_opcode[opcode]++;
    if (opcode < 0x02)
        counts.nops++;
    else if (opcode == 0x02)
        counts.fills++;
    else if (opcode >= 0x20 && opcode < 0x80)
        counts.draws++;
    else if (opcode >= 0x80 && opcode < 0xE0)
        counts.copies++;
    else if (opcode >= 0xE1 && opcode <= 0xE6)
        counts.environment++;
}

// --- Transfers ---

constexpr u32 UPLOADS = 128, DOWNLOADS = 256;
static GpuTransferRecord s_uploads[UPLOADS], s_downloads[DOWNLOADS];
static u32 s_upload_count;
static u64 s_download_count;
GpuTransferRecord *g_gpu_upload_record, *g_gpu_download_record;

static void open_record(GpuTransferRecord* record, u16 x, u16 y, u16 w, u16 h) {
    *record = {x, y, w, h, {}, 0, g_guest_place.function, u32(interrupts_vblank_count()), 0, 0, 0, 0, 0, 0, {}};
    if (!debug_cpu_ptr) return;
    const u32* gpr = debug_cpu_ptr->gpr;
    record->sp = gpr[SP], record->ra = gpr[RA], record->s1 = gpr[S1], record->s2 = gpr[S2];
    record->a0 = gpr[A0], record->a1 = gpr[A1];
    u32 at = record->sp;
    for (u32& word : record->stack) psx_peek_word(at, &word), at += 4;
}

void gpu_note_upload(u16 x, u16 y, u16 w, u16 h) {
    g_gpu_upload_record = s_upload_count < UPLOADS ? &s_uploads[s_upload_count++] : nullptr;
    if (g_gpu_upload_record) open_record(g_gpu_upload_record, x, y, w, h);
}

void gpu_note_download(u16 x, u16 y, u16 w, u16 h) {
    g_gpu_download_record = &s_downloads[s_download_count++ % DOWNLOADS];
    open_record(g_gpu_download_record, x, y, w, h);
}

u32 gpu_get_a0_count() { return s_upload_count; }
const GpuTransferRecord* gpu_get_a0_history(u32 index) { return index < s_upload_count ? &s_uploads[index] : nullptr; }

u64 gpu_get_c0_total() { return s_download_count; }
u32 gpu_get_c0_count() { return u32(s_download_count < DOWNLOADS ? s_download_count : DOWNLOADS); }
const GpuTransferRecord* gpu_get_c0_history(u32 index) {
    if (index >= gpu_get_c0_count()) return nullptr;
    return &s_downloads[(s_download_count - gpu_get_c0_count() + index) % DOWNLOADS];
}

GpuDrawOffsets g_gpu_last_draw_offsets;

// --- Shaded quads ---

constexpr u32 QUADS = 32;
bool g_gpu_shaded_quads_armed;
static GpuShadedQuad s_quads[QUADS];
static u32 s_quad_count;

void gpu_arm_shaded_quad_capture() {
    s_quad_count = 0;
    g_gpu_shaded_quads_armed = true;
}

void gpu_note_shaded_quad(const GpuShadedQuad& quad) {
    if (s_quad_count < QUADS) s_quads[s_quad_count++] = quad;
}

u32 gpu_get_shaded_quad_capture(const GpuShadedQuad** out) {
    g_gpu_shaded_quads_armed = false;
    *out = s_quads;
    return s_quad_count;
}
