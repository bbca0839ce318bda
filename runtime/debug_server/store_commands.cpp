// Debug commands that list stores into the guest's memory, and accesses to device registers. Nothing is recorded until it is
// requested. The `hi` of a range is the first address after it.
#include "common/log.h"
#include "platform/environment.h"
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/exports.h"
#include "runtime/debug_server/frame_hooks.h"
#include "runtime/debug_server/ring_lists.h"
#include "runtime/diagnostics/access_trace.h"

#include <algorithm>
#include <map>

// --- Lists ---

static void add_registers(DebugReply& reply, const u32 (&gpr)[32], std::initializer_list<int> numbers) {
    for (const int number : numbers) reply.hex(REGISTER_NAMES[number], gpr[number]);
}

static void show_store(DebugReply& reply, u64 n, const AccessRecord& r) {
    reply.object().number("seq", i64(n)).number("cycle", i64(r.cycle)).hex("addr", r.address);
    reply.hex("old", r.old).hex("new", r.value).hex("func", r.function).hex("pc", r.pc);
    add_registers(reply, r.gpr, {31, 29, 2, 3, 4, 5, 6, 7, 8, 9, 16, 17, 18, 19, 20, 21});
    reply.number("frame", r.frame).number("w", r.size).flag("dma", r.by_dma).close();
}

static void show_plain_store(DebugReply& reply, u64 n, const StoreRecord& r) {
    reply.object().number("seq", i64(n)).hex("addr", r.address).hex("new", r.value).hex("pc", r.pc);
    reply.hex("ra", r.ra).number("frame", r.frame).number("w", r.size).close();
}

static void show_register_access(DebugReply& reply, u64 n, const AccessRecord& r) {
    reply.object().number("seq", i64(n)).number("cycle", i64(r.cycle)).hex("addr", r.address);
    reply.hex("val", r.value).hex("func", r.function);
    reply.hex("pc", r.pc);
    add_registers(reply, r.gpr, {31, 29, 4, 5, 6, 7});
    reply.hex("sr", r.status).hex("epc", r.epc).hex("i_stat", r.i_stat).hex("i_mask", r.i_mask);
    reply.number("frame", r.frame).number("w", r.size).close();
}

void add_latest_stores(DebugReply& reply, const char* key, int count) {
    add_entries(reply, store_trace(), {count, LATEST_ONES, key}, EVERY_ENTRY, show_store);
}
void add_latest_plain_stores(DebugReply& reply, const char* key, int count) {
    add_entries(reply, all_stores(), {count, LATEST_ONES, key}, EVERY_ENTRY, show_plain_store);
}

// --- Settings from the environment ---

static int s_ranges_from_start;
static const char* s_start_error = "";

void read_watched_stores() {
    const char* text = env_text("PSX_WTRACE_BOOT_RANGES");
    if (*text && !store_trace_add_list(text)) {
        s_start_error = "expected LOW-HIGH,... in hexadecimal, in main RAM";
        log_warn("PSX_WTRACE_BOOT_RANGES refused: %s", s_start_error);
    }
    s_ranges_from_start = int(store_trace_ranges().size());
}

// --- Watched memory ---

static bool read_range(const DebugRequest& request, DebugReply& reply, u32* low, u32* high) {
    const char* missing = !request.word("lo", low) ? "missing lo" : !request.word("hi", high) ? "missing hi" : nullptr;
    if (missing) reply.fail(missing);
    return !missing;
}

static void tell_place(DebugReply& reply, int place, const char* refusal, std::span<const TraceRange> (*ranges)()) {
    if (place < 0) return reply.fail(refusal);
    const TraceRange& range = ranges()[size_t(place)];
    reply.number("slot", place).hex("lo", range.low).hex("hi", range.high);
}

static void watch_stores(const DebugRequest& request, DebugReply& reply) {
    constexpr char REFUSAL[] = "max ranges reached, or not a range of main RAM";
    u32 low, high;
    if (read_range(request, reply, &low, &high)) tell_place(reply, store_trace_add(low, high), REFUSAL, store_trace_ranges);
}

static void watch_only_stores(const DebugRequest& request, DebugReply& reply) {
    u32 low, high;
    if (!read_range(request, reply, &low, &high)) return;
    store_trace_remove_all();
    if (low != high) return watch_stores(request, reply);
    reply.hex("lo", low).hex("hi", high);
}

static void unwatch_stores(const DebugRequest& request, DebugReply& reply) {
    if (!store_trace_remove(request.number("slot", -1))) reply.fail("invalid slot");
}
static void unwatch_all_stores(const DebugRequest&, DebugReply&) {
    store_trace_remove_all();
    all_stores_arm(false);
}

static void list_ranges(DebugReply& reply, std::span<const TraceRange> ranges) {
    reply.number("count", i64(ranges.size())).array("ranges");
    for (size_t i = 0; i < ranges.size(); i++)
        reply.object().number("slot", i64(i)).hex("lo", ranges[i].low).hex("hi", ranges[i].high).close();
    reply.close();
}
static void list_watched_stores(const DebugRequest&, DebugReply& reply) { list_ranges(reply, store_trace_ranges()); }

