// PS-X EXE: the form in which programs for the console come, on discs and as files.
#pragma once

#include "common/types.h"

#include <span>

enum : u32 { EXE_HEADER_BYTES = 0x800 };

struct ExeHeader {
    u32 entry, gp;
    u32 load_address, size; // of what follows the header
    u32 bss, bss_size;      // to be filled with zeros
    u32 stack;              // 0: wherever the kernel has it
};

// Reads the header at the beginning of `file`. Null when the program fits into so much memory; else what is wrong.
const char* read_exe_header(std::span<const u8> file, u32 ram_bytes, ExeHeader& header);
