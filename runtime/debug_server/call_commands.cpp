// Debug commands that show which functions the guest calls, and the registers before and after a call.
#include "common/log.h"
#include "platform/environment.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/events.h"
#include "runtime/core/interrupts.h"
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/exports.h"
#include "runtime/debug_server/frame_hooks.h"
#include "runtime/debug_server/ring_lists.h"
#include "runtime/diagnostics/dispatch_trace.h"
#include "runtime/include/guest_instruction.h"
#include "runtime/memory/memory.h"

#include <cstdlib>
#include <cstring>

// --- Chosen functions ---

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
    reply.hex("a2", r.a2).hex("a3", r.a3).hex("t1", r.t1).hex("s0", r.s0).hex("s1", r.s1).hex("s2", r.s2);
    reply.hex("s3", r.s3).hex("sp", r.sp).number("frame", r.frame).close();
}

// Lists the function calls between two sequence numbers. If the request has none, lists the latest calls, newest first.
template <const char* KEY>
static void list_functions(const DebugRequest& request, DebugReply& reply, const char* low_key, const char* high_key) {
    const DebugAddresses wanted(request, low_key, high_key);
    RingList how = ring_list(request, 256, FNTRACE_RECORDS, NEWEST_FIRST);
    if (read_sequence(request, how)) how.order = FIRST_ONES;
    reply.number("seq_lo", i64(how.first)).number("seq_hi", ~how.end ? i64(how.end) : 0);
    reply.hex(low_key, wanted.low).hex(high_key, wanted.high).number("armed", fntrace_arm_count());
    list_ring(
        reply, fntrace_ring(), how, [&](u64, const FunctionTraceRecord& r) { return wanted.hold(r.address); },
        show_function<KEY>);
}
static void dump_targets(const DebugRequest& request, DebugReply& reply) {
    list_functions<TARGET>(request, reply, "target_lo", "target_hi");
}
static void dump_functions(const DebugRequest& request, DebugReply& reply) {
    list_functions<FUNCTION>(request, reply, "addr_lo", "addr_hi");
}

void add_latest_functions(DebugReply& reply, const char* key, int count) {
    add_entries(reply, fntrace_ring(), {count, LATEST_ONES, key}, EVERY_ENTRY, show_function<FUNCTION>);
}
static void list_function_tail(const DebugRequest& request, DebugReply& reply) {
    list_ring(reply, fntrace_ring(), ring_list(request, 64, 256), EVERY_ENTRY, show_function<FUNCTION>);
}

// --- Calls of all functions in an address range ---

static struct {
    u32 low = 0, high = ~0u;
    bool active;
} s_filter;

static void apply_filter(bool on) {
    s_filter.active = on && s_filter.low < s_filter.high;
    fntrace_arm_range(s_filter.low, s_filter.active ? s_filter.high : s_filter.low);
}
static void filter_functions(const DebugRequest& request, DebugReply& reply) {
    request.word("lo", &s_filter.low);
    request.word("hi", &s_filter.high);
    apply_filter(true);
    reply.hex("lo", s_filter.low).hex("hi", s_filter.high).number("active", s_filter.active);
}
static void disable_functions(const DebugRequest&, DebugReply& reply) {
    apply_filter(false);
    reply.number("active", s_filter.active);
}
void read_function_filter() {
    const std::vector<u32> range = env_addresses("PSX_FN_FILTER");
    if (range.empty()) return;
    if (range.size() != 2 || range[0] >= range[1])
        return log_warn("invalid PSX_FN_FILTER='%s' (expected LOW-HIGH)", env_text("PSX_FN_FILTER"));
    s_filter = {range[0], range[1], true};
    apply_filter(true);
}
static void tell_functions(const DebugRequest&, DebugReply& reply) {
    reply.number("entry_total", i64(fntrace_ring().total())).number("entry_capacity", FNTRACE_RECORDS);
    reply.hex("filter_lo", s_filter.low).hex("filter_hi", s_filter.high).number("active", s_filter.active);
    // These values describe returns, which only callret_watch records.
    reply.zeros({"exit_total", "exit_capacity", "stack_top", "unmatched_returns", "stack_overflows"});
    reply.zeros({"tail_calls", "direct_seen", "direct_no_cpu", "direct_filtered"});
}

// --- The registers before and after each call that the guest makes from a stretch of its code ---

