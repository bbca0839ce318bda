// Rings of the devices as lists in a reply. `show` gets an entry's number and the entry, and writes it as one object; it
// returns false, having written nothing, when the entry isn't wanted.
#pragma once

#include "common/ring.h"
#include "runtime/debug_server/reply.h"
#include "runtime/debug_server/request.h"

// Each side is open when negative.
struct DebugRange {
    int low, high;
    bool holds(i64 value) const { return (low < 0 || value >= low) && (high < 0 || value <= high); }
};
inline DebugRange frames_wanted(const DebugRequest& request) {
    return {request.number("frame_lo", -1), request.number("frame_hi", -1)};
}

// Entries `first` to `end` - 1, as far as they are still held.
template <typename T, typename Show>
void list_entries(DebugReply& reply, Ring<T>& ring, u64 first, u64 end, Show show) {
    int emitted = 0;
    reply.number("total", i64(ring.total())).number("oldest", i64(ring.oldest())).array("entries");
    for (u64 n = std::max(first, ring.oldest()); n < std::min(end, ring.total()) && !reply.is_full(); n++)
        emitted += show(n, *ring.get(n));
    reply.close().number("emitted", emitted);
}

// Of the latest `count` entries those that are wanted, oldest first.
template <typename T, typename Show>
void list_latest(DebugReply& reply, Ring<T>& ring, int count, Show show) {
    const u64 end = ring.total();
    list_entries(reply, ring, end - std::min(end, u64(count)), end, show);
}

// The latest `count` entries that are wanted, newest first.
template <typename T, typename Show>
void list_backwards(DebugReply& reply, Ring<T>& ring, int count, Show show) {
    int emitted = 0;
    reply.number("total", i64(ring.total())).number("oldest", i64(ring.oldest())).array("entries");
    for (u64 n = ring.total(); n-- > ring.oldest() && emitted < count && !reply.is_full();)
        emitted += show(n, *ring.get(n));
    reply.close().number("emitted", emitted);
}

template <typename T> void empty_ring(Ring<T>& ring) { ring.arm(ring.capacity()); }
