// The guest software to translate: its bytes, and the addresses at which they run.
#pragma once

#include "common/types.h"
#include <string>
#include <vector>

// A part of the image that runs at the address `start`. Parts that the BIOS copies to RAM are regions of their own.
struct Region {
    u32 start, size;
    u32 offset; // offset in the image
    bool is_cached;

    bool contains(u32 address) const { return address - start < size; }
};

struct Image {
    enum Kind { PROGRAM, BIOS, OVERLAY } kind = PROGRAM;
    std::vector<u8> bytes;
    std::vector<Region> regions;
    std::vector<u32> entries;  // addresses where code is known to begin
    std::vector<u32> executed; // addresses of instructions that were seen to run

    const Region* region_of(u32 address) const;
    // Returns the word at an address, which must be in a region.
    u32 word(u32 address) const;
};

// Each of these functions returns false and sets `error` if the file isn't valid.
bool read_program(const std::string& path, Image& image, std::string& error);
// Values for `kernel`: the offset in the image of the kernel that the BIOS copies to RAM.
enum : u32 { OWN_KERNEL = 0x1E4D4, CONSOLE_KERNEL = 0x10000 };
bool read_bios(const std::string& path, u32 kernel, Image& image, std::string& error);
bool read_overlay(const std::string& path, u32 load_address, Image& image, std::string& error);
// Returns true if an overlay of that size can run at the address.
bool is_overlay_at(u32 load_address, u64 size);
// Reads further entries from a file with one hexadecimal address per line. # starts a comment.
bool read_seeds(const std::string& path, Image& image, std::string& error);
