// Parses and writes names that say what a picture replaces, and computes the hashes in them.
#include "common/texture_images.h"
#include "textures/duck_format.h"

#include <charconv>
#include <fmt/format.h>
#include <xxhash.h>

// --- Hashes ---

u64 duck_texture_hash_words_le(const u16* words, size_t count) {
    if (count > VRAM_PIXELS || (!words && count)) return 0;
    return XXH3_64bits(words, count * 2);
}

u64 duck_texture_hash_rect(const u16* vram, const VramRect& area) {
    if (!vram || !area.valid() || !ALL_VRAM.has(area)) return 0;
    const std::vector<u16> words = vram_words(vram, area);
    return duck_texture_hash_words_le(words.data(), words.size());
}

std::optional<VramRect> duck_texture_query_area(const HdTextureDrawQuery& q) {
    const int per_word = int(q.texels_per_word());
    if (!q.vram || q.mode > 2 || q.u_min > q.u_max || q.v_min > q.v_max || q.page_x % 64 || q.page_y % 256) return {};
    const VramRect area = {q.page_x + q.u_min / per_word, q.page_y + q.v_min, q.page_x + q.u_max / per_word,
                           q.page_y + q.v_max};
    if (!ALL_VRAM.has(area)) return {};
    return area;
}

VramRect duck_texture_palette_area(const HdTextureDrawQuery& q) {
    if (q.mode > 1 || q.clut_x % 16 || q.clut_x >= VRAM_W || q.clut_y >= VRAM_H) return {};
    return vram_rect(q.clut_x, q.clut_y, std::min(q.mode ? 256 : 16, VRAM_W - q.clut_x), 1);
}

// --- Names ---

bool valid_key(const DuckTextureKey& k) {
    if (k.kind > 1 || k.texture_mode > 2 || k.semi_transparent > 1) return false;
    if (k.source_width - 1u >= VRAM_W || k.source_height - 1u >= VRAM_H || !k.width || !k.height) return false;
    const u32 per_word = k.texels_per_word();
    if (k.offset_x % per_word || k.width % per_word) return false;
    if (u32(k.offset_x + k.width) > k.source_width * per_word || k.offset_y + k.height > k.source_height) return false;
    if (k.kind == 1 && (k.source_height != 256 || k.source_width != 256 / per_word)) return false;
    if (k.texture_mode == 2) return !k.palette_hash && !k.palette_min && !k.palette_max;
    return k.palette_max >= k.palette_min && (k.texture_mode == 1 || k.palette_max <= 15);
}

static constexpr const char* KINDS[] = {"texupload", "texpage"};
static constexpr const char* MODES[] = {"P4", "P8", "C16"};

std::string duck_texture_stem(const DuckTextureKey& k) {
    if (!valid_key(k)) return "";
    std::string stem =
        fmt::format("{}-{}{}-{:016X}", KINDS[k.kind], k.semi_transparent ? "ST" : "", MODES[k.texture_mode], k.source_hash);
    if (k.texture_mode != 2) stem += fmt::format("-{:016X}", k.palette_hash);
    stem += fmt::format("-{}x{}-{}-{}-{}x{}", k.source_width, k.source_height, k.offset_x, k.offset_y, k.width, k.height);
    if (k.texture_mode != 2) stem += fmt::format("-P{}-{}", k.palette_min, k.palette_max);
    return stem;
}

namespace {

template <typename T> bool number(std::string_view text, int base, T& out) {
    if (text.empty() || text[0] == '-') return false;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), out, base);
    return error == std::errc() && end == text.data() + text.size();
}

bool hash(std::string_view text, u64& out) { return text.size() == 16 && number(text, 16, out); }

bool size(std::string_view text, u16& width, u16& height) {
    const size_t x = text.find('x');
    return x != text.npos && number(text.substr(0, x), 10, width) && number(text.substr(x + 1), 10, height) && width && height;
}

template <size_t N> bool one_of(std::string_view text, const char* const (&names)[N], u8& out) {
    for (out = 0; out < N; out++)
        if (text == names[out]) return true;
    return false;
}

} // namespace

std::optional<DuckTextureKey> duck_texture_parse_name(const std::string& name) {
    constexpr size_t LONGEST = 192;
    if (name.size() > LONGEST || name.find_first_of("/\\") != std::string::npos) return {};
    const size_t dot = name.find('.');
    if (dot != std::string::npos && !texture_image_extension(name)) return {};
    std::vector<std::string_view> fields;
    for (std::string_view rest = std::string_view(name).substr(0, dot);;) {
        const size_t dash = rest.find('-');
        fields.push_back(rest.substr(0, dash));
        if (dash == rest.npos) break;
        rest.remove_prefix(dash + 1);
    }
    DuckTextureKey k;
    if (fields.size() < 7 || !one_of(fields[0], KINDS, k.kind)) return {};
    std::string_view mode = fields[1];
    k.semi_transparent = mode.size() > 2 && mode.starts_with("ST");
    if (k.semi_transparent) mode.remove_prefix(2);
    if (!one_of(mode, MODES, k.texture_mode) || fields.size() != (k.texture_mode == 2 ? 7u : 10u)) return {};
    size_t at = 2;
    bool good = hash(fields[at++], k.source_hash);
    if (k.texture_mode != 2) good &= hash(fields[at++], k.palette_hash);
    good &= size(fields[at++], k.source_width, k.source_height);
    good &= number(fields[at++], 10, k.offset_x) && number(fields[at++], 10, k.offset_y);
    good = good && size(fields[at++], k.width, k.height);
    if (good && k.texture_mode != 2) {
        good = fields[at].starts_with('P') && number(fields[at].substr(1), 10, k.palette_min);
        good = good && number(fields[at + 1], 10, k.palette_max);
    }
    if (!good || !valid_key(k)) return {};
    return k;
}
