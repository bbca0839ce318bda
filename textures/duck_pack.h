// Packs whose pictures are named by what they replace: the hash of an uploaded rectangle or of part of a texture page, where in
// it the picture belongs, and the palette's hash. Such a pack also dumps the game's textures under these names.
#pragma once

#include "textures/dump_writer.h"
#include "textures/image_cache.h"
#include "textures/texture_search.h"
#include "textures/upload_places.h"
#include "textures/upload_tracker.h"

#include <chrono>
#include <filesystem>
#include <memory>
#include <set>
#include <unordered_set>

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
        bool covers(const HdTextureDrawQuery& q) const {
            return clip_x <= q.u_min && clip_y <= q.v_min && q.u_max < clip_x + i32(clip_w) && q.v_max < clip_y + i32(clip_h);
        }
    };
    enum MatchResult { FAILED = -1, NO_MATCH, MATCHED, AMBIGUOUS };
    static constexpr size_t PARTS_MAX = 64;

    // A folder that isn't there yet is an empty pack.
    static std::unique_ptr<DuckTexturePack> open(const std::string& root, std::string* error);
    ~DuckTexturePack();

    // --- Its pictures ---
    const std::vector<Entry>& entries() const { return entries_; }
    const DuckTextureOptions& options() const { return options_; }
    size_t duplicates() const { return duplicate_count_; }
    const std::string& notes() const { return notes_; } // about what was skipped
    size_t note_count() const { return note_count_; }
    std::vector<ImageCache::Picture> pictures() const; // keys are entry numbers

    // --- The content of VRAM ---
    void invalidate(u32 x, u32 y, u32 w, u32 h) { uploads_.written(x, y, w, h); }
    bool track_upload(u32 x, u32 y, u32 w, u32 h, const u16* vram);
    void begin_copy(u32 sx, u32 sy, u32 dx, u32 dy, u32 w, u32 h) { uploads_.begin_copy(sx, sy, dx, dy, w, h); }
    void end_copy(const u16* vram) { uploads_.end_copy(vram); }
    void reset_tracking();
    void restage(const u16* vram);            // after all of VRAM was replaced, as by a loaded state
    void take_tracking(DuckTexturePack& old); // takes over what an earlier session with the same folder has tracked

    // --- Draws ---
    MatchResult match_parts(const HdTextureDrawQuery& query, bool semi, std::vector<Part>* parts);

    // --- Dumps ---
    bool dump_draw(const HdTextureDrawQuery& query, bool semi); // returns whether the draw showed something new
    void flush_dumps();                                         // waits until everything is written
    void make_picture_folder();                                 // for copies of the dumps, which artists paint over
    std::string take_dump_error(); // why dumps were lost since the last call; "" if none were. They can be dumped again then
    u64 dumps_queued() const { return dumps_queued_; }
    u64 pending_sources() const { return uploads_.due(); }

    ImageCache images;

private:
    struct PageRegion {
        VramRect texels;
        std::unordered_map<u64, std::vector<u32>> entries; // by source hash
    };
    struct Answer {
        MatchResult result;
        std::vector<Part> parts;
    };
    struct Matching;

    void note(const std::string& text);
    void add_entry(const DuckTextureKey& key, const std::string& path);
    void read_config();
    void read_alias(const std::string& name, const std::string& target);
    std::string scan(); // returns what went wrong, or ""
    bool has_upload(u64 source_hash) const;
    void track_found(const u16* vram);
    void track_known(const VramRect& area, const u16* vram); // tracks the area as an upload if the pack replaces it

    u64 hash_of(const VramRect& area, const u16* vram, u64* hashed_bytes);
    void match_uploads(Matching& m);
    void match_pages(Matching& m);

    void dump_record(const UploadTracker::Source& source, const UploadTracker::PaletteRecord& record);

    std::string root_, notes_;
    std::string replacements_dir_, dumps_dir_;
    std::set<std::filesystem::path> unnamed_; // pictures for which neither their name nor config.yaml says what they replace
    size_t note_count_ = 0, duplicate_count_ = 0;
    bool budget_noted_ = false, snapshots_noted_ = false;
    DuckTextureOptions options_;
    std::vector<Entry> entries_;
    std::unordered_map<std::string, u32> names_;
    // For each texture mode:
    std::unordered_map<u64, std::vector<u32>> upload_entries_[3]; // by source hash
    std::vector<PageRegion> page_regions_[3];
    std::unordered_map<u64, u32> region_numbers_[3]; // by place in the page
    // For pictures of pages: the hashes of their palettes, by the first and last color that the hash covers.
    std::map<std::pair<u8, u8>, std::unordered_set<u64>> page_palettes_[3];

    UploadTracker uploads_{options_, std::bind_front(&DuckTexturePack::dump_record, this)};
    UploadPlaces places_{4096, 4 * u64(VRAM_PIXELS)};
    TextureSearch search_;
    bool search_due_ = false; // starts when a draw shows words that no known upload covers
    VramResults<u64> hashes_{uploads_.clock(), options_.MaxHashCacheEntries};
    VramResults<Answer> answers_{uploads_.clock(), 4096};

    struct { // what was dumped already, oldest first
        std::unordered_set<std::string> names;
        std::deque<std::string> order;
    } history_;
    u64 dumps_queued_ = 0;
    u32 draws_ = 0;
    std::chrono::steady_clock::time_point next_checkpoint_ = std::chrono::steady_clock::now() + std::chrono::seconds(1);
    DumpWriter writer_;
};
