// Finds the pictures that belong to a draw, in packs whose pictures are named by what they replace.
#include "textures/duck_pack.h"

#include <tuple>
#include <utility>

namespace {
constexpr u32 EXAMINATIONS_MAX = 4096;
constexpr u64 HASHED_BYTES_MAX = 4 << 20;
constexpr size_t FOUND_MAX = 256;
} // namespace

// The state of one search for a draw's pictures. A search is given up if it costs too much.
struct DuckTexturePack::Matching {
    const HdTextureDrawQuery& query;
    bool semi;
    VramRect sampled;
    VramRect palette; // invalid if the draw has no palette
    u64 palette_hash;
    // Encloses all words that the result depends on, except the palette.
    VramRect looked_at = sampled;
    std::vector<Part> parts = {};
    u64 hashed_bytes = 0;
    bool over_budget = false;

    // Returns the hash of `count` colors of the palette, starting at `begin`. Names contain this hash if the picture doesn't
    // use the whole palette.
    std::optional<u64> hash_of_colors(u32 begin, u32 count) const {
        if (query.mode == 2) return 0;
        if (!palette.valid()) return {};
        if (count == (query.mode ? 256 : 16)) return palette_hash;
        if (begin + count > u32(palette.width())) return {}; // the palette is cut off at VRAM's edge
        return duck_texture_hash_words_le(query.vram + palette.y0 * VRAM_W + palette.x0 + begin, count);
    }
    // Returns true if `is_wanted` accepts the palette's hash. Names contain the hash of the colors in use or, in many packs, of
    // the same number of colors from the palette's start.
    template <typename Wanted> bool has_palette(u8 first, u8 last, const Wanted& is_wanted) const {
        const u32 count = last - first + 1u;
        const std::optional<u64> in_use = hash_of_colors(first, count);
        if (in_use && is_wanted(*in_use)) return true;
        const std::optional<u64> from_first = first ? hash_of_colors(0, count) : std::nullopt;
        return from_first && is_wanted(*from_first);
    }
    bool palette_fits(const DuckTextureKey& k) const {
        return has_palette(k.palette_min, k.palette_max, [&](u64 hash) { return hash == k.palette_hash; });
    }
    // Rates how well a name fits the draw. If two pictures are for the same place, the one with the greater result is used.
    std::pair<bool, bool> precision(const DuckTextureKey& k) const {
        const bool by_colors_in_use = hash_of_colors(k.palette_min, k.palette_max - k.palette_min + 1u) == k.palette_hash;
        return {by_colors_in_use, k.semi_transparent == semi};
    }

    void add(u64 number, const Entry& entry, i32 x, i32 y, const VramRect* upload_texels) {
        const DuckTextureKey& k = entry.key;
        VramRect seen = vram_rect(x, y, k.width, k.height).clipped({query.u_min, query.v_min, query.u_max, query.v_max});
        if (upload_texels) seen = seen.clipped(*upload_texels);
        if (!seen.valid()) return;
        const Part part = {number, &entry, x, y, k.width, k.height, seen.x0, seen.y0, u32(seen.width()), u32(seen.height())};
        const auto identity = [](const Part& p) {
            const DuckTextureKey& key = p.from->key;
            return std::tuple(key.kind, key.texture_mode, key.source_hash, key.palette_min, key.palette_max, p.x, p.y, p.w, p.h,
                              p.clip_x, p.clip_y, p.clip_w, p.clip_h);
        };
        for (Part& known : parts) {
            if (identity(known) != identity(part)) continue;
            if (precision(k) > precision(known.from->key)) known = part;
            return;
        }
        if (parts.size() == FOUND_MAX)
            over_budget = true;
        else
            parts.push_back(part);
    }
};

u64 DuckTexturePack::hash_of(const VramRect& area, const u16* vram, u64* hashed_bytes) {
    const VramResults<u64>::Key key = {u64(area.x0) << 32 | u32(area.y0), u64(area.x1) << 32 | u32(area.y1)};
    if (const u64* known = hashes_.find(key)) return *known;
    *hashed_bytes += u64(area.width()) * u64(area.height()) * 2;
    const u64 hash = duck_texture_hash_rect(vram, area);
    hashes_.add(key, area, hash);
    return hash;
}