namespace {

enum : u32 { V0 = 2, S0 = 16, S3 = 19, SP = 29, RA = 31, MOST_CALLS = 128 };

struct Registers {
    u32 pc, ra, sp, s0, s3;
};
struct CallRecord {
    u64 cycle;
    u32 frame, target;
    Registers before, after; // after.pc is 0 until the call has returned
    u32 v0;
    bool in_exception;
};
Ring<CallRecord> s_calls;

u32 s_low, s_high;
u32 s_places[MOST_CALLS]; // addresses of the call instructions between s_low and s_high
u32 s_place_count;

Registers registers(const CPUState* ctx) {
    const u32* r = ctx->gpr;
    return {ctx->pc, r[RA], r[SP], r[S0], r[S3]};
}

u32 call_target(const CPUState* ctx, Instruction i) { return i.opcode() == OP_JAL ? i.jump_target(ctx->pc) : ctx->gpr[i.rs()]; }

void begin_call(CPUState* ctx, void*) {
    u32 word = 0;
    psx_peek_word(ctx->pc, &word);
    s_calls.push({psx_cycle_count,
                  u32(interrupts_vblank_count()),
                  call_target(ctx, {word}),
                  registers(ctx),
                  {},
                  0,
                  psx_get_in_exception() != 0});
}

// Called at the address after a call. Uses the stack pointer to find the call that returned: calls may be nested, and the guest
// may also get here without returning from one.
void end_call(CPUState* ctx, void*) {
    for (u64 n = s_calls.total(); n > s_calls.oldest(); n--) {
        CallRecord& call = *s_calls.get(n - 1);
        if (call.after.pc || call.before.pc + 8 != ctx->pc || call.before.sp != ctx->gpr[SP]) continue;
        call.after = registers(ctx);
        call.v0 = ctx->gpr[V0];
        return;
    }
}

bool is_call(u32 word) {
    const Instruction i = {word};
    return i.opcode() == OP_JAL || (i.opcode() == OP_SPECIAL && i.function() == FN_JALR);
}

void stop_watching() {
    for (u32 i = 0; i < s_place_count; i++) {
        dispatch_cancel_call_at(s_places[i], begin_call, nullptr);
        dispatch_cancel_call_at(s_places[i] + 8, end_call, nullptr);
    }
    s_place_count = s_low = s_high = 0;
}

void watch_calls(u32 low, u32 high) {
    stop_watching();
    s_calls.arm(64);
    s_low = low;
    s_high = high;
    u32 word;
    for (u32 at = low & ~3u; at < high && s_place_count < MOST_CALLS && psx_peek_word(at, &word); at += 4) {
        if (!is_call(word)) continue;
        dispatch_call_at(at, begin_call, nullptr);
        dispatch_call_at(at + 8, end_call, nullptr);
        s_places[s_place_count++] = at;
    }
}

void tell_window(DebugReply& reply) {
    reply.flag("armed", s_low < s_high).hex("lo", s_low).hex("hi", s_high).number("calls", s_place_count);
}

void list_calls(DebugReply& reply) {
    tell_window(reply);
    list_ring(reply, s_calls, {MOST_CALLS}, EVERY_ENTRY, [](DebugReply& to, u64, const CallRecord& c) {
        const Registers &b = c.before, &a = c.after;
        to.object().number("cyc", i64(c.cycle)).number("f", c.frame).hex("pc", b.pc).hex("tgt", c.target);
        to.hex("sp_b", b.sp).hex("ra_b", b.ra).hex("s0_b", b.s0).hex("s3_b", b.s3);
        to.hex("pc_a", a.pc).hex("ra_a", a.ra).hex("sp_a", a.sp).hex("s0_a", a.s0).hex("s3_a", a.s3);
        to.hex("v0_a", c.v0).number("in_exc", c.in_exception).close();
    });
}

} // namespace

static void callret_watch(const DebugRequest& request, DebugReply& reply) {
    u32 low = 0, high = 0;
    const bool has_low = request.word("lo", &low), has_high = request.word("hi", &high);
    if (has_low && low && !has_high) {
        reply.set_ok(false);
        reply.text("error", "lo without hi");
        tell_window(reply);
        reply.text("note", "pass BOTH lo and hi (hi > lo) to arm, or disarm=true to stop; window left unchanged");
    } else if (request.flag("disarm") == 1 || (has_low && !has_high)) {
        stop_watching();
        tell_window(reply);
    } else if (has_low) {
        watch_calls(low, high);
        tell_window(reply);
        if (low >= high) reply.text("note", "empty window (hi <= lo) - NOT recording");
    } else {
        list_calls(reply);
    }
}

static const DebugCommand s_commands[] = {{"fntrace_arm", arm},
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
                                          {"callret_watch", callret_watch}};
const DebugFamily CALL_COMMANDS = s_commands;
