// Packs named by what they replace: what the game put where in VRAM, how much of it is still there, and how draws used it.
#include "textures/duck_pack.h"

#include <cstring>
#include <unordered_map>

namespace {
constexpr size_t SOURCES_MAX = 8192, UPLOADS_MAX = 8192, RECORDS_MAX = 8192;

u32 palette_words(int mode, u32 clut_x) { return mode > 1 ? 0 : std::min(mode ? 256u : 16u, TEXTURE_VRAM_W - clut_x); }
VramArea palette_area(int mode, u32 clut_x, u32 clut_y) { return {clut_x, clut_y, palette_words(mode, clut_x), 1}; }
VramArea page_area(const HdTextureDrawQuery& q) { return {q.page_x, q.page_y, 256 / q.texels_per_word(), 256}; }

bool reads(const HdTextureDrawQuery& q, const VramArea& area) {
    return page_area(q).meets(area) || (q.mode < 2 && palette_area(q.mode, q.clut_x, q.clut_y).meets(area));
}
} // namespace

// --- Sources ---

void DuckTexturePack::forget_source(const SharedSource& source) {
    snapshot_bytes_ -= source->pixels.size() * 2;
    std::erase(sources_, source);
}

DuckTexturePack::SharedSource DuckTexturePack::capture_source(const VramArea& area, const u16* vram, bool is_page) {
    const u64 bytes = u64(area.w) * area.h * 2, budget = u64(std::min(options_.MaxHashCacheVRAMUsageMB, 64u)) << 20;
    if (bytes > budget) {
        error_ = "upload snapshot exceeds bounded authoring budget";
        return nullptr;
    }
    while (snapshot_bytes_ + bytes > budget || uploads_.size() >= UPLOADS_MAX || sources_.size() >= SOURCES_MAX) {
        if (sources_.empty()) return nullptr;
        const SharedSource oldest = sources_.front();
        if (!finalize_source(*oldest, false)) return nullptr;
        std::erase_if(uploads_, [&](const Upload& u) { return u.source == oldest; });
        std::erase_if(page_sources_, [&](const PageSource& p) { return p.source == oldest; });
        forget_source(oldest);
        match_cache_.clear();
    }
    auto source = std::make_shared<Source>();
    source->area = area;
    source->is_page = is_page;
    source->pixels.reserve(bytes / 2);
    for (u32 y = area.y; y < area.bottom(); y++) {
        const u16* row = vram + y * TEXTURE_VRAM_W + area.x;
        source->pixels.insert(source->pixels.end(), row, row + area.w);
    }
    source->hash = duck_texture_hash_words_le(source->pixels.data(), source->pixels.size());
    snapshot_bytes_ += bytes;
    sources_.push_back(source);
    return source;
}

void DuckTexturePack::retire_unused() {
    std::unordered_set<const Source*> needed;
    for (const Upload& u : uploads_) needed.insert(u.source.get());
    for (const PageSource& p : page_sources_) needed.insert(p.source.get());
    for (const SharedSource& source : std::deque<SharedSource>(sources_)) {
        if (needed.count(source.get())) continue;
        if (finalize_source(*source, false))
            forget_source(source);
        else if (error_.empty())
            error_ = "texture dump could not be finalized";
    }
}

// --- Uploads ---

bool DuckTexturePack::track_upload(u32 x, u32 y, u32 w, u32 h, const u16* vram) {
    invalidate(x, y, w, h);
    VramArea area = {x, y, w, h};
    if (!vram || area.empty() || area.right() > TEXTURE_VRAM_W || area.bottom() > TEXTURE_VRAM_H) return false;
    // Pictures that come in strips count as one, until someone draws from them.
    if (!uploads_.empty() && !uploads_.back().splits && !uploads_.back().source->used) {
        const VramArea last = uploads_.back().source->area;
        const bool beside = w <= options_.MaxVRAMWriteCoalesceWidth && y == last.y && h == last.h && x == last.right();
        const bool below = h <= options_.MaxVRAMWriteCoalesceHeight && x == last.x && w == last.w && y == last.bottom();
        if (beside || below) {
            uploads_.pop_back();
            retire_unused();
            area = area.with(last);
        }
    }
    SharedSource source = capture_source(area, vram, false);
    match_cache_.clear();
    if (source) uploads_.push_back({source, area, 0});
    return source != nullptr;
}

