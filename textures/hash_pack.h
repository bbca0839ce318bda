// Packs whose pictures are named by hash: CRC-32 of the texture's words as the game uploaded them, a dash, and the CRC-32 of its
// palette, or "index" for any. So the pack remembers what was uploaded where, and which parts of it are still there.
#pragma once

#include "textures/image_cache.h"
#include "textures/upload_places.h"
#include "textures/vram_cells.h"

#include <map>
#include <optional>
#include <unordered_set>

constexpr u32 ANY_PALETTE = 0xFFFFFFFF;

u32 hd_texture_crc32_words_le(const u16* words, size_t count);
u32 hd_texture_hash_clut(const u16* vram, u32 x, u32 y, int mode); // 0 without a palette
std::optional<u64> hd_texture_parse_key(const std::string& text);  // "12AB-index": texture in the high half, palette in the low

class HdTexturePack {
public:
    // An upload, and the parts of it that are still in VRAM.
    struct Fragment {
        VramRect at;
        u32 src_x, src_y; // inside the upload
    };
    struct Upload {
        u32 hash;
        u32 width, height;
        std::vector<Fragment> fragments;
        VramRect bounds; // around all fragments, as first uploaded
    };
    using Uploads = std::map<u64, Upload>; // by serial: oldest first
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
    u32 identity() const { return identity_; } // of the set of names
    bool has_texture(u32 hash) const { return textures_.count(hash) != 0; }
    size_t replacements() const { return entries_.size() - ambiguous_; }
    size_t ambiguous() const { return ambiguous_; }
    std::vector<ImageCache::Picture> pictures() const;

    // --- The content of VRAM ---
    u32 track_upload(u32 x, u32 y, u32 w, u32 h, const u16* pixels); // the upload's hash
    void invalidate(u32 x, u32 y, u32 w, u32 h);
    void reset_tracking();
    void restage(const u16* vram); // after all of VRAM was replaced, as by a loaded state
    int debug_uploads_at(u32 x, u32 y, std::string* json) const;
    MatchResult match(const HdTextureDrawQuery& query, Match* out) const;

    std::vector<u8> save_tracking() const; // empty: too much to keep
    bool load_tracking(const u8* data, size_t size);
    void take_tracking(HdTexturePack& old); // takes over what an earlier session with the same folder has tracked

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
    VramIndex index_; // of the uploads
    UploadPlaces places_{256, VRAM_PIXELS};
};
