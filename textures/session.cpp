// Chooses a texture pack, tells it about changes to VRAM, and provides data for savestates and diagnostics.
#include "textures/session.h"

#include "common/bytes.h"
#include "common/log.h"
#include "platform/memory.h"
#include "runtime/render/features.h"

#include <atomic>
#include <chrono>
#include <filesystem>

namespace fs = std::filesystem;

std::unique_ptr<GpuHdTextureSession> g_textures;
const u16* g_textures_vram;
bool g_gpu_hd_textures_on;
u64 g_textures_generation = 1;

// Calls a function of the renderer, if the renderer can replace textures.
template <typename... Args> static void call_renderer(void (*GpuTextures::*what)(Args...), std::type_identity_t<Args>... args) {
    if (const GpuTextures* renderer = gr_features().textures) (renderer->*what)(args...);
}

// --- Dumps ---

// Set until the player has been told that dumping has stopped.
static std::atomic<bool> s_has_unreported_dump_failure;
bool gpu_hd_textures_take_dump_failure() {
    return s_has_unreported_dump_failure && s_has_unreported_dump_failure.exchange(false);
}

void textures_check_dumps(GpuHdTextureSession& s) {
    const std::string error = s.duck_pack->take_dump_error();
    if (error.empty()) return;
    s.dump_error = error;
    s_has_unreported_dump_failure = true;
    log_plain_error("psxtovel: texture pack: dumping stopped: %s", error.c_str());
}

static void finish_dumps(GpuHdTextureSession& s) {
    s.duck_pack->flush_dumps();
    textures_check_dumps(s);
}

// --- Choosing a pack ---

namespace {

bool looks_hash_named(const fs::path& root) {
    std::error_code error;
    const std::string name = root.filename().string();
    return fs::exists(root / "Hashes.ini", error) || fs::exists(root.parent_path() / "Hashes.ini", error) ||
           name.ends_with("-texture-replacements");
}

// Decodes the pictures ahead of time. If the folder has a pack named by hash, only that pack supplies pictures.
void preload(GpuHdTextureSession& s) {
    constexpr u64 CAP = u64(512) << 20;
    constexpr u32 THREADS = 4;
    const std::vector<ImageCache::Picture> pictures = s.hash_pack ? s.hash_pack->pictures() : s.duck_pack->pictures();
    if (pictures.empty()) return;
    const auto start = std::chrono::steady_clock::now();
    (s.hash_pack ? s.hash_pack->images : s.duck_pack->images)
        .preload(pictures, CAP, THREADS, [start](const TexturePreloadStats& stats) {
            const auto took = std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start);
            log_plain_error("psxtovel: texture pack: preloaded %d/%d images (%.1f MiB) in %lld ms%s; %d over the %u MiB "
                            "preload cap, %d failed (%d worker errors); the rest decode on demand",
                            stats.resident, stats.candidates, double(stats.bytes) / (1 << 20), (long long)took.count(),
                            stats.resident == stats.candidates ? " (complete)" : " (partial)", stats.over_cap,
                            unsigned(CAP >> 20), stats.failed, stats.worker_errors);
        });
}

void open_packs(GpuHdTextureSession& s) {
    std::string error;
    s.hash_pack = HdTexturePack::open(s.root, &error);
    if (!s.hash_pack && looks_hash_named(s.root)) throw std::runtime_error(error);
    s.duck_pack = DuckTexturePack::open(s.root, &error);
    if (!s.duck_pack) throw std::runtime_error(error);
}

} // namespace

// Finishes the old session's dumps. If both sessions use the same folder, the new one takes over what the old one knows about
// VRAM.
static void take_over(GpuHdTextureSession& s, GpuHdTextureSession& old) {
    call_renderer(&GpuTextures::forget);
    finish_dumps(old);
    if (!(old.replacements || old.dump) || old.root != s.root) return;
    s.duck_pack->take_tracking(*old.duck_pack);
    if (s.hash_pack && old.hash_pack) s.hash_pack->take_tracking(*old.hash_pack);
}

