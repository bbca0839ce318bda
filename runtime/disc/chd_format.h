// The format of compressed disc images (CHD version 5), as shared by the reader and the writer. Numbers are big-endian.
#pragma once

#include "common/types.h"

constexpr u32 chd_tag(const char (&text)[5]) {
    return u32(u8(text[0])) << 24 | u32(u8(text[1])) << 16 | u32(u8(text[2])) << 8 | u8(text[3]);
}

constexpr u32 CHD_HEADER_SIZE = 124;
constexpr u32 CHD_MAP_HEADER_SIZE = 16;
constexpr u32 CHD_MAP_RECORD_SIZE = 12; // size of a hunk's record in the expanded map, which the map's checksum covers
constexpr u32 CHD_FRAME_SIZE = 2448;    // size of a sector, together with its subcode
constexpr u32 CHD_SUBCODE_SIZE = 96;
constexpr u32 CHD_MAX_HUNK_SIZE = 512 * 1024;
constexpr u64 CHD_MAX_LOGICAL_SIZE = u64(2) << 30;

// How a hunk is stored. The types 7 to 13 only occur in packed maps, as short forms of the others.
enum ChdHunkType : u8 {
    CHD_PACKED_0 = 0, // types 0 to 3 are packed with the codec of that slot
    CHD_PLAIN = 4,
    CHD_SAME_AS = 5,
    CHD_PARENT = 6,
    CHD_RUN_SHORT = 7,
    CHD_RUN_LONG = 8,
    CHD_SAME_AS_LAST = 9,
    CHD_SAME_AS_NEXT = 10,
    CHD_PARENT_SELF = 11,
    CHD_PARENT_LAST = 12,
    CHD_PARENT_NEXT = 13,
    CHD_ZERO = 255, // a hunk of zeros; only occurs in uncompressed images
};

// Returns the CRC-16/CCITT that protects hunks and maps.
u16 chd_crc16(const u8* data, size_t length, u16 crc = 0xFFFF);

inline u64 chd_get(const u8* p, int bytes) {
    u64 value = 0;
    for (int i = 0; i < bytes; i++) value = value << 8 | p[i];
    return value;
}

inline void chd_put(u8* p, int bytes, u64 value) {
    for (int i = bytes - 1; i >= 0; i--, value >>= 8) p[i] = static_cast<u8>(value);
}
