// Who changed the guest's memory, and what it said to its devices. Nothing is recorded before someone asks for it.
#include "common/log.h"
#include "platform/environment.h"
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/exports.h"
#include "runtime/debug_server/frame_hooks.h"
#include "runtime/debug_server/ring_lists.h"
#include "runtime/diagnostics/access_trace.h"

#include <algorithm>
#include <map>

// --- Lists ------------------------------------------------------------------------------------------------------------

static void add_registers(DebugReply& reply, const u32 (&gpr)[32], std::initializer_list<int> numbers) {
    for (const int number : numbers) reply.hex(REGISTER_NAMES[number], gpr[number]);
}

static void show_store(DebugReply& reply, u64 n, const AccessRecord& r) {
    reply.object().number("seq", i64(n)).number("cycle", i64(r.cycle)).hex("addr", r.address).hex("old", r.old);
    reply.hex("new", r.value).hex("func", r.function).hex("pc", r.store_pc);
    add_registers(reply, r.gpr, {31, 29, 2, 3, 4, 5, 6, 7, 8, 9, 16, 17, 18, 19, 20, 21});
    reply.number("frame", r.frame).number("w", r.size).flag("dma", r.by_dma).close();
}

static void show_plain_store(DebugReply& reply, u64 n, const StoreRecord& r) {
    reply.object().number("seq", i64(n)).hex("addr", r.address).hex("new", r.value).hex("pc", r.store_pc);
    reply.number("frame", r.frame).number("w", r.size).close();
}

static void show_register_access(DebugReply& reply, u64 n, const AccessRecord& r) {
    reply.object().number("seq", i64(n)).number("cycle", i64(r.cycle)).hex("addr", r.address).hex("val", r.value);
    reply.hex("func", r.function).hex("pc", r.store_pc);
    add_registers(reply, r.gpr, {31, 29, 4, 5, 6, 7});
    reply.hex("sr", r.status).hex("epc", r.epc).hex("i_stat", r.i_stat).hex("i_mask", r.i_mask);
    reply.number("frame", r.frame).number("w", r.size).close();
}

void add_latest_stores(DebugReply& reply, const char* key, int count) {
    add_latest(reply, key, store_trace(), count, show_store);
}
void add_latest_plain_stores(DebugReply& reply, const char* key, int count) {
    add_latest(reply, key, all_stores(), count, show_plain_store);
}

// --- Watched memory ---------------------------------------------------------------------------------------------------

static bool read_range(const DebugRequest& request, DebugReply& reply, u32* low, u32* high) {
    const char* missing = !request.word("lo", low) ? "missing lo" : !request.word("hi", high) ? "missing hi" : nullptr;
    if (missing) reply.fail(missing);
    return !missing;
}

static void tell_place(DebugReply& reply, int place, const char* refusal, std::span<const TraceRange> ranges) {
    if (place < 0) return reply.fail(refusal);
    reply.number("slot", place).hex("lo", ranges[size_t(place)].low).hex("hi", ranges[size_t(place)].high);
}

static void watch_stores(const DebugRequest& request, DebugReply& reply) {
    constexpr char REFUSAL[] = "max ranges reached, or not a range of main RAM";
    u32 low, high;
    if (read_range(request, reply, &low, &high))
        tell_place(reply, store_trace_add(low, high), REFUSAL, store_trace_ranges());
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

template <Ring<AccessRecord>& RING()> static void dump_stores(const DebugRequest& request, DebugReply& reply) {
    const DebugAddresses places(request, "addr_lo", "addr_hi"), code(request, "pc_lo", "pc_hi");
    const DebugRange frames = frames_wanted(request);
    list_wanted(request, reply, RING(), request.number("count", 256, 1, 2048), [&](u64 n, const AccessRecord& r) {
        if (!places.hold(r.address) || !code.hold(r.store_pc) || !frames.holds(r.frame)) return false;
        show_store(reply, n, r);
        return true;
    });
}
template <Ring<AccessRecord>& RING()> static void tell_stores(const DebugRequest&, DebugReply& reply) {
    tell_ring(reply, RING());
    reply.number("ranges", i64(store_trace_ranges().size()));
}
template <Ring<AccessRecord>& RING()> static void empty(const DebugRequest&, DebugReply&) { empty_ring(RING()); }

// --- What became of each address --------------------------------------------------------------------------------------

namespace {
struct Story {
    AccessRecord first, last;
    u64 first_number, last_number;
    u32 writes, nonzero, lowest, highest, bits;
    u32 values[8], changes; // the first values, one after another
};
} // namespace

static void tell_story(DebugReply& reply, const Story& s) {
    reply.object().hex("addr", s.first.address).number("writes", s.writes);
    reply.number("first_seq", i64(s.first_number)).number("last_seq", i64(s.last_number));
    reply.hex("first_new", s.first.value).hex("last_new", s.last.value);
    reply.hex("first_pc", s.first.store_pc).hex("last_pc", s.last.store_pc);
    reply.number("first_frame", s.first.frame).number("last_frame", s.last.frame).number("nonzero_writes", s.nonzero);
    reply.hex("min_new", s.lowest).hex("max_new", s.highest).hex("or_new", s.bits).array("transitions");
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
            found = stories.insert({r.address, {r, r, n, n, 0, 0, r.value, r.value, 0, {r.value}, 1}}).first;
        }
        Story& s = found->second;
        if (r.value != s.last.value && s.changes++ < std::size(s.values)) s.values[s.changes - 1] = r.value;
        s.last = r;
        s.last_number = n;
        s.writes++;
        s.nonzero += r.value != 0;
        s.lowest = std::min(s.lowest, r.value);
        s.highest = std::max(s.highest, r.value);
        s.bits |= r.value;
    }
    reply.number("total", i64(ring.total())).number("distinct", i64(stories.size())).flag("overflow", overflow);
    reply.array("entries");
    for (const auto& [address, story] : stories) tell_story(reply, story);
}

