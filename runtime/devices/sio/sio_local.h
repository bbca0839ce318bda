// The serial port's state, and the functions that its files share. g_sio holds everything that a savestate has to contain.
#pragma once

#include "runtime/devices/sio/pads.h"
#include "runtime/devices/sio/sio.h"
#include "runtime/devices/sio/sio_debug.h"
#include "runtime/include/console.h"

#include <map>

enum SioStat : u16 {
    STAT_READY = 1 << 0, // ready to take a byte
    STAT_RECEIVED = 1 << 1,
    STAT_IDLE = 1 << 2,
    STAT_ACKNOWLEDGE = 1 << 7,
    STAT_IRQ = 1 << 9,
    STAT_AT_REST = STAT_READY | STAT_IDLE
};
enum SioCtrl : u16 {
    CTRL_SEND = 1 << 0,
    CTRL_SELECT = 1 << 1,
    CTRL_ACKNOWLEDGE = 1 << 4,
    CTRL_RESET = 1 << 6,
    CTRL_IRQ_ON_ACKNOWLEDGE = 1 << 12,
    CTRL_SECOND_PORT = 1 << 13
};
enum SioDevice : i32 { DEVICE_NONE, DEVICE_PAD, DEVICE_CARD };
enum BusOwner : u32 { OWNER_NONE, OWNER_CARD, OWNER_PAD, OWNER_OTHER };

// The byte that is being sent, the byte that waits behind it, and the device's acknowledge signal. Each of them has a flag that
// says whether the guest wanted an interrupt when it wrote the byte.
struct SioTransfer {
    bool shifting, shift_irq;
    u8 shift_byte;
    i32 shift_cycles;
    bool buffered, buffer_irq;
    u8 buffer;
    bool ack_pending, ack_irq;
    i32 ack_cycles;

    // `buffered` is only set while another byte is shifting, so it needs no check.
    bool busy() const { return shifting | ack_pending; }
};

// Describes the latest acknowledge, for the record of its interrupt.
struct SioAckNote {
    u8 source, slot, delay, card_step;
    u32 byte_sequence;
};

// A controller port. By default, nothing is plugged in, and nothing is pressed.
struct SioPadPort {
    bool connected = false;
    u8 type = PAD_DIGITAL;
    // The type that the game gets when it switches the pad to analog: PAD_ANALOG or PAD_JOGCON.
    u8 analog_type = PAD_ANALOG;
    i8 type_request = -1; // type to apply between two packets; -1 if none
    u16 buttons = PAD_NO_BUTTONS;
    u8 sticks[4] = {0x80, 0x80, 0x80, 0x80};
    u8 negcon[3] = {}; // I, II, L
    bool config_capable = true, in_config = false, mode_locked = false;
    // The motor that each byte of a read command drives: 0 is the small one, 1 is the large one, and other values are none.
    u8 motor_map[6] = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};
    u8 small_motor = 0, large_motor = 0;
    u8 jogcon_command = 0, jogcon_strength = 0;
    i8 jogcon_steering = 0; // position that was last reported to the game
};

struct SioPadPacket {
    i32 step; // 0: idle, 1: addressed, 2: answering
    i32 port;
    u8 command, index, length;
    u8 response[8];
};

enum CardStep : i32 {
    CARD_IDLE,
    CARD_COMMAND,
    CARD_MARK1,
    CARD_MARK2,
    CARD_SECTOR_HIGH,
    CARD_SECTOR_LOW,
    CARD_READ_MARK1,
    CARD_READ_MARK2,
    CARD_READ_HIGH,
    CARD_READ_LOW,
    CARD_READ_DATA,
    CARD_READ_CHECKSUM,
    CARD_READ_END,
    CARD_WRITE_FIRST,
    CARD_WRITE_DATA,
    CARD_WRITE_CHECKSUM,
    CARD_WRITE_MARK1,
    CARD_WRITE_MARK2,
    CARD_WRITE_END,
    CARD_INFO1,
    CARD_INFO2,
    CARD_INFO3,
    CARD_INFO_END
};
struct SioCardExchange {
    i32 step; // a CardStep
    i32 slot;
    u8 command;
    u8 sector_high, sector_low;
    u8 data[128];
    i32 data_index;
    u8 checksum;    // checksum of the frame that is read, or end mark of the frame that is written
    u8 flag;        // the slot's flag while the card is selected
    bool exchanged; // the card was exchanged since it was selected

    u32 sector() const { return sector_high << 8 | sector_low; }
};

constexpr u8 CARD_IS_NEW = 0x08; // nothing was written since the card was inserted

// A series of card reads or writes, with pauses shorter than `longest_pause` between them. All values are guest cycles.
struct CardSeries {
    u64 longest_pause;
    u64 begin = 0, end = 0;

    void extend();
    bool is_open() const;
    u64 length() const;
};

// The port's whole state. The defaults are the state after power-on.
struct SioState {
    u8 sent = 0, received = 0xFF;
    u16 stat = STAT_AT_REST, mode = 0, ctrl = 0, baud = 0;
    u32 ack_visible_reads = 0; // number of further reads of STAT that show the acknowledge
    SioTransfer transfer = {};
    u32 bus_owner = OWNER_NONE, bus_bytes = 0;
    // An interrupt that is due after this many register accesses. Only old savestates contain one.
    bool access_countdown_active = false;
    u32 access_countdown = 0;

    i32 device = DEVICE_NONE;
    i32 selected_slot = 0;
    SioPadPort pads[2] = {};
    SioPadPacket packet = {};
    SioCardExchange card = {};
    u8 card_flags[2] = {CARD_IS_NEW, CARD_IS_NEW};

    // Savestates don't contain these members. Loading a savestate resets them.
    CardSeries card_reads = {CYCLES_PER_SECOND};
    // Allows pauses of three seconds, because some games load or pack data between two blocks.
    CardSeries card_writes = {3 * CYCLES_PER_SECOND};
    CardSeries card_writes_at_once = {CYCLES_PER_SECOND / 40}; // allows pauses slightly longer than a video frame
    std::map<u32, u32> latest_save[2];                         // checksums of the frames written in `card_writes`
    // Guest cycle at which a card without these frames replaced the card. 0 if that never happened.
    u64 card_exchanged_at[2] = {};

    i32 byte_sequence = 0;
    SioAckNote ack_note = {};
};
extern SioState g_sio;

struct SioAnswer {
    u8 byte;
    bool acknowledged; // set if the device wants another byte
};

// --- Controllers (pads.cpp) ---
void pad_end_packet();
SioAnswer pad_process_byte(u8 byte);
void pad_commit_type(SioPadPort& pad, u8 type);

// --- Memory cards (card.cpp) ---
SioAnswer card_start(int slot); // processes the byte that selects the card, 0x81
SioAnswer mc_process_byte(u8 byte);
void card_deselect();

// --- Records (trace.cpp) ---
extern SioStats g_sio_stats;
struct SioMoment {
    u8 card_step, device;
};
inline SioMoment sio_now() { return {u8(g_sio.card.step), u8(g_sio.device)}; }
void sio_trace_byte(u8 sent, SioAnswer answer, SioMoment before);
void sio_trace_irq(u32 i_stat_before);
void sio_trace_card_dropped(CardTransactionEnd end);
void sio_trace_data_write(u8 byte);
