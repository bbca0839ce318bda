// Makes the picture for a draw if several replacements cover it, or if one covers only a part of it. The replacements are drawn
// over an enlarged copy of the game's own texture.
#include "textures/session.h"

#include <cmath>
#include <cstring>

namespace {

constexpr size_t KEPT_MAX = 256;
constexpr u64 BYTES_MAX = 64 << 20;
constexpr double SIDE_MAX = 8192;

struct Color {
    u8 r, g, b, a;
};

struct Palette {
    u16 words[256];
    u32 count;
};

Palette read_palette(const HdTextureDrawQuery& q) {
    Palette p = {{}, q.mode == 2 ? 0u : q.mode ? 256u : 16u};
    for (u32 i = 0; i < p.count; i++) p.words[i] = q.vram[q.clut_y % VRAM_H * VRAM_W + (q.clut_x + i) % VRAM_W];
    return p;
}

std::vector<u64> identity_of(const HdTextureDrawQuery& q, const Palette& palette, const VramRect& words,
                             const std::vector<DuckTexturePack::Part>& parts) {
    std::vector<u64> key = {u64(q.page_x) | u64(q.page_y) << 16 | u64(q.mode) << 32,
                            u64(q.u_min) | u64(q.v_min) << 8 | u64(q.u_max) << 16 | u64(q.v_max) << 24,
                            duck_texture_hash_rect(q.vram, words), duck_texture_hash_words_le(palette.words, palette.count)};
    for (const DuckTexturePack::Part& p : parts)
        key.insert(key.end(), {p.entry, u64(u32(p.x)) << 32 | u32(p.y), u64(p.w) << 32 | p.h,
                               u64(u32(p.clip_x)) << 32 | u32(p.clip_y), u64(p.clip_w) << 32 | p.clip_h});
    return key;
}

SharedComposition find(const std::vector<u64>& key, u64 ready_mask) {
    for (const std::shared_ptr<Composition>& c : g_textures->compositions) {
        if (c->ready_mask != ready_mask || c->key != key) continue;
        g_textures->diag.composition_hits++;
        c->last_use = ++g_textures->clock;
        return c;
    }
    return nullptr;
}

void make_room(u64 bytes) {
    GpuHdTextureSession& s = *g_textures;
    while (!s.compositions.empty() && (s.compositions.size() >= KEPT_MAX || s.composition_bytes + bytes > BYTES_MAX)) {
        const auto oldest = std::min_element(s.compositions.begin(), s.compositions.end(),
                                             [](const auto& a, const auto& b) { return a->last_use < b->last_use; });
        s.composition_bytes -= (*oldest)->image.pixels.size();
        s.compositions.erase(oldest);
    }
}

// Converts a 15-bit color to the bytes R, G, B and A. Color 0 is transparent.
u32 rgba_of(u32 color) {
    const auto widen = [&](int shift) { return ((color >> shift & 31) * 255 + 15) / 31; };
    return color ? widen(0) | widen(5) << 8 | widen(10) << 16 | (color & 0x8000 ? 128u : 255u) << 24 : 0;
}

// Draws the game's own texture, enlarged to w x h pixels. Rows that show the same texels as the row above are copied from it.
void draw_game_texture(const HdTextureDrawQuery& q, const Palette& palette, u32* out, u32 w, u32 h) {
    const u32 per_word = q.texels_per_word(), tw = q.u_max - q.u_min + 1u, th = q.v_max - q.v_min + 1u;
    u32 colors[256];
    for (u32 i = 0; i < palette.count; i++) colors[i] = rgba_of(palette.words[i]);
    std::vector<u32> texels(tw);
    std::vector<u16> columns(w);
    for (u32 x = 0; x < w; x++) columns[x] = u16((2 * x + 1) * tw / (2 * w));
    u32 shown = th; // texture row that was drawn last; `th` if none was
    for (u32 y = 0; y < h; y++, out += w) {
        const u32 v = (2 * y + 1) * th / (2 * h);
        if (v == shown) {
            memcpy(out, out - w, w * sizeof *out);
            continue;
        }
        shown = v;
        const u16* row = q.vram + (q.page_y + q.v_min + v) * VRAM_W + q.page_x;
        for (u32 i = 0; i < tw; i++) {
            const u32 u = q.u_min + i, word = row[u / per_word];
            texels[i] = q.mode == 0   ? colors[word >> (u & 3) * 4 & 15]
                        : q.mode == 1 ? colors[word >> (u & 1) * 8 & 255]
                                      : rgba_of(word);
        }
        for (u32 x = 0; x < w; x++) out[x] = texels[columns[x]];
    }
}

// Returns how the console would show a picture's alpha: 0 for transparent, 128 for semi-transparent, 255 for opaque.
u8 alpha_class(Color c, bool semi) {
    if (!semi) return c.a >= 128 ? 255 : 0;
    if (!(c.r | c.g | c.b | c.a)) return 0;
    return c.a < 243 ? 128 : c.r | c.g | c.b ? 255 : 0;
}

// Maps pixels of the result to pixels of a part's picture, along one axis.
struct Side {
    struct Place {
        u32 nearest, before, after; // `before` and `after` are blended by the filter
        double share;               // weight of `after`
    };
    u32 begin = 0; // first pixel of the result that the part supplies
    std::vector<Place> places;