// Tells the artist why a picture isn't shown if another file has the same name.
static void name_duplicates(const DuckTexturePack& pack) {
    constexpr int MOST_NAMED = 10;
    int named = 0;
    for (const DuckTexturePack::Entry& entry : pack.entries())
        if (entry.duplicate && named++ < MOST_NAMED)
            log_plain_error("psxtovel: texture pack: several files replace the same texture, so none is shown: %s",
                            fs::path(entry.path).filename().c_str());
}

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
    gpu_hd_textures_stop_validating(); // invalid pictures do no harm once the pack is in use
    auto next = std::make_unique<GpuHdTextureSession>();
    next->root = root;
    next->replacements = replacements;
    next->dump = dump;
    try {
        open_packs(*next);
        if (replacements) preload(*next);
        if (dump && !next->hash_pack) next->duck_pack->make_picture_folder();
    } catch (const std::exception& e) {
        if (message) *message = e.what();
        return false;
    }
    if (g_textures) take_over(*next, *g_textures);
    call_renderer(&GpuTextures::replace, replacements || dump);
    call_renderer(&GpuTextures::forget);
    const bool replaced = g_textures != nullptr;
    g_textures = std::move(next);
    if (replaced) give_memory_back();
    g_gpu_hd_textures_on = replacements || dump;
    g_textures_generation++;
    const DuckTexturePack& duck = *g_textures->duck_pack;
    const HdTexturePack* hash = g_textures->hash_pack.get();
    log_plain_error("psxtovel: texture pack '%s': %zu replacements, %zu ambiguous, %zu ignored", root.c_str(),
                    hash ? hash->replacements() : duck.entries().size(), hash ? hash->ambiguous() : duck.duplicates(),
                    duck.note_count());
    if (!duck.notes().empty()) log_plain_error("psxtovel: texture pack: %s", duck.notes().c_str());
    if (!hash) name_duplicates(duck);
    return true;
}

bool gpu_hd_textures_reload(std::string* message) {
    if (!g_textures) {
        if (message) *message = "No texture-pack session is active.";
        return false;
    }
    const std::string root = g_textures->root; // a copy, because the session is replaced
    return gpu_hd_textures_configure(root, g_textures->replacements, g_textures->dump, message);
}

void gpu_hd_textures_shutdown() {
    call_renderer(&GpuTextures::replace, false);
    call_renderer(&GpuTextures::forget);
    if (g_textures) {
        finish_dumps(*g_textures);
        g_textures = nullptr;
        give_memory_back();
    }
    g_gpu_hd_textures_on = false;
    g_textures_generation++;
}

static void reset_tracking() {
    if (g_textures->hash_pack) g_textures->hash_pack->reset_tracking();
    g_textures->duck_pack->reset_tracking();
}

void gpu_hd_textures_set_dump_enabled(bool on) {
    if (!g_textures || (g_textures->dump == on && g_textures->dump_error.empty())) return;
    GpuHdTextureSession& s = *g_textures;
    call_renderer(&GpuTextures::sync, "hd_set_dump");
    if (!s.dump && !s.replacements) reset_tracking(); // the session has missed the changes to VRAM
    s.dump_error.clear();
    if (!on) finish_dumps(s);
    call_renderer(&GpuTextures::replace, on || s.replacements);
    s.dump = on;
    g_gpu_hd_textures_on = on || s.replacements;
}

bool gpu_hd_textures_dump_enabled() { return g_textures && g_textures->dump; }

// --- What happens to VRAM ---

void gpu_hd_textures_set_vram(const u16* vram) {
    call_renderer(&GpuTextures::set_source, &TEXTURE_SOURCE);
    // A mod may have chosen a pack before there was a renderer.
    if (g_gpu_hd_textures_on) call_renderer(&GpuTextures::replace, true);
    g_textures_vram = vram;
    // If the guest only resets the chip, its textures are still in VRAM.
    gpu_hd_textures_track_upload(0, 0, VRAM_W, VRAM_H);
}

void gpu_hd_textures_invalidate(int x, int y, int w, int h) {
    if (!g_textures || w <= 0 || h <= 0) return;
    if (w > VRAM_W || h > VRAM_H) return reset_tracking();
    const u32 column = u32(x) % VRAM_W, row = u32(y) % VRAM_H;
    if (g_textures->hash_pack) g_textures->hash_pack->invalidate(column, row, u32(w), u32(h));
    g_textures->duck_pack->invalidate(column, row, u32(w), u32(h));
}

void gpu_hd_textures_track_upload(int x, int y, int w, int h) {
    if (!g_textures || !g_textures_vram || w < 1 || h < 1 || w > VRAM_W || h > VRAM_H) return;
    const VramRect area = vram_rect(x & (VRAM_W - 1), y & (VRAM_H - 1), w, h);
    HdTexturePack* hash_pack = g_textures->hash_pack.get();
    if (w == VRAM_W && h == VRAM_H) return gpu_hd_textures_restage(0, 0, w, h);
    if (hash_pack) hash_pack->track_upload(area.x0, area.y0, w, h, vram_words(g_textures_vram, area).data());
    g_textures->duck_pack->track_upload(area.x0, area.y0, w, h, g_textures_vram);
}

