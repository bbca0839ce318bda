// Debug commands that list switches between the guest's threads, and a trace for comparisons with another run. Switches are
// recorded from the first request on.
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/exports.h"
#include "runtime/debug_server/ring_lists.h"
#include "runtime/diagnostics/access_trace.h"
#include "runtime/diagnostics/thread_trace.h"

#include <algorithm>

static void show_thread_event(DebugReply& reply, u64 n, const ThreadEvent& e) {
    reply.object().number("seq", i64(n)).number("cycle", i64(e.cycle)).number("kind", e.kind);
    reply.text("name", thread_event_name(e.kind)).hex("current_tcb", e.current).hex("target_tcb", e.target);
    reply.hex("current_state", e.current_state).hex("target_state", e.target_state).hex("target_pc", e.pc);
    reply.hex("func", e.function).hex("store_pc", e.store_pc).hex("ra", e.ra).hex("sp", e.sp);
    reply.hex("a0", e.a0).hex("a1", e.a1).hex("a2", e.a2).hex("a3", e.a3);
    reply.hex("s0", e.s0).hex("s1", e.s1).hex("s2", e.s2).hex("s3", e.s3).hex("sr", e.status).hex("epc", e.epc);
    reply.hex("saved_pc", e.saved_pc).hex("saved_sr", e.saved_status).hex("saved_sp", e.saved_sp);
    reply.hex("saved_a0", e.saved_a[0]).hex("saved_a1", e.saved_a[1]).hex("saved_a2", e.saved_a[2]);
    reply.hex("saved_a3", e.saved_a[3]).hex("saved_s0", e.saved_s[0]).hex("saved_s1", e.saved_s[1]);
    reply.hex("saved_s2", e.saved_s[2]).hex("saved_s3", e.saved_s[3]);
    reply.hex("saved_ra", e.saved_ra).hex("istat", e.i_stat).hex("imask", e.i_mask);
    reply.number("frame", e.frame).number("in_exc", e.in_exception).close();
}

void add_latest_thread_events(DebugReply& reply, const char* key, int count) {
    add_entries(reply, thread_trace(), {count, LATEST_ONES, key}, EVERY_ENTRY, show_thread_event);
}

static void list_threads(const DebugRequest& request, DebugReply& reply) {
    thread_trace_arm();
    const DebugRange frames = frames_wanted(request);
    const int kind = request.number("kind", -1);
    u32 thread = 0, current = 0, target = 0; // 0 means any thread
    request.word("tcb", &thread);
    request.word("current_tcb", &current);
    request.word("target_tcb", &target);
    RingList how = ring_list(request, 200, THREAD_EVENTS);
    if (!request.number("count", 1)) how.most = 0;
    if (read_sequence(request, how) && how.order == LATEST_ONES) how.order = FIRST_ONES;
    list_ring(
        reply, thread_trace(), how,
        [&](u64, const ThreadEvent& e) {
            const bool is_it = (!thread || e.current == thread || e.target == thread) && (!current || e.current == current) &&
                               (!target || e.target == target);
            return is_it && (kind < 0 || u32(kind) == e.kind) && frames.holds(e.frame);
        },
        show_thread_event);
    reply.number("oldest_seq", i64(thread_trace().oldest()));
}

static void list_contexts(const DebugRequest& request, DebugReply& reply) {
    thread_trace_arm();
    list_ring(
        reply, thread_trace(), ring_list(request, 64, 256),
        [](u64, const ThreadEvent& e) { return e.kind == THREAD_SAVE || e.kind == THREAD_RESTORE; },
        [](DebugReply& to, u64 n, const ThreadEvent& e) {
            to.object().number("seq", i64(n)).number("frame", e.frame).text("op", thread_event_name(e.kind));
            to.hex("tcb", e.target).hex("resume_pc", e.pc).hex("sp", e.sp).hex("ra", e.ra);
            to.hex("sr", e.status).hex("epc", e.epc).close();
        });
}

static void clear_threads(const DebugRequest&, DebugReply&) { empty_ring(thread_trace()); }

// --- Parity: each dispatch and switch, with chosen words of memory ---

static void control_parity(const DebugRequest& request, DebugReply& reply) {
    static const char* const KEYS[PARITY_WORDS] = {"w0", "w1", "w2", "w3", "w4", "w5"};
    ParityChoice choice = parity_trace_choice();
    request.word("tcb", &choice.thread);
    request.word("trigger", &choice.trigger);
    for (u32 i = 0; i < PARITY_WORDS; i++) request.word(KEYS[i], &choice.words[i]);
    parity_trace_choose(choice);
    if (request.flag("reset") == 1) parity_trace_reset();
    if (const int on = request.flag("arm"); on >= 0 && !parity_trace_arm(on)) return reply.fail("oom");
    reply.number("armed", parity_trace_is_armed()).number("frozen", parity_trace_is_frozen());
    reply.number("total", i64(parity_trace().total()));
}

