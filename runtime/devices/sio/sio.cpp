// The serial port itself: its registers, the timing of a byte, and which device receives it.
#include "platform/environment.h"
#include "runtime/core/interrupts.h"
#include "runtime/devices/sio/sio_local.h"
#include "runtime/diagnostics/card_diagnostics.h"
#include "runtime/diagnostics/event_ring.h"
#include "runtime/memory/memory.h"

#include <algorithm>
#include <climits>

SioState g_sio;

enum : u32 { DATA = 0x1F801040, STAT = 0x1F801044, MODE = 0x1F801048, CTRL = 0x1F80104A, BAUD = 0x1F80104E };
enum : u32 { CABLE_STAT = 0x1F801054 }; // status register of the port for a cable to another console
enum : u32 { NEVER = ~0u };

// In guest cycles. All software sets the same speed, so the baud register has no effect here.
constexpr i32 EXCHANGE_CYCLES = 1088, ACKNOWLEDGE_CYCLES = 170;
constexpr u32 ACKNOWLEDGE_READS = 2;

void sio_init() { g_sio = SioState(); }

// --- Devices ---

// Selects the device that the first byte after a selection names, and returns its answer.
static SioAnswer address_device(u8 byte) {
    g_sio.selected_slot = g_sio.ctrl & CTRL_SECOND_PORT ? 1 : 0;
    if (byte == 0x81) return card_start(g_sio.selected_slot);
    g_sio.device = byte == 0x01 ? DEVICE_PAD : DEVICE_NONE;
    return byte == 0x01 ? pad_process_byte(byte) : SioAnswer{0xFF, false};
}

static SioAnswer answer_byte(u8 byte) {
    if (g_sio.device == DEVICE_PAD) return pad_process_byte(byte);
    if (g_sio.device == DEVICE_CARD && (g_sio.card.step != CARD_IDLE || byte == 0x81)) return mc_process_byte(byte);
    return address_device(byte);
}

static bool sio_process_byte(u8 byte) {
    const SioMoment before = sio_now();
    const SioAnswer answer = answer_byte(byte);
    g_sio.received = answer.byte;
    g_sio.byte_sequence++;
    g_sio_stats.exchanges++;
    g_sio_stats.acknowledges += answer.acknowledged;
    sio_trace_byte(byte, answer, before);
    return answer.acknowledged;
}

// --- A byte's time ---

static void start_shift(u8 byte, bool irq) {
    SioTransfer& t = g_sio.transfer;
    t.shifting = true;
    t.shift_byte = byte;
    t.shift_irq = irq;
    t.shift_cycles = EXCHANGE_CYCLES;
}

static void arm_acknowledge(i32 cycles, bool irq) {
    SioTransfer& t = g_sio.transfer;
    t.ack_pending = true;
    t.ack_cycles = cycles;
    t.ack_irq = irq;
    event_ring_record_aux(EVENT_ENQ, EVENT_SERIAL_PORT, u32(cycles));
    g_sio.ack_note = {u8(g_sio.device == DEVICE_CARD ? OWNER_CARD : OWNER_PAD), u8(g_sio.selected_slot), u8(ACKNOWLEDGE_CYCLES),
                      u8(g_sio.card.step), u32(g_sio.byte_sequence)};
}

static void complete_shift() {
    SioTransfer& t = g_sio.transfer;
    t.shifting = false;
    const i32 card_step = g_sio.card.step;
    g_sio_stats.pad_bytes_in_card_data += t.shift_byte == 0x01 && card_step >= CARD_READ_DATA && card_step <= CARD_READ_END;
    if (sio_process_byte(t.shift_byte)) arm_acknowledge(ACKNOWLEDGE_CYCLES, t.shift_irq);
    g_sio.stat = (g_sio.stat & ~STAT_ACKNOWLEDGE) | STAT_RECEIVED | STAT_AT_REST;
    if (!t.buffered) return;
    t.buffered = false;
    g_sio.bus_bytes++;
    g_sio_stats.buffered_exchanges++;
    g_sio_stats.buffered_card_exchanges += g_sio.device == DEVICE_CARD;
    start_shift(t.buffer, t.buffer_irq);
}