void gpu_hd_textures_restage(int x, int y, int w, int h) {
    if (!g_textures || !g_textures_vram) return;
    const VramRect restored = vram_rect(x, y, w, h);
    if (g_textures->hash_pack) g_textures->hash_pack->restage(g_textures_vram, restored);
    g_textures->duck_pack->restage(g_textures_vram, restored);
}

void gpu_hd_textures_begin_copy(int sx, int sy, int dx, int dy, int w, int h) {
    if (!g_textures || !g_textures_vram) return;
    if (w < 1 || h < 1 || w > VRAM_W || h > VRAM_H) return reset_tracking();
    const u32 x = u32(dx) % VRAM_W, y = u32(dy) % VRAM_H;
    if (g_textures->hash_pack) g_textures->hash_pack->invalidate(x, y, u32(w), u32(h));
    g_textures->duck_pack->begin_copy(u32(sx) % VRAM_W, u32(sy) % VRAM_H, x, y, u32(w), u32(h));
}

void gpu_hd_textures_end_copy() {
    if (g_textures) g_textures->duck_pack->end_copy(g_textures_vram);
}

// --- Savestates ---

static constexpr u32 RESIDENCY_MAGIC = 0x52444850, RESIDENCY_VERSION = 2, RESIDENCY_HEADER = 16; // "PHDR"

std::vector<u8> gpu_hd_textures_residency_save() {
    if (!g_textures || !g_textures->hash_pack || !g_textures_vram) return {};
    call_renderer(&GpuTextures::sync, "hd_residency");
    const std::vector<u8> state = g_textures->hash_pack->save_tracking();
    if (state.empty()) return {};
    std::vector<u8> data(RESIDENCY_HEADER);
    store_le32(&data[0], RESIDENCY_MAGIC);
    store_le32(&data[4], RESIDENCY_VERSION);
    store_le32(&data[8], hd_texture_crc32_words_le(g_textures_vram, VRAM_PIXELS));
    store_le32(&data[12], g_textures->hash_pack->identity());
    data.insert(data.end(), state.begin(), state.end());
    return data;
}

bool gpu_hd_textures_residency_load(const u8* data, size_t size) {
    if (!data || size < RESIDENCY_HEADER || !g_textures || !g_textures->hash_pack || !g_textures_vram) return false;
    call_renderer(&GpuTextures::sync, "hd_residency");
    HdTexturePack& pack = *g_textures->hash_pack;
    return load_le32(data) == RESIDENCY_MAGIC && load_le32(data + 4) == RESIDENCY_VERSION &&
           load_le32(data + 12) == pack.identity() &&
           load_le32(data + 8) == hd_texture_crc32_words_le(g_textures_vram, VRAM_PIXELS) &&
           pack.load_tracking(data + RESIDENCY_HEADER, size - RESIDENCY_HEADER);
}

// --- Diagnostics ---

void gpu_hd_textures_get_diag(GpuHdTextureDiag* out) {
    *out = {};
    if (!g_textures) return;
    call_renderer(&GpuTextures::sync, "hd_diag");
    GpuHdTextureSession& s = *g_textures;
    *out = s.diag;
    out->root = s.root;
    out->replacements = s.replacements;
    out->active = s.replacements || s.dump;
    out->dump = s.dump && s.dump_error.empty();
    out->format = s.hash_pack ? 1 : 2;
    const ImageCache::Info images = s.duck_pack->images.info();
    out->dumped_textures = s.duck_pack->dumps_queued();
    out->pending_dump_sources = s.duck_pack->pending_sources();
    out->decoded_images = images.images;
    out->decode_evictions = images.evictions;
    out->decoded_bytes = images.bytes;
    out->replacement_count = s.hash_pack ? s.hash_pack->replacements() : s.duck_pack->entries().size();
    out->diagnostic = s.duck_pack->notes();
    if (!s.dump_error.empty()) out->diagnostic += (out->diagnostic.empty() ? "" : "; ") + s.dump_error;
}

int gpu_hd_textures_debug_uploads_at(int x, int y, std::string* json) {
    json->clear();
    call_renderer(&GpuTextures::sync, "hd_uploads");
    return g_textures && g_textures->hash_pack ? g_textures->hash_pack->debug_uploads_at(u32(x), u32(y), json) : 0;
}
