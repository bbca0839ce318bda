#include "runtime/disc/exe_file.h"

#include "common/bytes.h"
#include "runtime/include/console.h"

// Returns whether an area fits into RAM. RAM can be accessed through the cache, without it, and by bare physical addresses.
static bool fits(u32 address, u32 size, u32 ram_bytes) {
    const u32 segment = address >> 29, physical = physical_address(address);
    return (segment == 0 || segment == 4 || segment == 5) && physical < 0x800000 &&
           u64(physical % ram_bytes) + size <= ram_bytes;
}

const char* read_exe_header(std::span<const u8> file, u32 ram_bytes, ExeHeader& header) {
    if (file.size() < EXE_HEADER_BYTES || memcmp(file.data(), "PS-X EXE", 8)) return "not a PS-X EXE";
    const auto field = [&](u32 offset) { return load_le32(&file[offset]); };
    header = {field(0x10), field(0x14), field(0x18), field(0x1C), field(0x28), field(0x2C), 0};
    if (field(0x30)) header.stack = field(0x30) + field(0x34);
    if (header.size == 0 || (header.load_address & 3) || !fits(header.load_address, header.size, ram_bytes) ||
        (header.bss_size && !fits(header.bss, header.bss_size, ram_bytes)))
        return "the program doesn't fit in memory";
    if ((header.entry & 3) || !fits(header.entry, 4, ram_bytes)) return "the program's entry point is outside of memory";
    return nullptr;
}