void DuckTexturePack::match_uploads(Matching& m) {
    const HdTextureDrawQuery& q = m.query;
    const i32 per_word = i32(q.texels_per_word());
    u32 examined = 0;
    uploads_.each_upload(m.sampled, [&](UploadTracker::Source& source, const UploadTracker::Piece& piece) {
        source.used = true;
        const auto known = upload_entries_[q.mode].find(source.hash);
        if (known == upload_entries_[q.mode].end()) return;
        // An upload may begin to the left of the texture page.
        const VramRect texels = vram_rect((piece.area.x0 - q.page_x) * per_word, piece.area.y0 - q.page_y,
                                          piece.area.width() * per_word, piece.area.height());
        for (u32 position : known->second) {
            const Entry& entry = entries_[position];
            const DuckTextureKey& k = entry.key;
            m.over_budget |= ++examined > EXAMINATIONS_MAX;
            if (m.over_budget) return;
            if (k.source_width != source.area.width() || k.source_height != source.area.height() || !m.palette_fits(k))
                continue;
            m.add(position + 1, entry, k.offset_x + (source.area.x0 - q.page_x) * per_word,
                  k.offset_y + source.area.y0 - q.page_y, &texels);
        }
    });
}

void DuckTexturePack::match_pages(Matching& m) {
    const HdTextureDrawQuery& q = m.query;
    // Give up early if the pack has no picture for this palette: while colors fade, each frame has a new palette.
    const auto& palettes = page_palettes_[q.mode];
    const bool quickly_known = palettes.size() < page_regions_[q.mode].size();
    if (quickly_known && std::ranges::none_of(palettes, [&](const auto& entry) {
            return m.has_palette(entry.first.first, entry.first.second,
                                 [&](u64 hash) { return entry.second.count(hash) != 0; });
        }))
        return;
    const u32 per_word = q.texels_per_word();
    const VramRect texels = {q.u_min, q.v_min, q.u_max, q.v_max};
    u32 examined = 0;
    for (const PageRegion& region : page_regions_[q.mode]) {
        if (m.over_budget) return;
        m.over_budget |= ++examined > EXAMINATIONS_MAX;
        const VramRect& t = region.texels;
        if (!t.overlaps(texels)) continue;
        const VramRect words = vram_rect(q.page_x + t.x0 / per_word, q.page_y + t.y0, t.width() / per_word, t.height());
        if (!ALL_VRAM.has(words)) continue; // the page extends beyond VRAM's right edge
        m.looked_at.add(words);
        const auto known = region.entries.find(hash_of(words, q.vram, &m.hashed_bytes));
        m.over_budget |= m.hashed_bytes > HASHED_BYTES_MAX;
        if (known == region.entries.end()) continue;
        for (u32 position : known->second)
            if (m.palette_fits(entries_[position].key)) m.add(position + 1, entries_[position], t.x0, t.y0, nullptr);
    }
}

// Sorts the parts in the order in which they are drawn, and removes those that can't be seen.
static void arrange(std::vector<DuckTexturePack::Part>& parts, const HdTextureDrawQuery& q) {
    using Part = DuckTexturePack::Part;
    // Pictures of pages are drawn below those of uploads, and large pictures below small ones.
    std::ranges::sort(
        parts, {}, [](const Part& p) { return std::tuple(!p.from->key.kind, -i64(p.w) * p.h, p.entry, p.clip_y, p.clip_x); });
    // A scrolling texture often matches in many parts. A part that covers the whole draw hides all parts below it.
    const auto hidden = std::find_if(parts.rbegin(), parts.rend(), [&](const Part& p) { return p.covers(q); });
    if (hidden != parts.rend()) parts.erase(parts.begin(), std::prev(hidden.base()));
}

