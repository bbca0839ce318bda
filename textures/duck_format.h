// The file format of packs whose pictures are named by what they replace: the names, the hashes in them, and the options in
// config.yaml.
#pragma once

#include "textures/vram_words.h"

#include <optional>
#include <string>

struct DuckTextureKey {
    u64 source_hash = 0, palette_hash = 0;   // `palette_hash` is 0 without a palette
    u16 source_width = 0, source_height = 0; // size of the upload or the page, in VRAM words
    u16 offset_x = 0, offset_y = 0;          // position of the replaced part, in texels
    u16 width = 0, height = 0;
    u8 kind = 0;             // 0: an upload, 1: a texture page
    u8 texture_mode = 0;     // 0: 16 colors, 1: 256, 2: 15-bit colors without a palette
    u8 semi_transparent = 0; // 1 if the picture is for semi-transparent draws
    u8 palette_min = 0, palette_max = 0;
    u32 texels_per_word() const { return 4u >> texture_mode; }
};
bool valid_key(const DuckTextureKey& key);
// Returns the file's name without its extension, or "" if the key isn't valid.
std::string duck_texture_stem(const DuckTextureKey& key);
std::optional<DuckTextureKey> duck_texture_parse_name(const std::string& name);
u64 duck_texture_hash_words_le(const u16* words, size_t count);
// Returns the hash of an area's words, row by row.
u64 duck_texture_hash_rect(const u16* vram, const VramRect& area);

// Return the areas of VRAM that a draw samples as its texture and as its palette. The result is empty if the draw has none, or
// if its coordinates are impossible.
std::optional<VramRect> duck_texture_query_area(const HdTextureDrawQuery& query);
VramRect duck_texture_palette_area(const HdTextureDrawQuery& query);

struct DuckTextureOptions {
    u16 MaxVRAMWriteSplits = 0, MaxVRAMWriteCoalesceWidth = 0, MaxVRAMWriteCoalesceHeight = 0;
    u16 DumpTextureWidthThreshold = 16, DumpTextureHeightThreshold = 16;
    u16 DumpVRAMWriteWidthThreshold = 128, DumpVRAMWriteHeightThreshold = 128;
    bool DumpTexturePages = false, DumpFullTexturePages = false;
    bool DumpTextureForceAlphaChannel = false, DumpVRAMWriteForceAlphaChannel = true, DumpC16Textures = false;
    bool ReducePaletteRange = true, ConvertCopiesToWrites = false, ReplacementScaleLinearFilter = false;
    u32 MaxHashCacheEntries = 4096;                                      // larger values count as 4096
    u32 MaxHashCacheVRAMUsageMB = 64, MaxReplacementCacheVRAMUsage = 64; // larger values count as 64
};
