// Packs whose pictures are named by what they replace: the hash of an uploaded rectangle or of part of a texture page, the
// palette's hash, and where in it the picture belongs. Such a pack also writes the game's textures out under these names.
#pragma once

#include "textures/dump_writer.h"
#include "textures/image_cache.h"
#include "textures/vram_rect.h"

#include <array>
#include <chrono>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <unordered_set>

struct DuckTextureKey {
    u64 source_hash = 0, palette_hash = 0;    // no palette hash with all colours
    u16 source_width = 0, source_height = 0;  // of the upload or the page, VRAM words
    u16 offset_x = 0, offset_y = 0;           // of the part that is replaced, texels
    u16 width = 0, height = 0;
    u8 kind = 0;             // 0 an upload, 1 a texture page
    u8 texture_mode = 0;     // 0: 16 colours, 1: 256, 2: all
    u8 semi_transparent = 0; // for draws that let through
    u8 palette_min = 0, palette_max = 0;
    u32 texels_per_word() const { return 4u >> texture_mode; }
};
bool valid_key(const DuckTextureKey& key);
std::string duck_texture_stem(const DuckTextureKey& key); // the file's name without extension; empty for a bad key
std::optional<DuckTextureKey> duck_texture_parse_name(const std::string& name);
u64 duck_texture_hash_words_le(const u16* words, size_t count);
u64 duck_texture_hash_rect(const u16* vram, const VramArea& area);      // rows one after the other
std::optional<VramArea> duck_texture_query_area(const HdTextureDrawQuery& query); // words that a draw samples

struct DuckTextureOptions {
    u16 MaxVRAMWriteSplits = 0, MaxVRAMWriteCoalesceWidth = 0, MaxVRAMWriteCoalesceHeight = 0;
    u16 DumpTextureWidthThreshold = 16, DumpTextureHeightThreshold = 16;
    u16 DumpVRAMWriteWidthThreshold = 128, DumpVRAMWriteHeightThreshold = 128;
    bool DumpTexturePages = false, DumpFullTexturePages = false;
    bool DumpTextureForceAlphaChannel = false, DumpVRAMWriteForceAlphaChannel = true, DumpC16Textures = false;
    bool ReducePaletteRange = true, ConvertCopiesToWrites = false, ReplacementScaleLinearFilter = false;
    u32 MaxHashCacheEntries = 256;                                       // capped at 4096
    u32 MaxHashCacheVRAMUsageMB = 64, MaxReplacementCacheVRAMUsage = 64; // capped at 64
};

class DuckTexturePack {
public:
    struct Entry {
        DuckTextureKey key;
        std::string path;
        bool duplicate = false; // another file has the same name
    };
    // A picture and the part of a draw that it supplies, in texels of the page.
    struct Part {
        u64 entry; // number of the entry, from 1
        const Entry* from;
        i32 x, y;
        u32 w, h;
        i32 clip_x, clip_y;
        u32 clip_w, clip_h;
    };
    enum MatchResult { FAILED = -1, NO_MATCH, MATCHED, AMBIGUOUS };
    static constexpr size_t PARTS_MAX = 64;

    // A folder that isn't there yet is an empty pack.
    static std::unique_ptr<DuckTexturePack> open(const std::string& root, std::string* error);
    ~DuckTexturePack();

    // --- What is in it ---
    const std::vector<Entry>& entries() const { return entries_; }
    const DuckTextureOptions& options() const { return options_; }
    size_t duplicates() const { return duplicate_count_; }
    std::string diagnostic() const;
    size_t note_count() const { return note_count_; }
    std::vector<ImageCache::Picture> pictures() const; // keys are entry numbers

    // --- What lies in VRAM ---
    void invalidate(u32 x, u32 y, u32 w, u32 h);
    bool track_upload(u32 x, u32 y, u32 w, u32 h, const u16* vram);
    bool begin_copy(u32 sx, u32 sy, u32 dx, u32 dy, u32 w, u32 h);
    bool end_copy(const u16* vram);
    void reset_tracking();
    bool copy_tracking(DuckTexturePack& from); // the same folder, opened anew