static void dump_stores(const DebugRequest& request, DebugReply& reply, Ring<AccessRecord>& ring) {
    const DebugAddresses places(request, "addr_lo", "addr_hi"), code(request, "pc_lo", "pc_hi");
    const DebugRange frames = frames_wanted(request);
    reply.hex("pc_lo", code.low).hex("pc_hi", code.high);
    list_ring(
        reply, ring, ring_list(request, 256, 2048, FIRST_ONES),
        [&](u64, const AccessRecord& r) { return places.hold(r.address) && code.hold(r.pc) && frames.holds(r.frame); },
        show_store);
}
static void dump_latest_stores(const DebugRequest& request, DebugReply& reply) { dump_stores(request, reply, store_trace()); }
static void dump_first_stores(const DebugRequest& request, DebugReply& reply) {
    reply.number("stored", i64(first_store_trace().total()));
    dump_stores(request, reply, first_store_trace());
}

template <Ring<AccessRecord>& RING()> static void tell_stores(const DebugRequest&, DebugReply& reply) {
    tell_ring(reply, RING());
    reply.number("ranges", i64(store_trace_ranges().size()));
}
static void tell_first_stores(const DebugRequest& request, DebugReply& reply) {
    const Ring<AccessRecord>& ring = first_store_trace();
    tell_stores<first_store_trace>(request, reply);
    reply.number("stored", i64(ring.total()));
    reply.flag("full", ring.capacity() && ring.total() == ring.capacity());
    reply.number("env_ranges", s_ranges_from_start).text("env_error", s_start_error);
}
template <Ring<AccessRecord>& RING()> static void empty(const DebugRequest&, DebugReply&) { empty_ring(RING()); }

// Lists the stores into one word of a certain title, for which tools have a separate command. The first request starts to watch
// that word.
static void dump_title_word(const DebugRequest&, DebugReply& reply) {
    constexpr TraceRange WORD = {0x79D44, 0x79D48};
    if (store_trace_add(WORD.low, WORD.high) < 0) return reply.fail("max ranges reached");
    list_ring(
        reply, store_trace(), {32}, [=](u64, const AccessRecord& r) { return WORD.holds(r.address, r.size); },
        [](DebugReply& to, u64 n, const AccessRecord& r) {
            to.object().number("seq", i64(n)).number("frame", r.frame).hex("old", r.old).hex("new", r.value);
            to.hex("store_pc", r.pc).number("dma_depth", r.by_dma).close();
        });
}

// --- A summary for each address ---

namespace {
struct Story {
    AccessRecord first, last, first_nonzero;
    u64 first_number, last_number, first_nonzero_number;
    u32 writes, nonzero, lowest, highest, bits;
    bool has_ff, has_ffff;
    u32 values[8], changes; // the first values that differ from the one before, and their total number
};
} // namespace

static void tell_story(DebugReply& reply, const Story& s) {
    reply.object().hex("addr", s.first.address).number("writes", s.writes);
    reply.number("first_seq", i64(s.first_number)).number("last_seq", i64(s.last_number));
    reply.hex("first_new", s.first.value).hex("last_new", s.last.value);
    reply.hex("first_pc", s.first.pc).hex("last_pc", s.last.pc);
    reply.hex("first_ra", s.first.gpr[31]).hex("last_ra", s.last.gpr[31]);
    reply.hex("first_func", s.first.function).hex("last_func", s.last.function);
    reply.number("first_frame", s.first.frame).number("last_frame", s.last.frame);
    reply.number("first_w", s.first.size).number("last_w", s.last.size).number("nonzero_writes", s.nonzero);
    reply.hex("min_new", s.lowest).hex("max_new", s.highest).hex("or_new", s.bits);
    reply.flag("has_ff", s.has_ff).flag("has_ffff", s.has_ffff);
    if (s.nonzero) {
        const AccessRecord& r = s.first_nonzero;
        reply.number("first_nonzero_seq", i64(s.first_nonzero_number)).hex("first_nonzero_new", r.value);
        reply.hex("first_nonzero_pc", r.pc).number("first_nonzero_frame", r.frame);
    }
    reply.array("transitions");
    for (u32 i = 0; i < std::min<u32>(s.changes, std::size(s.values)); i++) reply.hex(nullptr, s.values[i]);
    reply.close().number("transition_count", s.changes).close();
}

