// A pack whose pictures are named by hash: the CRC-32 of the texture's words as the game uploaded them, a dash, and the CRC-32
// of its palette, or "index" for any palette. To match draws with these names, the pack remembers what was uploaded where, and
// which parts of it are still in VRAM.
#pragma once

#include "textures/image_cache.h"
#include "textures/upload_places.h"
#include "textures/vram_cells.h"

#include <map>
#include <optional>
#include <unordered_set>

constexpr u32 ANY_PALETTE = 0xFFFFFFFF;

u32 hd_texture_crc32_words_le(const u16* words, size_t count);
// Returns the hash of a texture's palette, or 0 if the mode has none.
u32 hd_texture_hash_clut(const u16* vram, u32 x, u32 y, int mode);
// Parses a name such as "12AB-index". The upper half of the result is the texture's hash, the lower half the palette's.
std::optional<u64> hd_texture_parse_key(const std::string& text);

class HdTexturePack {
public:
    // A part of an upload that is still in VRAM.
    struct Fragment {
        VramRect at;
        u32 src_x, src_y; // position inside the upload
    };
    struct Upload {
        u32 hash;
        u32 width, height;
        std::vector<Fragment> fragments;
        VramRect bounds; // encloses all fragments that the upload had at first
    };
    using Uploads = std::map<u64, Upload>; // by serial number, oldest first
    struct Entry {
        std::string path, alias;
        bool ambiguous = false; // another file has the same name
    };
    struct Match {
        u64 key;
        const Entry* entry;
        u32 width, height, src_x, src_y; // the upload's size, and where in it the draw begins
    };
    enum MatchResult { NO_MATCH, MATCHED, AMBIGUOUS };

    static std::unique_ptr<HdTexturePack> open(const std::string& root, std::string* error);

    // --- Its pictures ---
    // Identifies the set of names, so that savestates recognize the pack.
    u32 identity() const { return identity_; }
    bool has_texture(u32 hash) const { return textures_.count(hash) != 0; }
    size_t replacements() const { return entries_.size() - ambiguous_; }
    size_t ambiguous() const { return ambiguous_; }
    std::vector<ImageCache::Picture> pictures() const;

    // --- The content of VRAM ---
    // Records an upload, and returns its hash.
    u32 track_upload(u32 x, u32 y, u32 w, u32 h, const u16* pixels);
    void invalidate(u32 x, u32 y, u32 w, u32 h);
    void reset_tracking();
    // Called after an area of VRAM was replaced, for example by a loaded state. Looks for the pack's textures there, but only in
    // places to which the game has uploaded such textures before.
    void restage(const u16* vram, const VramRect& replaced);
    int debug_uploads_at(u32 x, u32 y, std::string* json) const;
    MatchResult match(const HdTextureDrawQuery& query, Match* out) const;

    // Returns what was tracked, for savestates. The result is empty if there is too much to keep.
    std::vector<u8> save_tracking() const;
    bool load_tracking(const u8* data, size_t size);
    // Takes over what an earlier session with the same folder has tracked.
    void take_tracking(HdTexturePack& old);

    ImageCache images;

private:
    struct Tracking {
        u64 next_serial = 1;
        Uploads uploads;
    };
    static std::optional<Tracking> parse_tracking(const u8* data, size_t size);
    void rebuild_index();

    std::map<u64, Entry> entries_;
    std::unordered_set<u32> textures_;
    size_t ambiguous_ = 0;
    u32 identity_ = 0;
    Tracking tracking_;
    VramIndex index_; // finds uploads by their place
    UploadPlaces places_{256, VRAM_PIXELS};
};
