// Debug commands for the dispatcher: its latest dispatches, which addresses have code, and which addresses had none.
#include "runtime/core/code_tables.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/misses.h"
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/exports.h"
#include "runtime/debug_server/ring_lists.h"
#include "runtime/diagnostics/dispatch_trace.h"
#include "runtime/include/translated_code.h"
#include "runtime/memory/code_tracking.h"

#include <algorithm>
#include <functional>

// --- The latest dispatches ---

static void list_dispatches(const DebugRequest& request, DebugReply& reply) {
    const RingView tail = {g_disp_tail_seq, DISPATCH_TAIL_ENTRIES,
                           [](u64 n) { return &g_disp_tail[n % DISPATCH_TAIL_ENTRIES]; }};
    list_ring(reply, tail, ring_list(request, 64, DISPATCH_TAIL_ENTRIES), EVERY_ENTRY,
              [](DebugReply& to, u64 n, const DispatchTailEntry& d) {
                  to.object().number("seq", i64(n)).number("cycle", i64(d.cycle)).hex("target", d.address);
                  to.hex("ra", d.ra).hex("sp", d.sp).close();
              });
}

static void list_stack_changes(const DebugRequest& request, DebugReply& reply) {
    const RingView changes = {g_spdom_seq, STACK_DOMAIN_RECORDS, [](u64 n) { return &g_spdom_ring[n % STACK_DOMAIN_RECORDS]; }};
    list_ring(reply, changes, ring_list(request, 64, STACK_DOMAIN_RECORDS), EVERY_ENTRY,
              [](DebugReply& to, u64 n, const StackDomainRecord& r) {
                  to.object().number("seq", i64(n)).number("cycle", i64(r.cycle)).number("frame", r.frame);
                  to.hex("prev_sp", r.previous_sp).hex("new_sp", r.sp).hex("target", r.address);
                  to.hex("ra", r.ra).hex("tcb", r.thread).close();
              });
}

// --- Which code there is ---

static void check_address(const DebugRequest& request, DebugReply& reply) {
    u32 address;
    if (!request.word("addr", &address)) return reply.fail("missing addr");
    reply.hex("addr", address).flag("found", dispatch_must_see_address(address) || has_translated_code(address));
    reply.flag("translated", psx_code_at(address)).number("total", i64(g_disp_tail_seq));
    reply.flag("watched", dispatch_must_see_address(address));
    reply.flag("text_unchanged", psx_game_text_native_ok(address));
}

static void tell_dispatcher(const DebugRequest&, DebugReply& reply) {
    reply.number("static_hits", i64(g_dispatch_static_hits)).number("dispatches", i64(g_disp_tail_seq));
    reply.number("depth", g_psx_dispatch_depth).number("miss_total", i64(psx_unknown_dispatch_total()));
    reply.number("miss_unique", i64(count_unknown_addresses().size()));
    reply.number("segment_miss_total", i64(psx_segment_miss_total()));
    reply.number("segment_miss_unique", psx_segment_miss_unique());
}

// --- Addresses without code, or with code for another segment ---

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
    reply.number("tail", i64(std::min(total, tail))).array("entries");
    for (u64 n = total - std::min(total, tail); n < total; n++) {
        SegmentMiss m;
        psx_segment_miss_get(&m, n);
        reply.object().number("seq", i64(m.sequence)).hex("pc", m.address).hex("home", m.home);
        reply.hex("ra", m.ra).hex("sp", m.sp).number("frame", m.frame);
        reply.text("kind", psx_segment_miss_kind_name(m.kind)).close();
    }
}

static RingView<const UnknownDispatch* (*)(u64)> unknown_addresses() {
    return {psx_unknown_dispatch_total(), UNKNOWN_DISPATCHES, psx_unknown_dispatch_get};
}

std::map<u32, u32> count_unknown_addresses() {
    std::map<u32, u32> counts;
    const auto ring = unknown_addresses();
    for (u64 n = ring.oldest(); n < ring.total(); n++) counts[ring.get(n)->physical]++;
    return counts;
}

static void list_unknown_addresses(const DebugRequest& request, DebugReply& reply) {
    const std::map<u32, u32> counts = count_unknown_addresses();
    std::vector<std::pair<u32, u32>> order(counts.begin(), counts.end());
    std::ranges::stable_sort(order, std::greater(), &std::pair<u32, u32>::second);
    const int tail = request.number("tail", 0, 0, UNKNOWN_DISPATCHES);
    reply.number("unique", i64(counts.size())).array("summary");
    for (const auto& [physical, count] : order) reply.object().hex("phys", physical).number("count", count).close();
    reply.close();
    list_ring(reply, unknown_addresses(), {tail, LATEST_ONES, "entries", "tail"}, EVERY_ENTRY,
              [](DebugReply& to, u64 n, const UnknownDispatch& u) {
                  to.object().number("seq", i64(n)).hex("addr", u.address).hex("phys", u.physical);
                  to.hex("ra", u.ra).hex("a0", u.a0).hex("a1", u.a1).number("frame", u.frame).close();
              });
}

static const DebugCommand s_commands[] = {
    {"disp_ring", list_dispatches},          {"sp_ring", list_stack_changes},
    {"dispatch_check", check_address},       {"dispatch_stats", tell_dispatcher},
    {"segment_misses", list_segment_misses}, {"unknown_dispatch_log", list_unknown_addresses},
};
const DebugFamily DISPATCH_COMMANDS = s_commands;
