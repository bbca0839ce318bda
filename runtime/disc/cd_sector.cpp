#include "runtime/disc/cd_sector.h"

#include <array>
#include <cstring>

const u8 CD_SYNC[12] = {0, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 0};

namespace {

constexpr size_t CODED = 12; // offset of the header, where the area for the parity begins
constexpr size_t P_PARITY = 2076, P_COLUMNS = 86, P_ROWS = 24;
constexpr size_t Q_PARITY = 2248, Q_COLUMNS = 52, Q_ROWS = 43;
constexpr size_t Q_AREA = 2236; // size of the area that Q covers: the data and the P parity

// Multiplies by 2 in GF(256) modulo 0x11D.
constexpr u8 twice(u8 x) { return static_cast<u8>(x << 1 ^ (x & 0x80 ? 0x1D : 0)); }

// Makes a table for division by 3, which undoes x -> x ^ twice(x).
constexpr std::array<u8, 256> make_third() {
    std::array<u8, 256> table{};
    for (int x = 0; x < 256; x++) table[x ^ twice(static_cast<u8>(x))] = static_cast<u8>(x);
    return table;
}
constexpr std::array<u8, 256> s_third = make_third();

constexpr std::array<u32, 256> make_edc_table() {
    std::array<u32, 256> table{};
    for (u32 i = 0; i < 256; i++) {
        u32 value = i;
        for (int bit = 0; bit < 8; bit++) value = value >> 1 ^ (value & 1 ? 0xD8018001u : 0);
        table[i] = value;
    }
    return table;
}
constexpr std::array<u32, 256> s_edc = make_edc_table();

// Writes one pair of parity bytes for every column of bytes. This processes whole rows at a time, so that the compiler can use
// vectors.
template <size_t ROWS, size_t COLUMNS> void write_parity(const u8* data, u8* parity) {
    u8 a[COLUMNS] = {}, b[COLUMNS] = {};
    for (size_t row = 0; row < ROWS; row++) {
        for (size_t c = 0; c < COLUMNS; c++) {
            const u8 value = data[row * COLUMNS + c];
            a[c] = twice(a[c] ^ value);
            b[c] ^= value;
        }
    }
    for (size_t c = 0; c < COLUMNS; c++) {
        a[c] = s_third[twice(a[c]) ^ b[c]];
        parity[c] = a[c];
        parity[COLUMNS + c] = b[c] ^ a[c];
    }
}

u8 bcd(u32 value) { return static_cast<u8>(value / 10 % 10 << 4 | value % 10); }

} // namespace

void cd_write_header(u8* sector, u32 lba, u8 mode) {
    const u32 time = lba + 150;
    std::memcpy(sector, CD_SYNC, sizeof CD_SYNC);
    sector[12] = bcd(time / (60 * 75));
    sector[13] = bcd(time / 75 % 60);
    sector[14] = bcd(time % 75);
    sector[15] = mode;
}

u32 cd_edc(const u8* data, size_t length) {
    u32 edc = 0;
    for (size_t i = 0; i < length; i++) edc = edc >> 8 ^ s_edc[(edc ^ data[i]) & 0xFF];
    return edc;
}

void cd_write_parity(u8* sector) {
    u8 coded[Q_AREA];
    std::memcpy(coded, sector + CODED, P_ROWS * P_COLUMNS);
    // In mode 2, the header counts as zeros, so that a sector can move without new parity.
    if (sector[15] == 2) std::memset(coded, 0, 4);
    write_parity<P_ROWS, P_COLUMNS>(coded, sector + P_PARITY);
    std::memcpy(coded + P_ROWS * P_COLUMNS, sector + P_PARITY, 2 * P_COLUMNS);

    // Q parity runs diagonally over pairs of bytes. Once the pairs are rearranged into columns, Q is computed like P.
    u8 straight[Q_ROWS * Q_COLUMNS];
    for (size_t pair = 0; pair < Q_COLUMNS / 2; pair++) {
        size_t at = 2 * 43 * pair;
        for (size_t row = 0; row < Q_ROWS; row++) {
            std::memcpy(straight + row * Q_COLUMNS + 2 * pair, coded + at, 2);
            at += 88;
            if (at >= Q_AREA) at -= Q_AREA;
        }
    }
    write_parity<Q_ROWS, Q_COLUMNS>(straight, sector + Q_PARITY);
}
