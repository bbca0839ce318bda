// The file system part of the disc reader.
#include "runtime/disc/iso_reader.h"

#include "common/bytes.h"
#include "common/text.h"

#include <algorithm>
#include <cstring>

namespace PS1 {
namespace {

constexpr u32 DESCRIPTOR_LBA = 16;
constexpr u32 RECORD_HEADER = 33;            // bytes before the name
constexpr u32 MAX_DIRECTORY_SIZE = 16 << 20; // limit in bytes; the console itself only reads one sector

// Reads a field that is stored twice, little-endian and then big-endian. Both are equal, so the first is enough.
u32 Read733(const u8* field) { return load_le32(field); }

// Reads a directory record. `record` has to be as long as its first byte says. Returns false if the record is invalid.
bool ParseDirectoryRecord(const u8* record, ISOFileEntry& entry) {
    if (record[0] < RECORD_HEADER || record[32] == 0) return false;
    const u32 name_length = std::min<u32>(record[32], record[0] - RECORD_HEADER);
    const char* name = reinterpret_cast<const char*>(record) + RECORD_HEADER;
    const bool special = name_length == 1 && (name[0] == 0 || name[0] == 1); // stands for this folder or its parent
    entry.name = special ? std::string(1 + static_cast<size_t>(name[0]), '.')
                         : std::string(name, std::find(name, name + name_length, ';'));
    entry.lba = Read733(record + 2);
    entry.size = Read733(record + 10);
    entry.directory = record[25] & 2;
    constexpr u32 XA_SIZE = 14, XA_FORM2 = 0x10, XA_INTERLEAVED = 0x20, XA_CD_AUDIO = 0x40;
    const u32 xa = (RECORD_HEADER + record[32] + 1) / 2 * 2;
    const bool has_xa = xa + XA_SIZE <= record[0] && record[xa + 6] == 'X' && record[xa + 7] == 'A';
    entry.stream = has_xa && record[xa + 4] & (XA_FORM2 | XA_INTERLEAVED);
    entry.cd_audio = has_xa && record[xa + 4] & XA_CD_AUDIO;
    return true;
}

// Returns the entries of a folder. Returns nothing if one of the folder's sectors can't be read.
std::vector<ISOFileEntry> list_folder(const DiscSectorReader& read, u32 lba, u32 size) {
    if (lba == 0 || size > MAX_DIRECTORY_SIZE) return {};
    std::vector<u8> directory;
    for (u32 at = 0; at < size; at += USER_DATA_SIZE) {
        directory.resize(at + USER_DATA_SIZE);
        if (!read(lba + at / USER_DATA_SIZE, &directory[at])) return {};
    }

    std::vector<ISOFileEntry> files;
    for (size_t at = 0; at < size;) {
        const u8 length = directory[at];
        // A length of 0 means that the rest of the sector is empty. At the start of a sector, the rest of the directory is
        // empty.
        if (length == 0) {
            if (at % USER_DATA_SIZE == 0) break;
            at = (at / USER_DATA_SIZE + 1) * USER_DATA_SIZE;
            continue;
        }
        if (length > directory.size() - at) break;
        ISOFileEntry entry;
        if (ParseDirectoryRecord(&directory[at], entry) && entry.name != "." && entry.name != "..")
            files.push_back(std::move(entry));
        at += length;
    }
    return files;
}

bool read_descriptor(const DiscSectorReader& read, u8 sector[USER_DATA_SIZE]) {
    return read(DESCRIPTOR_LBA, sector) && std::memcmp(sector, "\1CD001", 6) == 0;
}

ISOExtent root_of(const u8* descriptor) { return {Read733(descriptor + 158), Read733(descriptor + 166)}; }

} // namespace

std::optional<ISOFileEntry> find_disc_file(const DiscSectorReader& read, const std::string& path) {
    u8 descriptor[USER_DATA_SIZE];
    if (!read_descriptor(read, descriptor)) return std::nullopt;
    std::optional<ISOFileEntry> found;
    ISOExtent folder = root_of(descriptor);
    for (size_t at = 0, end; at < path.size(); at = end + 1) {
        end = std::min(path.find_first_of("/\\", at), path.size());
        if (end == at) continue;
        if (found && !found->directory) return std::nullopt;
        const std::string name = path.substr(at, end - at);
        std::vector<ISOFileEntry> files = list_folder(read, folder.lba, folder.size);
        const auto entry =
            std::ranges::find_if(files, [&](const ISOFileEntry& file) { return same_in_any_case(file.name, name); });
        if (entry == files.end()) return std::nullopt;
        found = std::move(*entry);
        if (found->directory && found->size == 0) found->size = USER_DATA_SIZE;
        folder = {found->lba, found->size};
    }
    return found;
}

DiscSectorReader ISOReader::SectorReader() {
    return [this](u32 lba, u8* user_data) { return ReadSector(lba, user_data); };
}

bool ISOReader::ParseVolumeDescriptor() {
    u8 sector[USER_DATA_SIZE];
    if (!read_descriptor(SectorReader(), sector)) return false;
    for (u32 i = 40; i < 72; i++)
        if (sector[i] != 0 && sector[i] != ' ') volume_id_ += static_cast<char>(sector[i]);
    root_ = root_of(sector);
    volume_sectors_ = Read733(sector + 80);
    return true;
}

std::vector<ISOFileEntry> ISOReader::ListFilesByLBA(u32 lba, u32 size) { return list_folder(SectorReader(), lba, size); }

std::vector<ISOFileEntry> ISOReader::ListFiles(const std::string& directory) {
    ISOFileEntry entry = {{}, root_.lba, root_.size, true};
    if (!directory.empty() && !FindFile(directory, entry)) return {};
    return entry.directory ? ListFilesByLBA(entry.lba, entry.size) : std::vector<ISOFileEntry>();
}

bool ISOReader::FindFile(const std::string& path, ISOFileEntry& entry) {
    std::optional<ISOFileEntry> found = find_disc_file(SectorReader(), path);
    if (found) entry = std::move(*found);
    return found.has_value();
}

u64 ISOReader::ReadFile(const std::string& path, void* buffer, u64 maximum) {
    ISOFileEntry file;
    if (!buffer || !FindFile(path, file)) return 0;
    const u64 wanted = std::min<u64>(maximum, file.size);
    u8* out = static_cast<u8*>(buffer);
    u64 copied = 0;
    for (u32 lba = file.lba; copied < wanted; lba++) {
        u8 sector[USER_DATA_SIZE];
        if (!ReadSector(lba, sector)) break;
        const u64 count = std::min<u64>(wanted - copied, USER_DATA_SIZE);
        std::memcpy(out + copied, sector, count);
        copied += count;
    }
    return copied;
}

u64 ISOReader::GetFileSize(const std::string& path) {
    ISOFileEntry file;
    return FindFile(path, file) ? file.size : 0;
}

} // namespace PS1
