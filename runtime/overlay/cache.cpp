// Finds the libraries in the cache folder, and adds new ones while the game runs.
#include "runtime/overlay/overlay_local.h"

#include "common/host_spans.h"
#include "common/text.h"
#include "overlay_codegen_hash.h"
#include "platform/environment.h"

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <fmt/format.h>
#include <map>
#include <memory>

namespace fs = std::filesystem;

namespace {

enum : u32 { CODEGEN_VERSION = 18 };

std::string s_root, s_game_id;
u32 s_config_hash;
bool s_active;
std::vector<std::unique_ptr<Library>> s_libraries;

std::string tag_of_this_build() {
    char tag[64];
    snprintf(tag, sizeof tag, "cg%u_%08x_gc%08x_f0", (u32)CODEGEN_VERSION, PSX_OVERLAY_CODEGEN_HASH, s_config_hash);
    return tag;
}

std::string tier_root(const char* tier) { return s_root + "/" + s_game_id + "/" + tier + "/" + overlay_loader_arch_abi(); }

// Returns the segment that a library's code runs in. Libraries for other segments than KSEG0 have folders of their own.
u32 cache_seg_from_path(const fs::path& library) {
    const std::string folder = lowered(library.parent_path().filename().string());
    return folder == "seg-kuseg" ? 0 : folder == "seg-kseg1" ? 0xA0000000 : (u32)KSEG0;
}

Library* find_library(const std::string& path) {
    for (auto& library : s_libraries)
        if (library->path == path) return library.get();
    return nullptr;
}

// Reads the library's name and manifest, but not its file.
std::unique_ptr<Library> read_library(const fs::path& path, Tier tier) {
    auto library = std::make_unique<Library>();
    library->path = path.string();
    library->tier = tier;
    const char* text = library->path.c_str();
    if (!psx_overlay_cache_name_parse(path.filename().c_str(), &library->region, &library->tag)) return nullptr;
    if (!parse_manifest(manifest_path(library->path), library->manifest)) {
        set_loader_message("no/empty manifest %s — library left to interpreter", manifest_path(library->path).c_str());
        return nullptr;
    }
    if (library->manifest.segment != cache_seg_from_path(path)) {
        set_loader_message("manifest %s names segment 0x%08X, not its directory's 0x%08X -- library left to interpreter", text,
                           library->manifest.segment, cache_seg_from_path(path));
        return nullptr;
    }
    std::error_code error;
    library->write_time = (i64)fs::last_write_time(path, error).time_since_epoch().count();
    return library;
}

bool add_library(std::unique_ptr<Library> library) {
    if (!native_code_add(library.get())) return false;
    s_libraries.push_back(std::move(library));
    return true;
}

// Adds the new libraries in a folder, oldest first: of two functions for the same code, the one added later is tried first.
void scan_one_cache_dir(const std::string& folder, Tier tier) {
    std::vector<std::unique_ptr<Library>> found;
    std::error_code error;
    for (const fs::directory_entry& entry : fs::directory_iterator(folder, error)) {
        if (entry.path().extension() != ".so" || find_library(entry.path().string())) continue;
        if (s_libraries.size() + found.size() >= MAX_LIBRARIES) {
            set_loader_message("*** CACHE INDEX FULL (%d): further libraries in %s are being IGNORED — their regions "
                               "will run interpreted. Raise MAX_LIBRARIES.",
                               MAX_LIBRARIES, folder.c_str());
            break;
        }
        if (auto library = read_library(entry.path(), tier)) found.push_back(std::move(library));
    }
    std::sort(found.begin(), found.end(), [](auto& a, auto& b) {
        return a->write_time != b->write_time ? a->write_time < b->write_time : a->path < b->path;
    });
    for (auto& library : found) add_library(std::move(library));
}

// Warns about libraries in folders that this build doesn't read. The tool may be writing to the wrong folder.
void warn_on_cgtag_mismatch(const char* tier) {
    std::error_code error;
    for (const fs::directory_entry& other : fs::directory_iterator(tier_root(tier), error)) {
        const std::string name = other.path().filename().string(), own = tag_of_this_build();
        if (name.rfind("cg", 0) != 0 || name == own) continue;
        fs::directory_iterator files(other.path(), error), end;
        if (std::any_of(files, end, [](auto& file) { return file.path().extension() == ".so"; }))
            set_loader_message("*** OVERLAY CACHE HASH MISMATCH: this build reads %s/%s but shards exist under %s/%s.", tier,
                               own.c_str(), tier, name.c_str());
    }
}

void scan_cache_dir() {
    for (auto [name, tier] : {std::pair{"gcc", TIER_GCC}, std::pair{"tcc", TIER_TCC}})
        for (const char* segment : {"", "/seg-kuseg", "/seg-kseg1"})
            scan_one_cache_dir(overlay_tier_folder(name) + segment, tier);
    native_code_added();
    if (s_libraries.empty())
        for (const char* name : {"gcc", "tcc"}) warn_on_cgtag_mismatch(name);
}

void print_inventory() {
    fprintf(stderr, "overlay cache scan: %zu shared library file(s) indexed [arch=%s]\n", s_libraries.size(),
            overlay_loader_arch_abi());
    for (size_t i = 0; i < s_libraries.size(); i++)
        fprintf(stderr, "  [%zu] %s (region=0x%08X, functions=%zu)\n", i, fs::path(s_libraries[i]->path).filename().c_str(),
                s_libraries[i]->region, s_libraries[i]->manifest.functions.size());
    fflush(stderr);
}

} // namespace

