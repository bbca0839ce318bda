#include "runtime/render_pass/checkpoint.h"

#include "runtime/core/dispatch.h"
#include "runtime/core/icache.h"
#include "runtime/core/idle_skip.h"
#include "runtime/core/interrupts.h"
#include "runtime/core/timers.h"
#include "runtime/core/translated_code.h"
#include "runtime/devices/dma/dma.h"
#include "runtime/gpu/gpu.h"
#include "runtime/gte/enhancements.h"
#include "runtime/hooks/overrides.h"
#include "runtime/interpreter/interpreter.h"
#include "runtime/memory/arenas.h"
#include "runtime/memory/code_tracking.h"
#include "runtime/memory/memory.h"
#include "runtime/state/state_file.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace {

// Counters and nesting depths of the runtime.
u32* const COUNTS[] = {&i_stat, &i_mask, &g_debug_last_store_pc, &g_guest_place.function};
u64* const LONG_COUNTS[] = {&g_guest_store_count, &g_mmio_access_count};
struct Depth {
    const char* name;
    int* now;
};
const Depth DEPTHS[] = {
    {"dispatch depth", &g_psx_dispatch_depth}, {"DMA depth", &g_dma_exec_depth}, {"host store depth", &g_host_store_depth}};

constexpr u32 CODE_MAP_WORDS = RAM_BYTES_MAX >> 17; // one bit per page

struct Checkpoint {
    CPUState cpu;
    u32 fetched[1024];
    u8 scratchpad[SCRATCHPAD_BYTES];
    u32 counts[std::size(COUNTS)];
    u64 long_counts[std::size(LONG_COUNTS)];
    int depths[std::size(DEPTHS)];
    char* stack_floor;
    FuncOverrideScope override_scope;
    u32 host_calls;
    TimersSnapshot timers;
    GteRenderPose pose;
    u32 code_map[CODE_MAP_WORDS];
    u8 *ram, *dma;
    u32 ram_size, dma_size; // sizes of the two allocations, in bytes
};
Checkpoint s_ck;

bool grow(u8*& buffer, u32& size, u32 wanted) {
    if (size >= wanted) return true;
    u8* grown = (u8*)realloc(buffer, wanted);
    if (!grown) return false;
    buffer = grown;
    size = wanted;
    return true;
}

} // namespace

const char* checkpoint_take(const CPUState* ctx, bool kept) {
    if (kept) {
        gpu_pass_checkpoint_save();
        gte_precision_checkpoint_begin();
        return nullptr;
    }
    if (!grow(s_ck.ram, s_ck.ram_size, g_psx_ram_size)) return "checkpoint_ram";
    if (!grow(s_ck.dma, s_ck.dma_size, dma_snapshot_bytes())) return "checkpoint_dma";
    gpu_pass_checkpoint_save();
    s_ck.cpu = *ctx;
    memcpy(s_ck.ram, memory_get_ram_ptr(), g_psx_ram_size);
    memcpy(s_ck.scratchpad, memory_get_scratchpad_ptr(), sizeof s_ck.scratchpad);
    memcpy(s_ck.fetched, g_psx_icache_tv, sizeof s_ck.fetched);
    timers_get_snapshot(&s_ck.timers);
    dma_snapshot_write(s_ck.dma);
    for (size_t i = 0; i < std::size(COUNTS); i++) s_ck.counts[i] = *COUNTS[i];
    for (size_t i = 0; i < std::size(LONG_COUNTS); i++) s_ck.long_counts[i] = *LONG_COUNTS[i];
    for (size_t i = 0; i < std::size(DEPTHS); i++) s_ck.depths[i] = *DEPTHS[i].now;
    for (u32 i = 0; i < CODE_MAP_WORDS; i++) s_ck.code_map[i] = dirty_ram_get_bitmap_word(i);
    s_ck.stack_floor = g_psx_stack_floor;
    s_ck.override_scope = func_override_scope();
    gte_render_pose_get(&s_ck.pose);
    gte_precision_checkpoint_begin();
    s_ck.host_calls = psx_snapshot_host_call_depth();
    return nullptr;
}

// --- Restoring ---

// Restores RAM. Copies only blocks that have changed, and reports changed words in watched blocks, so that code there is
// decoded again.
static void restore_ram() {
    constexpr u32 BLOCK = 1 << WATCH_SHIFT;
    u8* ram = memory_get_ram_ptr();
    for (u32 block = 0; block < g_psx_ram_size; block += BLOCK) {
        if (memcmp(ram + block, s_ck.ram + block, BLOCK) == 0) continue;
        for (u32 at = block; g_psx_block_watch[block >> WATCH_SHIFT] && at < block + BLOCK; at += 4) {
            u32 word;
            memcpy(&word, s_ck.ram + at, 4);
            if (memcmp(ram + at, &word, 4) != 0) code_tracking_note_store(at, 4, word);
        }
        memcpy(ram + block, s_ck.ram + block, BLOCK);
    }
}

static void restore_code_map() {
    bool same = true;
    for (u32 i = 0; i < CODE_MAP_WORDS; i++) same &= s_ck.code_map[i] == dirty_ram_get_bitmap_word(i);
    if (!same) dirty_ram_set_bitmap_words(s_ck.code_map, CODE_MAP_WORDS);
}

void checkpoint_restore(CPUState* ctx) {
    gpu_pass_checkpoint_restore();
    dma_snapshot_read(s_ck.dma, dma_snapshot_bytes());
    timers_set_snapshot(s_ck.timers);
    for (size_t i = 0; i < std::size(COUNTS); i++) *COUNTS[i] = s_ck.counts[i];
    restore_ram();
    restore_code_map();
    memcpy(memory_get_scratchpad_ptr(), s_ck.scratchpad, sizeof s_ck.scratchpad);
    memcpy(g_psx_icache_tv, s_ck.fetched, sizeof s_ck.fetched);
    interpreter_drop_load();
    *ctx = s_ck.cpu;
    psx_irq_refresh_cause_ip2();
    for (size_t i = 0; i < std::size(LONG_COUNTS); i++) *LONG_COUNTS[i] = s_ck.long_counts[i];
    for (size_t i = 0; i < std::size(DEPTHS); i++) *DEPTHS[i].now = s_ck.depths[i];
    g_psx_stack_floor = s_ck.stack_floor;
    func_override_restore_scope(s_ck.override_scope);
    psx_snapshot_host_call_restore(s_ck.host_calls);
    psx_idle_forget();
    render_pass_mod_arenas_rollback();
    gte_render_pose_set(&s_ck.pose);
    gte_precision_checkpoint_rollback();
}

const char* checkpoint_describe_abort() {
    static char s_text[192];
    int length = 0;
    s_text[0] = 0;
    for (size_t i = 0; i < std::size(DEPTHS); i++) {
        const int left_over = *DEPTHS[i].now - s_ck.depths[i];
        if (left_over)
            length += snprintf(s_text + length, sizeof s_text - (size_t)length, "%s%s %+d", length ? ", " : "", DEPTHS[i].name,
                               left_over);
    }
    return s_text;
}

// --- Comparing ---

u64 state_hash(const CPUState* ctx) {
    u64 hash = 0x14650FB0739D0383;
    boot_state_visit(
        ctx, 0, 0,
        [](void* to, const void* data, size_t size) {
            u64& h = *(u64*)to;
            const u8* bytes = (const u8*)data;
            for (; size; size -= std::min<size_t>(size, 8), bytes += 8) {
                u64 word = 0;
                memcpy(&word, bytes, std::min<size_t>(size, 8));
                h = (h ^ word) * 0x100000001B3;
            }
        },
        &hash);
    return hash;
}
