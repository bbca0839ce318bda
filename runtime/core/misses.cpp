#include "runtime/core/misses.h"

#include "runtime/core/events.h"

#include <algorithm>

namespace {

enum : u32 { RING = 4096, UNIQUE = 1024 };

SegmentMiss s_ring[RING];
u64 s_sequence;

struct Unique {
    u32 address, home, kind;
    u64 count;
};
Unique s_unique[UNIQUE];
u32 s_unique_count;

UnknownDispatch s_unknown[UNKNOWN_DISPATCHES];
u64 s_unknown_total;

} // namespace

void psx_segment_miss_record_kind(u32 address, u32 home, u32 ra, u32 sp, u32 frame, u32 kind) {
    s_ring[s_sequence % RING] = {s_sequence, address, home, ra, sp, frame, kind};
    s_sequence++;
    if (!address) return;
    for (u32 probe = 0; probe < UNIQUE; probe++) {
        Unique& slot = s_unique[((address >> 2) + probe) % UNIQUE];
        if (slot.count && slot.address != address) continue;
        if (!slot.count) {
            slot = {address, home, kind, 0};
            s_unique_count++;
        }
        slot.count++;
        return;
    }
}

u64 psx_segment_miss_total() { return s_sequence; }
u32 psx_segment_miss_unique() { return s_unique_count; }
void psx_segment_miss_get(SegmentMiss* out, u64 sequence) { *out = s_ring[sequence % RING]; }
const char* psx_segment_miss_kind_name(u32 kind) { return kind == MISS_BIOS ? "bios" : "game"; }

u32 psx_segment_miss_summary(u32* address, u32* home, u64* count, u32* kind, u32 max) {
    static const Unique* order[UNIQUE];
    u32 used = 0;
    for (const Unique& slot : s_unique)
        if (slot.count) order[used++] = &slot;
    std::sort(order, order + used, [](const Unique* a, const Unique* b) {
        return a->count != b->count ? a->count > b->count : a->address < b->address;
    });
    u32 n = std::min(used, max);
    for (u32 i = 0; i < n; i++) {
        address[i] = order[i]->address;
        home[i] = order[i]->home;
        count[i] = order[i]->count;
        kind[i] = order[i]->kind;
    }
    return n;
}

void psx_unknown_dispatch_record(u32 address, u32 physical, u32 ra, u32 a0, u32 a1) {
    s_unknown[s_unknown_total % UNKNOWN_DISPATCHES] = {
        s_unknown_total, address, physical, ra, a0, a1, (u32)interrupts_vblank_count()};
    s_unknown_total++;
}
u64 psx_unknown_dispatch_total() { return s_unknown_total; }
const UnknownDispatch* psx_unknown_dispatch_get(u64 sequence) {
    bool held = sequence < s_unknown_total && s_unknown_total - sequence <= UNKNOWN_DISPATCHES;
    return held ? &s_unknown[sequence % UNKNOWN_DISPATCHES] : nullptr;
}
