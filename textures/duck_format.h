// The file format of packs whose pictures are named by what they replace: names, the hashes in them, and config.yaml's options.
#pragma once

#include "textures/vram_words.h"

#include <optional>
#include <string>

struct DuckTextureKey {
    u64 source_hash = 0, palette_hash = 0;   // palette_hash: 0 without a palette
    u16 source_width = 0, source_height = 0; // of the upload or the page, VRAM words
    u16 offset_x = 0, offset_y = 0;          // of the part that is replaced, texels
    u16 width = 0, height = 0;
    u8 kind = 0;             // 0 an upload, 1 a texture page
    u8 texture_mode = 0;     // 0: 16 colors, 1: 256, 2: 15-bit colors without a palette
    u8 semi_transparent = 0; // whether it is for semi-transparent draws
    u8 palette_min = 0, palette_max = 0;
    u32 texels_per_word() const { return 4u >> texture_mode; }
};
bool valid_key(const DuckTextureKey& key);
std::string duck_texture_stem(const DuckTextureKey& key); // the file's name without extension; empty for a bad key
std::optional<DuckTextureKey> duck_texture_parse_name(const std::string& name);
u64 duck_texture_hash_words_le(const u16* words, size_t count);
u64 duck_texture_hash_rect(const u16* vram, const VramRect& area); // rows one after the other

// The part of VRAM that a draw samples as its texture, and as its palette. Empty if there is none, or an impossible one.
std::optional<VramRect> duck_texture_query_area(const HdTextureDrawQuery& query);
VramRect duck_texture_palette_area(const HdTextureDrawQuery& query);

struct DuckTextureOptions {
    u16 MaxVRAMWriteSplits = 0, MaxVRAMWriteCoalesceWidth = 0, MaxVRAMWriteCoalesceHeight = 0;
    u16 DumpTextureWidthThreshold = 16, DumpTextureHeightThreshold = 16;
    u16 DumpVRAMWriteWidthThreshold = 128, DumpVRAMWriteHeightThreshold = 128;
    bool DumpTexturePages = false, DumpFullTexturePages = false;
    bool DumpTextureForceAlphaChannel = false, DumpVRAMWriteForceAlphaChannel = true, DumpC16Textures = false;
    bool ReducePaletteRange = true, ConvertCopiesToWrites = false, ReplacementScaleLinearFilter = false;
    u32 MaxHashCacheEntries = 4096;                                      // also the maximum
    u32 MaxHashCacheVRAMUsageMB = 64, MaxReplacementCacheVRAMUsage = 64; // capped at 64
};
