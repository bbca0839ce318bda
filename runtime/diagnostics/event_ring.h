// Records the latest events of devices and interrupts, together with the guest's position at that moment. Only records while
// armed.
#pragma once

#include "common/ring.h"

enum PsxEventKind : u16 {
    EVENT_IRQ_DELIVER = 1, // detail: the lowest pending line; aux: where the guest resumes
    EVENT_IRQ_GATE,        // an interrupt has to wait; detail: PsxIrqGate; aux: the guest's address
    EVENT_ISTAT_RAISE,     // detail: the line
    EVENT_ISTAT_CHANGE,    // the guest has acknowledged interrupts; aux: i_stat before that
    EVENT_DMA_KICK,        // a transfer was started; detail: the channel; aux: number of words
    EVENT_DMA_DONE,
    EVENT_ENQ = 9, // an event was scheduled; detail: PsxEventSource
    EVENT_DEQ      // the event has occurred
};
// The reason why an interrupt has to wait. An event is only recorded when the reason changes.
enum PsxIrqGate : u8 {
    GATE_OPEN,
    GATE_IN_HANDLER, // another interrupt's handler is running
    GATE_COOLDOWN,   // a handler has just returned
    GATE_DISABLED,   // the status register disables all interrupts
    GATE_MASKED      // the status register masks this one
};
enum PsxEventSource : u8 {
    EVENT_VBLANK = 16,     // aux: cycle of the vertical blank, which is the next one for EVENT_ENQ
    EVENT_CD_COMMAND = 17, // aux: code of the command
    EVENT_CD_READ,         // aux: cycles to the first sector
    EVENT_CD_ANSWER,       // aux: the kind of interrupt
    EVENT_TIMER = 24,      // 24 to 26, one for each timer; aux: the timer's target, or its count when it fires
    EVENT_SERIAL_PORT = 28 // the device's acknowledge signal; aux: cycles until it comes
};

struct PsxEventRecord {
    u64 seq, cycle;
    u32 pc;   // address of the latest store that went through the bus
    u32 func; // function that the guest was in, as in GuestPlace
    u32 ovl;  // the running function if it is in an overlay library; otherwise 0
    u32 istat, imask, aux;
    u32 frame;
    u16 kind;
    u8 mode; // 1: translated code, 2: an overlay library, 3: the interpreter
    u8 detail;
};
// DEVICE_TRACE_RECORDS is enough for the whole start of a game.
enum : u32 { EVENT_RECORDS = 65536, DEVICE_TRACE_RECORDS = 1 << 20 };
extern Ring<PsxEventRecord> g_event_ring;

void event_ring_push(u32 kind, u32 detail, u32 aux);
inline void event_ring_record_aux(u32 kind, u32 detail, u32 aux) {
    if (__builtin_expect(g_event_ring.armed(), false)) event_ring_push(kind, detail, aux);
}
inline void event_ring_record(u32 kind, u32 detail) { event_ring_record_aux(kind, detail, 0); }

void event_ring_arm(u32 records = EVENT_RECORDS); // does nothing if already armed
void event_ring_clear();                          // removes all events, and numbers new ones from 0 again
// Writes the events to a file, as a JSON array. If `path` is null, the file is event_ring.json. Returns the number of events,
// or -1 if the file can't be written.
int event_ring_dump_file(const char* path);
// Writes a JSON object with the members "total" and "events". Contains the latest `count` events, or 256 if `count` is 0 or
// less. If the buffer is too small, the newest of them are missing. Returns the length of the text.
int event_ring_dump_json(char* buffer, i32 size, i32 count);
