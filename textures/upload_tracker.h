// Tracks what a game has uploaded to VRAM, how much of it is still there, and how draws have used it.
#pragma once

#include "textures/duck_format.h"
#include "textures/vram_cells.h"

#include <functional>
#include <map>

class UploadTracker {
public:
    // The part of a source that draws have sampled with one palette.
    struct PaletteRecord {
        VramRect region; // relative to the source
        std::array<u16, 256> palette;
        u64 palette_hash;
        u16 palette_count, clut_x, clut_y;
        u8 mode;
        bool semi;
        // Number of calls of write_due() until the record is written, or 0 if it was written. Starts over if `region` or `semi`
        // changes.
        u8 calls_left;
        bool outgrown; // `region` or `semi` has changed since the record was written
    };
    struct Piece {
        VramRect area;
        u32 splits;
    };
    // A snapshot of VRAM's words: an upload, or a texture page as one palette shows it.
    struct Source {
        VramRect area;
        u64 hash;
        std::vector<u16> pixels;
        std::vector<Piece> pieces; // areas in which the upload's words are still in VRAM
        std::vector<PaletteRecord> records;
        bool is_page, used;
        u8 mode; // `mode` and `palette` are only set for pages
        VramRect palette;
    };

    // `write` is called for records that are due, or about to be dropped.
    UploadTracker(const DuckTextureOptions& options, std::function<void(const Source&, const PaletteRecord&)> write)
        : options_(options), write_(std::move(write)) {}

    const VramClock& clock() const { return clock_; }

    // --- What happens to VRAM ---
    // Called when an area of VRAM was written. The area may wrap around VRAM's edges.
    void written(u32 x, u32 y, u32 w, u32 h);
    const Source* add_upload(u32 x, u32 y, u32 w, u32 h, const u16* vram);
    void begin_copy(u32 sx, u32 sy, u32 dx, u32 dy, u32 w, u32 h);
    void end_copy(const u16* vram);
    void reset();
    // Takes over everything that another tracker has tracked.
    void take(UploadTracker& other);

    // --- What draws sample ---
    // Calls visit(source, piece) for each piece of an upload that overlaps the area.
    template <typename Visit> void each_upload(const VramRect& area, Visit visit) {
        for (u64 number : held_.index.under(std::array{area})) {
            Source& source = held_.sources.at(number);
            for (size_t i = 0; !source.is_page && i < source.pieces.size(); i++)
                if (source.pieces[i].area.overlaps(area)) visit(source, source.pieces[i]);
        }
    }
    // Returns true if an upload still covers any part of the area.
    bool has_upload(const VramRect& area) {
        bool found = false;
        each_upload(area, [&](const Source&, const Piece&) { found = true; });
        return found;
    }
    // Returns the texture page that the draw samples. The page is captured on first use. Returns null if that isn't possible.
    Source* page_of(const HdTextureDrawQuery& query);
    // Records what the draw shows. Returns true if it shows something new.
    bool record(Source& source, const VramRect& area, const HdTextureDrawQuery& query, bool semi);

    // Writes the records that have stopped growing. Draws may still show more of them later.
    void write_due();
    void write_all();
    void forget_records();
    // Returns the number of sources with records that have yet to be written.
    u64 due() const;

private:
    using Sources = std::map<u64, Source>; // oldest first
    struct Held {
        Sources sources;
        VramIndex index;
        u64 next_number = 1, snapshot_bytes = 0;
        size_t pieces = 0, records = 0;
    };
    // An upload that a copy within VRAM changes in part.
    struct CopyCarry {
        VramRect source;
        Piece piece;
    };

    u64 budget() const { return u64(std::min(options_.MaxHashCacheVRAMUsageMB, 64u)) << 20; }
    Source* capture(const VramRect& area, const u16* vram);
    void remove(Sources::iterator at);
    void finish_records(Source& source);
    void cut(const VramRect& area);

    const DuckTextureOptions& options_;
    std::function<void(const Source&, const PaletteRecord&)> write_;
    VramClock clock_;
    Held held_;
    std::optional<CopyCarry> carry_;
};
