// The guest software to translate: its bytes, and where they run.
#pragma once

#include "common/types.h"
#include <string>
#include <vector>

// Bytes that run at `start`. The BIOS copies parts of itself to RAM; they are regions of their own.
struct Region {
    u32 start, size;
    u32 offset; // in the image
    bool is_cached;

    bool contains(u32 address) const { return address - start < size; }
};

struct Image {
    enum Kind { PROGRAM, BIOS, OVERLAY } kind = PROGRAM;
    std::vector<u8> bytes;
    std::vector<Region> regions;
    std::vector<u32> entries;  // where code is known to begin
    std::vector<u32> executed; // instructions that were seen to run

    const Region* region_of(u32 address) const;
    // Only for addresses in a region.
    u32 word(u32 address) const;
};

// Each returns false and sets `error` if the file isn't valid.
bool read_program(const std::string& path, Image& image, std::string& error);
// `kernel` is where the image keeps the kernel that it copies to RAM.
enum : u32 { OWN_KERNEL = 0x1E4D4, CONSOLE_KERNEL = 0x10000 };
bool read_bios(const std::string& path, u32 kernel, Image& image, std::string& error);
bool read_overlay(const std::string& path, u32 load_address, Image& image, std::string& error);
bool is_overlay_at(u32 load_address, u64 size); // whether an overlay of that size can run there
// Reads hexadecimal addresses, one per line, as further entries; # starts a comment.
bool read_seeds(const std::string& path, Image& image, std::string& error);
