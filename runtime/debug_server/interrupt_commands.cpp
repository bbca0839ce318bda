// Interrupts and device events, the guest's threads compared with another run, and all that tells a guest that hangs from one
// that works.
#include "runtime/core/cycles.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/events.h"
#include "runtime/core/interrupts.h"
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/exports.h"
#include "runtime/debug_server/frame_hooks.h"
#include "runtime/debug_server/ring_lists.h"
#include "runtime/devices/sio/sio_debug.h"
#include "runtime/diagnostics/access_trace.h"
#include "runtime/diagnostics/dispatch_trace.h"
#include "runtime/diagnostics/event_ring.h"
#include "runtime/diagnostics/thread_trace.h"
#include "runtime/interpreter/interpreter.h"
#include "runtime/interpreter/precise_slice.h"
#include "runtime/memory/memory.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <vector>

// --- Interrupts -------------------------------------------------------------------------------------------------------

static const char* const LINE_NAMES[] = {"vblank", "gpu",  "cdrom", "dma", "timer0", "timer1",
                                         "timer2", "sio0", "sio1",  "spu", "pio",    "sw"};
static_assert(std::size(LINE_NAMES) == IRQ_LINES + 1);

static u64 count_deliveries() {
    const InterruptStats& stats = psx_interrupt_stats();
    u64 sum = 0;
    for (const u64 count : stats.deliveries) sum += count;
    return sum;
}

static void tell_interrupts(const DebugRequest&, DebugReply& reply) {
    const InterruptStats& stats = psx_interrupt_stats();
    reply.number("cycle", i64(psx_cycle_count)).number("frame", i64(interrupts_vblank_count()));
    reply.number("deliveries", i64(count_deliveries())).number("exc_cycles", i64(stats.handler_cycles));
    reply.number("escapes", i64(stats.escapes)).object("src");
    for (u32 line = 0; line <= IRQ_LINES; line++)
        reply.object(LINE_NAMES[line]).number("n", i64(stats.deliveries[line])).close();
}

static void list_interrupts(const DebugRequest& request, DebugReply& reply) {
    Ring<InterruptRecord>& ring = psx_interrupt_trace();
    if (!ring.armed()) ring.arm(INTERRUPT_RECORDS);
    const DebugRange frames = frames_wanted(request);
    list_latest(reply, ring, request.number("count", 128, 1, INTERRUPT_RECORDS), [&](u64 n, const InterruptRecord& r) {
        if (!frames.holds(r.frame)) return false;
        reply.object().number("seq", i64(n)).number("cycle", i64(r.cycle)).number("frame", r.frame).hex("sr", r.status);
        reply.hex("istat", r.i_stat).hex("imask", r.i_mask).hex("take_pc", r.pc).hex("entry_sp", r.sp);
        reply.hex("ra_saved", r.ra).hex("exit_pc", r.exit_pc).number("exit_cycle", i64(r.exit_cycle)).close();
        return true;
    });
}

// --- Device events: those of the event ring that devices raise --------------------------------------------------------

static void control_devices(const DebugRequest& request, DebugReply& reply) {
    if (request.flag("reset") == 1) event_ring_clear();
    const int on = request.flag("arm");
    if (on == 1) event_ring_arm();
    if (on == 0) g_event_ring.disarm();
    reply.number("armed", g_event_ring.armed()).number("total", i64(g_event_ring.total()));
}

static void show_device_event(DebugReply& reply, u64 n, const PsxEventRecord& e) {
    if (e.kind != EVENT_ISTAT_RAISE) return;
    reply.object().number("seq", i64(n)).number("cycle", i64(e.cycle)).number("srcn", e.detail);
    reply.text("src", e.detail < IRQ_LINES ? LINE_NAMES[e.detail] : "?").number("detail", e.aux).close();
}

void add_latest_device_events(DebugReply& reply, const char* key, int count) {
    add_latest(reply, key, g_event_ring, count, show_device_event);
}

static void list_device_events(const DebugRequest& request, DebugReply& reply) {
    const int source = request.number("src", -1), count = request.number("count", EVENT_RECORDS, 1, EVENT_RECORDS);
    reply.number("armed", g_event_ring.armed());
    list_latest(reply, g_event_ring, count, [&](u64 n, const PsxEventRecord& e) {
        if (e.kind != EVENT_ISTAT_RAISE || (source >= 0 && source != e.detail)) return false;
        show_device_event(reply, n, e);
        return true;
    });
}

// --- Parity -----------------------------------------------------------------------------------------------------------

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

// Who stored into each chosen word last, followed along with the events.
class LastWriters {
public:
    void follow_to(const ParityEvent& event) {
        const ParityChoice& choice = parity_trace_choice();
        Ring<AccessRecord>& stores = store_trace();
        for (next_ = std::max(next_, stores.oldest()); next_ < stores.total(); next_++) {
            const AccessRecord& store = *stores.get(next_);
            if (store.cycle > event.cycle) break;
            for (u32 i = 0; i < PARITY_WORDS; i++) {
                const u32 word = choice.words[i] & 0x1FFFFFFF;
                if (choice.words[i] && TraceRange{word, word + 4}.holds(store.address, store.size)) last_[i] = &store;
            }
        }
    }
    void tell(DebugReply& reply) const {
        const auto list = [&](const char* key, auto value) {
            reply.array(key);
            for (const AccessRecord* store : last_) reply.number(nullptr, store ? i64(value(*store)) : 0);
            reply.close();
        };
        reply.array("wwpc");
        for (const AccessRecord* store : last_) reply.hex(nullptr, store ? store->store_pc : 0);
        reply.close();
        list("wwcy", [](const AccessRecord& store) { return store.cycle; });
        list("wwf", [](const AccessRecord& store) { return store.frame; });
    }

private:
    const AccessRecord* last_[PARITY_WORDS] = {};
    u64 next_ = 0;
};

