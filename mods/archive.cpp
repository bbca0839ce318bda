// Installs a package from a ZIP archive. The archive is unpacked into a staging folder, checked as a whole, and put in place by
// a single rename.
#include "common/bytes.h"
#include "common/crc32.h"
#include "mods/mods_local.h"

#include <fstream>
#include <zlib.h>

namespace PSXTovelV4 {

namespace fs = std::filesystem;

constexpr u32 END_SIGNATURE = 0x06054B50, ENTRY_SIGNATURE = 0x02014B50, LOCAL_SIGNATURE = 0x04034B50;
constexpr u64 END_SIZE = 22, ENTRY_SIZE = 46, LOCAL_SIZE = 30, LONGEST_COMMENT = 65535;
constexpr u32 MOST_ENTRIES = 4096;

// --- Reading archives ---

namespace {

struct ZipEntry {
    std::string name; // path with forward slashes; the name of a folder ends with one
    u16 method;
    u32 crc32, compressed_size, uncompressed_size, local_header_offset;
    bool is_directory;
};

} // namespace

static const u8* find_end_record(const std::vector<u8>& archive) {
    require(archive.size() >= END_SIZE, "not a ZIP archive");
    const u64 last = archive.size() - END_SIZE, first = last > LONGEST_COMMENT ? last - LONGEST_COMMENT : 0;
    for (u64 at = last + 1; at-- > first;)
        if (load_le32(&archive[at]) == END_SIGNATURE) return &archive[at];
    throw std::runtime_error("ZIP end record is missing");
}

static std::vector<ZipEntry> read_directory(const std::vector<u8>& archive) {
    const u8* end = find_end_record(archive);
    const u32 count = load_le16(end + 10);
    u64 at = load_le32(end + 16), total = 0;
    require(count <= MOST_ENTRIES && at + load_le32(end + 12) <= archive.size(), "ZIP central directory is invalid");
    std::vector<ZipEntry> entries;
    for (u32 i = 0; i < count; i++) {
        require(at + ENTRY_SIZE <= archive.size() && load_le32(&archive[at]) == ENTRY_SIGNATURE, "ZIP entry record is invalid");
        const u8* header = &archive[at];
        require(!(load_le16(header + 8) & 1), "encrypted ZIP entries are not supported");
        const u16 method = load_le16(header + 10);
        require(method == 0 || method == 8, "ZIP compression method is not supported");
        const u64 name_size = load_le16(header + 28);
        at += ENTRY_SIZE + name_size + load_le16(header + 30) + load_le16(header + 32);
        require(at <= archive.size(), "ZIP entry name is truncated");

        std::string name(reinterpret_cast<const char*>(header) + ENTRY_SIZE, name_size);
        std::ranges::replace(name, '\\', '/');
        const bool is_directory = name.ends_with('/');
        require(safe_archive_name(name.substr(0, name.size() - is_directory)), "unsafe ZIP path: " + name);
        total += load_le32(header + 24);
        require(total <= LARGEST_FILE, "expanded archive exceeds the size limit");
        entries.push_back({name, method, load_le32(header + 16), load_le32(header + 20), load_le32(header + 24),
                           load_le32(header + 42), is_directory});
    }
    return entries;
}

// --- Unpacking ---

bool inflate_deflate(const u8* data, u64 size, u64 expected_size, std::vector<u8>& out) {
    out.clear();
    if (expected_size / 1032 > size) return false; // no stream grows to more than 1,032 times its size
    out.resize(expected_size + 1);                 // one byte more, to notice a stream that is too long
    z_stream stream = {};
    if (inflateInit2(&stream, -MAX_WBITS) != Z_OK) return false;
    stream.next_in = const_cast<u8*>(data);
    stream.avail_in = uInt(size);
    stream.next_out = out.data();
    stream.avail_out = uInt(out.size());
    const bool done = inflate(&stream, Z_FINISH) == Z_STREAM_END && stream.total_out == expected_size;
    inflateEnd(&stream);
    out.resize(done ? expected_size : 0);
    return done;
}

static void extract_file(const std::vector<u8>& archive, const ZipEntry& entry, const fs::path& to) {
    const u64 local = entry.local_header_offset;
    require(local + LOCAL_SIZE <= archive.size() && load_le32(&archive[local]) == LOCAL_SIGNATURE,
            "ZIP local entry is invalid");
    const u64 begin = local + LOCAL_SIZE + load_le16(&archive[local + 26]) + load_le16(&archive[local + 28]);
    require(begin + entry.compressed_size <= archive.size(), "ZIP entry payload is invalid");
    const u8* data = archive.data() + begin;
    std::vector<u8> inflated;
    if (entry.method == 8) {
        require(inflate_deflate(data, entry.compressed_size, entry.uncompressed_size, inflated),
                "cannot inflate ZIP entry: " + entry.name);
        data = inflated.data();
    } else {
        require(entry.compressed_size == entry.uncompressed_size, "stored ZIP entry has inconsistent size");
    }
    require(crc32_compute(data, entry.uncompressed_size) == entry.crc32, "ZIP entry checksum failed: " + entry.name);

    std::error_code problem;
    fs::create_directories(to.parent_path(), problem);
    require(!problem, "cannot create archive parent directory: " + problem.message());
    std::ofstream file(to, std::ios::binary | std::ios::trunc);
    file.write(reinterpret_cast<const char*>(data), entry.uncompressed_size);
    file.close();
    require(bool(file), "cannot extract archive entry: " + entry.name);
}

static void extract(const std::vector<u8>& archive, const std::vector<ZipEntry>& entries, const fs::path& to) {
    for (const ZipEntry& entry : entries) {
        const fs::path path = inside_folder(to, entry.name);
        if (!entry.is_directory) {
            extract_file(archive, entry, path);
            continue;
        }
        std::error_code problem;
        fs::create_directories(path, problem);
        require(!problem, "cannot create archive directory: " + problem.message());
    }
}

// --- Installing ---

namespace {

// The folder that an archive is unpacked into. It is deleted when the installation ends, whether it succeeds or not. If the
// program was killed, the next installation of the same archive deletes it.
struct StagingFolder {
    fs::path path;

