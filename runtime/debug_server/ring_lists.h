// Functions that list the contents of recorders in a reply.
#pragma once

#include "common/ring.h"
#include "runtime/debug_server/reply.h"
#include "runtime/debug_server/request.h"
#include "runtime/include/console.h"

// --- What a request asks for ---
// A range that includes both of its bounds. A negative bound means that there is no limit on that side.
struct DebugRange {
    int low, high;
    bool holds(i64 value) const { return (low < 0 || value >= low) && (high < 0 || value <= high); }
};
inline DebugRange frames_wanted(const DebugRequest& request) {
    return {request.number("frame_lo", -1), request.number("frame_hi", -1)};
}

// A range of physical addresses, from `low` up to but not including `high`. Contains all addresses by default.
struct DebugAddresses {
    u32 low = 0, high = ~0u;
    DebugAddresses(const DebugRequest& request, const char* low_key, const char* high_key) {
        if (request.word(low_key, &low)) low = physical_address(low);
        if (request.word(high_key, &high)) high = physical_address(high);
    }
    bool hold(u32 address) const { return physical_address(address) >= low && physical_address(address) < high; }
};

enum RingOrder {
    LATEST_ONES, // the latest entries, oldest first
    FIRST_ONES,  // the first entries, oldest first
    NEWEST_FIRST
};
struct RingList {
    int most; // largest number of entries to list
    RingOrder order = LATEST_ONES;
    const char* list = "entries";  // key of the list in the reply
    const char* count = "emitted"; // key of the number of listed entries
    u64 first = 0, end = ~0ull;    // range of entries to list; `end` is exclusive
};
// Reads "count" and "newest" from the request. `usual` is the default for "count", and `most` is its maximum.
inline RingList ring_list(const DebugRequest& request, int usual, u32 most, RingOrder order = LATEST_ONES) {
    return {request.number("count", usual, 1, int(most)), request.flag("newest") == 1 ? NEWEST_FIRST : order};
}
// Reads "seq_lo" and "seq_hi" from the request. Returns true if there is either of them. The client then continues an earlier
// list, so it needs the first entries of this range, not the latest ones.
inline bool read_sequence(const DebugRequest& request, RingList& how) {
    const u64 first = request.big_number("seq_lo", ~0ull);
    how.first = ~first ? first : 0;
    how.end = request.big_number("seq_hi", ~0ull);
    return ~first || ~how.end;
}
inline constexpr auto EVERY_ENTRY = [](u64, const auto&) { return true; };

// --- Lists ---
// A view of a recorder that isn't a Ring. `written` is the number of entries that were ever written, `capacity` is how many of
// them are kept, and `get` returns an entry by its number.
template <typename Get> struct RingView {
    u64 written, capacity;
    Get get;
    u64 total() const { return written; }
    u64 oldest() const { return written > capacity ? written - capacity : 0; }
};
template <typename Get> RingView(u64, u64, Get) -> RingView<Get>;

// Lists the entries for which `wanted(number, entry)` returns true. `show(reply, number, entry)` writes one entry. Returns the
// number of listed entries.
template <typename Entries, typename Wanted, typename Show>
int add_entries(DebugReply& reply, Entries&& ring, const RingList& how, Wanted wanted, Show show) {
    const u64 first = std::max(how.first, ring.oldest()), end = std::min(how.end, ring.total());
    const auto find = [&](u64 n) {
        const auto* entry = ring.get(n); // null if another thread has just overwritten the entry
        return entry && wanted(n, *entry) ? entry : nullptr;
    };
    int shown = 0;
    const auto add = [&](u64 n) {
        const auto* entry = find(n);
        if (!entry) return;
        show(reply, n, *entry);
        shown++;
    };
    const auto has_room = [&] { return shown < how.most && !reply.is_full(); };
    reply.array(how.list);
    u64 n = how.order == FIRST_ONES ? first : end;
    if (how.order == NEWEST_FIRST)
        while (n > first && has_room()) add(--n);
    if (how.order == LATEST_ONES)
        for (int found = 0; n > first && found < how.most;) found += find(--n) != nullptr;
    if (how.order != NEWEST_FIRST)
        for (; n < end && has_room(); n++) add(n);
    reply.close();
    return shown;
}

// Like add_entries, but also reports the ring's totals.
template <typename Entries, typename Wanted, typename Show>
int list_ring(DebugReply& reply, Entries&& ring, const RingList& how, Wanted wanted, Show show) {
    reply.number("total", i64(ring.total())).number("available", i64(ring.total() - ring.oldest()));
    reply.number("oldest", i64(ring.oldest()));
    const int shown = add_entries(reply, ring, how, wanted, show);
    reply.number(how.count, shown);
    return shown;
}

template <typename T> void tell_ring(DebugReply& reply, const Ring<T>& ring) {
    reply.number("total", i64(ring.total())).number("capacity", i64(ring.capacity()));
    reply.number("oldest_seq", i64(ring.oldest()));
    reply.number("newest_seq", ring.total() ? i64(ring.total() - 1) : 0);
}

template <typename T> void empty_ring(Ring<T>& ring) {
    if (ring.capacity()) ring.arm(ring.capacity());
}
