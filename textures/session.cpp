// Texture packs: choosing one, telling it what happens to VRAM, and asking it for pictures.
#include "textures/session.h"

#include "common/bytes.h"
#include "common/log.h"
#include "runtime/mods/texture_banks.h"

#include <atomic>
#include <chrono>
#include <filesystem>
#include <fmt/format.h>

namespace fs = std::filesystem;

std::unique_ptr<GpuHdTextureSession> g_textures;
const u16* g_textures_vram;
bool g_gpu_hd_textures_on;
static bool s_dumps_suppressed;
static u64 s_generation = 1; // pictures of an earlier session never match the card's

// --- Choosing a pack ---

namespace {

bool looks_hash_named(const fs::path& root) {
    std::error_code error;
    const std::string name = root.filename().string();
    return fs::exists(root / "Hashes.ini", error) || fs::exists(root.parent_path() / "Hashes.ini", error) ||
           name.ends_with("-texture-replacements");
}

void preload(GpuHdTextureSession& s) {
    constexpr u64 CAP = u64(512) << 20;
    constexpr u32 THREADS = 4;
    const auto start = std::chrono::steady_clock::now();
    TexturePreloadStats duck, hash;
    bool complete = s.duck_pack->images.preload(s.duck_pack->pictures(), CAP, THREADS, &duck);
    if (s.hash_pack) complete &= s.hash_pack->images.preload(s.hash_pack->pictures(), CAP - duck.bytes, THREADS, &hash);
    if (!(duck.candidates + hash.candidates)) return;
    const auto took = std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start);
    log_plain_error("psxtovel: texture pack: preloaded %d/%d images (%.1f MiB) in %lld ms%s; %d over the %u MiB preload cap, %d failed "
                    "(%d worker errors); the rest decode on demand",
                    duck.resident + hash.resident, duck.candidates + hash.candidates, double(duck.bytes + hash.bytes) / (1 << 20),
                    (long long)took.count(), complete ? " (complete)" : " (partial)", duck.over_cap + hash.over_cap,
                    unsigned(CAP >> 20), duck.failed + hash.failed, duck.worker_errors + hash.worker_errors);
}

void open_packs(GpuHdTextureSession& s) {
    std::string error;
    s.hash_pack = HdTexturePack::open(s.root, &error);
    if (!s.hash_pack && looks_hash_named(s.root)) throw std::runtime_error(error);
    if (!s.hash_pack) {
        const fs::path root = s.root, base = root.filename() == "replacements" ? root.parent_path() : root;
        fs::create_directories(base / "replacements");
        fs::create_directories(base / "dumps");
    }
    s.duck_pack = DuckTexturePack::open(s.root, &error);
    if (!s.duck_pack) throw std::runtime_error(error);
}

// What the old session knows about VRAM holds for the new one too, when both read the same folder.
void take_over(GpuHdTextureSession& s, GpuHdTextureSession& old) {
    std::string error;
    gl_renderer_clear_hd_texture_cache();
    if (!old.duck_pack->flush_dumps(&error)) {
        old.last_error = error;
        throw std::runtime_error(error);
    }
    if (!(old.replacements || old.dump) || old.root != s.root) return;
    if (!s.duck_pack->copy_tracking(*old.duck_pack))
        throw std::runtime_error("Could not preserve texture-upload tracking during reload.");
    if (!s.hash_pack || !old.hash_pack) return;
    const std::vector<u8> state = old.hash_pack->save_tracking();
    if (state.empty()) throw std::runtime_error("Could not save Beetle texture-upload tracking during reload.");
    if (!s.hash_pack->load_tracking(state.data(), state.size()))
        throw std::runtime_error("Could not restore Beetle texture-upload tracking during reload.");
    s.restage = old.restage;
}

bool acquire(const u16* vram, u16 texpage, u16 clut_x, u16 clut_y, const u8 limits[4], u32 window, bool semi, GpuHdTextureImage* out);
void release(GpuHdTextureImage* image);
void note_cache(bool evicted) {
    if (g_textures) (evicted ? g_textures->diag.gl_evictions : g_textures->diag.gl_uploads)++;
}

} // namespace

