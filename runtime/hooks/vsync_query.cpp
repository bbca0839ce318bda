#include "runtime/hooks/vsync_query.h"

#include "runtime/core/cycles.h"
#include "runtime/core/devices.h"
#include "runtime/core/dispatch.h"
#include "runtime/devices/cdrom/cdrom.h"
#include "runtime/memory/memory.h"

#include <algorithm>
#include <cstdio>

namespace {

enum : u32 { RA = 31, MAX_SITES = 64, GPU_STATUS = 0x1F801814, TIMER1_COUNT = 0x1F801110 };
enum : u32 { SHORTEST_SKIP = 65, LONGEST_SKIP = 1200000 }; // shortest and longest time to skip, in cycles

struct Sites {
    u32 list[MAX_SITES], count;
    u64 hits, cycles;

    bool has(u32 address) const { return std::find(list, list + count, address) != list + count; }
    bool add(u32 address) {
        if (has(address)) return true;
        if (count == MAX_SITES) return false;
        list[count++] = address;
        return true;
    }
};
Sites s_sites, s_extra_sites;
VsyncQueryRoutine s_routine;
bool s_enabled = true, s_horizon = true, s_extra_horizon, s_any;
// Number of all calls, of those with the right pointers, and of those with wrong ones.
u64 s_calls, s_known, s_unknown;

bool pointers_are_right() {
    u32 status, timer;
    return psx_peek_word(s_routine.gpustat_pointer, &status) && psx_peek_word(s_routine.timer1_pointer, &timer) &&
           physical_address(status) == GPU_STATUS && physical_address(timer) == TIMER1_COUNT;
}

// Returns the list that a call belongs to, or null if the call must not skip time.
Sites* sites_of(u32 return_address) {
    if (s_sites.has(return_address)) return &s_sites;
    bool is_extra = s_extra_sites.has(return_address);
    if (s_any) return is_extra ? &s_extra_sites : &s_sites;
    return is_extra && s_extra_horizon ? &s_extra_sites : nullptr;
}

u32 cycles_to_next_interrupt() {
    psx_devices_service_to_now();
    u32 cycles = devices_cycles_to_irq(i_mask);
    return cycles < SHORTEST_SKIP ? cdrom_cycles_to_irq(i_mask) : cycles;
}

void skip_to_next_interrupt(Sites& sites) {
    u32 cycles = cycles_to_next_interrupt();
    if (cycles < SHORTEST_SKIP || cycles > LONGEST_SKIP) return;
    psx_advance_cycles(cycles);
    sites.hits++;
    sites.cycles += cycles;
}

void called(CPUState* ctx, void*) {
    if (!s_enabled) return;
    s_calls++;
    if (!pointers_are_right()) {
        s_unknown++;
        return;
    }
    s_known++;
    if (!s_horizon || !cdrom_load_in_progress()) return;
    if (Sites* sites = sites_of(ctx->gpr[RA])) skip_to_next_interrupt(*sites);
}

} // namespace

void psx_vsync_query_hle_configure(const VsyncQueryRoutine& routine) {
    if (s_routine.function) dispatch_cancel_call_at(s_routine.function, called, nullptr);
    s_routine = routine;
    s_sites = s_extra_sites = {};
    s_calls = s_known = s_unknown = 0;
    if (s_routine.function) dispatch_call_at(s_routine.function, called, nullptr);
}

bool psx_vsync_query_hle_add_event_horizon_site(u32 address) { return s_sites.add(address); }
bool psx_vsync_query_hle_add_extra_event_horizon_site(u32 address) { return s_extra_sites.add(address); }

void psx_vsync_query_hle_set_enabled(i32 on) { s_enabled = on != 0; }
void psx_vsync_query_hle_set_horizon_enabled(i32 on) { s_horizon = on != 0; }
void psx_vsync_query_hle_set_extra_horizon_enabled(i32 on) { s_extra_horizon = on != 0; }
void psx_vsync_query_hle_set_horizon_any(i32 on) { s_any = on != 0; }

VsyncQuerySkips psx_vsync_query_hle_skips() {
    return {s_sites.hits + s_extra_sites.hits, s_sites.cycles + s_extra_sites.cycles};
}

int psx_vsync_query_hle_stats_json(char* buffer, i32 size) {
    using ull = unsigned long long;
    return snprintf(buffer, size > 0 ? (size_t)size : 0,
                    "\"enabled\":%d,\"horizon_enabled\":%d,\"extra_horizon_enabled\":%d,\"horizon_any\":%d,"
                    "\"calls\":%llu,\"handled\":%llu,\"fallback_mode\":0,\"fallback_diagnostic\":0,"
                    "\"fallback_layout\":%llu,\"horizon_sites\":%u,\"horizon_hits\":%llu,\"horizon_cycles\":%llu,"
                    "\"extra_horizon_sites\":%u,\"extra_horizon_hits\":%llu,\"extra_horizon_cycles\":%llu",
                    s_enabled && s_routine.function, s_horizon, s_extra_horizon, s_any, (ull)s_calls, (ull)s_known,
                    (ull)s_unknown, s_sites.count, (ull)s_sites.hits, (ull)s_sites.cycles, s_extra_sites.count,
                    (ull)s_extra_sites.hits, (ull)s_extra_sites.cycles);
}