// --- Writes ---

bool DuckTexturePack::touches_anything(const VramArea& area) const {
    for (const Upload& u : uploads_)
        if (u.area.meets(area)) return true;
    for (const PageSource& p : page_sources_) {
        if (p.source->area.meets(area)) return true;
        if (p.mode < 2 && palette_area(p.mode, p.clut_x, p.clut_y).meets(area)) return true;
    }
    for (const RectHash& r : hash_cache_)
        if (r.area.meets(area)) return true;
    for (const CachedMatch& m : match_cache_)
        if (reads(m.query, area)) return true;
    return false;
}

// Whether a source may have lost its last place.
bool DuckTexturePack::cut_tracking(const VramArea& area) {
    bool changed = false;
    std::vector<Upload> kept;
    for (Upload& u : uploads_) {
        if (!u.area.meets(area)) {
            kept.push_back(std::move(u));
            continue;
        }
        changed = true;
        if (u.splits >= options_.MaxVRAMWriteSplits || kept.size() + 4 > UPLOADS_MAX) continue;
        for (const VramArea& piece : vram_remains(u.area, area)) kept.push_back({u.source, piece, u.splits + 1});
    }
    uploads_ = std::move(kept);
    changed |= std::erase_if(page_sources_, [&](const PageSource& p) {
        return p.source->area.meets(area) || (p.mode < 2 && palette_area(p.mode, p.clut_x, p.clut_y).meets(area));
    }) > 0;
    std::erase_if(hash_cache_, [&](const RectHash& r) { return r.area.meets(area); });
    std::erase_if(match_cache_, [&](const CachedMatch& m) { return reads(m.query, area); });
    return changed;
}

void DuckTexturePack::invalidate(u32 x, u32 y, u32 w, u32 h) {
    if (!w || !h) return;
    if (w > TEXTURE_VRAM_W || h > TEXTURE_VRAM_H) return reset_tracking();
    bool changed = false;
    for (const VramArea& piece : vram_pieces(x, y, w, h))
        if (touches_anything(piece)) changed |= cut_tracking(piece);
    if (changed) retire_unused();
}

void DuckTexturePack::reset_tracking() {
    const bool written = flush_dumps(nullptr);
    uploads_.clear();
    page_sources_.clear();
    carries_.clear();
    copy_pending_ = false;
    hash_cache_.clear();
    match_cache_.clear();
    if (!written) return;
    sources_.clear();
    snapshot_bytes_ = usage_records_ = 0;
}

// --- Copies inside VRAM ---

bool DuckTexturePack::begin_copy(u32 sx, u32 sy, u32 dx, u32 dy, u32 w, u32 h) {
    carries_.clear();
    copy_pending_ = false;
    const VramArea from = {sx, sy, w, h}, to = {dx, dy, w, h};
    const auto fits = [](const VramArea& a) { return a.right() <= TEXTURE_VRAM_W && a.bottom() <= TEXTURE_VRAM_H; };
    if (to.empty() || !fits(from) || !fits(to)) {
        invalidate(dx, dy, w, h);
        return false;
    }
    if (options_.ConvertCopiesToWrites) {
        for (const Upload& u : uploads_) {
            if (!u.area.meets(to)) continue;
            if (!finalize_source(*u.source, false)) return false;
            if (u.area.contains(to)) carries_.push_back({u.source->area, u.area, u.splits});
        }
        std::erase_if(uploads_, [&](const Upload& u) { return u.area.contains(to); });
    }
    invalidate(dx, dy, w, h);
    copy_pending_ = true;
    return true;
}

