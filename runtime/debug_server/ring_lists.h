// Lists the contents of recorders in a reply.
#pragma once

#include "common/ring.h"
#include "runtime/debug_server/reply.h"
#include "runtime/debug_server/request.h"
#include "runtime/include/console.h"

// --- What a request asks for ---
// Negative bounds are open.
struct DebugRange {
    int low, high;
    bool holds(i64 value) const { return (low < 0 || value >= low) && (high < 0 || value <= high); }
};
inline DebugRange frames_wanted(const DebugRequest& request) {
    return {request.number("frame_lo", -1), request.number("frame_hi", -1)};
}

// Physical addresses from `low` to before `high`. By default, all.
struct DebugAddresses {
    u32 low = 0, high = ~0u;
    DebugAddresses(const DebugRequest& request, const char* low_key, const char* high_key) {
        if (request.word(low_key, &low)) low = physical_address(low);
        if (request.word(high_key, &high)) high = physical_address(high);
    }
    bool hold(u32 address) const { return physical_address(address) >= low && physical_address(address) < high; }
};

enum RingOrder {
    LATEST_ONES, // oldest first
    FIRST_ONES,  // also oldest first
    NEWEST_FIRST
};
struct RingList {
    int most; // entries at most
    RingOrder order = LATEST_ONES;
    const char* list = "entries";  // the list's key in the reply,
    const char* count = "emitted"; // and the key of its length
    u64 first = 0, end = ~0ull;    // entries from number `first` to before `end`
};
// Reads the request's "count" and "newest".
inline RingList ring_list(const DebugRequest& request, int usual, u32 most, RingOrder order = LATEST_ONES) {
    return {request.number("count", usual, 1, int(most)), request.flag("newest") == 1 ? NEWEST_FIRST : order};
}
// Reads the request's "seq_lo" and "seq_hi". True if it has either: the client continues from there.
inline bool read_sequence(const DebugRequest& request, RingList& how) {
    const u64 first = request.big_number("seq_lo", ~0ull);
    how.first = ~first ? first : 0;
    how.end = request.big_number("seq_hi", ~0ull);
    return ~first || ~how.end;
}
inline constexpr auto EVERY_ENTRY = [](u64, const auto&) { return true; };

// --- Lists ---
// For recorders that aren't a Ring: how many entries were ever written, how many are held, and a function that returns one by
// its number.
template <typename Get> struct RingView {
    u64 written, capacity;
    Get get;
    u64 total() const { return written; }
    u64 oldest() const { return written > capacity ? written - capacity : 0; }
};
template <typename Get> RingView(u64, u64, Get) -> RingView<Get>;

// The entries for which `wanted(number, entry)` is true, each written by `show(reply, number, entry)`. Returns how many.
template <typename Entries, typename Wanted, typename Show>
int add_entries(DebugReply& reply, Entries&& ring, const RingList& how, Wanted wanted, Show show) {
    const u64 first = std::max(how.first, ring.oldest()), end = std::min(how.end, ring.total());
    const auto find = [&](u64 n) {
        const auto* entry = ring.get(n); // another thread may just have overwritten it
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

// The same, together with the ring's totals.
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