static void summarize_stores(const DebugRequest& request, DebugReply& reply) {
    const DebugAddresses places(request, "addr_lo", "addr_hi");
    const size_t most = size_t(request.number("max_addrs", 256, 1, 1024));
    Ring<AccessRecord>& ring = first_store_trace();
    std::map<u32, Story> stories;
    bool overflow = false;
    for (u64 n = 0; n < ring.total(); n++) {
        const AccessRecord& r = *ring.get(n);
        if (!places.hold(r.address)) continue;
        auto found = stories.find(r.address);
        if (found == stories.end()) {
            overflow |= stories.size() == most;
            if (stories.size() == most) continue;
            found = stories.insert({r.address, {}}).first;
            Story& begun = found->second;
            begun.first = begun.last = r;
            begun.first_number = n;
            begun.lowest = begun.values[0] = r.value;
            begun.changes = 1;
        }
        Story& s = found->second;
        if (r.value != s.last.value && s.changes++ < std::size(s.values)) s.values[s.changes - 1] = r.value;
        s.last = r;
        s.last_number = n;
        s.writes++;
        if (r.value && !s.nonzero++) {
            s.first_nonzero = r;
            s.first_nonzero_number = n;
        }
        s.has_ff |= r.value == 0xFF;
        s.has_ffff |= r.value == 0xFFFF;
        s.lowest = std::min(s.lowest, r.value);
        s.highest = std::max(s.highest, r.value);
        s.bits |= r.value;
    }
    reply.number("total", i64(ring.total())).number("stored", i64(ring.total()));
    reply.number("distinct", i64(stories.size())).flag("overflow", overflow);
    reply.array("entries");
    for (const auto& [address, story] : stories) tell_story(reply, story);
}

// --- All of RAM: wtrace_all_dump starts recording, wtrace_disarm_all stops it ---

static void dump_all_stores(const DebugRequest& request, DebugReply& reply) {
    if (!all_stores_arm(true)) return reply.fail("oom");
    const DebugAddresses places(request, "addr_lo", "addr_hi");
    list_ring(
        reply, all_stores(), ring_list(request, 256, 2048, FIRST_ONES),
        [&](u64, const StoreRecord& r) { return places.hold(r.address); }, show_plain_store);
}
static void tell_all_stores(const DebugRequest&, DebugReply& reply) { tell_ring(reply, all_stores()); }
static void empty_all_stores(const DebugRequest&, DebugReply&) { empty_ring(all_stores()); }

// --- Device registers ---

static void watch_reads(const DebugRequest& request, DebugReply& reply) {
    u32 low, high;
    if (!read_range(request, reply, &low, &high)) return;
    if (physical_address(high) <= RAM_BYTES_MAX) return reply.fail("not device registers; record_frame lists reads of memory");
    if (!register_trace_arm()) return reply.fail("oom");
    tell_place(reply, register_reads_add(low, high), "max ranges reached", register_read_ranges);
}
static void list_watched_reads(const DebugRequest&, DebugReply& reply) { list_ranges(reply, register_read_ranges()); }

static void tell_reads(const DebugRequest&, DebugReply& reply) {
    tell_ring(reply, register_reads());
    reply.number("ranges", i64(register_read_ranges().size()));
}

template <Ring<AccessRecord>& RING()> static void dump_registers(const DebugRequest& request, DebugReply& reply) {
    if (!register_trace_arm()) return reply.fail("oom");
    const DebugRange frames = frames_wanted(request);
    u32 address;
    const bool any = !request.word("addr", &address);
    list_ring(
        reply, RING(), ring_list(request, 65536, ACCESS_RECORDS, FIRST_ONES),
        [&](u64, const AccessRecord& r) { return (any || r.address == physical_address(address)) && frames.holds(r.frame); },
        show_register_access);
}

static const DebugCommand s_commands[] = {
    {"wtrace_arm", watch_stores},
    {"wtrace_add", watch_stores},
    {"wtrace_range", watch_only_stores},
    {"wtrace_disarm", unwatch_stores},
    {"wtrace_del", unwatch_stores},
    {"wtrace_disarm_all", unwatch_all_stores},
    {"d44_ring", dump_title_word},
    {"wtrace_ranges", list_watched_stores},
    {"wtrace_dump", dump_latest_stores},
    {"wtrace_stats", tell_stores<store_trace>},
    {"wtrace_reset", empty<store_trace>},
    {"wtrace_clear", empty<store_trace>},
    {"wtrace_boot_dump", dump_first_stores},
    {"wtrace_boot_summary", summarize_stores},
    {"wtrace_boot_stats", tell_first_stores},
    {"wtrace_boot_reset", empty<first_store_trace>},
    {"wtrace_all_dump", dump_all_stores},
    {"wtrace_all_stats", tell_all_stores},
    {"wtrace_all_reset", empty_all_stores},
    {"rtrace_arm", watch_reads},
    {"rtrace_ranges", list_watched_reads},
    {"rtrace_stats", tell_reads},
    {"rtrace_dump", dump_registers<register_reads>},
    {"rtrace_clear", empty<register_reads>},
    {"mmio_dump", dump_registers<register_writes>},
    {"mmio_clear", empty<register_writes>},
};
const DebugFamily STORE_COMMANDS = s_commands;
