// The map of a compressed disc image: where each hunk is, and how it is stored.
#pragma once

#include "common/types.h"

#include <optional>
#include <span>
#include <vector>

struct ChdHunk {
    u64 offset; // position in the file
    u32 length;
    u16 crc;
    // How the hunk is stored: a codec slot, CHD_PLAIN or CHD_ZERO. References to other hunks are already resolved.
    u8 type;
};

struct ChdMapShape {
    u32 hunk_size;
    u32 hunk_count;
    u64 file_size;
    u8 known_slots; // bit s is set if codec slot s can be unpacked
};

// Unpacks a compressed map. `packed` is the map's header, followed by its bit stream. Returns the checksum that the header
// should contain, or nothing if anything else in the map is invalid.
std::optional<u16> chd_unpack_map(std::span<const u8> packed, const ChdMapShape& shape, std::vector<ChdHunk>& hunks);