    Side(i32 first_texel, u32 texels, u32 pixels, i32 clip, u32 clip_length, i32 origin, u32 length, u32 picture) {
        const auto inside = [&](double at) { return u32(std::clamp<double>(at, 0, picture - 1)); };
        begin = u32(std::clamp<double>(std::floor(double(clip - first_texel) * pixels / texels), 0, pixels));
        for (u32 i = begin; i < pixels; i++) {
            const double texel = first_texel + (i + 0.5) * texels / pixels;
            if (texel >= clip + i32(clip_length)) break;
            if (texel < clip) {
                begin = i + 1;
                continue;
            }
            const double at = (texel - origin) * picture / length, before = std::floor(at - 0.5);
            places.push_back({inside(std::floor(at)), inside(before), inside(before + 1), at - 0.5 - before});
        }
    }
};

Color filtered(const Color* upper, const Color* lower, const Side::Place& x, double y_share, bool semi, Color nearest) {
    const Color around[] = {upper[x.before], upper[x.after], lower[x.before], lower[x.after]};
    double r = 0, g = 0, b = 0, sum = 0;
    for (int i = 0; i < 4; i++) {
        const double weight = (i & 1 ? x.share : 1 - x.share) * (i >> 1 ? y_share : 1 - y_share);
        if (alpha_class(around[i], semi) != nearest.a) continue;
        r += around[i].r * weight, g += around[i].g * weight, b += around[i].b * weight, sum += weight;
    }
    if (sum <= 0) return nearest;
    return {u8(r / sum + 0.5), u8(g / sum + 0.5), u8(b / sum + 0.5), nearest.a};
}

void draw_part(const DuckTexturePack::Part& p, const TextureImage& image, const HdTextureDrawQuery& q, bool linear, Color* out,
               u32 w, u32 h) {
    const Side columns(q.u_min, q.u_max - q.u_min + 1u, w, p.clip_x, p.clip_w, p.x, p.w, image.width);
    const Side rows(q.v_min, q.v_max - q.v_min + 1u, h, p.clip_y, p.clip_h, p.y, p.h, image.height);
    const bool semi = p.from->key.semi_transparent;
    const auto row_of = [&](u32 y) { return reinterpret_cast<const Color*>(image.pixels.data()) + size_t(y) * image.width; };
    out += size_t(rows.begin) * w + columns.begin;
    for (const Side::Place& y : rows.places) {
        const Color *row = row_of(y.nearest), *upper = row_of(y.before), *lower = row_of(y.after);
        for (size_t i = 0; i < columns.places.size(); i++) {
            const Side::Place& x = columns.places[i];
            Color color = row[x.nearest];
            color.a = alpha_class(color, semi);
            if (!color.a) color = {};
            out[i] = color.a && linear ? filtered(upper, lower, x, y.share, semi, color) : color;
        }
        out += w;
    }
}

} // namespace

SharedComposition compose_texture(const HdTextureDrawQuery& q, const std::vector<DuckTexturePack::Part>& parts) {
    const Palette palette = read_palette(q);
    const u32 per_word = q.texels_per_word(), tw = q.u_max - q.u_min + 1u, th = q.v_max - q.v_min + 1u;
    const VramRect words = {int(q.page_x + q.u_min / per_word), q.page_y + q.v_min, int(q.page_x + q.u_max / per_word),
                            q.page_y + q.v_max};
    if (!ALL_VRAM.has(words)) return nullptr;
    std::vector<u64> key = identity_of(q, palette, words, parts);
    const u64 all = parts.size() >= 64 ? ~u64(0) : (u64(1) << parts.size()) - 1;
    if (SharedComposition known = find(key, all)) return known;

    DuckTexturePack& pack = *g_textures->duck_pack;
    std::vector<SharedImage> images;
    u64 ready = 0;
    double scale_x = 1, scale_y = 1;
    for (size_t i = 0; i < parts.size(); i++) {
        const u64 picture = pack.images.picture_of(parts[i].entry);
        pack.images.request(picture, parts[i].from->path);
        const SharedImage& image = images.emplace_back(pack.images.acquire(picture));
        if (!image) continue;
        ready |= u64(1) << i;
        scale_x = std::max(scale_x, double(image->width) / parts[i].w);
        scale_y = std::max(scale_y, double(image->height) / parts[i].h);
    }
    if (!ready) return nullptr;
    if (SharedComposition known = ready == all ? nullptr : find(key, ready)) return known;
    const double wide = std::ceil(scale_x * tw), high = std::ceil(scale_y * th);
    if (wide > SIDE_MAX || high > SIDE_MAX || wide * high * 4 > double(BYTES_MAX)) return nullptr;

    const u32 w = u32(wide), h = u32(high);
    make_room(u64(w) * h * 4);
    static u64 s_serial;
    auto c = std::make_shared<Composition>();
    *c = {std::move(key), ready, ++s_serial | u64(1) << 63, ++g_textures->clock, {w, h, std::vector<u8>(size_t(w) * h * 4)}};
    draw_game_texture(q, palette, reinterpret_cast<u32*>(c->image.pixels.data()), w, h);
    const bool linear = pack.options().ReplacementScaleLinearFilter;
    for (size_t i = 0; i < parts.size(); i++)
        if (images[i]) draw_part(parts[i], *images[i], q, linear, reinterpret_cast<Color*>(c->image.pixels.data()), w, h);
    g_textures->diag.composition_builds++;
    g_textures->diag.composition_pixels += u64(w) * h;
    g_textures->composition_bytes += c->image.pixels.size();
    g_textures->compositions.push_back(c);
    return c;
}
