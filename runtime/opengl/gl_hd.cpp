// Manages replaced textures on the card, which are kept while there is room, and texture banks.
#include "runtime/opengl/gl_hd.h"

#include "platform/environment.h"
#include "runtime/include/plugin_api.h"

#include <unordered_map>

SelectedBank g_bank;
static const GpuTextureSource* s_source;

void gl_renderer_set_texture_source(const GpuTextureSource* source) {
    gl_enter("texture_source");
    s_source = source;
}

// --- Replaced textures ---

namespace {

struct Key {
    u64 a, b;
    bool operator==(const Key&) const = default;
};
struct KeyHash {
    size_t operator()(const Key& key) const { return size_t(key.a ^ key.b * 0x9E3779B97F4A7C15u); }
};
struct CachedTexture {
    GLuint texture;
    int width, height;
    u64 last_use;
    u64 bytes() const { return u64(width) * u64(height) * 4; }
};

} // namespace

static std::unordered_map<Key, CachedTexture, KeyHash> s_cache;
static u64 s_cache_bytes, s_uses;

static u64 budget() {
    static const u64 s_budget = u64(env_number("PSX_HD_GL_CACHE_MIB", 2048, 64, 16384)) << 20;
    return s_budget;
}

static void note_event(GpuTextureEvent event) {
    if (s_source->note) s_source->note(event);
}

// Removes the least recently used texture. Returns false if there is none left.
static bool evict() {
    auto oldest = s_cache.begin();
    for (auto at = s_cache.begin(); at != s_cache.end(); ++at)
        if (at->second.last_use < oldest->second.last_use) oldest = at;
    if (oldest == s_cache.end()) return false;
    flush_drawing(SITE_HD_EVICT); // pending triangles may still show the texture
    p_glDeleteTextures(1, &oldest->second.texture);
    s_cache_bytes -= oldest->second.bytes();
    s_cache.erase(oldest);
    note_event(TEXTURE_EVICTED);
    return true;
}

static GLuint upload(const GpuHdTextureImage& image) {
    constexpr size_t MOST = 4096;
    const int w = int(image.width), h = int(image.height);
    const u64 bytes = u64(image.width) * image.height * 4;
    if (!image.pixels || !bytes || image.src_w <= 0 || image.src_h <= 0 ||
        std::max(image.width, image.height) > u32(g_gl.max_dim) || bytes > budget())
        return 0;
    while (s_cache.size() >= MOST || s_cache_bytes + bytes > budget())
        if (!evict()) return 0;
    drain_errors();
    GLuint texture = make_texture(GL_RGBA8, w, h);
    p_glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, w, h, GL_RGBA, GL_UNSIGNED_BYTE, image.pixels);
    p_glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR_MIPMAP_LINEAR);
    p_glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
    constexpr GLenum MAX_ANISOTROPY = 0x84FE; // an old extension that every card has
    if (g_draw.tex_aniso > 1) p_glTexParameterf(GL_TEXTURE_2D, MAX_ANISOTROPY, float(g_draw.tex_aniso));
    p_glGenerateMipmap(GL_TEXTURE_2D);
    if (p_glGetError() == GL_NO_ERROR) return texture;
    p_glDeleteTextures(1, &texture);
    return 0;
}

static GLuint texture_of(GpuHdTextureImage& image) {
    const Key key = {image.key_a, image.key_b};
    if (const auto known = s_cache.find(key); known != s_cache.end()) {
        known->second.last_use = ++s_uses;
        return known->second.texture;
    }
    const GLuint texture = s_source->pixels(&image) ? upload(image) : 0;
    if (!texture) return 0;
    const CachedTexture& added = s_cache[key] = {texture, int(image.width), int(image.height), ++s_uses};
    s_cache_bytes += added.bytes();
    note_event(TEXTURE_CACHED);
    return texture;
}

