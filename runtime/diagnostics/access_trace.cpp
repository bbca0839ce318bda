#include "runtime/diagnostics/access_trace.h"

#include "runtime/core/cycles.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/events.h"
#include "runtime/core/interrupts.h"
#include "runtime/core/traps.h"
#include "runtime/interpreter/interpreter.h"
#include "runtime/memory/memory.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

bool g_register_trace;

namespace {

template <u32 MOST> struct Ranges {
    TraceRange list[MOST];
    u32 count;

    int add(u32 low, u32 high) {
        const TraceRange range = {physical_address(low), physical_address(high)};
        const int place = int(std::find(list, list + count, range) - list);
        if (place == int(MOST)) return -1;
        if (place == int(count)) list[count++] = range;
        return place;
    }
    bool hold(u32 address, u32 size) const {
        return std::any_of(list, list + count, [&](const TraceRange& r) { return r.holds(address, size); });
    }
};
Ranges<STORE_RANGES> s_stores;
Ranges<READ_RANGES> s_reads = {{{0x1F801800, 0x1F801804}, {0x1F801070, 0x1F801078}}, 2};

Ring<AccessRecord> s_watched, s_first, s_register_writes, s_register_reads;
Ring<StoreRecord> s_all;

AccessRecord describe(u32 address, u32 size, u32 old, u32 value) {
    const CPUState* cpu = debug_cpu_ptr;
    AccessRecord r = {psx_cycle_count,
                      address,
                      old,
                      value,
                      g_debug_last_store_pc,
                      g_guest_place.function,
                      u32(interrupts_vblank_count()),
                      i_stat,
                      i_mask,
                      cpu->cop0[COP0_SR],
                      cpu->cop0[COP0_EPC],
                      {},
                      u8(size),
                      g_dma_exec_depth != 0,
                      psx_get_in_exception() != 0};
    memcpy(r.gpr, cpu->gpr, sizeof r.gpr);
    return r;
}

void watch_blocks() {
    for (u32 block = 0; block < WATCH_BLOCKS; block++) {
        const bool wanted = s_all.armed() || s_stores.hold(block << WATCH_SHIFT, 1 << WATCH_SHIFT);
        u8& watch = g_psx_block_watch[block];
        watch = u8(wanted ? watch | WATCH_TRACED : watch & ~WATCH_TRACED);
    }
}

} // namespace

// --- Stores ---

int store_trace_add(u32 low, u32 high) {
    const u32 first = physical_address(low), end = physical_address(high);
    if (first >= end || end > RAM_BYTES_MAX) return -1;
    if (!s_watched.armed() && (!s_watched.arm(ACCESS_RECORDS) || !s_first.arm(ACCESS_RECORDS))) return -1;
    const int place = s_stores.add(low, high);
    watch_blocks();
    return place;
}

bool store_trace_remove(int place) {
    if (place < 0 || u32(place) >= s_stores.count) return false;
    std::copy(s_stores.list + place + 1, s_stores.list + s_stores.count, s_stores.list + place);
    s_stores.count--;
    watch_blocks();
    return true;
}

void store_trace_remove_all() {
    s_stores.count = 0;
    watch_blocks();
}

std::span<const TraceRange> store_trace_ranges() { return {s_stores.list, s_stores.count}; }
Ring<AccessRecord>& store_trace() { return s_watched; }
Ring<AccessRecord>& first_store_trace() { return s_first; }

bool store_trace_add_list(const char* text) {
    const u32 before = s_stores.count;
    for (bool more = true; more;) {
        char* end;
        const u32 low = u32(strtoul(text, &end, 16));
        const bool is_pair = end != text && *end == '-';
        const char* second = end + is_pair;
        const u32 high = is_pair ? u32(strtoul(second, &end, 16)) : 0;
        if (!is_pair || end == second || (*end && *end != ',') || store_trace_add(low, high) < 0) {
            s_stores.count = before;
            watch_blocks();
            return false;
        }
        more = *end == ',';
        text = end + 1;
    }
    return true;
}

bool all_stores_arm(bool on) {
    if (on == s_all.armed()) return true;
    on ? void(s_all.arm(STORE_RECORDS)) : s_all.disarm();
    watch_blocks();
    return on == s_all.armed();
}
Ring<StoreRecord>& all_stores() { return s_all; }

bool store_trace_wants(u32 index, u32 size) { return s_stores.hold(index, size); }

void store_trace_note(u32 index, u32 size, u32 value) {
    s_all.push({psx_cycle_count, index, value, g_debug_last_store_pc, debug_cpu_ptr->gpr[31], u32(interrupts_vblank_count()),
                u8(size)});
    if (!store_trace_wants(index, size)) return;
    u32 old = 0;
    memcpy(&old, g_psx_ram + index, size);
    const AccessRecord record = describe(index, size, old, value);
    s_watched.push(record);
    if (s_first.total() < s_first.capacity()) s_first.push(record);
}

// --- Device registers ---

bool register_trace_arm() {
    if (!g_register_trace) g_register_trace = s_register_writes.arm(ACCESS_RECORDS) && s_register_reads.arm(ACCESS_RECORDS);
    return g_register_trace;
}
Ring<AccessRecord>& register_writes() { return s_register_writes; }
Ring<AccessRecord>& register_reads() { return s_register_reads; }
int register_reads_add(u32 low, u32 high) { return s_reads.add(low, high); }
std::span<const TraceRange> register_read_ranges() { return {s_reads.list, s_reads.count}; }

void register_trace_note(u32 physical, u32 size, u32 value, bool is_write) {
    if (!is_write && !s_reads.hold(physical, size)) return;
    AccessRecord access = describe(physical, size, 0, value);
    if (!is_write) access.pc = g_load_pc;
    (is_write ? s_register_writes : s_register_reads).push(access);
}
