#include "tools/make_disc/file_system.h"

#include "common/bytes.h"
#include "common/text.h"
#include "runtime/disc/cd_sector.h"
#include "tools/make_disc/disc.h"

#include <algorithm>
#include <cstring>
#include <fstream>
#include <map>
#include <set>
#include <stdexcept>

namespace {

constexpr u32 BLOCK = FORM1_SIZE;
constexpr u32 DESCRIPTOR = 16, TERMINATOR = 17, PATH_TABLES = 18;
// The drive reads ahead, so there must be something to read after the last file.
constexpr u32 PADDING = 150;
constexpr u8 PLAIN = 0x08, LAST_SECTOR = 0x89, DESCRIPTOR_SECTOR = 0x09; // submode values of sectors
constexpr size_t LONGEST_NAME = 31;
constexpr int DEEPEST = 8; // levels of directories, including the root
// All dates are 1 January 2000, so that the same folder always gives the same disc.
constexpr u8 RECORD_DATE[7] = {100, 1, 1, 0, 0, 0, 0};
constexpr char VOLUME_DATE[17] = "2000010100000000", NO_DATE[17] = "0000000000000000";

enum XaAttributes : u16 { XA_FILE = 0x0D55, XA_STREAM = 0x3D55, XA_DIRECTORY = 0x8D55 };

u32 blocks(u64 bytes) { return static_cast<u32>((bytes + BLOCK - 1) / BLOCK); }

std::string parent_of(const std::string& path) {
    const size_t slash = path.rfind('/');
    return slash == std::string::npos ? std::string() : path.substr(0, slash);
}

std::string last_name(const std::string& path) { return path.substr(path.rfind('/') + 1); }

void put_both16(u8* field, u16 value) {
    store_le16(field, value);
    store_be16(field + 2, value);
}

void put_both32(u8* field, u32 value) {
    store_le32(field, value);
    store_be32(field + 4, value);
}

void put_text(u8* field, size_t size, const std::string& text) {
    std::memset(field, ' ', size);
    std::memcpy(field, text.data(), std::min(size, text.size()));
}

struct Record {
    std::string name; // "\0" stands for this directory, "\1" for its parent
    u32 sector, size;
    u16 attributes;
    u8 file_number = 0;
};

// Returns a directory record. Only the record in the volume descriptor has no XA part.
std::vector<u8> make_record(const Record& r, bool with_xa) {
    std::vector<u8> bytes(33 + r.name.size() + (r.name.size() % 2 == 0));
    bytes[32] = static_cast<u8>(r.name.size());
    std::memcpy(&bytes[33], r.name.data(), r.name.size());
    put_both32(&bytes[2], r.sector);
    put_both32(&bytes[10], r.size);
    std::memcpy(&bytes[18], RECORD_DATE, sizeof RECORD_DATE);
    bytes[25] = r.attributes == XA_DIRECTORY ? 2 : 0;
    put_both16(&bytes[28], 1);
    if (with_xa) {
        u8 xa[14] = {};
        store_be16(xa + 4, r.attributes);
        xa[6] = 'X', xa[7] = 'A', xa[8] = r.file_number;
        bytes.insert(bytes.end(), xa, xa + sizeof xa);
    }
    bytes[0] = static_cast<u8>(bytes.size());
    return bytes;
}

std::string path_table_name(const std::string& name) { return name.empty() ? std::string(1, '\0') : name; }

// Returns true if the console's kernel can open the name. It allows up to eight letters, and an extension of up to three.
bool is_short_name(const std::string& name) {
    const size_t dot = std::min(name.find('.'), name.size());
    return dot <= 8 && name.size() <= dot + 4;
}

} // namespace