    // --- Draws ---
    MatchResult match_parts(const HdTextureDrawQuery& query, bool semi, std::vector<Part>* parts);

    // --- Dumps: 1 something new was seen, 0 nothing, -1 failed ---
    int dump_draw(const HdTextureDrawQuery& query, bool semi, std::string* error);
    bool flush_dumps(std::string* error); // waits until all is written
    u64 dumps_queued() const { return dumps_queued_; }
    u64 pending_sources() const;

    ImageCache images;

private:
    // How draws sampled a source.
    struct PaletteRecord {
        VramArea region; // inside the source
        std::array<u16, 256> palette;
        u64 palette_hash;
        u16 palette_count, clut_x, clut_y;
        u8 mode;
        bool semi;
    };
    // VRAM's words as they once were.
    struct Source {
        VramArea area;
        u64 hash;
        std::vector<u16> pixels;
        std::vector<PaletteRecord> records;
        bool is_page, used, dirty;
    };
    using SharedSource = std::shared_ptr<Source>;
    struct Upload {
        SharedSource source;
        VramArea area; // where it is still whole
        u32 splits;
    };
    struct PageSource {
        SharedSource source;
        u8 mode;
        u16 clut_x, clut_y;
    };
    struct CopyCarry {
        VramArea source, upload;
        u32 splits;
    };
    struct PageRegion {
        VramArea texels;
        std::multimap<u64, u32> entries; // by source hash
    };
    struct RectHash {
        VramArea area;
        u64 hash;
    };
    struct CachedMatch {
        HdTextureDrawQuery query;
        bool semi;
        MatchResult result;
        std::vector<Part> parts;
    };
    struct History { // what was dumped already
        std::unordered_set<std::string> names;
        std::deque<std::string> order;
    };
    struct Matching;

    void note(const std::string& text);
    void add_entry(const DuckTextureKey& key, const std::string& path);
    void read_config();
    void read_alias(const std::string& name, const std::string& target);
    std::string scan(); // what went wrong

    SharedSource capture_source(const VramArea& area, const u16* vram, bool is_page);
    void forget_source(const SharedSource& source);
    void retire_unused();
    bool touches_anything(const VramArea& area) const;
    bool cut_tracking(const VramArea& area);
    bool record_usage(Source& source, const VramArea& area, const HdTextureDrawQuery& query, bool semi);
    bool make_room_for_record();

    bool palette_fits(const DuckTextureKey& key, const HdTextureDrawQuery& query) const;
    u64 hash_of(const VramArea& area, const u16* vram, u64* hashed_bytes);

    bool finalize_source(Source& source, bool keep);
    bool dump_record(const Source& source, const PaletteRecord& record);
    bool checkpoint();

    std::string root_, notes_, error_;
    std::string replacements_dir_, dumps_dir_;
    size_t note_count_ = 0, duplicate_count_ = 0;
    bool budget_noted_ = false;
    DuckTextureOptions options_;
    std::vector<Entry> entries_;
    std::map<std::string, u32> names_;
    std::multimap<u64, u32> upload_index_[3]; // by source hash, for each texture mode
    std::map<u64, PageRegion> page_index_[3]; // by place in the page

    std::vector<Upload> uploads_;
    std::vector<PageSource> page_sources_;
    std::deque<SharedSource> sources_; // oldest first
    std::vector<CopyCarry> carries_;
    bool copy_pending_ = false;
    u64 snapshot_bytes_ = 0, usage_records_ = 0;

    std::deque<RectHash> hash_cache_;
    std::deque<CachedMatch> match_cache_;

    std::shared_ptr<History> history_ = std::make_shared<History>();
    u64 dumps_queued_ = 0;
    u32 draws_ = 0;
    std::chrono::steady_clock::time_point next_checkpoint_ = std::chrono::steady_clock::now() + std::chrono::seconds(1);
    DumpWriter writer_;
};
