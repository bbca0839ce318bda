// Packs named by what they replace: which pictures belong to a draw.
#include "textures/duck_pack.h"

#include <tuple>

namespace {
constexpr u32 EXAMINATIONS_MAX = 4096;
constexpr u64 HASHED_BYTES_MAX = 4 << 20;
constexpr size_t FOUND_MAX = 256, MATCHES_KEPT = 256;
} // namespace

// One search. Whatever costs too much ends it.
struct DuckTexturePack::Matching {
    const HdTextureDrawQuery& query;
    bool semi;
    std::vector<Part> parts;
    bool over_budget = false;

    void add(u64 number, const Entry& entry, i32 x, i32 y, const VramArea* upload_texels) {
        const DuckTextureKey& k = entry.key;
        i32 left = std::max<i32>(x, query.u_min), top = std::max<i32>(y, query.v_min);
        i32 right = std::min<i32>(x + k.width, query.u_max + 1), bottom = std::min<i32>(y + k.height, query.v_max + 1);
        if (upload_texels) { // signed: an upload may begin left of the page
            left = std::max(left, i32(upload_texels->x)), top = std::max(top, i32(upload_texels->y));
            right = std::min(right, i32(upload_texels->x) + i32(upload_texels->w));
            bottom = std::min(bottom, i32(upload_texels->y) + i32(upload_texels->h));
        }
        if (left >= right || top >= bottom) return;
        const Part part = {number, &entry, x, y, k.width, k.height, left, top, u32(right - left), u32(bottom - top)};
        const auto identity = [](const Part& p) {
            const DuckTextureKey& key = p.from->key;
            return std::tuple(key.kind, key.texture_mode, key.source_hash, key.palette_hash, key.palette_min, key.palette_max, p.x,
                              p.y, p.w, p.h, p.clip_x, p.clip_y, p.clip_w, p.clip_h);
        };
        for (Part& known : parts) {
            if (identity(known) != identity(part)) continue;
            if (k.semi_transparent == semi && known.from->key.semi_transparent != semi) known = part;
            return;
        }
        if (parts.size() == FOUND_MAX)
            over_budget = true;
        else
            parts.push_back(part);
    }
};

bool DuckTexturePack::palette_fits(const DuckTextureKey& k, const HdTextureDrawQuery& q) const {
    if (k.texture_mode == 2) return k.palette_hash == 0;
    if (q.clut_x % 16 || q.clut_x >= TEXTURE_VRAM_W || q.clut_y >= TEXTURE_VRAM_H) return false;
    const u32 last = k.texture_mode ? 255 : 15;
    const bool whole = k.palette_min == 0 && k.palette_max == last;
    if (!whole && q.clut_x + u32(k.palette_max) >= TEXTURE_VRAM_W) return false;
    const u32 count = whole ? std::min(last + 1, TEXTURE_VRAM_W - q.clut_x) : u32(k.palette_max) - k.palette_min + 1;
    return duck_texture_hash_words_le(q.vram + q.clut_y * TEXTURE_VRAM_W + q.clut_x, count) == k.palette_hash;
}

u64 DuckTexturePack::hash_of(const VramArea& area, const u16* vram, u64* hashed_bytes) {
    for (const RectHash& known : hash_cache_)
        if (known.area == area) return known.hash;
    *hashed_bytes += u64(area.w) * area.h * 2;
    const u64 hash = duck_texture_hash_rect(vram, area);
    const size_t most = std::min(options_.MaxHashCacheEntries, 4096u);
    if (!most) return hash;
    while (hash_cache_.size() >= most) hash_cache_.pop_front();
    hash_cache_.push_back({area, hash});
    return hash;
}

DuckTexturePack::MatchResult DuckTexturePack::match_parts(const HdTextureDrawQuery& q, bool semi, std::vector<Part>* out) {
    out->clear();
    const std::optional<VramArea> sampled = duck_texture_query_area(q);
    if (!sampled) return NO_MATCH;
    for (const CachedMatch& known : match_cache_) {
        if (known.semi != semi || !(known.query == q)) continue;
        *out = known.parts;
        return known.result;
    }

    Matching m = {q, semi, {}};
    const i32 per_word = i32(q.texels_per_word());
    u32 examined = 0;
    for (const Upload& u : uploads_) {
        if (!u.area.meets(*sampled)) continue;
        u.source->used = true;
        const VramArea& source = u.source->area;
        const auto [first, last] = upload_index_[q.mode].equal_range(u.source->hash);
        for (auto at = first; at != last && !m.over_budget; ++at) {
            const Entry& entry = entries_[at->second];
            const DuckTextureKey& k = entry.key;
            m.over_budget |= ++examined > EXAMINATIONS_MAX;
            if (k.source_width != source.w || k.source_height != source.h || !palette_fits(k, q)) continue;
            const VramArea texels = {u32((i32(u.area.x) - q.page_x) * per_word), u32(i32(u.area.y) - q.page_y),
                                     u.area.w * u32(per_word), u.area.h};
            m.add(at->second + 1, entry, k.offset_x + (i32(source.x) - q.page_x) * per_word, k.offset_y + i32(source.y) - q.page_y,
                  &texels);
        }
    }
    u64 hashed = 0;
    examined = 0;
    for (const auto& [place, region] : page_index_[q.mode]) {
        if (m.over_budget) break;
        m.over_budget |= ++examined > EXAMINATIONS_MAX;
        const VramArea& t = region.texels;
        const VramArea words = {q.page_x + t.x / u32(per_word), q.page_y + t.y, t.w / u32(per_word), t.h};
        if (!words.meets(*sampled)) continue;
        const auto [first, last] = region.entries.equal_range(hash_of(words, q.vram, &hashed));
        m.over_budget |= hashed > HASHED_BYTES_MAX;
        for (auto at = first; at != last; ++at) {
            const Entry& entry = entries_[at->second];
            if (palette_fits(entry.key, q)) m.add(at->second + 1, entry, i32(t.x), i32(t.y), nullptr);
        }
    }

    MatchResult result = m.parts.empty() ? NO_MATCH : MATCHED;
    for (const Part& part : m.parts)
        if (part.from->duplicate) result = AMBIGUOUS;
    if (m.over_budget) {
        if (!budget_noted_) note("page candidate geometry/hash budget exceeded");
        budget_noted_ = true;
    }
    if (m.over_budget || (result == MATCHED && m.parts.size() > PARTS_MAX)) result = FAILED;
    if (result != MATCHED) m.parts.clear();
    // Pages lie below uploads, and large pictures below small ones.
    std::sort(m.parts.begin(), m.parts.end(), [](const Part& a, const Part& b) {
        const auto rank = [](const Part& p) {
            return std::tuple(!p.from->key.kind, -i64(p.w) * p.h, p.entry, p.clip_y, p.clip_x);
        };
        return rank(a) < rank(b);
    });
    while (match_cache_.size() >= MATCHES_KEPT) match_cache_.pop_front();
    match_cache_.push_back({q, semi, result, m.parts});
    *out = std::move(m.parts);
    return result;
}