static void raise_interrupt(u32 detail) {
    const u32 before = i_stat;
    g_sio.stat |= STAT_IRQ;
    psx_irq_raise(IRQ_SIO, detail);
    event_ring_record_aux(EVENT_DEQ, EVENT_SERIAL_PORT, detail);
    sio_trace_irq(before);
}

static void show_acknowledge() {
    g_sio.stat |= STAT_ACKNOWLEDGE;
    g_sio.ack_visible_reads = ACKNOWLEDGE_READS;
}

static void complete_acknowledge() {
    SioTransfer& t = g_sio.transfer;
    t.ack_pending = false;
    if (!t.shifting) g_sio.stat |= STAT_AT_REST;
    show_acknowledge();
    if (t.ack_irq || g_sio.ctrl & CTRL_IRQ_ON_ACKNOWLEDGE) raise_interrupt(0);
    t.ack_irq = false;
}

static void sio_pace_walk(i32 cycles) {
    SioTransfer& t = g_sio.transfer;
    while (t.busy()) {
        const i32 shift = t.shifting ? t.shift_cycles : INT_MAX, ack = t.ack_pending ? t.ack_cycles : INT_MAX;
        const i32 step = std::clamp(std::min(shift, ack), 0, cycles);
        cycles -= step;
        if (t.shifting) t.shift_cycles -= step;
        if (t.ack_pending) t.ack_cycles -= step;
        if (t.shifting && shift <= ack && t.shift_cycles <= 0)
            complete_shift();
        else if (t.ack_pending && t.ack_cycles <= 0)
            complete_acknowledge();
        else
            return;
    }
}

void sio_advance(u32 cycles) {
    if (cycles && g_sio.transfer.busy()) sio_pace_walk(i32(cycles));
}

u32 sio_cycles_to_irq(u32 mask) {
    if (!(mask & 1u << IRQ_SIO)) return NEVER;
    const SioTransfer& t = g_sio.transfer;
    u32 next = g_sio.access_countdown_active && g_sio.access_countdown ? g_sio.access_countdown : NEVER;
    if (t.shifting && t.shift_cycles > 0) next = std::min(next, u32(t.shift_cycles));
    if (t.ack_pending && t.ack_cycles > 0) next = std::min(next, u32(t.ack_cycles));
    return next;
}

static void count_access() {
    if (!g_sio.access_countdown_active || !g_sio.access_countdown || --g_sio.access_countdown) return;
    g_sio.access_countdown_active = false;
    g_sio.stat |= STAT_AT_REST;
    show_acknowledge();
    raise_interrupt(1);
}

void sio_tick(int cycles) {
    if (cycles > 0) sio_pace_walk(cycles);
    count_access();
}

// --- Registers ---

static u32 read_stat() {
    const u32 value = g_sio.stat;
    if (g_sio.ack_visible_reads && --g_sio.ack_visible_reads == 0) g_sio.stat &= ~STAT_ACKNOWLEDGE;
    return value;
}

static u32 read_data() {
    const SioCardExchange& card = g_sio.card;
    const bool is_card_data = card.command == 'R' && card.step >= CARD_READ_DATA && card.step <= CARD_READ_END;
    if (g_card_diagnostics && is_card_data)
        card_data_writes_arm(g_sio.received, u8(card.step), u16(card.data_index), u8(card.slot));
    g_sio.stat &= ~STAT_RECEIVED;
    return g_sio.received;
}

u32 sio_read(u32 address) {
    count_access();
    switch (address) {
    case DATA: return read_data();
    case STAT: return read_stat();
    case MODE: return g_sio.mode;
    case CTRL: return g_sio.ctrl;
    case BAUD: return g_sio.baud;
    // Always ready, because software that prints to this port waits until it is ready.
    case CABLE_STAT: return STAT_AT_REST;
    default: return 0;
    }
}

// Returns whether the answer to a byte is available at once, and only the interrupt is delayed. This is the case for pads if
// PSX_SIO_PAD_SYNC_RX=1.
static bool answers_at_once(u8 byte) {
    static const bool enabled = env_is_1("PSX_SIO_PAD_SYNC_RX");
    return enabled && g_sio.device != DEVICE_CARD &&
           (g_sio.device == DEVICE_PAD || byte == 0x01 || g_sio.bus_owner == OWNER_PAD);
}

