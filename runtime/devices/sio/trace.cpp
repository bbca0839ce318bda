// Records the traffic on the serial port, for reports and debuggers.
#include "runtime/core/cycles.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/interrupts.h"
#include "runtime/devices/sio/sio_local.h"
#include "runtime/memory/memory.h"

#include <algorithm>

SioStats g_sio_stats;

static SioDebugRings s_rings;
static CardTransaction s_transaction;
static bool s_transaction_open;
static bool s_card_seen; // set after the first card command; hand-offs are recorded from then on

SioDebugRings& sio_debug_rings() { return s_rings; }
const CardTransaction* sio_debug_open_transaction() { return s_transaction_open ? &s_transaction : nullptr; }
const SioStats& sio_debug_stats() { return g_sio_stats; }

bool sio_debug_arm(bool on) {
    s_transaction_open = s_card_seen = false;
    if (!on) {
        s_rings.bytes.disarm();
        s_rings.irqs.disarm();
        s_rings.transactions.disarm();
        s_rings.handoffs.disarm();
        return true;
    }
    return s_rings.bytes.arm(1 << 20) && s_rings.irqs.arm(1 << 20) && s_rings.transactions.arm(1 << 16) &&
           s_rings.handoffs.arm(256);
}

// --- Hand-offs ---

static void note_handoff(CardHandoffKind kind, u8 value) {
    if (!s_card_seen) return;
    s_rings.handoffs.push({psx_cycle_count, kind, value, u16(i_mask), g_debug_last_store_pc, g_guest_place.function, g_sio.ctrl,
                           g_sio.stat, u32(g_sio.card.step)});
}

void sio_card_handoff_on_imask(u32 old_mask, u32 new_mask) {
    if ((old_mask ^ new_mask) & 1u << IRQ_SIO)
        note_handoff(new_mask & 1u << IRQ_SIO ? CARD_HANDOFF_UNMASKED : CARD_HANDOFF_MASKED, 0);
}

void sio_trace_data_write(u8 byte) {
    if (!s_rings.handoffs.armed()) return;
    const bool starts = byte == 0x81 && g_sio.ctrl & CTRL_SELECT;
    s_card_seen |= starts;
    if (starts || byte == 'R' || byte == 'S' || byte == 'W') note_handoff(CARD_HANDOFF_SENT, byte);
}

// --- Card transactions ---

static void close_transaction(CardTransactionEnd end, u8 step) {
    if (!s_transaction_open) return;
    s_transaction_open = false;
    s_transaction.end = end;
    s_transaction.last_step = step;
    s_transaction.last_function = g_guest_place.function;
    s_rings.transactions.push(s_transaction);
    if (end == CARD_END_OTHER && s_transaction.bytes == 3 && s_transaction.sent[1] == 'R')
        note_handoff(CARD_HANDOFF_READ_DROPPED, 'R');
}

static void open_transaction() {
    s_transaction = {};
    s_transaction.slot = u8(g_sio.selected_slot);
    s_transaction.sector = 0xFFFF;
    s_transaction.first_sequence = u32(g_sio.byte_sequence);
    s_transaction.first_function = g_guest_place.function;
    s_transaction_open = true;
}

static void add_to_transaction(u8 sent, SioAnswer answer) {
    CardTransaction& t = s_transaction;
    if (t.bytes < sizeof t.sent) {
        t.sent[t.bytes] = sent;
        t.answers[t.bytes] = answer.byte;
    }
    t.bytes++;
    t.acknowledges += answer.acknowledged;
    t.last_sequence = u32(g_sio.byte_sequence);
    if (t.bytes == 2) t.command = sent;
    if (g_sio.card.step >= CARD_READ_MARK1 && g_sio.card.step < CARD_INFO1) t.sector = u16(g_sio.card.sector());
}

static void trace_card_byte(u8 sent, SioAnswer answer, u8 step_before) {
    if (sent == 0x81 && step_before == CARD_IDLE && !s_transaction_open) open_transaction();
    if (!s_transaction_open) return;
    add_to_transaction(sent, answer);
    if (g_sio.card.step != CARD_IDLE || step_before == CARD_IDLE) return;
    const bool complete = step_before == CARD_READ_END || step_before == CARD_WRITE_END || step_before == CARD_INFO_END;
    close_transaction(complete                      ? CARD_END_COMPLETE
                      : step_before == CARD_COMMAND ? CARD_END_REFUSED
                                                    : CARD_END_OTHER,
                      step_before);
}

void sio_trace_card_dropped(CardTransactionEnd end) {
    if (end == CARD_END_RESET && g_sio.card.step != CARD_IDLE) {
        g_sio_stats.card_aborts++;
        g_sio_stats.card_abort_step = u32(g_sio.card.step);
        g_sio_stats.card_abort_ctrl = g_sio.ctrl;
    }
    close_transaction(end, u8(g_sio.card.step));
}

// --- Bytes and interrupts ---

void sio_trace_byte(u8 sent, SioAnswer answer, SioMoment before) {
    const SioMoment after = sio_now();
    g_sio_stats.card_furthest_step = std::max<u32>(g_sio_stats.card_furthest_step, after.card_step);
    if (sent == 0x81 && after.device == DEVICE_CARD && before.device != DEVICE_CARD)
        g_sio_stats.card_last_caller = g_guest_place.function;
    if (!s_rings.bytes.armed()) return;
    s_rings.bytes.push({u32(g_sio.byte_sequence), sent, answer.byte, before.card_step, after.card_step, before.device,
                        after.device, g_sio.ctrl, g_guest_place.function, psx_get_in_exception() != 0, memory_get_sr()});
    if (after.device == DEVICE_CARD || before.device == DEVICE_CARD) trace_card_byte(sent, answer, before.card_step);
}

void sio_trace_irq(u32 i_stat_before) {
    if (!s_rings.irqs.armed()) return;
    const SioAckNote& note = g_sio.ack_note;
    s_rings.irqs.push({note.byte_sequence, i_stat_before, i_stat, u32(g_sio.device), g_sio.ctrl, g_guest_place.function,
                       note.source, note.slot, note.delay, note.card_step});
    if (note.source == OWNER_CARD || sio_card_protocol_active()) note_handoff(CARD_HANDOFF_IRQ, 0);
}

// --- Current state ---

i32 sio_get_seq() { return g_sio.byte_sequence; }

SioDebugState sio_debug_state() {
    const SioTransfer& t = g_sio.transfer;
    return {g_sio.stat,
            g_sio.ctrl,
            g_sio.mode,
            g_sio.baud,
            g_sio.received,
            t.shifting,
            t.buffered,
            t.ack_pending,
            t.shift_cycles,
            t.ack_cycles,
            g_sio.bus_owner,
            g_sio.bus_bytes,
            u32(g_sio.device),
            u32(g_sio.card.step),
            g_sio.access_countdown_active,
            g_sio.access_countdown};
}
