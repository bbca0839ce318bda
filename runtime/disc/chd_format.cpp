#include "runtime/disc/chd_format.h"

#include <array>

namespace {

using Tables = std::array<std::array<u16, 256>, 8>;

// Makes tables for processing eight bytes at a time. Row k is for a byte that is followed by k more bytes.
constexpr Tables make_tables() {
    Tables t{};
    for (u32 i = 0; i < 256; i++) {
        u32 value = i << 8;
        for (int bit = 0; bit < 8; bit++) value = value << 1 ^ (value & 0x8000 ? 0x1021 : 0);
        t[0][i] = static_cast<u16>(value);
    }
    for (size_t row = 1; row < 8; row++)
        for (size_t i = 0; i < 256; i++) t[row][i] = static_cast<u16>(t[row - 1][i] << 8 ^ t[0][t[row - 1][i] >> 8]);
    return t;
}

constexpr Tables s_tables = make_tables();

} // namespace

u16 chd_crc16(const u8* data, size_t length, u16 crc) {
    const Tables& t = s_tables;
    for (; length >= 8; data += 8, length -= 8)
        crc = t[7][data[0] ^ crc >> 8] ^ t[6][data[1] ^ (crc & 0xFF)] ^ t[5][data[2]] ^ t[4][data[3]] ^ t[3][data[4]] ^
              t[2][data[5]] ^ t[1][data[6]] ^ t[0][data[7]];
    for (; length > 0; data++, length--) crc = static_cast<u16>(crc << 8 ^ t[0][*data ^ crc >> 8]);
    return crc;
}
