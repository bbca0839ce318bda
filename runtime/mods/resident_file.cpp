// The format PSXRES01. All numbers are little-endian. A file consists of a header of 64 bytes, the records, the digest
// of both, and the payload.
#include "common/bytes.h"
#include "common/sha256.h"
#include "common/text.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "runtime/include/console.h"
#include "runtime/mods/mod_runtime_local.h"
#include "runtime/mods/resident_local.h"

#include <algorithm>
#include <cstring>
#include <fstream>

namespace fs = std::filesystem;

enum : u32 { VERSION = 1, HEADER = 64, FILE_RECORD = 20, DERIVED_RECORD = 28, BLOB_RECORD = 48, DIGEST = 32 };
static constexpr char MAGIC[] = "PSXRES01";

// --- Records: one list of fields for both ways ---

template <typename Io, typename File> static void file_fields(Io& io, File& file) {
    io.value(file.sector);
    io.value(file.size);
    io.value(file.rounded);
    io.value(file.is_stock);
    io.value(file.blob);
}
template <typename Io, typename Derived> static void derived_fields(Io& io, Derived& derived) {
    io.value(derived.first);
    io.value(derived.second);
    io.value(derived.key);
    io.value(derived.blob);
}
template <typename Io, typename Blob> static void blob_fields(Io& io, Blob& blob) {
    u32 reserved = 0;
    io.value(blob.offset);
    io.value(blob.size);
    io.value(reserved);
    io.value(blob.sha256);
}

static u64 records_size(u64 files, u64 derived, u64 blobs) {
    return files * FILE_RECORD + derived * DERIVED_RECORD + blobs * BLOB_RECORD;
}

// --- Loading ---

void index_resident_files(PSXResidentPack& pack) {
    pack.by_sector.clear();
    pack.modified = 0;
    for (u32 i = 0; i < pack.files.size(); i++) {
        pack.by_sector.push_back(i);
        pack.modified += !pack.files[i].is_stock;
    }
    std::ranges::stable_sort(pack.by_sector, {}, [&](u32 i) { return pack.files[i].sector; });
}

static bool is_valid(const PSXResidentPack& pack) {
    for (const PSXResidentPack::Blob& blob : pack.blobs) {
        if (blob.offset > pack.payload.size() || blob.size > pack.payload.size() - blob.offset) return false;
        u8 digest[DIGEST];
        psx_sha256_compute(pack.payload.data() + blob.offset, blob.size, digest);
        if (!std::ranges::equal(digest, blob.sha256)) return false;
    }
    for (const PSXResidentPack::File& file : pack.files)
        if (file.blob >= pack.blobs.size() || file.rounded != pack.blobs[file.blob].size || file.rounded % USER_DATA_SIZE ||
            file.size > file.rounded || file.rounded - file.size >= USER_DATA_SIZE)
            return false;
    return std::ranges::all_of(pack.derived, [&](const auto& row) { return row.blob < pack.blobs.size(); });
}

bool load_resident_pack(const fs::path& path, const u8 key[32], u32 files, PSXResidentPack& pack) {
    std::vector<u8> bytes;
    if (read_file(path, bytes, LARGEST_PACK * 2) != FileRead::ok || bytes.size() < HEADER) return false;
    ByteReader in(bytes.data(), bytes.size());
    const bool is_ours = !memcmp(in.take(8), MAGIC, 8) && in.get_u32() == VERSION && in.get_u32() == files;
    const u32 derived = in.get_u32(), blobs = in.get_u32();
    const bool is_right = !memcmp(in.take(DIGEST), key, DIGEST);
    const u64 payload = in.get_u64(), records = records_size(files, derived, blobs);
    if (!is_ours || !is_right || payload > bytes.size() || HEADER + records + DIGEST + payload != bytes.size()) return false;
    u8 digest[DIGEST];
    psx_sha256_compute(bytes.data(), HEADER + records, digest);
    if (memcmp(digest, bytes.data() + HEADER + records, DIGEST)) return false;
    pack = {};
    pack.files.resize(files);
    pack.derived.resize(derived);
    pack.blobs.resize(blobs);
    for (auto& row : pack.files) file_fields(in, row);
    for (auto& row : pack.derived) derived_fields(in, row);
    for (auto& row : pack.blobs) blob_fields(in, row);
    pack.payload.assign(bytes.end() - i64(payload), bytes.end());
    index_resident_files(pack);
    return is_valid(pack);
}

// --- Saving ---

bool save_resident_pack(const fs::path& path, const u8 key[32], const PSXResidentPack& pack, std::string* error) {
    const u64 head = HEADER + records_size(pack.files.size(), pack.derived.size(), pack.blobs.size());
    std::vector<u8> bytes(head + DIGEST);
    ByteWriter out(bytes.data(), bytes.size());
    out.bytes(MAGIC, 8);
    out.put_u32(VERSION);
    out.put_u32(u32(pack.files.size()));
    out.put_u32(u32(pack.derived.size()));
    out.put_u32(u32(pack.blobs.size()));
    out.bytes(key, DIGEST);
    out.put_u64(pack.payload.size());
    for (const auto& row : pack.files) file_fields(out, row);
    for (const auto& row : pack.derived) derived_fields(out, row);
    for (const auto& row : pack.blobs) blob_fields(out, row);
    psx_sha256_compute(bytes.data(), head, bytes.data() + head);
    bytes.insert(bytes.end(), pack.payload.begin(), pack.payload.end());
    std::error_code problem;
    fs::create_directories(path.parent_path(), problem);
    if (write_file_atomic(path, bytes.data(), bytes.size())) return true;
    *error = "cannot write " + path.string();
    return false;
}

// --- The player's folder ---

fs::path resident_cache_file(const u8 key[32]) {
    const fs::path chosen = env_text("PSX_RESIDENT_CACHE"), cache = PSXTovelV4::player_cache_folder();
    if (chosen.empty() && cache.empty()) return {};
    return (chosen.empty() ? cache / "seamless" : chosen) / (hex_text({key, DIGEST}) + ".pack");
}

// Returns whether the file is a resident pack. This also checks the file's first bytes, because the player may have chosen a
// folder that contains other kinds of packs.
static bool is_resident_pack(const fs::path& path) {
    const std::string name = path.stem().string();
    char begin[8] = {};
    return path.extension() == ".pack" && name.size() == 2 * DIGEST &&
           name.find_first_not_of("0123456789abcdef") == std::string::npos &&
           std::ifstream(path, std::ios::binary).read(begin, sizeof begin) && !memcmp(begin, MAGIC, sizeof begin);
}

void prune_resident_packs(const fs::path& current, u32 keep) {
    constexpr u32 USUALLY = 3;
    std::vector<std::pair<fs::file_time_type, fs::path>> others;
    std::error_code problem;
    for (fs::directory_iterator at(current.parent_path(), problem), end; !problem && at != end; at.increment(problem))
        if (at->path() != current && is_resident_pack(at->path()))
            others.emplace_back(fs::last_write_time(at->path(), problem), at->path());
    std::ranges::sort(others, std::greater());
    for (size_t i = (keep ? keep : USUALLY) - 1; i < others.size(); i++) fs::remove(others[i].second, problem);
}