bool gpu_hd_textures_configure(const std::string& root, bool replacements, bool dump, std::string* message) {
    if (message) message->clear();
    if (root.empty()) {
        if (replacements || dump) {
            if (message) *message = "Select an external texture-pack directory.";
            return false;
        }
        gpu_hd_textures_shutdown();
        return true;
    }
    auto next = std::make_unique<GpuHdTextureSession>();
    next->root = root;
    next->replacements = replacements;
    next->dump = dump;
    try {
        open_packs(*next);
        if (replacements) preload(*next);
        if (g_textures) take_over(*next, *g_textures);
    } catch (const std::exception& e) {
        if (message) *message = e.what();
        return false;
    }
    gl_renderer_set_hd_texture_mode(replacements || dump);
    gl_renderer_clear_hd_texture_cache();
    g_textures = std::move(next);
    g_gpu_hd_textures_on = replacements || dump;
    s_generation++;
    const DuckTexturePack& duck = *g_textures->duck_pack;
    const HdTexturePack* hash = g_textures->hash_pack.get();
    log_plain_error("psxtovel: texture pack '%s': %zu replacements, %zu ambiguous, %zu ignored", root.c_str(),
                    hash ? hash->replacements() : duck.entries().size(), hash ? hash->ambiguous() : duck.duplicates(),
                    duck.note_count());
    if (const std::string text = duck.diagnostic(); !text.empty()) log_plain_error("psxtovel: texture pack: %s", text.c_str());
    return true;
}

bool gpu_hd_textures_reload(std::string* message) {
    if (!g_textures) {
        if (message) *message = "No texture-pack session is active.";
        return false;
    }
    const std::string root = g_textures->root; // goes with the session
    return gpu_hd_textures_configure(root, g_textures->replacements, g_textures->dump, message);
}

void gpu_hd_textures_shutdown() {
    gl_renderer_set_hd_texture_mode(0);
    gl_renderer_clear_hd_texture_cache();
    g_textures = nullptr;
    g_gpu_hd_textures_on = false;
    s_generation++;
}

static void reset_tracking() {
    gl_renderer_clear_hd_texture_cache();
    GpuHdTextureSession& s = *g_textures;
    s.compositions.clear();
    s.composition_bytes = 0;
    s.copy_pending = false;
    if (s.hash_pack) s.hash_pack->reset_tracking();
    s.duck_pack->reset_tracking();
}

static std::atomic<bool> s_tells_dump_failure; // to the player

static void fail_dumps() {
    g_textures->dump_failed = true;
    s_tells_dump_failure = true;
    log_error("HD textures: dumping ends: %s", g_textures->last_error.c_str());
}
bool gpu_hd_textures_take_dump_failure() {
    return s_tells_dump_failure && s_tells_dump_failure.exchange(false);
}

void gpu_hd_textures_set_dump_enabled(bool on) {
    if (!g_textures || g_textures->dump == on) return;
    GpuHdTextureSession& s = *g_textures;
    gl_renderer_render_thread_sync("hd_set_dump");
    if (on && !s.replacements) reset_tracking(); // nobody told it of VRAM
    if (!on && !s.duck_pack->flush_dumps(&s.last_error)) return fail_dumps();
    gl_renderer_set_hd_texture_mode(on || s.replacements);
    s.dump = on;
    s.dump_failed = false;
    g_gpu_hd_textures_on = on || s.replacements;
}

void gpu_hd_textures_suppress_dumps(bool on) { s_dumps_suppressed = on; }
bool gpu_hd_textures_replacements_enabled() { return g_textures && g_textures->replacements; }
bool gpu_hd_textures_dump_enabled() { return g_textures && g_textures->dump; }

// --- What happens to VRAM ---

void gpu_hd_textures_set_vram(const u16* vram) {
    static const GlTextureSource s_source = {acquire, release, note_cache, mod_texture_bank_pixels};
    gl_renderer_set_texture_source(&s_source);
    g_textures_vram = vram;
    if (g_textures) reset_tracking();
}

