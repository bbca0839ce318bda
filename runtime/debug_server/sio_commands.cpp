// Debug commands for the serial port that pads and memory cards share: its state, and what was sent over it.
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/ring_lists.h"
#include "runtime/devices/sio/pads.h"
#include "runtime/devices/sio/sio_debug.h"

#include <cstring>

// --- State ---

static void tell_state(const DebugRequest&, DebugReply& reply) {
    const SioDebugState state = sio_debug_state();
    const SioStats& stats = sio_debug_stats();
    reply.hex("sio_stat", state.stat, 4).hex("sio_ctrl", state.ctrl, 4).hex("sio_rx", state.received, 2);
    reply.hex("pad_buttons", u32(sio_get_pad_buttons_slot(0)), 4).number("mc_probes", stats.card_probes);
    reply.number("mc_acks", stats.card_answers).number("mc_cmds", stats.card_commands);
    reply.number("mc_reads", stats.card_reads).number("mc_read_done", stats.card_reads_done);
    reply.number("mc_writes", stats.card_writes);
    reply.hex("mc_last_caller", stats.card_last_caller).number("mc_aborts", stats.card_aborts);
    reply.number("mc_abort_state", stats.card_abort_step).hex("mc_abort_ctrl", stats.card_abort_ctrl, 4);
    reply.number("mc_max_state", stats.card_furthest_step).number("tx_writes", stats.writes);
    reply.number("tx_gated", stats.writes_gated).hex("last_ctrl_on_tx", stats.last_write_ctrl, 4);
}

static const char* name_of_owner(u32 owner) {
    static const char* const names[] = {"none", "card", "pad"};
    return owner < 3 ? names[owner] : "unknown";
}

static void tell_pace(const DebugRequest&, DebugReply& reply) {
    const SioDebugState state = sio_debug_state();
    const SioStats& stats = sio_debug_stats();
    reply.number("shift_active", state.shifting).number("shift_remaining", state.shift_cycles);
    reply.number("tx_buffered", state.buffered).number("ack_active", state.acknowledge_pending);
    reply.number("ack_remaining", state.acknowledge_cycles).text("bus_owner", name_of_owner(state.bus_owner));
    reply.number("bus_byte_index", state.bus_bytes).number("tx_writes_buffered", stats.writes_buffered);
    reply.number("tx_writes_dropped_busy", stats.writes_dropped);
    reply.number("tx_buffer_promoted", stats.buffered_exchanges).text("sio_model", "cycle_paced");
    reply.number("timing_active", state.shifting || state.acknowledge_pending);
    reply.number("tx_buffer_promoted_during_card", stats.buffered_card_exchanges);
    reply.number("pad_byte_processed_in_card_data", stats.pad_bytes_in_card_data);
    reply.zeros({"sio_quantum_cycles", "tx_writes_dropped_cross_device", "cross_device_pad_during_card"});
}

// --- The range around a certain byte ---

struct Window {
    i64 first, last;
    bool holds(i64 number) const { return number >= first && number <= last; }
};
static bool read_window(const DebugRequest& request, DebugReply& reply, const char* key, Window* window) {
    const i64 center = request.number(key, -1);
    if (center < 0) {
        reply.fail(strcmp(key, "seq") == 0 ? "missing seq" : "missing byte_seq");
        return false;
    }
    *window = {center - request.number("before", 8, 0, 1 << 20), center + request.number("after", 16, 0, 1 << 20)};
    reply.number(key, center);
    return true;
}

// --- Bytes ---

static void add_byte(DebugReply& reply, u64, const SioTraceByte& e) {
    reply.object().number("seq", e.sequence).hex("tx", e.sent, 2).hex("rx", e.answer, 2);
    reply.number("mc_pre", e.card_step_before).number("mc_post", e.card_step_after);
    reply.number("dev_pre", e.device_before).number("dev_post", e.device_after).hex("ctrl", e.ctrl, 4);
    reply.hex("func", e.function).number("in_exc", e.in_exception).hex("sr", e.status_register).close();
}

static void list_bytes(const DebugRequest& request, DebugReply& reply) {
    RingList how = ring_list(request, 64, 1 << 20);
    how.count = "count";
    list_ring(reply, sio_debug_rings().bytes, how, EVERY_ENTRY, add_byte);
}

static void list_bytes_around(const DebugRequest& request, DebugReply& reply) {
    Window window;
    if (!read_window(request, reply, "seq", &window)) return;
    list_ring(
        reply, sio_debug_rings().bytes, {1 << 20}, [=](u64, const SioTraceByte& e) { return window.holds(e.sequence); },
        add_byte);
}

// --- Interrupts ---

static void add_irq(DebugReply& reply, u64 number, const SioTraceIrq& e) {
    reply.object().number("seq", i64(number)).text("src", e.source ? name_of_owner(e.source) : "unknown");
    reply.number("slot", e.slot).number("delay", e.delay).number("byte_seq", e.sequence);
    reply.number("mc_state", e.card_step).number("active_device", e.device).hex("ctrl", e.ctrl, 4);
    reply.hex("func", e.function).hex("i_stat_before", e.i_stat_before).hex("i_stat_after", e.i_stat_after);
    reply.close();
}

static int list_irqs_in(const DebugRequest& request, DebugReply& reply, int count, Window window) {
    const int source = request.number("src", -1);
    reply.number("src_filter", source);
    return list_ring(
        reply, sio_debug_rings().irqs, {count},
        [=](u64, const SioTraceIrq& e) { return (source < 0 || e.source == source) && window.holds(e.sequence); }, add_irq);
}

static void list_irqs(const DebugRequest& request, DebugReply& reply) {
    reply.number("shown", list_irqs_in(request, reply, request.number("count", 64, 1, 1 << 20), {0, ~0u}));
}

static void list_irqs_around(const DebugRequest& request, DebugReply& reply) {
    Window window;
    if (read_window(request, reply, "byte_seq", &window)) list_irqs_in(request, reply, 1 << 20, window);
}

static const DebugCommand s_commands[] = {{"sio_state", tell_state},   {"pace_state", tell_pace},
                                          {"sio_trace", list_bytes},   {"sio_trace_window", list_bytes_around},
                                          {"sio_irq_dump", list_irqs}, {"sio_irq_window", list_irqs_around}};
const DebugFamily SIO_COMMANDS = s_commands;