bool is_same_wait(const ParityEvent& a, const ParityEvent& b) {
    return a.kind == THREAD_DISPATCH && b.kind == THREAD_DISPATCH && a.saved_pc == b.saved_pc && a.state == b.state &&
           std::equal(a.values, a.values + PARITY_WORDS, b.values);
}

} // namespace

// With "transitions" dispatches between which nothing changed count as one.
static void list_parity(const DebugRequest& request, DebugReply& reply) {
    const bool merges = request.flag("transitions") == 1;
    Ring<ParityEvent>& ring = parity_trace();
    LastWriters writers;
    int repeats = 0;
    reply.number("armed", parity_trace_is_armed()).number("frozen", parity_trace_is_frozen());
    list_latest(
        reply, ring, request.number("count", PARITY_EVENTS, 1, PARITY_EVENTS), [&](u64 n, const ParityEvent& e) {
            const ParityEvent* next = ring.get(n + 1);
            repeats++;
            if (merges && next && is_same_wait(e, *next)) return false;
            writers.follow_to(e);
            reply.object()
                .number("seq", i64(n))
                .number("frame", e.frame)
                .number("cycle", i64(e.cycle))
                .number("reps", repeats);
            reply.text("kind", thread_event_name(e.kind)).hex("cur_tcb", e.thread).hex("pc", e.pc).hex("ra", e.ra);
            reply.hex("sp", e.sp).hex("epc", e.saved_pc).hex("state", e.state).array("w");
            for (const u32 value : e.values) reply.hex(nullptr, value);
            reply.close();
            writers.tell(reply);
            reply.close();
            repeats = 0;
            return true;
        });
}

// --- Does it hang? ----------------------------------------------------------------------------------------------------

static void tell_host_calls(const DebugRequest& request, DebugReply& reply) {
    const bool in_handler = psx_get_in_exception() != 0;
    reply.number("host_call_depth", psx_snapshot_host_call_depth()).flag("in_exception", in_handler);
    reply.hex("pc", request.pc).flag("safe", !in_handler && !psx_snapshot_host_call_depth());
}

// Two answers, some frames apart, tell which of these still move, and where the guest goes round.
static void check_for_freeze(const DebugRequest& request, DebugReply& reply) {
    const SioStats& sio = sio_debug_stats();
    const SioDebugState port = sio_debug_state();
    reply.hex("current_func", g_guest_place.function)
        .hex("last_store_pc", g_debug_last_store_pc)
        .hex("pc", request.pc);
    reply.number("total_checks", i64(psx_interrupt_stats().checks)).number("dispatch_count", i64(g_disp_tail_seq));
    reply.number("in_exception", psx_get_in_exception()).number("exception_entries", i64(count_deliveries()));
    reply.hex("sio_stat", port.stat, 4)
        .hex("sio_ctrl", port.ctrl, 4)
        .number("sio_irq_pending", port.acknowledge_pending);
    reply.number("sio_irq_countdown", port.acknowledge_cycles).hex("i_stat", i_stat).hex("i_mask", i_mask);
    reply.number("dirty_ram_blocks", i64(g_dirty_ram_blocks_run)).number("dirty_ram_insns", i64(g_dirty_ram_insns_run));
    reply.number("slice_fired", i64(g_slice_fired)).number("slice_irq_taken", i64(g_slice_irq_taken));
    reply.number("mc_max_state", sio.card_furthest_step).number("mc_aborts", sio.card_aborts);
    reply.number("mc_read_done", sio.card_reads_done).number("tx_writes", sio.writes);
    reply.number("psx_cycle_count", i64(psx_cycle_count)).number("frame_count", i64(interrupts_vblank_count()));
    reply.number("paused", is_paused());

    std::map<u32, u32> counts;
    const u64 total = g_disp_tail_seq,
              window = u64(request.number("window", DISPATCH_TAIL_ENTRIES, 1, DISPATCH_TAIL_ENTRIES));
    for (u64 n = total - std::min(total, window); n < total; n++)
        counts[g_disp_tail[n % DISPATCH_TAIL_ENTRIES].address]++;
    std::vector<std::pair<u32, u32>> order(counts.begin(), counts.end());
    std::stable_sort(order.begin(), order.end(), [](const auto& a, const auto& b) { return a.second > b.second; });
    if (order.size() > 16) order.resize(16);
    reply.number("window", i64(window)).array("hist");
    for (const auto& [function, count] : order) reply.object().hex("func", function).number("count", count).close();
}

static const DebugCommand s_commands[] = {{"irq_exc_stats", tell_interrupts},   {"irqctx_ring", list_interrupts},
                                          {"devtrace_ctl", control_devices},    {"devtrace_dump", list_device_events},
                                          {"parity_ctl", control_parity},       {"parity_dump", list_parity},
                                          {"snapshot_status", tell_host_calls}, {"freeze_check", check_for_freeze}};
const DebugFamily INTERRUPT_COMMANDS = s_commands;
