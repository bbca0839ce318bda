// Talks to pads and memory cards as a game would: byte by byte, through the serial port's registers.
#pragma once

#include "runtime/core/cycles.h"
#include "runtime/core/interrupts.h"
#include "tests/guest_rig.h"

#include <algorithm>
#include <vector>

namespace port {

enum : u32 { DATA = 0x1F801040, STAT = 0x1F801044, CTRL = 0x1F80104A };
enum : u32 { SELECTED = 0x1003, SECOND_PORT = 0x2000, ACKNOWLEDGE = 0x10 };
enum : u32 { LINE = 1 << IRQ_SIO };

using Bytes = std::vector<u8>;

inline u32 cycles_to_interrupt(u32 limit) {
    u32 cycles = 0;
    while (!(i_stat & LINE) && cycles < limit) psx_advance_cycles(1), cycles++;
    return cycles;
}

// The device's answers, and the number of the guest's bytes that it acknowledged before it gave up.
struct Talk {
    Bytes answers;
    size_t acknowledged = 0;
};

inline Talk exchange(const Bytes& sent, u32 port = 0) {
    enum { LONGER_THAN_ANY_ANSWER = 2000 };
    Talk talk;
    psx_write_half(CTRL, SELECTED | port * SECOND_PORT);
    for (u8 byte : sent) {
        i_stat = 0;
        psx_write_byte(DATA, byte);
        const bool acknowledged = cycles_to_interrupt(LONGER_THAN_ANY_ANSWER) < LONGER_THAN_ANY_ANSWER;
        talk.answers.push_back(u8(psx_read_byte(DATA)));
        if (!acknowledged) break;
        talk.acknowledged++;
        psx_write_half(CTRL, SELECTED | ACKNOWLEDGE | port * SECOND_PORT);
    }
    psx_write_half(CTRL, 0);
    return talk;
}

// Returns `size` bytes that start with `first` and end with `last`. The bytes in between are `fill`.
inline Bytes long_bytes(size_t size, const Bytes& first, u8 fill = 0, const Bytes& last = {}) {
    Bytes bytes(size, fill);
    std::copy(first.begin(), first.end(), bytes.begin());
    std::copy(last.begin(), last.end(), bytes.end() - ptrdiff_t(last.size()));
    return bytes;
}

inline Bytes read_command(u32 frame) { return long_bytes(140, {0x81, 'R', 0, 0, u8(frame >> 8), u8(frame)}); }

inline Bytes write_command(u32 frame, u8 fill, u8 checksum_error = 0) {
    const u8 checksum = u8(frame >> 8 ^ frame ^ checksum_error); // the 128 data bytes are equal, so they cancel out
    return long_bytes(138, {0x81, 'W', 0, 0, u8(frame >> 8), u8(frame)}, fill, {checksum, 0, 0, 0});
}

} // namespace port
