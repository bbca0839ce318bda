// Draws that several pictures cover, or one only in part: the game's own texture, enlarged, with the replacements over it.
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
    for (u32 i = 0; i < p.count; i++)
        p.words[i] = q.vram[q.clut_y % TEXTURE_VRAM_H * TEXTURE_VRAM_W + (q.clut_x + i) % TEXTURE_VRAM_W];
    return p;
}

std::vector<u64> identity_of(const HdTextureDrawQuery& q, const Palette& palette, const VramArea& words,
                             const std::vector<DuckTexturePack::Part>& parts) {
    std::vector<u64> key = {u64(q.page_x) | u64(q.page_y) << 16 | u64(q.mode) << 32,
                            u64(q.u_min) | u64(q.v_min) << 8 | u64(q.u_max) << 16 | u64(q.v_max) << 24,
                            duck_texture_hash_rect(q.vram, words), duck_texture_hash_words_le(palette.words, palette.count)};
    for (const DuckTexturePack::Part& p : parts)
        key.insert(key.end(), {p.entry, u64(u32(p.x)) << 32 | u32(p.y), u64(p.w) << 32 | p.h, u64(u32(p.clip_x)) << 32 | u32(p.clip_y),
                               u64(p.clip_w) << 32 | p.clip_h});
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

Color game_color(const HdTextureDrawQuery& q, const Palette& palette, u32 u, u32 v) {
    const u32 word = q.vram[(q.page_y + v) * TEXTURE_VRAM_W + q.page_x + u / q.texels_per_word()];
    const u32 color = q.mode == 0 ? palette.words[word >> (u & 3) * 4 & 15] : q.mode == 1 ? palette.words[word >> (u & 1) * 8 & 255] : word;
    const auto widen = [&](int shift) { return u8(((color >> shift & 31) * 255 + 15) / 31); };
    if (!color) return {};
    return {widen(0), widen(5), widen(10), u8(color & 0x8000 ? 128 : 255)};
}

// What a picture's alpha means for the console: nothing there, lets through, or covers.
u8 alpha_class(Color c, bool semi) {
    if (!semi) return c.a >= 128 ? 255 : 0;
    if (!(c.r | c.g | c.b | c.a)) return 0;
    return c.a < 243 ? 128 : c.r | c.g | c.b ? 255 : 0;
}

Color sample(const TextureImage& image, double x, double y, bool semi, bool linear) {
    const auto at = [&](double px, double py) {
        const u32 cx = u32(std::clamp<double>(px, 0, image.width - 1)), cy = u32(std::clamp<double>(py, 0, image.height - 1));
        const u8* p = &image.pixels[(size_t(cy) * image.width + cx) * 4];
        return Color{p[0], p[1], p[2], p[3]};
    };
    Color nearest = at(std::floor(x), std::floor(y));
    const u8 alpha = alpha_class(nearest, semi);
    if (!alpha) return {};
    nearest.a = alpha;
    if (!linear) return nearest;
    const double left = std::floor(x - 0.5), top = std::floor(y - 0.5), fx = x - 0.5 - left, fy = y - 0.5 - top;
    double r = 0, g = 0, b = 0, sum = 0;
    for (int i = 0; i < 4; i++) {
        const Color c = at(left + (i & 1), top + (i >> 1));
        const double weight = (i & 1 ? fx : 1 - fx) * (i >> 1 ? fy : 1 - fy);
        if (alpha_class(c, semi) != alpha) continue;
        r += c.r * weight, g += c.g * weight, b += c.b * weight, sum += weight;
    }
    if (sum <= 0) return nearest;
    return {u8(r / sum + 0.5), u8(g / sum + 0.5), u8(b / sum + 0.5), alpha};
}

} // namespace

SharedComposition compose_texture(const HdTextureDrawQuery& q, const std::vector<DuckTexturePack::Part>& parts) {
    const Palette palette = read_palette(q);
    const u32 per_word = q.texels_per_word(), tw = q.u_max - q.u_min + 1u, th = q.v_max - q.v_min + 1u;
    const VramArea words = {q.page_x + q.u_min / per_word, q.page_y + u32(q.v_min), q.u_max / per_word - q.u_min / per_word + 1, th};
    if (words.right() > TEXTURE_VRAM_W || words.bottom() > TEXTURE_VRAM_H) return nullptr;
    std::vector<u64> key = identity_of(q, palette, words, parts);
    const u64 all = parts.size() >= 64 ? ~u64(0) : (u64(1) << parts.size()) - 1;
    if (SharedComposition known = find(key, all)) return known;

    DuckTexturePack& pack = *g_textures->duck_pack;
    std::vector<SharedImage> images;
    u64 ready = 0;
    double scale_x = 1, scale_y = 1;
    for (size_t i = 0; i < parts.size(); i++) {
        pack.images.request(parts[i].entry, parts[i].from->path);
        const SharedImage& image = images.emplace_back(pack.images.acquire(parts[i].entry));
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
    const auto put = [&](u32 x, u32 y, Color color) { memcpy(&c->image.pixels[(size_t(y) * w + x) * 4], &color, 4); };
    for (u32 y = 0; y < h; y++)
        for (u32 x = 0; x < w; x++)
            put(x, y, game_color(q, palette, q.u_min + (2 * x + 1) * tw / (2 * w), q.v_min + (2 * y + 1) * th / (2 * h)));

    const bool linear = pack.options().ReplacementScaleLinearFilter;
    for (size_t i = 0; i < parts.size(); i++) {
        if (!images[i]) continue;
        const DuckTexturePack::Part& p = parts[i];
        const auto edge = [](double texels, u32 pixels, u32 of, bool end) {
            const double at = texels * pixels / of;
            return u32(std::clamp<double>(end ? std::ceil(at) : std::floor(at), 0, pixels));
        };
        const u32 x0 = edge(p.clip_x - q.u_min, w, tw, false), x1 = edge(p.clip_x + i32(p.clip_w) - q.u_min, w, tw, true);
        const u32 y0 = edge(p.clip_y - q.v_min, h, th, false), y1 = edge(p.clip_y + i32(p.clip_h) - q.v_min, h, th, true);
        for (u32 y = y0; y < y1; y++)
            for (u32 x = x0; x < x1; x++) {
                const double tx = q.u_min + (x + 0.5) * tw / w, ty = q.v_min + (y + 0.5) * th / h;
                if (tx < p.clip_x || ty < p.clip_y || tx >= p.clip_x + i32(p.clip_w) || ty >= p.clip_y + i32(p.clip_h)) continue;
                put(x, y, sample(*images[i], (tx - p.x) * images[i]->width / p.w, (ty - p.y) * images[i]->height / p.h,
                                 p.from->key.semi_transparent, linear));
            }
    }
    g_textures->diag.composition_builds++;
    g_textures->diag.composition_pixels += u64(w) * h;
    g_textures->composition_bytes += c->image.pixels.size();
    g_textures->compositions.push_back(c);
    return c;
}