std::string disc_name(const std::string& host_name) {
    std::string name;
    for (const char c : host_name) {
        const char upper = uppered(c);
        const bool allowed = (upper >= 'A' && upper <= 'Z') || (upper >= '0' && upper <= '9') || upper == '.';
        name += allowed ? upper : '_';
    }
    // Only the dot before the extension is allowed.
    const size_t extension = name.rfind('.');
    for (size_t i = 0; extension != std::string::npos && i < extension; i++)
        if (name[i] == '.') name[i] = '_';
    return name;
}

u32 DiscFile::sector_count() const {
    return bodies.empty() ? blocks(size) : static_cast<u32>(bodies.size() / SECTOR_BODY_SIZE);
}

FileSystem::FileSystem(const std::string& volume, std::vector<DiscFile> files, std::vector<std::string>& warnings)
    : files_(std::move(files)) {
    for (DiscFile& file : files_) {
        file.size = file.bytes.size();
        if (!file.host.empty()) file.size = std::filesystem::file_size(file.host);
        if (!file.bodies.empty()) file.size = u64(file.sector_count()) * BLOCK;
        if (file.size > UINT32_MAX) throw std::runtime_error(file.path + " is too large for a disc");
    }
    make_directories();
    check_names(warnings);

    for (const Directory& directory : directories_) {
        const size_t length = path_table_name(directory.name).size();
        path_table_size_ += static_cast<u32>(8 + length + length % 2);
    }
    path_table_sectors_ = blocks(path_table_size_);
    u32 next = PATH_TABLES + 4 * path_table_sectors_;
    for (Directory& directory : directories_) {
        directory.size = static_cast<u32>(directory_records(directory).size());
        if (directory.size > BLOCK) warnings.push_back("the console sees only the first files of /" + directory.path);
        directory.sector = next;
        next += blocks(directory.size);
    }
    system_.resize(size_t(next - DESCRIPTOR) * BLOCK);
    place_files(next);

    write_volume_descriptor(volume);
    write_path_tables();
    for (const Directory& directory : directories_) {
        const std::vector<u8> records = directory_records(directory);
        std::memcpy(system_block(directory.sector), records.data(), records.size());
        ends_.insert(directory.sector + blocks(directory.size) - 1);
    }
}

// Makes the directories in the order of the path table: by depth, then by parent, then by name.
void FileSystem::make_directories() {
    std::map<std::string, std::set<std::string>> children;
    std::map<std::string, std::vector<size_t>> contents;
    for (size_t i = 0; i < files_.size(); i++) {
        const std::string folder = parent_of(files_[i].path);
        if (!files_[i].path.ends_with('/')) contents[folder].push_back(i);
        for (std::string at = folder; !at.empty(); at = parent_of(at)) children[parent_of(at)].insert(last_name(at));
    }
    directories_.push_back({});
    for (size_t i = 0; i < directories_.size(); i++) {
        const std::string path = directories_[i].path;
        directories_[i].files = contents[path];
        for (const std::string& name : children[path]) {
            directories_[i].directories.push_back(directories_.size());
            Directory& child = directories_.emplace_back();
            child.name = name;
            child.path = path.empty() ? name : path + '/' + name;
            child.parent = i;
        }
    }
}

void FileSystem::check_names(std::vector<std::string>& warnings) const {
    std::set<std::string> names;
    const auto check = [&](const std::string& path, bool short_enough) {
        if (!names.insert(path).second) throw std::runtime_error("two files would be called " + path + " on the disc");
        if (last_name(path).size() > LONGEST_NAME) throw std::runtime_error("the name " + path + " is too long for a disc");
        if (!short_enough) warnings.push_back("the console can't open the long name " + path);
    };
    for (const Directory& directory : directories_) {
        if (std::count(directory.path.begin(), directory.path.end(), '/') + 2 > DEEPEST)
            throw std::runtime_error(directory.path + " is nested too deeply");
        if (!directory.path.empty()) check(directory.path, directory.name.size() <= 8);
        for (const size_t file : directory.files) check(files_[file].path, is_short_name(last_name(files_[file].path)));
    }
}

