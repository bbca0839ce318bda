// The way of the guest through its functions: what the dispatcher saw, and where it found no code.
#include "runtime/core/dispatch.h"
#include "runtime/core/misses.h"
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/exports.h"
#include "runtime/debug_server/ring_lists.h"
#include "runtime/diagnostics/dispatch_trace.h"
#include "runtime/include/translated_code.h"
#include "runtime/memory/code_tracking.h"

#include <algorithm>

// --- Chosen functions -------------------------------------------------------------------------------------------------

static void arm(const DebugRequest& request, DebugReply& reply) {
    u32 target;
    if (!request.word("target", &target)) return reply.fail("missing target");
    fntrace_arm(target);
    if (target) reply.hex("target", target).number("armed", fntrace_arm_count());
}
static void disarm(const DebugRequest&, DebugReply&) { fntrace_arm_clear(); }

static void list_armed(const DebugRequest&, DebugReply& reply) {
    reply.number("count", fntrace_arm_count()).array("targets");
    for (u32 i = 0; i < fntrace_arm_count(); i++) reply.hex(nullptr, fntrace_arm_get(i));
}

static void clear_functions(const DebugRequest&, DebugReply&) { fntrace_clear(); }

static const char TARGET[] = "target", FUNCTION[] = "func";

template <const char* KEY> static void show_function(DebugReply& reply, u64 n, const FunctionTraceRecord& r) {
    reply.object().number("seq", i64(n)).hex(KEY, r.address).hex("ra", r.ra).hex("a0", r.a0).hex("a1", r.a1);
    reply.hex("a2", r.a2).hex("a3", r.a3).hex("s3", r.s3).hex("sp", r.sp).number("frame", r.frame).close();
}

// Between two numbers of the sequence; without them the latest ones, newest first.
template <const char* KEY>
static void list_functions(const DebugRequest& request, DebugReply& reply, const DebugAddresses& wanted) {
    Ring<FunctionTraceRecord>& ring = fntrace_ring();
    const int count = request.number("count", 256, 1, FNTRACE_RECORDS), first = request.number("seq_lo", -1);
    const int end = request.number("seq_hi", -1);
    int shown = 0;
    const auto show = [&](u64 n, const FunctionTraceRecord& r) {
        if (shown == count || !wanted.hold(r.address)) return false;
        show_function<KEY>(reply, n, r);
        shown++;
        return true;
    };
    if (first < 0 && end < 0) return list_backwards(reply, ring, count, show);
    list_entries(reply, ring, u64(std::max(first, 0)), end < 0 ? ring.total() : u64(end), show);
}
static void dump_targets(const DebugRequest& request, DebugReply& reply) {
    list_functions<TARGET>(request, reply, {request, "target_lo", "target_hi"});
}
static void dump_functions(const DebugRequest& request, DebugReply& reply) {
    list_functions<FUNCTION>(request, reply, {request, "addr_lo", "addr_hi"});
}

void add_latest_functions(DebugReply& reply, const char* key, int count) {
    add_latest(reply, key, fntrace_ring(), count, show_function<FUNCTION>);
}
static void list_function_tail(const DebugRequest& request, DebugReply& reply) {
    reply.number("total", i64(fntrace_ring().total()));
    add_latest_functions(reply, "entries", request.number("count", 64, 1, 256));
}

// --- All calls of a stretch of code -----------------------------------------------------------------------------------

static struct {
    u32 low = 0, high = ~0u;
    bool active;
} s_filter;

static void apply_filter(DebugReply& reply) {
    fntrace_arm_range(s_filter.low, s_filter.active ? s_filter.high : s_filter.low);
    reply.number("active", s_filter.active);
}
static void filter_functions(const DebugRequest& request, DebugReply& reply) {
    request.word("lo", &s_filter.low);
    request.word("hi", &s_filter.high);
    s_filter.active = s_filter.low < s_filter.high;
    reply.hex("lo", s_filter.low).hex("hi", s_filter.high);
    apply_filter(reply);
}
static void disable_functions(const DebugRequest&, DebugReply& reply) {
    s_filter.active = false;
    apply_filter(reply);
}
static void tell_functions(const DebugRequest&, DebugReply& reply) {
    tell_ring(reply, fntrace_ring());
    reply.hex("filter_lo", s_filter.low).hex("filter_hi", s_filter.high).number("active", s_filter.active);
}

// --- The dispatcher's latest ------------------------------------------------------------------------------------------

static void list_dispatches(const DebugRequest& request, DebugReply& reply) {
    const u64 total = g_disp_tail_seq, count = u64(request.number("count", 64, 1, DISPATCH_TAIL_ENTRIES));
    reply.number("total", i64(total)).array("entries");
    for (u64 n = total - std::min(total, count); n < total; n++) {
        const DispatchTailEntry& d = g_disp_tail[n % DISPATCH_TAIL_ENTRIES];
        reply.object().number("seq", i64(n)).number("cycle", i64(d.cycle)).hex("target", d.address);
        reply.hex("ra", d.ra).hex("sp", d.sp).close();
    }
}