    StagingFolder(const fs::path& root, const std::vector<u8>& archive) {
        std::error_code problem;
        fs::create_directories(root, problem);
        require(!problem, "cannot create install staging root: " + problem.message());
        const fs::path wanted = root / ("install-" + std::to_string(crc32_compute(archive.data(), archive.size())));
        fs::remove_all(wanted, problem);
        if (!problem) fs::create_directory(wanted, problem);
        require(!problem, "cannot create staging directory: " + problem.message());
        path = wanted;
    }
    ~StagingFolder() {
        std::error_code ignored;
        fs::remove_all(path, ignored);
    }
};

} // namespace

// Changes the record's paths from the staging folder to the package's final folder.
static void move_record(ModPackage& package, const fs::path& to) {
    const auto moved = [&](const fs::path& path) { return to / path.lexically_relative(package.directory); };
    for (ModOverlay& overlay : package.overlays)
        if (!overlay.file.empty()) overlay.file = moved(overlay.file);
    for (ModDerivedDisc& disc : package.derived_discs) disc.patch = moved(disc.patch);
    package.directory = to;
}

// Moves the package to its final folder. A damaged version there is set aside, and comes back on failure.
static void put_in_place(const fs::path& from, const fs::path& target, const fs::path& aside) {
    std::error_code problem, ignored;
    fs::create_directories(target.parent_path(), problem);
    require(!problem, "cannot create package directory: " + problem.message());
    fs::remove_all(aside, ignored);
    fs::rename(target, aside, ignored); // usually fails, because there is no damaged version
    fs::rename(from, target, problem);
    if (problem) fs::rename(aside, target, ignored);
    require(!problem, "cannot publish installed package: " + problem.message());
    fs::remove_all(aside, ignored);
}

bool ModPackageManager::install_archive(const fs::path& archive_path, std::string* installed_id, std::string* installed_version,
                                        std::string* error) try {
    std::vector<u8> archive;
    std::string why;
    require(read_file(archive_path, archive, &why), why);
    const std::vector<ZipEntry> entries = read_directory(archive);
    require(std::ranges::count(entries, "manifest.toml", &ZipEntry::name), "archive root does not contain manifest.toml");

    const StagingFolder staging(root / ".staging", archive);
    extract(archive, entries, staging.path);
    ModPackage package;
    if (!read_manifest(staging.path / "manifest.toml", package, &why)) {
        // The staging folder is gone by the time the player reads the message, so its path is removed from it.
        const std::string place = staging.path.string() + "/";
        if (why.starts_with(place)) why.erase(0, place.size());
        throw std::runtime_error(why + package.fault_place);
    }
    require(developer_channel_available || strip_developer_features(package),
            "this package contains only developer-channel features, which are not available in this build");

    const fs::path target = installed_root() / package.id / package.version;
    ModPackage present;
    require(!read_manifest(target / "manifest.toml", present, nullptr) || present.id != package.id ||
                present.version != package.version,
            "package version is already installed");
    put_in_place(staging.path, target, staging.path.string() + ".old");
    forget_warnings(target);

    move_record(package, target);
    package.origin = ModPackageOrigin::installed;
    if (installed_id) *installed_id = package.id;
    if (installed_version) *installed_version = package.version;
    packages[package.id][package.version] = package;
    return true;
} catch (const std::exception& problem) {
    return fail(error, problem.what());
}

} // namespace PSXTovelV4
