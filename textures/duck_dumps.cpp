// Packs named by what they replace: the game's own textures, written out for painters.
#include "textures/duck_pack.h"

#include <filesystem>

DuckTexturePack::~DuckTexturePack() { flush_dumps(nullptr); }

std::string DuckTexturePack::diagnostic() const {
    std::string text = notes_;
    for (const std::string& error : {error_, const_cast<DumpWriter&>(writer_).error()})
        if (!error.empty()) text += (text.empty() ? "" : "; ") + error;
    return text;
}

u64 DuckTexturePack::pending_sources() const {
    return u64(std::count_if(sources_.begin(), sources_.end(), [](const SharedSource& s) { return s->dirty && !s->records.empty(); }));
}

// --- Pictures ---

namespace {

u32 index_at(const u16* row, u32 mode, u32 texel) { // of the palette's colours
    return mode == 0 ? row[texel / 4] >> (texel % 4 * 4) & 15 : row[texel / 2] >> (texel % 2 * 8) & 255;
}

u8 widen(u32 five_bits) { return u8((five_bits * 255 + 15) / 31); }

} // namespace

// False: it couldn't be handed over. What isn't worth a file counts as done.
bool DuckTexturePack::dump_record(const Source& source, const PaletteRecord& r) {
    constexpr size_t NAMES_KEPT = 8192;
    const VramArea region = source.is_page && options_.DumpFullTexturePages ? VramArea{0, 0, source.area.w, source.area.h} : r.region;
    const u32 per_word = 4u >> r.mode, width = region.w * per_word;
    if (r.mode == 2 && !options_.DumpC16Textures) return true;
    if (width < options_.DumpTextureWidthThreshold || region.h < options_.DumpTextureHeightThreshold) return true;

    const auto row = [&](u32 y) { return source.pixels.data() + size_t(region.y + y) * source.area.w + region.x; };
    DuckTextureKey key = {source.hash, r.palette_hash, u16(source.area.w), u16(source.area.h), u16(region.x * per_word),
                          u16(region.y), u16(width), u16(region.h), source.is_page, r.mode,
                          u8(r.semi && !options_.DumpTextureForceAlphaChannel), 0, u8(r.mode == 2 ? 0 : r.mode ? 255 : 15)};
    if (source.is_page) {
        std::vector<u16> words;
        for (u32 y = 0; y < region.h; y++) words.insert(words.end(), row(y), row(y) + region.w);
        key.source_hash = duck_texture_hash_words_le(words.data(), words.size());
    }
    if (r.mode < 2 && options_.ReducePaletteRange) {
        u32 low = 255, high = 0;
        for (u32 y = 0; y < region.h; y++)
            for (u32 x = 0; x < width; x++) {
                const u32 index = index_at(row(y), r.mode, x);
                low = std::min(low, index), high = std::max(high, index);
            }
        key.palette_min = u8(std::min<u32>(low, r.palette_count - 1u));
        key.palette_max = u8(std::min<u32>(high, r.palette_count - 1u));
        const bool whole = key.palette_min == 0 && key.palette_max == (r.mode ? 255 : 15);
        if (!whole) key.palette_hash = duck_texture_hash_words_le(r.palette.data(), key.palette_max - key.palette_min + 1u);
    }
    const std::string stem = duck_texture_stem(key);
    if (stem.empty() || history_->names.count(stem)) return true;

    TextureImage image = {width, region.h, {}};
    image.pixels.reserve(size_t(width) * region.h * 4);
    for (u32 y = 0; y < region.h; y++)
        for (u32 x = 0; x < width; x++) {
            const u32 color = r.mode == 2 ? row(y)[x] : r.palette[index_at(row(y), r.mode, x)];
            const u8 alpha = options_.DumpTextureForceAlphaChannel ? 255 : !color ? 0 : (color & 0x8000) && r.semi ? 143 : 255;
            for (u8 channel : {widen(color & 31), widen(color >> 5 & 31), widen(color >> 10 & 31), alpha})
                image.pixels.push_back(channel);
        }
    const std::string path = (std::filesystem::path(dumps_dir_) / (stem + ".png")).string();
    if (!writer_.write(path, std::move(image), &error_)) return false;
    if (history_->order.size() == NAMES_KEPT) {
        history_->names.erase(history_->order.front());
        history_->order.pop_front();
    }
    history_->names.insert(stem);
    history_->order.push_back(stem);
    dumps_queued_++;
    return true;
}

bool DuckTexturePack::finalize_source(Source& source, bool keep) {
    bool good = true;
    for (const PaletteRecord& record : source.records) good &= dump_record(source, record);
    if (!good) return false;
    source.dirty = false;
    if (keep) return true;
    usage_records_ -= source.records.size();
    source.records.clear();
    return true;
}

bool DuckTexturePack::checkpoint() {
    bool good = true;
    for (const SharedSource& source : sources_)
        if (source->dirty) good &= finalize_source(*source, true);
    return good;
}

bool DuckTexturePack::flush_dumps(std::string* error) {
    bool good = true;
    for (const SharedSource& source : sources_) good &= finalize_source(*source, false);
    if (!writer_.finish(error)) return false;
    if (!good && error) *error = error_;
    return good;
}

int DuckTexturePack::dump_draw(const HdTextureDrawQuery& q, bool semi, std::string* error) {
    const std::optional<VramArea> area = duck_texture_query_area(q);
    if (!area) return 0;
    if (*error = writer_.error(); !error->empty()) return -1;
    for (const Upload& u : uploads_) u.source->used |= u.area.meets(*area);
    if (q.mode == 2 && !options_.DumpC16Textures) return 0;
    bool is_new = false;
    if (options_.DumpTexturePages) {
        const VramArea page = {q.page_x, q.page_y, 256 / q.texels_per_word(), 256};
        const auto same = [&](const PageSource& p) {
            return p.mode == q.mode && p.source->area == page && (q.mode == 2 || (p.clut_x == q.clut_x && p.clut_y == q.clut_y));
        };
        auto known = std::find_if(page_sources_.begin(), page_sources_.end(), same);
        SharedSource source = known != page_sources_.end() ? known->source : capture_source(page, q.vram, true);
        if (source && known == page_sources_.end()) page_sources_.push_back({source, q.mode, q.clut_x, q.clut_y});
        is_new = source && record_usage(*source, *area, q, semi);
    } else {
        for (size_t i = 0; i < uploads_.size(); i++) { // recording may write others out, and never drops uploads
            const Upload& u = uploads_[i];
            if (u.area.meets(*area)) is_new |= record_usage(*u.source, area->cut_to(u.area), q, semi);
        }
    }
    constexpr u32 DRAWS_BETWEEN_LOOKS = 256;
    const auto now = std::chrono::steady_clock::now();
    if (error_.empty() && ++draws_ % DRAWS_BETWEEN_LOOKS == 0 && now >= next_checkpoint_) {
        next_checkpoint_ = now + std::chrono::seconds(1);
        checkpoint();
    }
    *error = error_;
    return error_.empty() ? is_new : -1;
}