bool DuckTexturePack::end_copy(const u16* vram) {
    if (!copy_pending_ || !vram) return false;
    copy_pending_ = false;
    std::vector<CopyCarry> carries;
    carries.swap(carries_);
    for (const CopyCarry& carry : carries) {
        SharedSource source = capture_source(carry.source, vram, false);
        if (!source) return false;
        uploads_.push_back({source, carry.upload, carry.splits});
    }
    match_cache_.clear();
    return true;
}

// --- The same folder, opened anew ---

bool DuckTexturePack::copy_tracking(DuckTexturePack& from) {
    if (&from == this) return true;
    std::unordered_map<const Source*, SharedSource> clones;
    std::deque<SharedSource> sources;
    u64 bytes = 0, records = 0;
    const auto clone = [&](const SharedSource& source) {
        SharedSource& copy = clones[source.get()];
        if (copy) return copy;
        copy = std::make_shared<Source>(*source);
        copy->dirty |= from.root_ != root_ && !copy->records.empty();
        bytes += copy->pixels.size() * 2;
        records += copy->records.size();
        sources.push_back(copy);
        return copy;
    };
    std::vector<Upload> uploads;
    std::vector<PageSource> pages;
    for (const Upload& u : from.uploads_) uploads.push_back({clone(u.source), u.area, u.splits});
    for (const PageSource& p : from.page_sources_) pages.push_back({clone(p.source), p.mode, p.clut_x, p.clut_y});
    if (bytes > u64(std::min(options_.MaxHashCacheVRAMUsageMB, 64u)) << 20 || !flush_dumps(nullptr)) return false;
    uploads_ = std::move(uploads);
    page_sources_ = std::move(pages);
    sources_ = std::move(sources);
    snapshot_bytes_ = bytes;
    usage_records_ = records;
    if (from.root_ == root_) history_ = from.history_;
    carries_.clear();
    copy_pending_ = false;
    hash_cache_.clear();
    match_cache_.clear();
    return true;
}

// --- Draws ---

bool DuckTexturePack::make_room_for_record() {
    for (const SharedSource& source : std::deque<SharedSource>(sources_)) {
        if (usage_records_ < RECORDS_MAX) return true;
        if (!source->records.empty() && !finalize_source(*source, false)) return false;
    }
    if (usage_records_ < RECORDS_MAX) return true;
    error_ = "palette record budget exhausted";
    return false;
}

bool DuckTexturePack::record_usage(Source& source, const VramArea& area, const HdTextureDrawQuery& q, bool semi) {
    source.used = true;
    PaletteRecord record = {};
    record.region = {area.x - source.area.x, area.y - source.area.y, area.w, area.h};
    record.mode = q.mode;
    record.clut_x = q.clut_x;
    record.clut_y = q.clut_y;
    record.semi = semi;
    if (q.mode < 2) {
        if (q.clut_x % 16 || q.clut_x >= TEXTURE_VRAM_W || q.clut_y >= TEXTURE_VRAM_H) return false;
        record.palette_count = u16(palette_words(q.mode, q.clut_x));
        std::copy_n(q.vram + q.clut_y * TEXTURE_VRAM_W + q.clut_x, record.palette_count, record.palette.begin());
        record.palette_hash = duck_texture_hash_words_le(record.palette.data(), record.palette_count);
    }
    for (PaletteRecord& known : source.records) {
        if (known.mode != record.mode || known.palette != record.palette) continue;
        if (q.mode < 2 && (known.clut_x != q.clut_x || known.clut_y != q.clut_y)) continue;
        const VramArea grown = known.region.with(record.region);
        const bool changed = !(grown == known.region) || (semi && !known.semi);
        known.region = grown;
        known.semi |= semi;
        source.dirty |= changed;
        return changed;
    }
    if (usage_records_ >= RECORDS_MAX && !make_room_for_record()) return false;
    source.records.push_back(record);
    source.dirty = true;
    usage_records_++;
    return true;
}
