// What a resident pack consists of, and its file in the player's folder.
#pragma once

#include "runtime/include/plugin_resident.h"

#include <filesystem>
#include <string>
#include <vector>

struct PSXResidentPack {
    struct File {
        u32 sector, size, rounded; // `rounded`: the size rounded up to whole sectors
        u32 is_stock, blob;
    };
    struct Derived {
        u32 first, second;
        u8 key[16];
        u32 blob;
    };
    struct Blob {
        u64 offset;
        u32 size;
        u8 sha256[32];
    };
    std::vector<u8> payload;
    std::vector<File> files; // in the order of PSXResidentSpec::files
    std::vector<Derived> derived;
    std::vector<Blob> blobs;
    std::vector<u32> by_sector; // indexes of `files`, sorted by sector
    u32 modified = 0;           // number of files that differ from the original disc
};

inline constexpr u64 LARGEST_PACK = u64(1) << 30;

// Returns the path of a pack's file, or an empty path if there is no folder for packs.
std::filesystem::path resident_cache_file(const u8 key[32]);
bool load_resident_pack(const std::filesystem::path& file, const u8 key[32], u32 files, PSXResidentPack& pack);
bool save_resident_pack(const std::filesystem::path& file, const u8 key[32], const PSXResidentPack& pack, std::string* error);
void prune_resident_packs(const std::filesystem::path& current, u32 keep);
void index_resident_files(PSXResidentPack& pack);
