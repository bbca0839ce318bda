// Which picture a textured draw shows in place of the game's texture, and the dumps of what it shows.
#include "runtime/mods/texture_banks.h"
#include "textures/session.h"

static bool build_query(u16 texpage, u16 clut_x, u16 clut_y, const int texels[4], u32 window, HdTextureDrawQuery* q) {
    const int mode = texpage >> 7 & 3;
    if (!g_textures_vram || mode == 3) return false;
    for (int i = 0; i < 2; i++)
        if (texels[i] < 0 || texels[i + 2] > 255 || texels[i + 2] < texels[i]) return false;
    // The texture window moves texels about; what counts is where they end up.
    u8 low[2] = {255, 255}, high[2] = {0, 0};
    for (int axis = 0; axis < 2; axis++) {
        const u32 mask = (window >> 5 * axis & 31) * 8, offset = (window >> (10 + 5 * axis) & 31) * 8;
        if (!mask) {
            low[axis] = u8(texels[axis]), high[axis] = u8(texels[axis + 2]);
            continue;
        }
        for (int t = texels[axis]; t <= texels[axis + 2]; t++) {
            const u8 moved = u8((u32(t) & ~mask) | (offset & mask));
            low[axis] = std::min(low[axis], moved);
            high[axis] = std::max(high[axis], moved);
        }
    }
    *q = {u16((texpage & 15) * 64), u16(texpage & 16 ? 256 : 0), u8(mode), low[0], high[0], low[1], high[1], clut_x, clut_y,
          g_textures_vram};
    return true;
}

static bool s_dumps_suppressed;
void gpu_hd_textures_suppress_dumps(bool on) { s_dumps_suppressed = on; }

static void dump_query(const HdTextureDrawQuery& q, bool semi) {
    GpuHdTextureSession& s = *g_textures;
    if (!s.dump || !s.dump_error.empty() || s_dumps_suppressed) return;
    s.duck_pack->dump_draw(q, semi);
    textures_check_dumps(s);
}

void gpu_hd_textures_observe_draw(u16 texpage, u16 clut_x, u16 clut_y, const int texels[4], u32 window, bool semi) {
    HdTextureDrawQuery q;
    if (!g_textures || !g_textures->dump || !g_textures->dump_error.empty()) return;
    if (!build_query(texpage, clut_x, clut_y, texels, window, &q)) return;
    g_textures->diag.draw_queries++;
    dump_query(q, semi);
}

namespace {

bool answer(GpuHdTextureImage* out, const std::shared_ptr<const TextureImage>& image, u64 key, const VramArea& at,
            GpuHdTextureMode mode) {
    *out = {image->pixels.data(),
            image->width,
            image->height,
            key,
            g_textures_generation,
            i32(at.x),
            i32(at.y),
            i32(at.w),
            i32(at.h),
            mode,
            new std::shared_ptr<const TextureImage>(image)};
    g_textures->diag.ready_draws++;
    return true;
}

// A pack's picture. One that the card still has needn't be decoded again, however many there are.
bool show(ImageCache& images, u64 key, const std::string& path, const VramArea& at, GpuHdTextureMode mode,
          GpuHdTextureImage* out) {
    i32 width, height;
    if (gl_renderer_hd_texture_cached(key, g_textures_generation, &width, &height)) {
        *out = {nullptr,   u32(width), u32(height), key,    g_textures_generation, i32(at.x), i32(at.y),
                i32(at.w), i32(at.h),  mode,        nullptr};
        g_textures->diag.ready_draws++;
        return true;
    }
    images.request(key, path);
    const SharedImage image = images.acquire(key);
    return image && answer(out, image, key, at, mode);
}

bool from_hash_pack(const HdTextureDrawQuery& q, GpuHdTextureImage* out) {
    HdTexturePack& pack = *g_textures->hash_pack;
    HdTexturePack::Match m;
    if (pack.match(q, &m) != HdTexturePack::MATCHED) return false;
    g_textures->diag.matched_draws++;
    const u32 per_word = q.texels_per_word();
    const VramArea at = {q.u_min - per_word * m.src_x - q.u_min % per_word, q.v_min - m.src_y, per_word * m.width, m.height};
    return show(pack.images, m.key, m.entry->path, at, u32(m.key) == ANY_PALETTE ? HD_TEXTURE_INDEXED : HD_TEXTURE_AS_PAGE,
                out);
}

bool from_duck_pack(const HdTextureDrawQuery& q, bool semi, GpuHdTextureImage* out) {
    DuckTexturePack& pack = *g_textures->duck_pack;
    static std::vector<DuckTexturePack::Part> s_parts;
    if (pack.match_parts(q, semi, &s_parts) != DuckTexturePack::MATCHED) return false;
    g_textures->diag.matched_draws++;
    const DuckTexturePack::Part& p = s_parts[0];
    const bool whole = s_parts.size() == 1 && p.clip_x <= q.u_min && p.clip_y <= q.v_min &&
                       q.u_max < p.clip_x + i32(p.clip_w) && q.v_max < p.clip_y + i32(p.clip_h);
    if (!whole) {
        const SharedComposition c = compose_texture(q, s_parts);
        if (!c) return false;
        const VramArea at = {q.u_min, q.v_min, q.u_max - q.u_min + 1u, q.v_max - q.v_min + 1u};
        return answer(out, {c, &c->image}, c->serial, at, HD_TEXTURE_COMPOSED);
    }
    return show(pack.images, p.entry, p.from->path, {u32(p.x), u32(p.y), p.w, p.h},
                p.from->key.semi_transparent ? HD_TEXTURE_BY_ALPHA : HD_TEXTURE_OPAQUE, out);
}

bool acquire(const u16*, u16 texpage, u16 clut_x, u16 clut_y, const u8 limits[4], u32 window, bool semi,
             GpuHdTextureImage* out) {
    *out = {};
    if (!g_textures) return false;
    g_textures->diag.draw_queries++;
    const int texels[4] = {limits[0], limits[1], limits[2], limits[3]};
    HdTextureDrawQuery q;
    if (!build_query(texpage, clut_x, clut_y, texels, window, &q)) return false;
    dump_query(q, semi);
    if (!g_textures->replacements) return false;
    return g_textures->hash_pack ? from_hash_pack(q, out) : from_duck_pack(q, semi, out);
}

void release(GpuHdTextureImage* image, bool shown) {
    if (g_textures) g_textures->diag.applied_draws += shown;
    delete static_cast<std::shared_ptr<const TextureImage>*>(image->owner);
    *image = {};
}

void note_cache(bool evicted) {
    if (g_textures) (evicted ? g_textures->diag.gl_evictions : g_textures->diag.gl_uploads)++;
}

} // namespace

const GlTextureSource TEXTURES_FOR_OPENGL = {acquire, release, note_cache, mod_texture_bank_pixels, mod_texture_bank_batchable};
