// Dumps the game's own textures for artists, under the names that packs use for their replacements.
#include "textures/duck_pack.h"

#include "common/log.h"

#include <filesystem>

DuckTexturePack::~DuckTexturePack() { flush_dumps(); }

// --- Pictures ---

namespace {

// The part of an upload or texture page that is dumped as one picture.
struct Texture {
    const UploadTracker::Source& source;
    const UploadTracker::PaletteRecord& record;
    VramRect region; // relative to the source

    u32 texels_per_word() const { return 4u >> record.mode; }
    u32 width() const { return region.width() * texels_per_word(); } // in texels
    u32 height() const { return region.height(); }
    const u16* row(u32 y) const { return source.pixels.data() + size_t(region.y0 + y) * source.area.width() + region.x0; }
};

// Returns the index of a texel's color in the palette.
u32 index_at(const u16* row, u32 mode, u32 texel) {
    return mode == 0 ? row[texel / 4] >> (texel % 4 * 4) & 15 : row[texel / 2] >> (texel % 2 * 8) & 255;
}

u64 hash_of(const Texture& texture) {
    std::vector<u16> words;
    for (u32 y = 0; y < texture.height(); y++)
        words.insert(words.end(), texture.row(y), texture.row(y) + texture.region.width());
    return duck_texture_hash_words_le(words.data(), words.size());
}

// Restricts the palette in the key to the colors that the texture uses.
void reduce_palette(const Texture& texture, DuckTextureKey& key) {
    const UploadTracker::PaletteRecord& r = texture.record;
    const u8 last_color = key.palette_max;
    u32 low = 255, high = 0;
    for (u32 y = 0; y < texture.height(); y++)
        for (u32 x = 0; x < texture.width(); x++) {
            const u32 index = index_at(texture.row(y), r.mode, x);
            low = std::min(low, index), high = std::max(high, index);
        }
    key.palette_min = u8(std::min<u32>(low, r.palette_count - 1u));
    key.palette_max = u8(std::min<u32>(high, r.palette_count - 1u));
    if (key.palette_min == 0 && key.palette_max == last_color) return;
    key.palette_hash = duck_texture_hash_words_le(r.palette.data() + key.palette_min, key.palette_max - key.palette_min + 1u);
}

DuckTextureKey key_of(const Texture& texture, const DuckTextureOptions& options) {
    const auto& [source, r, region] = texture;
    const u8 last_color = r.mode == 2 ? 0 : r.mode ? 255 : 15;
    DuckTextureKey key = {source.is_page ? hash_of(texture) : source.hash,
                          r.palette_hash,
                          u16(source.area.width()),
                          u16(source.area.height()),
                          u16(region.x0 * texture.texels_per_word()),
                          u16(region.y0),
                          u16(texture.width()),
                          u16(texture.height()),
                          source.is_page,
                          r.mode,
                          u8(r.semi && !options.DumpTextureForceAlphaChannel),
                          0,
                          last_color};
    if (r.mode < 2 && options.ReducePaletteRange) reduce_palette(texture, key);
    return key;
}

u8 widen(u32 five_bits) { return u8((five_bits * 255 + 15) / 31); }

TextureImage picture_of(const Texture& texture, bool is_opaque) {
    const UploadTracker::PaletteRecord& r = texture.record;
    TextureImage image = {texture.width(), texture.height(), {}};
    image.pixels.reserve(size_t(image.width) * image.height * 4);
    for (u32 y = 0; y < image.height; y++)
        for (u32 x = 0; x < image.width; x++) {
            const u32 color = r.mode == 2 ? texture.row(y)[x] : r.palette[index_at(texture.row(y), r.mode, x)];
            const u8 alpha = is_opaque ? 255 : !color ? 0 : (color & 0x8000) && r.semi ? 143 : 255;
            for (u8 channel : {widen(color & 31), widen(color >> 5 & 31), widen(color >> 10 & 31), alpha})
                image.pixels.push_back(channel);
        }
    return image;
}

} // namespace

void DuckTexturePack::dump_record(const UploadTracker::Source& source, const UploadTracker::PaletteRecord& r) {
    constexpr size_t NAMES_KEPT = 8192;
    const bool is_whole_page = source.is_page && options_.DumpFullTexturePages;
    const Texture texture = {source, r, is_whole_page ? source.area.moved(-source.area.x0, -source.area.y0) : r.region};
    if (r.mode == 2 && !options_.DumpC16Textures) return;
    if (texture.width() < options_.DumpTextureWidthThreshold || texture.height() < options_.DumpTextureHeightThreshold) return;
    const std::string stem = duck_texture_stem(key_of(texture, options_));
    if (stem.empty() || history_.names.count(stem)) return;

    const std::string path = (std::filesystem::path(dumps_dir_) / (stem + ".png")).string();
    writer_.write(path, picture_of(texture, options_.DumpTextureForceAlphaChannel));
    // The earlier file is kept, because an artist may already be working on it.
    if (r.outgrown)
        log_plain_error("psxtovel: texture pack: the game now uses more of a texture: %s.png has all of it, and the earlier "
                        "file is kept",
                        stem.c_str());
    if (history_.order.size() == NAMES_KEPT) {
        history_.names.erase(history_.order.front());
        history_.order.pop_front();
    }
    history_.names.insert(stem);
    history_.order.push_back(stem);
    dumps_queued_++;
}

void DuckTexturePack::make_picture_folder() {
    std::error_code ignored;
    std::filesystem::create_directories(replacements_dir_, ignored);
}

void DuckTexturePack::flush_dumps() {
    uploads_.write_all();
    writer_.finish();
}

std::string DuckTexturePack::take_dump_error() {
    const std::string error = writer_.take_error();
    if (error.empty()) return "";
    uploads_.forget_records(); // the remaining records couldn't be written either
    history_ = {};
    return error;
}

bool DuckTexturePack::dump_draw(const HdTextureDrawQuery& q, bool semi) {
    const std::optional<VramRect> area = duck_texture_query_area(q);
    if (!area) return false;
    const bool wanted = q.mode != 2 || options_.DumpC16Textures;
    // A page that extends beyond VRAM has no name, so its textures are dumped as uploads.
    const bool by_page =
        options_.DumpTexturePages && ALL_VRAM.has(vram_rect(q.page_x, q.page_y, 256 / q.texels_per_word(), 256));
    bool is_new = false;
    uploads_.each_upload(*area, [&](UploadTracker::Source& source, const UploadTracker::Piece& piece) {
        source.used = true;
        if (wanted && !by_page) is_new |= uploads_.record(source, area->clipped(piece.area), q, semi);
    });
    if (UploadTracker::Source* page = wanted && by_page ? uploads_.page_of(q) : nullptr)
        is_new = uploads_.record(*page, *area, q, semi);
    constexpr u32 DRAWS_BETWEEN_LOOKS = 256;
    if (++draws_ % DRAWS_BETWEEN_LOOKS) return is_new;
    const auto now = std::chrono::steady_clock::now();
    if (now < next_checkpoint_) return is_new;
    next_checkpoint_ = now + std::chrono::seconds(1);
    uploads_.write_due();
    return is_new;
}