// --- All of RAM: asking for it begins the recording, wtrace_disarm_all ends it ----------------------------------------

static void dump_all_stores(const DebugRequest& request, DebugReply& reply) {
    if (!all_stores_arm(true)) return reply.fail("oom");
    const DebugAddresses places(request, "addr_lo", "addr_hi");
    list_wanted(request, reply, all_stores(), request.number("count", 256, 1, 2048), [&](u64 n, const StoreRecord& r) {
        const bool wanted = places.hold(r.address);
        if (wanted) show_plain_store(reply, n, r);
        return wanted;
    });
}
static void tell_all_stores(const DebugRequest&, DebugReply& reply) { tell_ring(reply, all_stores()); }
static void empty_all_stores(const DebugRequest&, DebugReply&) { empty_ring(all_stores()); }

// --- Device registers -------------------------------------------------------------------------------------------------

static void watch_reads(const DebugRequest& request, DebugReply& reply) {
    u32 low, high;
    if (!read_range(request, reply, &low, &high)) return;
    if (!register_trace_arm()) return reply.fail("oom");
    tell_place(reply, register_reads_add(low, high), "max ranges reached", register_read_ranges());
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
    list_wanted(request, reply, RING(), request.number("count", 65536, 1, 262144), [&](u64 n, const AccessRecord& r) {
        if ((!any && r.address != (address & 0x1FFFFFFF)) || !frames.holds(r.frame)) return false;
        show_register_access(reply, n, r);
        return true;
    });
}

// Of the interrupt mask, whose seventh bit is the serial port's.
static void list_masks(const DebugRequest& request, DebugReply& reply) {
    if (!register_trace_arm()) return reply.fail("oom");
    constexpr u32 MASK = 0x1F801074, SERIAL_PORT = 0x80;
    const bool only_cleared = request.flag("only_b7c") == 1;
    int sets = 0, clears = 0;
    list_wanted(
        request, reply, register_writes(), request.number("count", 64, 1, 4096), [&](u64 n, const AccessRecord& r) {
            const bool before = r.i_mask & SERIAL_PORT, after = r.value & SERIAL_PORT;
            if (r.address != MASK) return false;
            sets += after && !before;
            clears += before && !after;
            if (only_cleared && !(before && !after)) return false;
            reply.object().number("seq", i64(n)).hex("old", r.i_mask, 3).hex("new", r.value, 3).hex("func", r.function);
            reply.hex("pc", r.store_pc)
                .number("w", r.size)
                .number("b7s", after && !before)
                .number("b7c", before && !after)
                .close();
            return true;
        });
    reply.number("bit7_sets", sets).number("bit7_clears", clears);
}

void read_watched_stores() {
    const char* text = env_text("PSX_WTRACE_BOOT_RANGES");
    if (*text && !store_trace_add_list(text))
        log_warn("PSX_WTRACE_BOOT_RANGES refused: expected LOW-HIGH,... in hexadecimal, in main RAM");
}

static const DebugCommand s_commands[] = {
    {"wtrace_arm", watch_stores},
    {"wtrace_add", watch_stores},
    {"wtrace_range", watch_only_stores},
    {"wtrace_disarm", unwatch_stores},
    {"wtrace_del", unwatch_stores},
    {"wtrace_disarm_all", unwatch_all_stores},
    {"wtrace_ranges", list_watched_stores},
    {"wtrace_dump", dump_stores<store_trace>},
    {"wtrace_stats", tell_stores<store_trace>},
    {"wtrace_reset", empty<store_trace>},
    {"wtrace_clear", empty<store_trace>},
    {"wtrace_boot_dump", dump_stores<first_store_trace>},
    {"wtrace_boot_summary", summarize_stores},
    {"wtrace_boot_stats", tell_stores<first_store_trace>},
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
    {"imask_trace", list_masks},
};
const DebugFamily STORE_COMMANDS = s_commands;