void gpu_hd_textures_invalidate(int x, int y, int w, int h) {
    if (!g_textures || w <= 0 || h <= 0) return;
    if (w > int(TEXTURE_VRAM_W) || h > int(TEXTURE_VRAM_H)) return reset_tracking();
    const u32 column = u32(x) % TEXTURE_VRAM_W, row = u32(y) % TEXTURE_VRAM_H;
    if (g_textures->hash_pack) g_textures->hash_pack->invalidate(column, row, u32(w), u32(h));
    g_textures->duck_pack->invalidate(column, row, u32(w), u32(h));
}
void gpu_hd_textures_begin_upload(int x, int y, int w, int h) { gpu_hd_textures_invalidate(x, y, w, h); }

static std::vector<u16> words_in(const VramArea& a) { // around the edges
    std::vector<u16> words;
    words.reserve(size_t(a.w) * a.h);
    for (u32 y = 0; y < a.h; y++)
        for (u32 x = 0; x < a.w; x++)
            words.push_back(g_textures_vram[(a.y + y) % TEXTURE_VRAM_H * TEXTURE_VRAM_W + (a.x + x) % TEXTURE_VRAM_W]);
    return words;
}

static void remember_for_restage(const VramArea& area) {
    constexpr size_t ENTRIES_MAX = 256;
    std::deque<VramArea>& list = g_textures->restage;
    if (std::find(list.begin(), list.end(), area) == list.end()) list.push_back(area);
    const auto words = [&] {
        u64 sum = 0;
        for (const VramArea& a : list) sum += u64(a.w) * a.h;
        return sum;
    };
    while (list.size() > 1 && (list.size() > ENTRIES_MAX || words() > TEXTURE_VRAM_WORDS)) list.pop_front();
}

void gpu_hd_textures_track_upload(int x, int y, int w, int h) {
    if (!g_textures || !g_textures_vram || w < 1 || h < 1 || w > int(TEXTURE_VRAM_W) || h > int(TEXTURE_VRAM_H)) return;
    if (w == int(TEXTURE_VRAM_W) && h == int(TEXTURE_VRAM_H)) return gpu_hd_textures_restage(); // a loaded state
    const VramArea area = {u32(x) % TEXTURE_VRAM_W, u32(y) % TEXTURE_VRAM_H, u32(w), u32(h)};
    if (HdTexturePack* pack = g_textures->hash_pack.get()) {
        const u32 hash = pack->track_upload(area.x, area.y, area.w, area.h, words_in(area).data());
        if (pack->has_texture(hash)) remember_for_restage(area);
    }
    g_textures->duck_pack->track_upload(area.x, area.y, area.w, area.h, g_textures_vram);
}

void gpu_hd_textures_restage() {
    if (!g_textures) return;
    reset_tracking();
    HdTexturePack* pack = g_textures->hash_pack.get();
    if (!pack || !g_textures_vram) return;
    for (const VramArea& area : g_textures->restage) {
        const std::vector<u16> words = words_in(area);
        if (pack->has_texture(hd_texture_crc32_words_le(words.data(), words.size())))
            pack->track_upload(area.x, area.y, area.w, area.h, words.data());
    }
}

void gpu_hd_textures_begin_copy(int sx, int sy, int dx, int dy, int w, int h) {
    if (!g_textures || !g_textures_vram) return;
    g_textures->copy_pending = false;
    if (w < 1 || h < 1 || w > int(TEXTURE_VRAM_W) || h > int(TEXTURE_VRAM_H)) return reset_tracking();
    const u32 from_x = u32(sx) % TEXTURE_VRAM_W, from_y = u32(sy) % TEXTURE_VRAM_H, x = u32(dx) % TEXTURE_VRAM_W,
              y = u32(dy) % TEXTURE_VRAM_H;
    if (g_textures->hash_pack) g_textures->hash_pack->invalidate(x, y, u32(w), u32(h));
    g_textures->copy_pending = g_textures->duck_pack->begin_copy(from_x, from_y, x, y, u32(w), u32(h));
    if (!g_textures->copy_pending) g_textures->duck_pack->invalidate(x, y, u32(w), u32(h));
}

