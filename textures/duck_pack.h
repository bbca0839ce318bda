// A pack whose pictures are named by what they replace. A name contains the hash of an uploaded rectangle or of part of a
// texture page, the position of the picture in it, and the palette's hash. Such a pack also dumps the game's textures under
// these names.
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
    // A picture, and the part of a draw that it supplies. Coordinates are texels of the page.
    struct Part {
        u64 entry; // number of the entry, starting at 1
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

    // Opens the pack in a folder. Returns null on failure, with the reason in `error`. A folder that doesn't exist yet counts
    // as an empty pack.
    static std::unique_ptr<DuckTexturePack> open(const std::string& root, std::string* error);
    ~DuckTexturePack();

    // --- Its pictures ---
    const std::vector<Entry>& entries() const { return entries_; }
    const DuckTextureOptions& options() const { return options_; }
    size_t duplicates() const { return duplicate_count_; }
    const std::string& notes() const { return notes_; } // describes what was skipped
    size_t note_count() const { return note_count_; }
    // Returns all pictures that have a unique name. Their keys are entry numbers.
    std::vector<ImageCache::Picture> pictures() const;

    // --- The content of VRAM ---
    void invalidate(u32 x, u32 y, u32 w, u32 h) { uploads_.written(x, y, w, h); }
    bool track_upload(u32 x, u32 y, u32 w, u32 h, const u16* vram);
    void begin_copy(u32 sx, u32 sy, u32 dx, u32 dy, u32 w, u32 h) { uploads_.begin_copy(sx, sy, dx, dy, w, h); }
    void end_copy(const u16* vram) { uploads_.end_copy(vram); }
    void reset_tracking();
    // Called after an area of VRAM was replaced, for example by a loaded state. Finds the known textures that are there now.
    void restage(const u16* vram, const VramRect& replaced);
    // Takes over what an earlier session with the same folder has tracked.
    void take_tracking(DuckTexturePack& old);

    // --- Draws ---
    MatchResult match_parts(const HdTextureDrawQuery& query, bool semi, std::vector<Part>* parts);

    // --- Dumps ---
    // Records what a draw shows, so that it is dumped soon. Returns true if the draw showed something new.
    bool dump_draw(const HdTextureDrawQuery& query, bool semi);
    // Waits until all dumps are written.
    void flush_dumps();
    // Creates the folder for replacements. Artists copy dumps into it and paint over them.
    void make_picture_folder();
    // Returns why dumps were lost since the last call, or "" if none were. The lost textures can be dumped again afterwards.
    std::string take_dump_error();
    u64 dumps_queued() const { return dumps_queued_; }
    u64 pending_sources() const { return uploads_.due(); }

    ImageCache images;

private:
    struct PageRegion {
        VramRect texels;
        std::unordered_map<u64, std::vector<u32>> entries; // indexes into entries_, by source hash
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
    // Finds the pictures. Returns what went wrong, or "" if nothing did.
    std::string scan();
    bool has_upload(u64 source_hash) const;
    void track_found(const u16* vram);
    // Tracks the area as an upload if the pack has a replacement for it.
    void track_known(const VramRect& area, const u16* vram);

    u64 hash_of(const VramRect& area, const u16* vram, u64* hashed_bytes);
    void match_uploads(Matching& m);
    void match_pages(Matching& m);

    void dump_record(const UploadTracker::Source& source, const UploadTracker::PaletteRecord& record);

    std::string root_, notes_;
    std::string replacements_dir_, dumps_dir_;
    // Pictures for which neither their name nor config.yaml says what they replace.
    std::set<std::filesystem::path> unnamed_;
    size_t note_count_ = 0, duplicate_count_ = 0;
    bool budget_noted_ = false, snapshots_noted_ = false;
    DuckTextureOptions options_;
    std::vector<Entry> entries_;
    std::unordered_map<std::string, u32> names_;
    // The arrays have one element per texture mode.
    std::unordered_map<u64, std::vector<u32>> upload_entries_[3]; // indexes into entries_, by source hash
    std::vector<PageRegion> page_regions_[3];
    std::unordered_map<u64, u32> region_numbers_[3]; // indexes into page_regions_, by place in the page
    // Palette hashes of the pictures for pages, by the first and last color that the hash covers.
    std::map<std::pair<u8, u8>, std::unordered_set<u64>> page_palettes_[3];

    UploadTracker uploads_{options_, std::bind_front(&DuckTexturePack::dump_record, this)};
    UploadPlaces places_{4096, 4 * u64(VRAM_PIXELS)};
    TextureSearch search_;
    // Set if the search has to start as soon as a draw samples an area that no known upload covers.
    bool search_due_ = false;
    VramResults<u64> hashes_{uploads_.clock(), options_.MaxHashCacheEntries};
    VramResults<Answer> answers_{uploads_.clock(), 4096};

    // Names of the textures that were already dumped, oldest first.
    struct {
        std::unordered_set<std::string> names;
        std::deque<std::string> order;
    } history_;
    u64 dumps_queued_ = 0;
    u32 draws_ = 0;
    std::chrono::steady_clock::time_point next_checkpoint_ = std::chrono::steady_clock::now() + std::chrono::seconds(1);
    DumpWriter writer_;
};