static void list_stack_changes(const DebugRequest& request, DebugReply& reply) {
    const u64 total = g_spdom_seq, count = u64(request.number("count", 64, 1, STACK_DOMAIN_RECORDS));
    reply.number("total", i64(total)).array("entries");
    for (u64 n = total - std::min(total, count); n < total; n++) {
        const StackDomainRecord& r = g_spdom_ring[n % STACK_DOMAIN_RECORDS];
        reply.object().number("seq", i64(r.sequence)).number("cycle", i64(r.cycle)).number("frame", r.frame);
        reply.hex("prev_sp", r.previous_sp).hex("new_sp", r.sp).hex("target", r.address).hex("ra", r.ra);
        reply.hex("tcb", r.thread).close();
    }
}

// --- Which code there is ----------------------------------------------------------------------------------------------

static void check_address(const DebugRequest& request, DebugReply& reply) {
    u32 address;
    if (!request.word("addr", &address)) return reply.fail("missing addr");
    reply.hex("addr", address).flag("found", dispatch_wants_address(address)).flag("translated", psx_code_at(address));
    reply.flag("watched", dispatch_must_see_address(address)).flag("text_unchanged", psx_game_text_native_ok(address));
}

static void tell_dispatcher(const DebugRequest&, DebugReply& reply) {
    reply.number("static_hits", i64(g_dispatch_static_hits)).number("dispatches", i64(g_disp_tail_seq));
    reply.number("depth", g_psx_dispatch_depth).number("miss_total", i64(psx_unknown_dispatch_total()));
    reply.number("segment_miss_total", i64(psx_segment_miss_total()));
    reply.number("segment_miss_unique", psx_segment_miss_unique());
}

static void tell_kernel_code(const DebugRequest&, DebugReply& reply) {
    KernelBlessStats s;
    psx_kernel_bless_stats(&s);
    reply.number("entries", s.bodies).number("clean", i64(s.blessed)).number("mismatch", i64(s.mismatches));
    reply.number("native_hits", i64(s.native_hits)).number("verifies", i64(s.verifies));
    reply.number("invalidations", i64(s.invalidations)).number("patch_ranges", s.patch_ranges);
    reply.number("patch_skips", i64(s.patch_skips));
}

// --- Where there was none ---------------------------------------------------------------------------------------------

static void list_segment_misses(const DebugRequest& request, DebugReply& reply) {
    constexpr u32 ROWS = 200;
    const u64 total = psx_segment_miss_total(), tail = u64(request.number("tail", 0, 0, 4096));
    reply.number("total", i64(total)).number("unique", psx_segment_miss_unique());
    if (!tail) {
        u32 address[ROWS], home[ROWS], kind[ROWS];
        u64 count[ROWS];
        const u32 rows = psx_segment_miss_summary(address, home, count, kind, ROWS);
        reply.array("summary");
        for (u32 i = 0; i < rows; i++) {
            reply.object().hex("pc", address[i]).hex("home", home[i]).number("count", i64(count[i]));
            reply.text("kind", psx_segment_miss_kind_name(kind[i])).close();
        }
        return;
    }
    reply.array("entries");
    for (u64 n = total - std::min(total, tail); n < total; n++) {
        SegmentMiss m;
        psx_segment_miss_get(&m, n);
        reply.object().number("seq", i64(m.sequence)).hex("pc", m.address).hex("home", m.home).hex("ra", m.ra);
        reply.hex("sp", m.sp).number("frame", m.frame).text("kind", psx_segment_miss_kind_name(m.kind)).close();
    }
}

static void list_unknown_addresses(const DebugRequest& request, DebugReply& reply) {
    const u64 total = psx_unknown_dispatch_total(), tail = u64(request.number("tail", 64, 1, 64));
    reply.number("total", i64(total)).array("entries");
    for (u64 n = total - std::min(total, tail); n < total; n++) {
        const UnknownDispatch* u = psx_unknown_dispatch_get(n);
        if (!u) continue;
        reply.object().number("seq", i64(u->sequence)).hex("addr", u->address).hex("phys", u->physical);
        reply.hex("ra", u->ra).hex("a0", u->a0).hex("a1", u->a1).number("frame", u->frame).close();
    }
}

static const DebugCommand s_commands[] = {
    {"fntrace_arm", arm},
    {"fntrace_arm_clear", disarm},
    {"fntrace_armed", list_armed},
    {"fntrace_clear", clear_functions},
    {"fntrace_dump", dump_targets},
    {"fn_filter", filter_functions},
    {"fn_disable", disable_functions},
    {"fn_clear", clear_functions},
    {"fn_stats", tell_functions},
    {"fn_entry_dump", dump_functions},
    {"fn_entry_tail", list_function_tail},
    {"disp_ring", list_dispatches},
    {"sp_ring", list_stack_changes},
    {"dispatch_check", check_address},
    {"dispatch_stats", tell_dispatcher},
    {"kernel_bless", tell_kernel_code},
    {"segment_misses", list_segment_misses},
    {"unknown_dispatch_log", list_unknown_addresses},
};
const DebugFamily DISPATCH_COMMANDS = s_commands;