void gpu_hd_textures_end_copy() {
    if (!g_textures || !g_textures->copy_pending) return;
    g_textures->copy_pending = false;
    if (!g_textures->duck_pack->end_copy(g_textures_vram)) reset_tracking();
}

// --- Draws ---

static bool build_query(u16 texpage, u16 clut_x, u16 clut_y, const int texels[4], u32 window, HdTextureDrawQuery* q) {
    const int mode = texpage >> 7 & 3;
    if (!g_textures_vram || mode == 3) return false;
    for (int i = 0; i < 2; i++)
        if (texels[i] < 0 || texels[i + 2] > 255 || texels[i + 2] < texels[i]) return false;
    // The texture window moves texels about; what counts is where they end up.
    u8 low[2] = {255, 255}, high[2] = {0, 0};
    for (int axis = 0; axis < 2; axis++) {
        const u32 mask = (window >> 5 * axis & 31) * 8, offset = (window >> (10 + 5 * axis) & 31) * 8;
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

static void dump_query(const HdTextureDrawQuery& q, bool semi) {
    GpuHdTextureSession& s = *g_textures;
    if (!s.dump || s.dump_failed || s_dumps_suppressed) return;
    std::string error;
    if (s.duck_pack->dump_draw(q, semi, &error) >= 0) return;
    s.last_error = error;
    fail_dumps();
}

void gpu_hd_textures_observe_draw(u16 texpage, u16 clut_x, u16 clut_y, const int texels[4], u32 window, bool semi) {
    HdTextureDrawQuery q;
    if (!g_textures || !g_textures->dump || g_textures->dump_failed) return;
    if (!build_query(texpage, clut_x, clut_y, texels, window, &q)) return;
    g_textures->diag.draw_queries++;
    dump_query(q, semi);
}

namespace {

enum ImageMode { AS_THE_PAGE = 1, OPAQUE, BY_ALPHA, COMPOSED, ANY_PALETTES };

bool answer(GpuHdTextureImage* out, const std::shared_ptr<const TextureImage>& image, u64 key, const VramArea& at, i32 mode) {
    *out = {image->pixels.data(), image->width, image->height, key, s_generation, i32(at.x), i32(at.y), i32(at.w), i32(at.h), mode,
            new std::shared_ptr<const TextureImage>(image)};
    g_textures->diag.ready_draws++;
    return true;
}

// A pack's picture. One that the card still has needn't be decoded again, however many there are.
bool show(ImageCache& images, u64 key, const std::string& path, const VramArea& at, i32 mode, GpuHdTextureImage* out) {
    i32 width, height;
    if (gl_renderer_hd_texture_cached(key, s_generation, &width, &height)) {
        *out = {nullptr, u32(width), u32(height), key, s_generation, i32(at.x), i32(at.y), i32(at.w), i32(at.h), mode, nullptr};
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
    return show(pack.images, m.key, m.entry->path, at, u32(m.key) == ANY_PALETTE ? ANY_PALETTES : AS_THE_PAGE, out);
}

bool from_duck_pack(const HdTextureDrawQuery& q, bool semi, GpuHdTextureImage* out) {
    DuckTexturePack& pack = *g_textures->duck_pack;
    static std::vector<DuckTexturePack::Part> s_parts;
    if (pack.match_parts(q, semi, &s_parts) != DuckTexturePack::MATCHED) return false;
    g_textures->diag.matched_draws++;
    const DuckTexturePack::Part& p = s_parts[0];
    const bool whole = s_parts.size() == 1 && p.clip_x <= q.u_min && p.clip_y <= q.v_min && q.u_max < p.clip_x + i32(p.clip_w) &&
                       q.v_max < p.clip_y + i32(p.clip_h);
    if (!whole) {
        const SharedComposition c = compose_texture(q, s_parts);
        if (!c) return false;
        const VramArea at = {q.u_min, q.v_min, q.u_max - q.u_min + 1u, q.v_max - q.v_min + 1u};
        return answer(out, {c, &c->image}, c->serial, at, COMPOSED);
    }
    return show(pack.images, p.entry, p.from->path, {u32(p.x), u32(p.y), p.w, p.h}, p.from->key.semi_transparent ? BY_ALPHA : OPAQUE,
                out);
}

bool acquire(const u16*, u16 texpage, u16 clut_x, u16 clut_y, const u8 limits[4], u32 window, bool semi, GpuHdTextureImage* out) {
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

void release(GpuHdTextureImage* image) {
    if (g_textures) g_textures->diag.applied_draws++;
    delete static_cast<std::shared_ptr<const TextureImage>*>(image->owner);
    *image = {};
}

} // namespace

// --- Savestates ---

static constexpr u32 RESIDENCY_MAGIC = 0x52444850, RESIDENCY_VERSION = 2, RESIDENCY_HEADER = 16; // "PHDR"

std::vector<u8> gpu_hd_textures_residency_save() {
    if (!g_textures || !g_textures->hash_pack || !g_textures_vram) return {};
    gl_renderer_render_thread_sync("hd_residency");
    const std::vector<u8> state = g_textures->hash_pack->save_tracking();
    if (state.empty()) return {};
    std::vector<u8> data(RESIDENCY_HEADER);
    store_le32(&data[0], RESIDENCY_MAGIC);
    store_le32(&data[4], RESIDENCY_VERSION);
    store_le32(&data[8], hd_texture_crc32_words_le(g_textures_vram, TEXTURE_VRAM_WORDS));
    store_le32(&data[12], g_textures->hash_pack->identity());
    data.insert(data.end(), state.begin(), state.end());
    return data;
}

bool gpu_hd_textures_residency_load(const u8* data, size_t size) {
    if (!data || size < RESIDENCY_HEADER || !g_textures || !g_textures->hash_pack || !g_textures_vram) return false;
    gl_renderer_render_thread_sync("hd_residency");
    HdTexturePack& pack = *g_textures->hash_pack;
    return load_le32(data) == RESIDENCY_MAGIC && load_le32(data + 4) == RESIDENCY_VERSION &&
           load_le32(data + 12) == pack.identity() &&
           load_le32(data + 8) == hd_texture_crc32_words_le(g_textures_vram, TEXTURE_VRAM_WORDS) &&
           pack.load_tracking(data + RESIDENCY_HEADER, size - RESIDENCY_HEADER);
}

// --- Diagnostics ---

void gpu_hd_textures_get_diag(GpuHdTextureDiag* out) {
    *out = {};
    if (!g_textures) return;
    gl_renderer_render_thread_sync("hd_diag");
    GpuHdTextureSession& s = *g_textures;
    *out = s.diag;
    out->root = s.root;
    out->replacements = s.replacements;
    out->active = s.replacements || s.dump;
    out->dump = s.dump && !s.dump_failed;
    out->format = s.hash_pack ? 1 : 2;
    const ImageCache::Info images = s.duck_pack->images.info();
    out->dumped_textures = s.duck_pack->dumps_queued();
    out->pending_dump_sources = s.duck_pack->pending_sources();
    out->decoded_images = images.images;
    out->decode_evictions = images.evictions;
    out->decoded_bytes = images.bytes;
    out->replacement_count = s.hash_pack ? s.hash_pack->replacements() : s.duck_pack->entries().size();
    out->diagnostic = s.duck_pack->diagnostic();
    if (!s.last_error.empty()) out->diagnostic += (out->diagnostic.empty() ? "" : "; ") + s.last_error;
}

int gpu_hd_textures_debug_uploads_at(int x, int y, std::string* json) {
    json->clear();
    return g_textures && g_textures->hash_pack ? g_textures->hash_pack->debug_uploads_at(u32(x), u32(y), json) : 0;
}
