#include "textures/upload_tracker.h"

namespace {
constexpr size_t SOURCES_MAX = 8192, PIECES_MAX = 8192, RECORDS_MAX = 8192;
constexpr u8 CALLS_TO_WAIT = 2;
} // namespace

// --- Sources ---

void UploadTracker::finish_records(Source& source) {
    for (const PaletteRecord& record : source.records)
        if (record.calls_left) write_(source, record);
    held_.records -= source.records.size();
    source.records.clear();
}

void UploadTracker::remove(Sources::iterator at) {
    Source& source = at->second;
    finish_records(source);
    for (const Piece& piece : source.pieces) clock_.written(piece.area); // invalidates cached results of draws from there
    held_.pieces -= source.pieces.size();
    held_.snapshot_bytes -= source.pixels.size() * 2;
    held_.index.remove(source.area, at->first);
    if (source.palette.valid()) held_.index.remove(source.palette, at->first);
    held_.sources.erase(at);
}

UploadTracker::Source* UploadTracker::capture(const VramRect& area, const u16* vram) {
    const u64 bytes = u64(area.width()) * u64(area.height()) * 2;
    if (bytes > budget()) return nullptr;
    while (held_.snapshot_bytes + bytes > budget() || held_.pieces >= PIECES_MAX || held_.sources.size() >= SOURCES_MAX)
        remove(held_.sources.begin());
    const u64 number = held_.next_number++;
    Source& source = held_.sources[number];
    source.area = area;
    source.pixels = vram_words(vram, area);
    source.hash = duck_texture_hash_words_le(source.pixels.data(), source.pixels.size());
    held_.snapshot_bytes += bytes;
    held_.index.add(area, number);
    return &source;
}

// --- Uploads ---

const UploadTracker::Source* UploadTracker::add_upload(u32 x, u32 y, u32 w, u32 h, const u16* vram) {
    written(x, y, w, h);
    VramRect area = vram_rect(x, y, w, h);
    if (!vram || !area.valid() || !ALL_VRAM.has(area)) return nullptr;
    // A picture may be uploaded in strips. These are joined into one upload, until a draw uses it.
    auto last = held_.sources.end();
    while (last != held_.sources.begin())
        if (!(--last)->second.is_page) break;
    if (last != held_.sources.end() && !last->second.is_page && !last->second.used && !last->second.pieces[0].splits) {
        const VramRect before = last->second.area;
        const bool beside =
            w <= options_.MaxVRAMWriteCoalesceWidth && area.y0 == before.y0 && area.y1 == before.y1 && area.x0 == before.x1 + 1;
        const bool below = h <= options_.MaxVRAMWriteCoalesceHeight && area.x0 == before.x0 && area.x1 == before.x1 &&
                           area.y0 == before.y1 + 1;
        if (beside || below) {
            remove(last);
            area.add(before);
        }
    }
    Source* source = capture(area, vram);
    if (!source) return nullptr;
    source->pieces = {{area, 0}};
    held_.pieces++;
    return source;
}

// --- Writes ---

void UploadTracker::cut(const VramRect& area) {
    for (u64 number : held_.index.under(std::array{area})) {
        const auto at = held_.sources.find(number);
        Source& source = at->second;
        if (source.is_page) {
            if (source.area.overlaps(area) || source.palette.overlaps(area)) remove(at);
            continue;
        }
        std::vector<Piece> kept;
        for (const Piece& piece : source.pieces) {
            if (!piece.area.overlaps(area))
                kept.push_back(piece);
            else if (piece.splits < options_.MaxVRAMWriteSplits && held_.pieces + 4 <= PIECES_MAX)
                each_uncovered_part(piece.area, area, [&](const VramRect& part) { kept.push_back({part, piece.splits + 1}); });
        }
        held_.pieces += kept.size() - source.pieces.size();
        source.pieces = std::move(kept);
        if (source.pieces.empty()) remove(at);
    }
}

void UploadTracker::written(u32 x, u32 y, u32 w, u32 h) {
    if (!w || !h) return;
    if (w > VRAM_W || h > VRAM_H) return reset();
    each_part(x, y, w, h, [&](const VramRect& part) {
        clock_.written(part);
        if (held_.index.any(part)) cut(part);
    });
}

void UploadTracker::reset() {
    write_all();
    held_.sources.clear();
    held_.index.clear();
    held_.snapshot_bytes = held_.pieces = 0;
    carry_.reset();
    clock_.written(ALL_VRAM);
}

