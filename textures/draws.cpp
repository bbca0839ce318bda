// Finds the picture that a textured draw shows in place of the game's texture, and dumps the textures that draws use.
#include "runtime/mods/texture_banks.h"
#include "textures/session.h"

static bool build_query(u16 texpage, u16 clut_x, u16 clut_y, const int texels[4], u32 window, HdTextureDrawQuery* q) {
    const int mode = texpage >> 7 & 3;
    if (!g_textures_vram || mode == 3) return false;
    for (int i = 0; i < 2; i++)
        if (texels[i] < 0 || texels[i + 2] > 255 || texels[i + 2] < texels[i]) return false;
    // The texture window remaps coordinates, so find the range that the draw really samples.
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

void place(u64 key, const VramRect& at, GpuHdTextureMode mode, GpuHdTextureImage* out) {
    *out = {key, g_textures_generation, at.x0, at.y0, at.width(), at.height(), mode, nullptr, 0, 0};
}

bool from_hash_pack(const HdTextureDrawQuery& q, GpuHdTextureImage* out) {
    HdTexturePack& pack = *g_textures->hash_pack;
    HdTexturePack::Match m;
    if (pack.match(q, &m) != HdTexturePack::MATCHED) return false;
    g_textures->diag.matched_draws++;
    const u32 per_word = q.texels_per_word();
    const VramRect at =
        vram_rect(q.u_min - per_word * m.src_x - q.u_min % per_word, q.v_min - m.src_y, per_word * m.width, m.height);
    const u64 picture = pack.images.picture_of(m.key);
    g_textures->matched = {&pack.images, picture, &m.entry->path, nullptr, false};
    place(picture, at, u32(m.key) == ANY_PALETTE ? HD_TEXTURE_INDEXED : HD_TEXTURE_AS_PAGE, out);
    return true;
}

bool from_duck_pack(const HdTextureDrawQuery& q, bool semi, GpuHdTextureImage* out) {
    DuckTexturePack& pack = *g_textures->duck_pack;
    static std::vector<DuckTexturePack::Part> s_parts;
    if (pack.match_parts(q, semi, &s_parts) != DuckTexturePack::MATCHED) return false;
    g_textures->diag.matched_draws++;
    const DuckTexturePack::Part& p = s_parts[0];
    if (s_parts.size() > 1 || !p.covers(q)) {
        const SharedComposition c = compose_texture(q, s_parts);
        if (!c) return false;
        const VramRect at = {q.u_min, q.v_min, q.u_max, q.v_max};
        g_textures->matched = {nullptr, c->serial, nullptr, {c, &c->image}, false};
        place(c->serial, at, HD_TEXTURE_COMPOSED, out);
        return true;
    }
    const u64 picture = pack.images.picture_of(p.entry);
    g_textures->matched = {&pack.images, picture, &p.from->path, nullptr, false};
    place(picture, vram_rect(p.x, p.y, p.w, p.h), p.from->key.semi_transparent ? HD_TEXTURE_BY_ALPHA : HD_TEXTURE_OPAQUE, out);
    return true;
}

bool match(u16 texpage, u16 clut_x, u16 clut_y, const u8 limits[4], u32 window, bool semi, GpuHdTextureImage* out) {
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

// The renderer calls this only for pictures that the graphics card doesn't have. All others may leave the cache of decoded
// pictures.
bool pixels(GpuHdTextureImage* image) {
    MatchedPicture& m = g_textures->matched;
    if (m.images) {
        m.images->request(m.key, *m.path);
        m.image = m.images->acquire(m.key);
    }
    if (!m.image) return false;
    m.asked = true;
    g_textures->diag.ready_draws++;
    image->pixels = m.image->pixels.data();
    image->width = m.image->width;
    image->height = m.image->height;
    return true;
}

void note(GpuTextureEvent event) {
    if (!g_textures) return;
    GpuHdTextureDiag& diag = g_textures->diag;
    if (event == TEXTURE_CACHED) diag.gl_uploads++;
    if (event == TEXTURE_EVICTED) diag.gl_evictions++;
    if (event != TEXTURE_SHOWN) return;
    diag.applied_draws++;
    if (!g_textures->matched.asked) diag.ready_draws++;
}

} // namespace

const GpuTextureSource TEXTURE_SOURCE = {match, pixels, note, mod_texture_bank_pixels, mod_texture_bank_batchable};