namespace {

// Finds the last store into each chosen word, and the thread that made it, by following the recorded events.
class LastWriters {
public:
    void follow_to(const ParityEvent& event) {
        const ParityChoice& choice = parity_trace_choice();
        Ring<AccessRecord>& stores = store_trace();
        for (next_ = std::max(next_, stores.oldest()); next_ < stores.total(); next_++) {
            const AccessRecord& store = *stores.get(next_);
            if (store.cycle > event.cycle) break;
            for (u32 i = 0; i < PARITY_WORDS; i++) {
                const u32 word = physical_address(choice.words[i]);
                if (!choice.words[i] || !TraceRange{word, word + 4}.holds(store.address, store.size)) continue;
                last_[i] = &store;
                thread_[i] = current_;
            }
        }
        current_ = event.thread;
    }
    void tell(DebugReply& reply) const {
        const auto list = [&](const char* key, auto value) {
            reply.array(key);
            for (const AccessRecord* store : last_) reply.number(nullptr, store ? i64(value(*store)) : 0);
            reply.close();
        };
        reply.array("wwpc");
        for (const AccessRecord* store : last_) reply.hex(nullptr, store ? store->pc : 0);
        reply.close();
        list("wwcy", [](const AccessRecord& store) { return store.cycle; });
        list("wwf", [](const AccessRecord& store) { return store.frame; });
        reply.array("wwt");
        for (const u32 thread : thread_) reply.hex(nullptr, thread);
        reply.close();
    }

private:
    const AccessRecord* last_[PARITY_WORDS] = {};
    // The thread that made the last store into each word, and the thread that is running now.
    u32 thread_[PARITY_WORDS] = {}, current_ = 0;
    u64 next_ = 0;
};

bool is_same_wait(const ParityEvent& a, const ParityEvent& b) {
    return a.kind == THREAD_DISPATCH && b.kind == THREAD_DISPATCH && a.saved_pc == b.saved_pc && a.state == b.state &&
           std::equal(a.values, a.values + PARITY_WORDS, b.values);
}

} // namespace

static const char* parity_event_name(u32 kind) {
    const bool is_call = kind == THREAD_SAME || kind == THREAD_SWITCH || kind == THREAD_IN_HANDLER;
    return is_call ? "changethread" : thread_event_name(kind);
}

// With "transitions", successive dispatches without a change count as one.
static void list_parity(const DebugRequest& request, DebugReply& reply) {
    const bool merges = request.flag("transitions") == 1;
    Ring<ParityEvent>& ring = parity_trace();
    LastWriters writers;
    const auto goes_on_after = [&](u64 n) {
        const ParityEvent *one = ring.get(n), *next = ring.get(n + 1);
        return merges && one && next && is_same_wait(*one, *next);
    };
    reply.number("armed", parity_trace_is_armed()).number("frozen", parity_trace_is_frozen());
    const int count = list_ring(
        reply, ring, {request.number("count", PARITY_EVENTS, 1, PARITY_EVENTS)},
        [&](u64 n, const ParityEvent&) { return !goes_on_after(n); },
        [&](DebugReply& to, u64 n, const ParityEvent& e) {
            u64 first = n;
            while (first && goes_on_after(first - 1)) first--;
            writers.follow_to(e);
            to.object().number("seq", i64(n)).number("frame", e.frame).number("cycle", i64(e.cycle));
            to.number("reps", i64(n - first + 1)).text("kind", parity_event_name(e.kind));
            to.hex("cur_tcb", e.thread).hex("pc", e.pc).hex("ra", e.ra).hex("sp", e.sp);
            to.hex("epc", e.saved_pc).hex("state", e.state).hex("target", e.pc).array("w");
            for (const u32 value : e.values) to.hex(nullptr, value);
            to.close();
            writers.tell(to);
            to.close();
        });
    reply.number("count", count);
}

static const DebugCommand s_commands[] = {{"thread_trace", list_threads},
                                          {"thread_ctx_ring", list_contexts},
                                          {"thread_trace_clear", clear_threads},
                                          {"parity_ctl", control_parity},
                                          {"parity_dump", list_parity}};
const DebugFamily THREAD_COMMANDS = s_commands;
