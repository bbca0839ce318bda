// Records of recent traffic on the serial port, for reports and debuggers. Before sio_debug_arm, there are only counters.
#pragma once

#include "common/ring.h"

struct SioTraceByte {
    u32 sequence;
    u8 sent, answer;
    u8 card_step_before, card_step_after;
    u8 device_before, device_after; // 0: none, 1: pad, 2: card
    u16 ctrl;
    u32 function; // function that the guest was in
    bool in_exception;
    u32 status_register;
};

struct SioTraceIrq {
    u32 sequence; // number of the byte that was acknowledged
    u32 i_stat_before, i_stat_after;
    u32 device;
    u32 ctrl;
    u32 function;
    u8 source; // 1: card, 2: pad
    u8 slot, delay, card_step;
};

enum CardTransactionEnd : u8 {
    CARD_END_COMPLETE = 1,
    CARD_END_RESET = 3,
    CARD_END_OTHER_PORT = 4, // the guest turned to the other port
    CARD_END_REFUSED = 5,    // the card doesn't know the command
    CARD_END_OTHER = 6       // the card was deselected, or there is no card
};
struct CardTransaction {
    u32 first_sequence, last_sequence;
    u32 first_function, last_function;
    u8 slot, command;
    u16 sector; // 0xFFFF if the guest didn't get that far
    u16 acknowledges;
    u8 last_step, end;
    u16 bytes; // number of bytes, of which the first 256 are kept
    u8 sent[256], answers[256];
};

// Events that show when the guest masks the port's interrupt, and what it sends to cards in between.
enum CardHandoffKind : u8 {
    CARD_HANDOFF_READ_DROPPED = 1, // a read command ended after its first three bytes
    CARD_HANDOFF_UNMASKED,
    CARD_HANDOFF_MASKED,
    CARD_HANDOFF_SENT,
    CARD_HANDOFF_IRQ
};
struct CardHandoff {
    u64 cycle;
    u8 kind, value;
    u16 i_mask;
    u32 store_pc, function;
    u16 ctrl, stat;
    u32 card_step;
};

struct SioDebugRings {
    Ring<SioTraceByte> bytes;
    Ring<SioTraceIrq> irqs;
    Ring<CardTransaction> transactions;
    Ring<CardHandoff> handoffs; // recorded from the first card command on
};
bool sio_debug_arm(bool on); // returns false if memory is short
SioDebugRings& sio_debug_rings();
const CardTransaction* sio_debug_open_transaction(); // null if there is none

struct SioStats {
    // writes_gated counts writes while sending was off. writes_dropped counts writes while one byte was being sent and another
    // one was waiting.
    u32 writes, writes_gated, writes_buffered, writes_dropped;
    u32 exchanges, acknowledges, buffered_exchanges;
    u32 buffered_card_exchanges;
    // How often the guest sent the byte that selects a pad while a card was sending a frame.
    u32 pad_bytes_in_card_data;
    u16 last_write_ctrl;
    u32 card_probes, card_answers, card_commands, card_reads, card_reads_done, card_writes;
    // Number of exchanges that ended with a reset of the port, and the card's step and the control register at the latest one.
    u32 card_aborts, card_abort_step, card_abort_ctrl;
    u32 card_last_caller, card_furthest_step;
};
const SioStats& sio_debug_stats();

struct SioDebugState {
    u16 stat, ctrl, mode, baud;
    u8 received;
    bool shifting, buffered, acknowledge_pending;
    i32 shift_cycles, acknowledge_cycles;
    u32 bus_owner, bus_bytes; // bus_owner: 0 none, 1 card, 2 pad, 3 unknown
    u32 device, card_step;
    bool access_countdown_active;
    u32 access_countdown;
};
SioDebugState sio_debug_state(); // has no side effects, unlike reading the registers
