// Stores resident packs as files in the player's folder.
#pragma once

#include "runtime/mods/resident.h"

#include <filesystem>

inline constexpr u64 LARGEST_PACK = u64(1) << 30;

// Returns the path of a pack's file, or an empty path if there is no folder for packs.
std::filesystem::path resident_cache_file(const u8 key[32]);
bool load_resident_pack(const std::filesystem::path& file, const u8 key[32], u32 files, PSXResidentPack& pack);
bool save_resident_pack(const std::filesystem::path& file, const u8 key[32], const PSXResidentPack& pack, std::string* error);
void prune_resident_packs(const std::filesystem::path& current, u32 keep);
void index_resident_files(PSXResidentPack& pack);
