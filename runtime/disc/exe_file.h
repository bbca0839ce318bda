// PS-X EXE is the format of the console's programs, both on discs and as separate files.
#pragma once

#include "common/types.h"

#include <span>

enum : u32 { EXE_HEADER_BYTES = 0x800 };

struct ExeHeader {
    u32 entry, gp;
    u32 load_address, size; // load address and size of the data that follows the header
    u32 bss, bss_size;      // area to fill with zeros
    u32 stack;              // address of the stack; 0 means the kernel's default
};

// Reads the header at the beginning of `file`. Returns null if the program fits into `ram_bytes`. Otherwise, returns what is
// wrong.
const char* read_exe_header(std::span<const u8> file, u32 ram_bytes, ExeHeader& header);