static void exchange_at_once(u8 byte) {
    g_sio.transfer = {};
    g_sio.bus_owner = OWNER_PAD;
    g_sio.bus_bytes++;
    const bool acknowledged = sio_process_byte(byte);
    g_sio.stat |= STAT_AT_REST | STAT_RECEIVED;
    if (!acknowledged) return;
    if (!(g_sio.ctrl & CTRL_IRQ_ON_ACKNOWLEDGE)) return show_acknowledge();
    g_sio.stat &= ~(STAT_AT_REST | STAT_ACKNOWLEDGE);
    arm_acknowledge(EXCHANGE_CYCLES + ACKNOWLEDGE_CYCLES, true);
}

static void write_data(u8 byte) {
    g_sio.sent = byte;
    g_sio_stats.writes++;
    g_sio_stats.last_write_ctrl = g_sio.ctrl;
    sio_trace_data_write(byte);
    if (!(g_sio.ctrl & CTRL_SEND)) {
        g_sio_stats.writes_gated++;
        return;
    }
    if (answers_at_once(byte)) return exchange_at_once(byte);

    SioTransfer& t = g_sio.transfer;
    const bool irq = g_sio.ctrl & CTRL_IRQ_ON_ACKNOWLEDGE;
    if (!g_sio.bus_bytes++) g_sio.bus_owner = byte == 0x81 ? OWNER_CARD : byte == 0x01 ? OWNER_PAD : OWNER_OTHER;
    if (!t.shifting) {
        start_shift(byte, irq);
        g_sio.stat &= ~STAT_AT_REST;
    } else if (!t.buffered) {
        t.buffered = true;
        t.buffer = byte;
        t.buffer_irq = irq;
        g_sio.stat &= ~STAT_IDLE;
        g_sio_stats.writes_buffered++;
    } else {
        g_sio_stats.writes_dropped++;
    }
}

static void stop_transfer() {
    g_sio.transfer = {};
    g_sio.stat |= STAT_AT_REST;
}

static void release_bus() {
    g_sio.bus_owner = OWNER_NONE;
    g_sio.bus_bytes = 0;
}

static void deselect(CardTransactionEnd end) {
    sio_trace_card_dropped(end);
    card_deselect();
    pad_end_packet();
    g_sio.device = DEVICE_NONE;
    stop_transfer();
    release_bus();
}

static void reset_port() {
    sio_trace_card_dropped(CARD_END_RESET);
    g_sio.mode = g_sio.ctrl = g_sio.baud = 0;
    g_sio.stat = STAT_AT_REST;
    g_sio.ack_visible_reads = 0;
    g_sio.access_countdown_active = false;
    g_sio.access_countdown = 0;
    g_sio.card.step = CARD_IDLE;
    pad_end_packet();
    g_sio.device = DEVICE_NONE;
    g_sio.transfer = {};
    release_bus();
}

static void write_ctrl(u16 value) {
    const u16 old = g_sio.ctrl;
    g_sio.ctrl = value & ~(CTRL_ACKNOWLEDGE | CTRL_RESET);
    if (value & CTRL_ACKNOWLEDGE) {
        g_sio.stat &= ~(STAT_ACKNOWLEDGE | STAT_IRQ);
        g_sio.ack_visible_reads = 0;
    }
    if (value & CTRL_RESET) return reset_port();

    const bool stops = old & ~value & CTRL_SEND && g_sio.transfer.busy();
    if (stops) stop_transfer();
    if (old & CTRL_SELECT) {
        // Each port has a select line of its own, so turning to the other one ends the selection too.
        if (!(value & CTRL_SELECT))
            deselect(CARD_END_OTHER);
        else if ((old ^ value) & CTRL_SECOND_PORT)
            deselect(CARD_END_OTHER_PORT);
    } else if (value & CTRL_SELECT || stops) {
        release_bus();
    }
}

void sio_write(u32 address, u32 value) {
    switch (address) {
    case DATA: write_data(u8(value)); break;
    case MODE: g_sio.mode = u16(value); break;
    case CTRL: write_ctrl(u16(value)); break;
    case BAUD: g_sio.baud = u16(value); break;
    }
    count_access();
}