const char* overlay_loader_arch_abi() {
#if defined(__x86_64__)
    return "linux-x64";
#else
    return "linux-arm64";
#endif
}
u32 overlay_loader_codegen_hash() { return PSX_OVERLAY_CODEGEN_HASH; }
std::string overlay_codegen_variable() { return fmt::format("PSX_OVERLAY_CODEGEN_HASH={:08X}", PSX_OVERLAY_CODEGEN_HASH); }
std::string overlay_tier_folder(const char* tier) { return tier_root(tier) + "/" + tag_of_this_build(); }

const std::string& overlay_loader_cache_root() { return s_root; }
const std::string& overlay_loader_game_id() { return s_game_id; }

void overlay_loader_init(const char* cache_root, const char* game_id, u32 config_hash) {
    s_root = cache_root;
    s_game_id = game_id;
    s_config_hash = config_hash;
    s_active = true;
    overlay_loader_rescan();
    read_overlay_switches();
}

void overlay_loader_rescan() {
    if (!s_active) return;
    const u64 start = host_span_begin();
    scan_cache_dir();
    host_span_end(SPAN_LOADER_RESCAN, start, (u32)s_libraries.size());
    if (env_on("PSX_OVERLAY_CACHE_INVENTORY")) print_inventory();
}

u32 overlay_loader_library_count(bool loaded_only) {
    return (u32)std::count_if(s_libraries.begin(), s_libraries.end(),
                              [&](auto& library) { return !loaded_only || library->state == Library::LOADED; });
}

std::vector<std::string> overlay_library_paths() {
    std::vector<std::string> paths;
    for (const auto& library : s_libraries) paths.push_back(library->path);
    return paths;
}

// --- Libraries that were just written ---

// Returns whether the file is really in the cache, after following links.
static bool is_in_cache(const std::string& path) {
    std::error_code error;
    const fs::path root = fs::canonical(s_root, error);
    if (error) {
        set_loader_message("publication rejected: cache root %s does not canonicalize", s_root.c_str());
        return false;
    }
    const fs::path file = fs::canonical(path, error);
    return !error && std::mismatch(root.begin(), root.end(), file.begin(), file.end()).first == root.end();
}

Library* overlay_loader_prepare_published(const char* path) {
    if (!s_active || !*path || !is_in_cache(path)) return nullptr;
    const bool is_tcc = std::string(path).find("/tcc/") != std::string::npos;
    std::unique_ptr<Library> library = read_library(path, is_tcc ? TIER_TCC : TIER_GCC);
    return library && library_open_checked(*library) ? library.release() : nullptr;
}

int overlay_loader_commit_published(Library* prepared) {
    std::unique_ptr<Library> library(prepared);
    if (!library || find_library(library->path) || s_libraries.size() >= MAX_LIBRARIES) return 0;
    const int functions = (int)library->manifest.functions.size();
    if (!add_library(std::move(library))) return 0;
    native_code_added();
    return functions;
}

void overlay_loader_discard_prepared(Library* library) { delete library; }
