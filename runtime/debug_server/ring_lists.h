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

// The latest `count` entries as a mere array.
template <typename T, typename Show>
void add_latest(DebugReply& reply, const char* key, Ring<T>& ring, int count, Show show) {
    const u64 end = ring.total();
    reply.array(key);
    for (u64 n = std::max(end - std::min(end, u64(count)), ring.oldest()); n < end; n++)
        if (const T* entry = ring.get(n)) show(reply, n, *entry);
    reply.close();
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

// Of all that are wanted the first `count`, oldest first; with "newest" the last ones, newest first.
template <typename T, typename Show>
void list_wanted(const DebugRequest& request, DebugReply& reply, Ring<T>& ring, int count, Show show) {
    if (request.flag("newest") == 1) return list_backwards(reply, ring, count, show);
    int emitted = 0;
    list_entries(reply, ring, 0, ring.total(), [&](u64 n, const T& entry) {
        const bool shown = emitted < count && show(n, entry);
        emitted += shown;
        return shown;
    });
}

// Addresses from the first to before the second, without their segment; all of them when the request has neither.
struct DebugAddresses {
    u32 low = 0, high = ~0u;
    DebugAddresses(const DebugRequest& request, const char* low_key, const char* high_key) {
        if (request.word(low_key, &low)) low &= 0x1FFFFFFF;
        if (request.word(high_key, &high)) high &= 0x1FFFFFFF;
    }
    bool hold(u32 address) const { return (address & 0x1FFFFFFF) >= low && (address & 0x1FFFFFFF) < high; }
};

template <typename T> void tell_ring(DebugReply& reply, const Ring<T>& ring) {
    reply.number("total", i64(ring.total())).number("capacity", i64(ring.capacity())).number("oldest_seq", i64(ring.oldest()));
    reply.number("newest_seq", ring.total() ? i64(ring.total() - 1) : 0);
}

template <typename T> void empty_ring(Ring<T>& ring) {
    if (ring.capacity()) ring.arm(ring.capacity());
}