std::vector<u8> FileSystem::directory_records(const Directory& directory) const {
    const Directory& parent = directories_[directory.parent];
    std::vector<Record> records;
    for (const size_t child : directory.directories)
        records.push_back({directories_[child].name, directories_[child].sector, directories_[child].size, XA_DIRECTORY});
    for (const size_t i : directory.files) {
        const DiscFile& file = files_[i];
        const bool stream = !file.bodies.empty();
        records.push_back({last_name(file.path) + ";1", file.sector, static_cast<u32>(file.size), stream ? XA_STREAM : XA_FILE,
                           stream ? file.bodies[0] : u8(0)});
    }
    const auto without_version = [](const Record& r) { return r.name.substr(0, r.name.find(';')); };
    std::sort(records.begin(), records.end(),
              [&](const Record& a, const Record& b) { return without_version(a) < without_version(b); });
    records.insert(records.begin(), {std::string(1, '\1'), parent.sector, parent.size, XA_DIRECTORY});
    records.insert(records.begin(), {std::string(1, '\0'), directory.sector, directory.size, XA_DIRECTORY});

    std::vector<u8> bytes;
    for (const Record& record : records) {
        const std::vector<u8> next = make_record(record, true);
        if (bytes.size() % BLOCK + next.size() > BLOCK) bytes.resize(size_t(blocks(bytes.size())) * BLOCK);
        bytes.insert(bytes.end(), next.begin(), next.end());
    }
    bytes.resize(size_t(blocks(bytes.size())) * BLOCK);
    return bytes;
}

void FileSystem::place_files(u32 first_free) {
    for (size_t i = 0; i < files_.size(); i++)
        if (files_[i].sector != 0 && files_[i].sector_count() > 0) by_place_.push_back(i);
    const auto in_order = [&](size_t a, size_t b) { return files_[a].sector < files_[b].sector; };
    std::sort(by_place_.begin(), by_place_.end(), in_order);
    u32 end = first_free;
    for (const size_t i : by_place_) {
        if (files_[i].sector < end) throw std::runtime_error("there is no room for " + files_[i].path + " at its sector");
        end = files_[i].sector + files_[i].sector_count();
    }

    const std::vector<size_t> fixed = by_place_;
    u32 next = first_free;
    for (size_t i = 0, passed = 0; i < files_.size(); i++) {
        DiscFile& file = files_[i];
        if (file.sector != 0) continue;
        for (; passed < fixed.size() && files_[fixed[passed]].sector < next + file.sector_count(); passed++)
            next = files_[fixed[passed]].sector + files_[fixed[passed]].sector_count();
        file.sector = next;
        next += file.sector_count();
        if (file.sector_count() > 0) by_place_.push_back(i);
    }
    std::sort(by_place_.begin(), by_place_.end(), in_order);
    sector_count_ = std::max(next, end) + PADDING;
}

u8* FileSystem::system_block(u32 lba) { return &system_[size_t(lba - DESCRIPTOR) * BLOCK]; }

void FileSystem::write_path_tables() {
    for (int table = 0; table < 4; table++) { // little-endian, a copy, big-endian, a copy
        const bool big = table >= 2;
        const u32 sector = PATH_TABLES + static_cast<u32>(table) * path_table_sectors_;
        u8* out = system_block(sector);
        for (const Directory& directory : directories_) {
            const std::string name = path_table_name(directory.name);
            const u16 parent = static_cast<u16>(directory.parent + 1);
            out[0] = static_cast<u8>(name.size());
            big ? store_be32(out + 2, directory.sector) : store_le32(out + 2, directory.sector);
            big ? store_be16(out + 6, parent) : store_le16(out + 6, parent);
            std::memcpy(out + 8, name.data(), name.size());
            out += 8 + name.size() + name.size() % 2;
        }
        ends_.insert(sector + path_table_sectors_ - 1);
    }
}

