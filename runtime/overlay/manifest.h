// The manifest beside each overlay library (NAME.ranges): which guest functions the library holds, and the guest code that
// each was made from. Text, one record per line, numbers in hexadecimal:
//
//     S 80000000                segment that the functions run in; must come first, KSEG0 when it is missing
//     P 1F3A00C2D19B7744        must be equal to what the library's overlay_pair_id returns
//     F 8003A000 25167F69       a function's entry, and the CRC-32 of the code below
//     R 8003A000 BC             a range of that code: start and length; up to 16 after each F
//     # psxtovel overlay library 54678 9BD01277       size and CRC-32 of the library's file; optional
#pragma once

#include "common/types.h"
#include "runtime/include/dispatch_tables.h"

#include <string>
#include <string_view>
#include <vector>

enum : u32 { MANIFEST_RANGES = 16, KSEG0 = 0x80000000 };

struct ManifestFunction {
    u32 entry, crc, range_count;
    PsxCodeRange ranges[MANIFEST_RANGES];
};

struct Manifest {
    std::vector<ManifestFunction> functions;
    u32 segment = KSEG0;
    bool has_pair = false;
    u64 pair_id = 0;
    bool has_file = false;
    u32 file_size = 0, file_crc = 0;
};

// Returns false if the file is missing or invalid.
bool parse_manifest(const std::string& path, Manifest& manifest);
bool parse_manifest_text(std::string_view text, Manifest& manifest);

// Returns whether the function's entry is in one of its ranges, and all ranges are within RAM and don't overlap.
bool man_structurally_valid(const ManifestFunction& function);

// Parses a library's file name, RRRRRRRR_QQQQQQQQ.so or RRRRRRRR_QQQQQQQQ_ZZZZZZZZ.so: the address of the code that it was made
// from, and a tag that distinguishes it from others.
int psx_overlay_cache_name_parse(const char* name, u32* region, u32* tag);
std::string manifest_path(const std::string& library);
// Returns whether the library's file exists and is undamaged. If not, `error` says what is wrong.
bool fits_manifest(const std::string& library, const Manifest& manifest, std::string& error);
