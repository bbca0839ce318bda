// Records, for reports, addresses without any code, and addresses whose translated code was made for another segment.
#pragma once

#include "common/types.h"

enum SegmentMissKind : u32 { MISS_GAME, MISS_BIOS };

struct SegmentMiss {
    u64 sequence;
    u32 address, home, ra, sp, frame, kind;
};
void psx_segment_miss_record_kind(u32 address, u32 home, u32 ra, u32 sp, u32 frame, u32 kind);
u64 psx_segment_miss_total();
u32 psx_segment_miss_unique();
void psx_segment_miss_get(SegmentMiss* out, u64 sequence);
const char* psx_segment_miss_kind_name(u32 kind);
// Gets the addresses with the most misses, beginning with the most frequent one. Returns the number of addresses.
u32 psx_segment_miss_summary(u32* address, u32* home, u64* count, u32* kind, u32 max);

// A jump to an address without any code.
struct UnknownDispatch {
    u64 sequence;
    u32 address, physical, ra, a0, a1, frame;
};
void psx_unknown_dispatch_record(u32 address, u32 physical, u32 ra, u32 a0, u32 a1);
u64 psx_unknown_dispatch_total();
enum : u32 { UNKNOWN_DISPATCHES = 65536 };
// Returns null if the entry isn't among the last UNKNOWN_DISPATCHES ones.
const UnknownDispatch* psx_unknown_dispatch_get(u64 sequence);
