// Helpers for tests that use the CD-ROM drive as a game would: with registers, interrupts and guest time.
#pragma once

#include "runtime/core/cycles.h"
#include "runtime/core/interrupts.h"
#include "runtime/devices/cdrom/cdrom.h"
#include "tests/disc_rig.h"
#include "tests/guest_rig.h"

namespace drive {

enum Kind { NOTHING, DATA_READY, COMPLETE, ACKNOWLEDGED, DATA_END, FAILED };
enum Command : u8 {
    GET_STATUS = 0x01,
    SET_LOCATION,
    PLAY,
    READ = 0x06,
    MOTOR_ON,
    STOP,
    PAUSE,
    RESET,
    MUTE,
    UNMUTE,
    SET_FILTER,
    SET_MODE,
    GET_PARAMETERS,
    GET_DATA_LOCATION,
    GET_TRACK_LOCATION,
    GET_LAST_TRACK = 0x13,
    GET_TRACK_START,
    SEEK,
    SEEK_AUDIO,
    TEST = 0x19,
    GET_ID,
    READ_NO_RETRY,
    READ_CONTENTS = 0x1E
};
enum Mode : u8 { AUTO_PAUSE = 2, REPORT = 4, FILTER = 8, WHOLE_SECTOR = 0x20, SOUND = 0x40, DOUBLE_SPEED = 0x80 };
using Bytes = std::vector<u8>;

inline u8 get(int reg, int bank = 0) {
    psx_write_byte(0x1F801800, u8(bank));
    return psx_read_byte(0x1F801800 + u32(reg));
}
inline void set(int bank, int reg, u8 value) {
    psx_write_byte(0x1F801800, u8(bank));
    psx_write_byte(0x1F801800 + u32(reg), value);
}

inline int flag() { return get(3, 1) & 0x1F; }
inline bool line() { return i_stat >> IRQ_CDROM & 1; }
inline void acknowledge() {
    set(1, 3, 0x1F);
    i_stat = 0;
}

inline Bytes answer() {
    Bytes bytes;
    while (get(0) & 0x20) bytes.push_back(get(1));
    return bytes;
}

inline void send(u8 command, const Bytes& parameters = {}) {
    for (u8 parameter : parameters) set(0, 2, parameter);
    set(0, 1, command);
}

// Lets guest time pass until the condition holds, from one device event to the next. Returns the number of cycles that passed.
template <typename Condition> u64 wait(Condition condition) {
    enum { PATIENCE = 200000000 };
    const u64 start = psx_cycle_count;
    while (!condition()) {
        // After an access to their registers, the devices compute their next event again.
        psx_advance_cycles(0);
        const u64 event = g_psx_next_device_event;
        psx_advance_cycles(event > psx_cycle_count ? u32(event - psx_cycle_count) : 1);
        if (psx_cycle_count - start > PATIENCE) return ~0ull;
    }
    return psx_cycle_count - start;
}
inline u64 wait_for(Kind kind) {
    return wait([kind] { return flag() == kind; });
}

// An answer from the drive, and the number of cycles until its interrupt.
struct Said {
    int kind;
    Bytes answer;
    u64 cycles;
    bool operator==(const Said&) const = default;
};
inline std::ostream& operator<<(std::ostream& out, const Said& said) {
    out << "interrupt " << said.kind << " after " << said.cycles << ":" << std::hex;
    for (u8 byte : said.answer) out << ' ' << int(byte);
    return out << std::dec;
}
inline Said listen() {
    const u64 cycles = wait(line);
    const Said said = {flag(), answer(), cycles};
    acknowledge();
    return said;
}

// Sends a command and returns its first answer.
inline Bytes ask(u8 command, const Bytes& parameters = {}) {
    send(command, parameters);
    return listen().answer;
}

inline u8 bcd(u32 value) { return u8(value / 10 << 4 | value % 10); }
inline Bytes disc_time(u32 lba) {
    lba += 150;
    return {bcd(lba / 4500), bcd(lba / 75 % 60), bcd(lba % 75)};
}

// Starts a machine with the disc, or with an empty drive if there is no image.
inline void power_on(const std::string& image = "") {
    ::power_on();
    cdrom_init(image.c_str());
    i_mask = 0;
}

// Reads a sector's worth of data by DMA.
inline Bytes take_sector(u32 bytes = 2048) {
    constexpr u32 TO = 0x100000, CHANNEL = 0x1F8010B0;
    set(0, 3, 0x80);
    psx_write_word(0x1F8010F0, 0x08888888);
    psx_write_word(CHANNEL, TO);
    psx_write_word(CHANNEL + 4, 1 << 16 | bytes / 4);
    psx_write_word(CHANNEL + 8, 1 << 24 | 1 << 28);
    wait([] { return !(psx_read_word(CHANNEL + 8) >> 24 & 1); });
    set(0, 3, 0);
    return {memory_get_ram_ptr() + TO, memory_get_ram_ptr() + TO + bytes};
}

} // namespace drive