void UploadTracker::take(UploadTracker& other) {
    reset();
    std::swap(held_, other.held_);
    while (held_.snapshot_bytes > budget()) remove(held_.sources.begin());
}

// --- Copies inside VRAM ---

void UploadTracker::begin_copy(u32 sx, u32 sy, u32 dx, u32 dy, u32 w, u32 h) {
    carry_.reset();
    const VramRect from = vram_rect(sx, sy, w, h), to = vram_rect(dx, dy, w, h);
    if (options_.ConvertCopiesToWrites && to.valid() && ALL_VRAM.has(from) && ALL_VRAM.has(to))
        each_upload(to, [&](Source& source, const Piece& piece) {
            finish_records(source);
            if (piece.area.has(to)) carry_ = CopyCarry{source.area, piece};
        });
    const VramRect gone = carry_ ? carry_->piece.area : to;
    written(gone.x0, gone.y0, gone.width(), gone.height());
}

void UploadTracker::end_copy(const u16* vram) {
    Source* source = vram && carry_ ? capture(carry_->source, vram) : nullptr;
    if (source) {
        source->pieces = {carry_->piece};
        held_.pieces++;
    }
    carry_.reset();
}

// --- Draws ---

UploadTracker::Source* UploadTracker::page_of(const HdTextureDrawQuery& q) {
    const VramRect page = vram_rect(q.page_x, q.page_y, 256 / q.texels_per_word(), 256), palette = duck_texture_palette_area(q);
    if (q.mode < 2 && !palette.valid()) return nullptr;
    for (u64 number : held_.index.under(std::array{vram_rect(page.x0, page.y0, 1, 1)})) {
        Source& known = held_.sources.at(number);
        if (known.is_page && known.mode == q.mode && known.area == page && known.palette == palette) return &known;
    }
    Source* source = capture(page, q.vram);
    if (!source) return nullptr;
    source->is_page = true;
    source->mode = q.mode;
    source->palette = palette;
    if (palette.valid()) held_.index.add(palette, held_.sources.rbegin()->first);
    return source;
}

bool UploadTracker::record(Source& source, const VramRect& area, const HdTextureDrawQuery& q, bool semi) {
    source.used = true;
    const VramRect palette = duck_texture_palette_area(q);
    if (q.mode < 2 && !palette.valid()) return false;
    PaletteRecord record = {};
    record.region = area.moved(-source.area.x0, -source.area.y0);
    record.mode = q.mode;
    record.clut_x = q.clut_x;
    record.clut_y = q.clut_y;
    record.semi = semi;
    record.calls_left = CALLS_TO_WAIT;
    if (q.mode < 2) {
        record.palette_count = u16(palette.width());
        std::copy_n(q.vram + palette.y0 * VRAM_W + palette.x0, palette.width(), record.palette.begin());
        record.palette_hash = duck_texture_hash_words_le(record.palette.data(), palette.width());
    }
    for (PaletteRecord& known : source.records) {
        if (known.mode != record.mode || known.palette_hash != record.palette_hash || known.palette != record.palette) continue;
        if (q.mode < 2 && (known.clut_x != q.clut_x || known.clut_y != q.clut_y)) continue;
        VramRect grown = known.region;
        grown.add(record.region);
        const bool changed = !(grown == known.region) || (semi && !known.semi);
        known.region = grown;
        known.semi |= semi;
        if (!changed) return false;
        known.outgrown |= !known.calls_left;
        known.calls_left = CALLS_TO_WAIT;
        return true;
    }
    for (auto oldest = held_.sources.begin(); held_.records >= RECORDS_MAX; ++oldest) finish_records(oldest->second);
    source.records.push_back(record);
    held_.records++;
    return true;
}

void UploadTracker::write_due() {
    for (auto& [number, source] : held_.sources)
        for (PaletteRecord& record : source.records)
            if (record.calls_left && --record.calls_left == 0) write_(source, record);
}

void UploadTracker::write_all() {
    for (auto& [number, source] : held_.sources) finish_records(source);
}

void UploadTracker::forget_records() {
    for (auto& [number, source] : held_.sources) source.records.clear();
    held_.records = 0;
}

u64 UploadTracker::due() const {
    return u64(std::ranges::count_if(held_.sources, [](const auto& entry) {
        return std::ranges::any_of(entry.second.records, [](const PaletteRecord& record) { return record.calls_left; });
    }));
}