void FileSystem::write_volume_descriptor(const std::string& volume) {
    u8* d = system_block(DESCRIPTOR);
    std::memcpy(d, "\1CD001\1", 7);
    put_text(d + 0x008, 0x20, "PLAYSTATION");
    put_text(d + 0x028, 0x20, volume);
    put_both32(d + 0x050, sector_count_);
    put_both16(d + 0x078, 1);
    put_both16(d + 0x07C, 1);
    put_both16(d + 0x080, BLOCK);
    put_both32(d + 0x084, path_table_size_);
    store_le32(d + 0x08C, PATH_TABLES);
    store_le32(d + 0x090, PATH_TABLES + path_table_sectors_);
    store_be32(d + 0x094, PATH_TABLES + 2 * path_table_sectors_);
    store_be32(d + 0x098, PATH_TABLES + 3 * path_table_sectors_);
    const Directory& root = directories_[0];
    const std::vector<u8> record = make_record({std::string(1, '\0'), root.sector, root.size, XA_DIRECTORY}, false);
    std::memcpy(d + 0x09C, record.data(), record.size());
    put_text(d + 0x0BE, 3 * 0x80, "");
    put_text(d + 0x23E, 0x80, "PLAYSTATION");
    put_text(d + 0x2BE, 3 * 0x25, "");
    const char* dates[4] = {VOLUME_DATE, VOLUME_DATE, NO_DATE, NO_DATE};
    for (int i = 0; i < 4; i++) std::memcpy(d + 0x32D + 17 * i, dates[i], 16);
    d[0x371] = 1;
    std::memcpy(d + 0x400, "CD-XA001", 8);
    u8* terminator = system_block(TERMINATOR);
    std::memcpy(terminator, d, 7);
    terminator[0] = 0xFF;
    ends_.insert(TERMINATOR);
}

void FileSystem::read(u32 lba, u8* sector) {
    cd_write_header(sector, lba, 2);
    u8 data[BLOCK] = {};
    u8 submode = PLAIN;
    if (lba >= DESCRIPTOR && lba - DESCRIPTOR < system_.size() / BLOCK) {
        std::memcpy(data, system_block(lba), BLOCK);
        submode = lba == DESCRIPTOR ? DESCRIPTOR_SECTOR : ends_.contains(lba) ? LAST_SECTOR : PLAIN;
    } else if (const DiscFile* file = file_at(lba)) {
        const u64 at = lba - file->sector;
        if (!file->bodies.empty()) {
            std::memcpy(sector + 16, &file->bodies[at * SECTOR_BODY_SIZE], SECTOR_BODY_SIZE);
            return;
        }
        read_file(*file, at * BLOCK, data);
        if (at + 1 == file->sector_count()) submode = LAST_SECTOR;
    }
    make_form1_body(sector + 16, {0, 0, submode, 0}, data);
}

const DiscFile* FileSystem::file_at(u32 lba) const {
    const auto after = std::upper_bound(by_place_.begin(), by_place_.end(), lba,
                                        [&](u32 value, size_t i) { return value < files_[i].sector; });
    if (after == by_place_.begin()) return nullptr;
    const DiscFile& file = files_[*(after - 1)];
    return lba - file.sector < file.sector_count() ? &file : nullptr;
}

void FileSystem::read_file(const DiscFile& file, u64 offset, u8* data) {
    const u64 size = std::min<u64>(file.size - offset, BLOCK);
    if (file.host.empty()) {
        std::memcpy(data, &file.bytes[offset], size);
        return;
    }
    if (open_ != &file) {
        stream_ = std::ifstream(file.host, std::ios::binary);
        open_ = &file;
    }
    stream_.seekg(static_cast<std::streamoff>(offset));
    stream_.read(reinterpret_cast<char*>(data), static_cast<std::streamsize>(size));
    if (!stream_) throw std::runtime_error("can't read " + file.host.string());
}