GLuint hd_texture_for(const GpuShape& shape, TexturedVertex v[3]) {
    if (!g_gl.hd_native_authority || g_bank.texture || !s_source || !s_source->match) return 0;
    const GpuTexture& replaced = shape.texture;
    // The limits leave out neighboring texels that a stretched texture shows, because packs don't include them.
    const TextureLimits l = sw_uv_limits(shape);
    const u8 texels[] = {u8(l.u_min), u8(l.v_min), u8(l.u_max), u8(l.v_max)};
    GpuHdTextureImage image = {};
    if (!s_source->match(replaced.page, replaced.clut_x, replaced.clut_y, texels, g_draw.rules.texture_window,
                         shape.rules.blending >= 0, &image))
        return 0;
    const GLuint texture = texture_of(image);
    if (!texture) return 0;
    for (int i = 0; i < 3; i++) {
        const i32 source[] = {image.src_x, image.src_y, image.src_w, image.src_h};
        std::copy(source, source + 4, v[i].hd_source);
        v[i].filter = u8((v[i].filter & 31) | (image.mode & 7) << 5);
    }
    note_event(TEXTURE_SHOWN);
    return texture;
}

void gl_renderer_clear_hd_texture_cache() {
    gl_enter("clear_hd_texture_cache");
    if (g_gl.ctx) flush_drawing(SITE_HD_CLEAR);
    for (auto& [key, cached] : s_cache)
        if (g_gl.ctx) p_glDeleteTextures(1, &cached.texture);
    s_cache.clear();
    s_cache_bytes = 0;
}

void gl_renderer_set_hd_texture_mode(int on) {
    gl_enter("set_hd_texture_mode");
    if (g_gl.hd_native_authority == (on != 0)) return;
    if (g_gl.raster_ok) {
        flush_drawing(SITE_HD_MODE);
        if (on)
            ensure_cpu(); // memory is authoritative from here on
        else
            up_add(ALL_VRAM); // the card still shows replaced textures
    }
    g_gl.hd_native_authority = on != 0;
    g_bank = {};
}

// --- Banks ---

static constexpr u32 BANKS = 65536;
static GLuint s_banks[BANKS];

int gl_renderer_texture_banks_supported() {
    // Triangles whose bank is missing aren't drawn at all. So in a match, either all players must have banks, or none of them.
    const bool everyone_has = !g_gl.cpu_auth_dual || psx_mod_netplay_requires_texture_banks();
    return g_gl.raster_ok && !g_gl.hd_native_authority && everyone_has && s_source && s_source->bank;
}

static GLuint bank_texture(u32 bank) {
    GLuint& texture = s_banks[bank];
    int w = 0, h = 0;
    const u16* words = texture ? nullptr : s_source->bank(bank, &w, &h);
    if (!words || w <= 0 || h <= 0) return texture;
    drain_errors();
    texture = make_texture(GL_R16UI, w, h);
    p_glPixelStorei(GL_UNPACK_ALIGNMENT, 2);
    p_glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, w, h, GL_RED_INTEGER, GL_UNSIGNED_SHORT, words);
    p_glPixelStorei(GL_UNPACK_ALIGNMENT, 4);
    if (p_glGetError() != GL_NO_ERROR) {
        p_glDeleteTextures(1, &texture);
        texture = 0;
    }
    return texture;
}

static int select_bank(u32 bank, bool live_clut) {
    gl_enter("select_texture_bank");
    bank %= BANKS;
    if (bank == 0) {
        g_bank = {};
        return 1;
    }
    const GLuint texture = gl_renderer_texture_banks_supported() ? bank_texture(bank) : 0;
    if (texture) g_bank = {texture, live_clut, bank};
    return texture != 0;
}
int gl_renderer_select_texture_bank(u32 bank) { return select_bank(bank, false); }
int gl_renderer_select_texture_bank_live_clut(u32 bank) { return select_bank(bank, true); }

bool bank_draws_alone(int semi) {
    return g_bank.texture && semi >= 0 && !s_source->bank_batchable(g_bank.number, g_draw.rules.mask.check, u32(semi));
}

// The textures themselves are freed with the context.
void forget_banks() {
    std::fill(s_banks, s_banks + BANKS, 0);
    g_bank = {};
}