DuckTexturePack::MatchResult DuckTexturePack::match_parts(const HdTextureDrawQuery& q, bool semi, std::vector<Part>* out) {
    out->clear();
    const std::optional<VramRect> sampled = duck_texture_query_area(q);
    if (!sampled) return NO_MATCH;
    if (search_.has_found()) track_found(q.vram);
    const VramRect palette = duck_texture_palette_area(q);
    const u64 palette_hash =
        palette.valid() ? duck_texture_hash_words_le(q.vram + palette.y0 * VRAM_W + palette.x0, palette.width()) : 0;
    // The key contains the palette's colors instead of its place, because palettes are uploaded again far more often than
    // textures.
    const u64 place = u64(q.page_x) | u64(q.page_y) << 10 | u64(q.mode) << 20 | u64(semi) << 22 | u64(palette.width()) << 23;
    const VramResults<Answer>::Key key = {place << 32 | u32(q.u_min) << 24 | u32(q.u_max) << 16 | u32(q.v_min) << 8 | q.v_max,
                                          palette_hash};
    if (const Answer* known = answers_.find(key)) {
        *out = known->parts;
        return known->result;
    }

    Matching m = {q, semi, *sampled, palette, palette_hash};
    match_uploads(m);
    match_pages(m);
    MatchResult result = m.parts.empty() ? NO_MATCH : MATCHED;
    if (search_due_ && result == NO_MATCH && !uploads_.has_upload(*sampled)) {
        search_due_ = false;
        search_.start(q.vram);
    }
    for (const Part& part : m.parts)
        if (part.from->duplicate) result = AMBIGUOUS;
    if (m.over_budget && !std::exchange(budget_noted_, true)) note("page candidate geometry/hash budget exceeded");
    if (m.over_budget || (result == MATCHED && m.parts.size() > PARTS_MAX)) result = FAILED;
    if (result != MATCHED) m.parts.clear();
    arrange(m.parts, q);
    *out = m.parts;
    // The result isn't kept if there was too much to hash. The next search gets further, because it already knows many hashes.
    if (m.hashed_bytes <= HASHED_BYTES_MAX) answers_.add(key, m.looked_at, {result, std::move(m.parts)});
    return result;
}

// --- The content of VRAM ---

bool DuckTexturePack::has_upload(u64 source_hash) const {
    return std::ranges::any_of(upload_entries_, [&](const auto& entries) { return entries.count(source_hash) != 0; });
}

bool DuckTexturePack::track_upload(u32 x, u32 y, u32 w, u32 h, const u16* vram) {
    const UploadTracker::Source* source = uploads_.add_upload(x, y, w, h, vram);
    if (source && has_upload(source->hash)) places_.remember(source->area);
    if (!options_.MaxHashCacheVRAMUsageMB && !std::exchange(snapshots_noted_, true))
        note("upload snapshot exceeds bounded authoring budget");
    return source != nullptr;
}

void DuckTexturePack::reset_tracking() {
    uploads_.reset();
    search_.stop();
    search_due_ = false;
}

void DuckTexturePack::restage(const u16* vram, const VramRect& replaced) {
    const bool all = replaced == ALL_VRAM;
    if (all)
        reset_tracking();
    else
        uploads_.written(u32(replaced.x0), u32(replaced.y0), u32(replaced.width()), u32(replaced.height()));
    const std::deque<VramRect> places = places_.all();
    for (const VramRect& area : places)
        if (area.overlaps(replaced)) track_known(area, vram);
    search_due_ |= all;
}

void DuckTexturePack::track_found(const u16* vram) {
    for (const VramRect& area : search_.take_found()) {
        // Skip areas to which the game has uploaded in the meantime. Smaller textures inside the area don't count, because the
        // search itself found them earlier.
        bool free = true;
        uploads_.each_upload(area, [&](const UploadTracker::Source& source, const UploadTracker::Piece&) {
            free &= area.has(source.area) && source.area != area;
        });
        if (free) track_known(area, vram);
    }
}

// Tracks the area as an upload if the pack has a replacement for it. The upload is marked as used, so that neighboring areas
// aren't joined to it as if they were strips of the same picture.
void DuckTexturePack::track_known(const VramRect& area, const u16* vram) {
    if (!has_upload(duck_texture_hash_rect(vram, area))) return;
    track_upload(area.x0, area.y0, area.width(), area.height(), vram);
    uploads_.each_upload(area, [](UploadTracker::Source& source, const UploadTracker::Piece&) { source.used = true; });
}

void DuckTexturePack::take_tracking(DuckTexturePack& old) {
    uploads_.take(old.uploads_);
    places_ = old.places_;
    std::swap(history_, old.history_);
}
