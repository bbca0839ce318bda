#include "translator/image.h"

#include "common/bytes.h"
#include "common/text.h"
#include "platform/files.h"
#include "runtime/disc/exe_file.h"
#include "runtime/include/console.h"

#include <cstdlib>

namespace {

bool fail(std::string& error, const std::string& path, const char* what) {
    error = path + ": " + what;
    return false;
}

bool is_in_ram(u32 address, u64 size) {
    u32 segment = address >> 29;
    return (segment == 0 || segment == 4 || segment == 5) && physical_address(address) + size <= RAM_BYTES_MAX;
}

// The parts of the ROM, and where they run. Reset code copies the kernel, which comes first, and the shell to RAM.
const Region BIOS_REGIONS[][4] = {{{0x00000500, 0x46A0, OWN_KERNEL, true},
                                   {0x80030000, 0x13D44, 0x0A500, true},
                                   {0xBFC00000, 0x0A500, 0x00000, false},
                                   {0xBFC23000, 0x43000, 0x23000, false}},
                                  {{0x00000500, 0x08000, CONSOLE_KERNEL, true},
                                   {0x80030000, 0x2B000, 0x18000, true},
                                   {0xBFC00000, 0x10000, 0x00000, false},
                                   {0xBFC43000, 0x3D000, 0x43000, false}}};

} // namespace

const Region* Image::region_of(u32 address) const {
    for (const Region& region : regions)
        if (region.contains(address)) return &region;
    return nullptr;
}

u32 Image::word(u32 address) const {
    const Region* region = region_of(address);
    return load_le32(&bytes[region->offset + (address - region->start)]);
}

bool read_program(const std::string& path, Image& image, std::string& error) {
    if (read_file(path, image.bytes, EXE_HEADER_BYTES + RAM_BYTES_MAX, &error) != FileRead::ok) return false;
    const std::vector<u8>& file = image.bytes;
    ExeHeader header;
    if (const char* fault = read_exe_header(file, RAM_BYTES_MAX, header)) return fail(error, path, fault);
    u32 entry = header.entry, load = header.load_address, size = header.size;
    if (size > file.size() - EXE_HEADER_BYTES) return fail(error, path, "the program is truncated");
    image.kind = Image::PROGRAM;
    image.regions = {{load, size & ~3u, EXE_HEADER_BYTES, load < 0xA0000000}};
    if (!image.region_of(entry)) return fail(error, path, "the entry point is outside the program");
    image.entries.push_back(entry);
    return true;
}

bool read_bios(const std::string& path, u32 kernel, Image& image, std::string& error) {
    if (read_file(path, image.bytes, BIOS_ROM_BYTES, &error) != FileRead::ok) return false;
    if (image.bytes.size() != BIOS_ROM_BYTES) return fail(error, path, "a BIOS image has 524288 bytes");
    image.kind = Image::BIOS;
    image.entries = {0xBFC00000, 0x80030000};
    for (const auto& regions : BIOS_REGIONS)
        if (regions[0].offset == kernel) image.regions.assign(std::begin(regions), std::end(regions));
    return !image.regions.empty() || fail(error, path, "no known BIOS has its kernel at this offset");
}

bool is_overlay_at(u32 load_address, u64 size) {
    return size >= 4 && !(load_address & 3) && load_address >> 29 == 4 && is_in_ram(load_address, size);
}

bool read_overlay(const std::string& path, u32 load_address, Image& image, std::string& error) {
    if (read_file(path, image.bytes, RAM_BYTES_MAX, &error) != FileRead::ok) return false;
    u32 size = (u32)image.bytes.size() & ~3u;
    if (!is_overlay_at(load_address, size)) return fail(error, path, "the overlay doesn't fit in memory at its load address");
    image.kind = Image::OVERLAY;
    image.regions = {{load_address, size, 0, true}};
    return true;
}

bool read_seeds(const std::string& path, Image& image, std::string& error) {
    std::string text;
    if (read_text_file(path, text, 1 << 20, &error) != FileRead::ok) return false;
    for (size_t at = 0; at < text.size();) {
        size_t end = std::min(text.find('\n', at), text.size());
        std::string line = text.substr(at, end - at);
        at = end + 1;
        line = trimmed(line.substr(0, line.find('#')));
        if (line.empty()) continue;
        char* rest;
        u32 address = (u32)strtoul(line.c_str(), &rest, 16);
        if (*rest || (address & 3) || !image.region_of(address))
            return fail(error, path, ("not a code address: " + line).c_str());
        image.entries.push_back(address);
    }
    return true;
}
