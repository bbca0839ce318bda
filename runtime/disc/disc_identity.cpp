#include "runtime/disc/disc_identity.h"

#include "common/archive_kind.h"
#include "common/crc32.h"
#include "common/sha1.h"
#include "common/text.h"
#include "platform/drives.h"
#include "runtime/disc/cd_sector.h"
#include "runtime/disc/chd.h"
#include "runtime/disc/chd_format.h"
#include "runtime/disc/cue_sheet.h"
#include "runtime/disc/disc_path.h"
#include "runtime/disc/iso_reader.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <fstream>
#include <functional>
#include <string_view>
#include <vector>

namespace fs = std::filesystem;

namespace PSXTovelV4 {
namespace {

using Sector = std::array<u8, USER_DATA_SIZE>;

constexpr u32 DESCRIPTOR_LBA = 16;
constexpr u64 SCAN_SIZE = 16 << 20;              // number of bytes to search; the boot file's name is near the beginning
constexpr u64 READ_SIZE = 400 * RAW_SECTOR_SIZE; // whole sectors, because some images are read by sectors

bool is_letter(char c) { return c >= 'A' && c <= 'Z'; }
bool is_digit(char c) { return c >= '0' && c <= '9'; }

std::string_view as_text(std::span<const u8> bytes) { return {reinterpret_cast<const char*>(bytes.data()), bytes.size()}; }

// Returns the serial "ABCD-12345" if the boot file's name is "ABCD_123.45" or similar. Returns an empty string if the name has
// another form.
std::string serial_from_name(std::string_view name) {
    std::string kept;
    for (const char c : name)
        if (is_letter(uppered(c)) || is_digit(c)) kept += uppered(c);
    if (kept.size() < 9 || !std::all_of(kept.begin(), kept.begin() + 4, is_letter) ||
        !std::all_of(kept.begin() + 4, kept.begin() + 9, is_digit))
        return {};
    return kept.substr(0, 4) + '-' + kept.substr(4, 5);
}

bool take_descriptor(DiscIdentity& identity, const Sector& sector) {
    if (std::memcmp(sector.data(), "\1CD001\1", 7) != 0) return false;
    const std::string_view name = as_text(sector).substr(40, 32);
    identity.volume_id = name.substr(0, name.find_last_not_of(" \t") + 1);
    return identity.iso_found = true;
}

std::string toc_fingerprint(const PS1::ISOReader& disc, i32 track_count) {
    std::string text =
        "psxtovel-toc-v1\ntracks=" + std::to_string(track_count) + "\nleadout=" + std::to_string(disc.GetSectorCount()) + "\n";
    for (i32 i = 1; i <= track_count; i++)
        text += "t=" + std::to_string(i) + ",a=" + (disc.TrackIsAudio(i) ? '1' : '0') +
                ",start=" + std::to_string(disc.TrackStartLBA(i)) + ",pregap=" + std::to_string(disc.TrackPregapLBA(i)) + "\n";
    return sha256_text(text);
}

std::string describe_cut(u64 missing, u64 whole) {
    const u64 percent = std::max<u64>((missing * 100 + whole / 2) / whole, 1);
    return "The disc image is incomplete: " + std::to_string(percent) + "% of it is missing.";
}

// Fills in what can be read from the mounted disc.
void fill_toc_from_mount(DiscIdentity& identity, PS1::ISOReader& disc) {
    if (!disc.IsOpen()) {
        identity.message = "Could not mount the disc image for TOC inspection (missing track FILE or unreadable cue).";
        return;
    }
    identity.toc_available = true;
    Sector descriptor;
    if (disc.ReadSector(DESCRIPTOR_LBA, descriptor.data()) && take_descriptor(identity, descriptor)) {
        u8 settings[4096];
        identity.serial = scan_boot_serial({settings, disc.ReadFile("SYSTEM.CNF", settings, sizeof settings)});
    }
    identity.track_count = std::max(disc.TrackCount(), 1);
    identity.leadout_lba = disc.GetSectorCount();
    identity.toc_fingerprint = toc_fingerprint(disc, identity.track_count);
    if (const u32 missing = disc.MissingSectors()) identity.cut = describe_cut(missing, missing + identity.leadout_lba);
}

bool contains_serial(std::span<const u8> scanned, const DiscIdentity& identity, const std::string& expected) {
    const std::string serial = uppered(expected);
    const std::string_view text = as_text(scanned);
    if (text.find(serial) != text.npos) return true;
    if (serial.size() == 10 && serial[4] == '-') {
        const std::string file = serial.substr(0, 4) + '_' + serial.substr(5, 3) + '.' + serial.substr(8, 2);
        if (text.find(file) != text.npos) return true;
    }
    return identity.serial == serial;
}

void scan(std::span<const u8> bytes, DiscIdentity& identity, const std::string& expected_serial) {
    if (identity.serial.empty()) identity.serial = scan_boot_serial(bytes);
    if (identity.has_expected_serial) identity.serial_match = contains_serial(bytes, identity, expected_serial);
}

// Returns whether SYSTEM.CNF has already provided everything that a scan would look for.
bool is_settled(DiscIdentity& identity, const std::string& expected_serial) {
    const bool match = identity.serial == uppered(expected_serial);
    if (identity.serial.empty() || (identity.has_expected_serial && !match)) return false;
    identity.serial_match = match;
    return true;
}

struct Crc {
    u32 expected;
    std::string sha1; // the expected SHA-1; empty if any is accepted
    bool compute;
    std::stop_token stop;
    // Where the data track ends, if the image also contains audio tracks.
    u64 data_end = ~0ull;
};

// The parts of an image to examine, and the messages to show if they can't be read.
struct ImageBytes {
    using Read = std::function<bool(u64 at, std::span<u8> out)>;
    // Size of the data that may contain the serial, and size of the data that the checksum covers.
    u64 scan_size, size;
    Read scan, read;
    const char *no_header, *no_scan, *no_checksum;
};

void identify_image(DiscIdentity& identity, const ImageBytes& image, const std::string& expected_serial, Crc crc) {
    identity.opened = true;
    if (!identity.iso_found) {
        identity.message = image.no_header;
        identity.region = region_from_serial(expected_serial);
        return;
    }
    std::vector<u8> buffer;
    if (!is_settled(identity, expected_serial)) {
        buffer.resize(std::min(image.scan_size, SCAN_SIZE));
        if (image.scan(0, buffer))
            scan(buffer, identity, expected_serial);
        else
            identity.message = image.no_scan;
    }
    identity.region = region_from_serial(identity.serial.empty() ? expected_serial : identity.serial);

    if (!crc.compute) return;
    u32 running = 0xFFFFFFFF;
    Sha1 sha1;
    bool crc_match = false, sha1_match = crc.sha1.empty();
    u64 at = 0;
    // A title may contain the checksum of the data track, or that of the whole image.
    for (const u64 end : {std::min(crc.data_end, image.size), image.size}) {
        for (; at < end; at += buffer.size()) {
            if (crc.stop.stop_requested()) return;
            buffer.resize(std::min(end - at, READ_SIZE));
            if (!image.read(at, buffer)) {
                identity.message = image.no_checksum;
                return;
            }
            running = crc32_update(running, buffer.data(), buffer.size());
            if (!crc.sha1.empty()) sha1.update(buffer.data(), buffer.size());
        }
        crc_match |= ~running == crc.expected;
        sha1_match |= hex_text(Sha1(sha1).finish()) == crc.sha1;
    }
    identity.crc32 = ~running;
    identity.crc_computed = true;
    identity.crc_match = identity.crc_check_requested && crc_match;
    identity.sha1_match = sha1_match;
}

std::string advice_for_chd(const fs::path& path) {
    chd_file* file = nullptr;
    const chd_error error = chd_open(path.string().c_str(), CHD_OPEN_READ, nullptr, &file);
    if (file) chd_close(file);
    if (error == CHDERR_UNSUPPORTED_VERSION) return " It uses an old format. Convert it to CHD version 5.";
    if (error == CHDERR_REQUIRES_PARENT) return " It depends on a parent image. Convert it to a CHD without a parent.";
    return "";
}

// Describes how much of a compressed image is missing. Its map comes after all the data that it points to, so the position of
// the map shows how long the file should be.
std::string describe_cut_chd(const fs::path& path) {
    constexpr u64 MAP_OFFSET = 40;
    u8 header[CHD_HEADER_SIZE];
    std::ifstream file(path, std::ios::binary);
    if (!file.read(reinterpret_cast<char*>(header), sizeof header) || std::memcmp(header, "MComprHD", 8) != 0) return {};
    const u64 size = file.seekg(0, std::ios::end).tellg(), map = chd_get(header + MAP_OFFSET, 8);
    return size < map && map <= CHD_MAX_LOGICAL_SIZE ? describe_cut(map - size, map) : "";
}

void identify_chd(DiscIdentity& identity, PS1::ISOReader& disc, const fs::path& path, const std::string& expected_serial,
                  Crc crc) {
    if (!disc.IsOpen()) {
        const std::string advice = advice_for_chd(path), cut = advice.empty() ? describe_cut_chd(path) : "";
        identity.message = cut.empty() ? "Could not open or decode the CHD disc image." + advice : cut;
        return;
    }
    const auto by_sectors = [&](u32 size, bool (PS1::ISOReader::*read)(u32, u8*)) {
        return [=, &disc](u64 at, std::span<u8> out) {
            for (u64 done = 0; done < out.size(); done += size)
                if (!(disc.*read)(u32((at + done) / size), &out[done])) return false;
            return true;
        };
    };
    const u64 count = disc.GetSectorCount();
    identify_image(identity,
                   {count * USER_DATA_SIZE, count * RAW_SECTOR_SIZE, by_sectors(USER_DATA_SIZE, &PS1::ISOReader::ReadSector),
                    by_sectors(RAW_SECTOR_SIZE, &PS1::ISOReader::ReadRawSector),
                    "No ISO9660 CD001 header was found in the CHD data track.",
                    "The CHD header is present, but its data track could not be scanned.",
                    "The CHD opened, but a raw sector could not be decoded."},
                   expected_serial, crc);
}

std::string describe_other_file(const fs::path& path, std::span<const u8> start) {
    if (const char* kind = archive_kind(start))
        return "This is a " + std::string(kind) + " archive. Extract it, then select the disc image that was inside.";
    if (path_has_extension_ci(path, ".m3u")) return "This is a playlist of discs. Select one of its disc images instead.";
    return "No ISO9660 CD001 header was found at the standard PS1 disc locations.";
}

// Identifies the disc by the file itself, so that the disc is recognized even if its cue sheet is unusable.
void identify_file(DiscIdentity& identity, const DiscPathResolution& resolution, const std::string& expected_serial, Crc crc) {
    std::error_code error;
    const u64 size = fs::file_size(resolution.data_path, error); // fails for anything but a plain file
    std::ifstream file;
    if (!error) file.open(resolution.data_path, std::ios::binary);
    if (error || !file) {
        identity.message =
            !resolution.note.empty() ? resolution.note : "Could not open the disc image or its CUE-referenced BIN file.";
        return;
    }
    const auto read = [&](u64 at, std::span<u8> out) {
        file.clear();
        file.seekg(static_cast<std::streamoff>(at));
        file.read(reinterpret_cast<char*>(out.data()), static_cast<std::streamsize>(out.size()));
        return static_cast<u64>(file.gcount()) == out.size();
    };
    Sector descriptor;
    for (const u64 at : {DESCRIPTOR_LBA * u64(RAW_SECTOR_SIZE) + 24, DESCRIPTOR_LBA * u64(descriptor.size())})
        if (!identity.iso_found && read(at, descriptor)) take_descriptor(identity, descriptor);
    u8 start[8] = {};
    read(0, start);
    const std::string no_header = describe_other_file(resolution.requested, start);
    constexpr char NO_SCAN[] = "The ISO header is present, but the image could not be scanned.";
    identify_image(identity, {size, size, read, read, no_header.c_str(), NO_SCAN, NO_SCAN}, expected_serial, crc);
    if (resolution.cue_problem.empty()) return;
    if (identity.iso_found)
        identity.missing = resolution.cue_problem + " CD audio tracks will not be available.";
    else if (path_has_extension_ci(resolution.requested, ".cue"))
        identity.message = resolution.cue_problem;
}

std::vector<PS1::ISOFileEntry> all_files(PS1::ISOReader& disc) {
    enum : size_t { MOST = 4096 }; // limits the number of files, because folders of a damaged disc may contain each other
    std::vector<PS1::ISOFileEntry> files = disc.ListFiles();
    for (size_t i = 0; i < files.size() && i < MOST; i++) {
        if (!files[i].directory || files.size() >= MOST) continue;
        const std::vector<PS1::ISOFileEntry> inside = disc.ListFilesByLBA(files[i].lba, files[i].size);
        files.insert(files.end(), inside.begin(), inside.end());
    }
    if (files.size() > MOST) files.resize(MOST);
    return files;
}

std::string list_files(const fs::path& image) {
    PS1::ISOReader disc;
    if (!disc.Open(image.string())) return {};
    std::string text;
    for (const PS1::ISOFileEntry& file : all_files(disc))
        text += file.name + ' ' + std::to_string(file.lba) + ' ' + std::to_string(file.size) + '\n';
    return text;
}

bool lacks_streams(PS1::ISOReader& disc) {
    return disc.IsOpen() && !disc.HasRawSector(DESCRIPTOR_LBA) &&
           std::ranges::any_of(all_files(disc), &PS1::ISOFileEntry::stream);
}

// Returns whether the disc seems to have audio tracks that aren't in its table of contents. Only a cue sheet tells where the
// music begins, in this file or in others.
bool lacks_tracks(PS1::ISOReader& disc, const DiscPathResolution& resolution) {
    // The gap after the data track and the padding of a file are shorter than this.
    constexpr u32 SHORTEST_TRACK = 4 * 75;
    if (!disc.IsOpen() || disc.TrackCount() > 1) return false;
    if (std::ranges::any_of(all_files(disc), &PS1::ISOFileEntry::cd_audio)) return true;
    if (!disc.HasRawSector(DESCRIPTOR_LBA)) return false;
    const bool is_one_of_several = uppered(resolution.mount_path.stem().string()).find("(TRACK ") != std::string::npos;
    const u32 count = disc.GetSectorCount();
    u8 sector[RAW_SECTOR_SIZE];
    return is_one_of_several || (count > SHORTEST_TRACK && disc.ReadRawSector(count - SHORTEST_TRACK, sector) &&
                                 std::memcmp(sector, CD_SYNC, sizeof CD_SYNC) != 0);
}

} // namespace

std::string scan_boot_serial(std::span<const u8> bytes) {
    constexpr std::string_view prefix = "CDROM:", slashes = "\\/", ends("\0\t\n\r ;", 6);
    constexpr size_t longest_name = 33;
    const std::string_view text = as_text(bytes);
    for (size_t colon = text.find(':'); colon != text.npos; colon = text.find(':', colon + 1)) {
        const size_t begin = colon + 1 - std::min(colon + 1, prefix.size());
        if (uppered(std::string(text.substr(begin, colon + 1 - begin))) != prefix) continue;
        const size_t name_begin = text.find_first_not_of(slashes, colon + 1);
        if (name_begin == text.npos) continue;
        std::string_view name = text.substr(name_begin, longest_name);
        name = name.substr(0, name.find_first_of(ends));
        name = name.substr(name.find_last_of(slashes) + 1); // if there is no folder, npos + 1 is 0
        std::string serial = serial_from_name(name);
        if (!serial.empty()) return serial;
    }
    return {};
}

std::string region_from_serial(const std::string& serial) {
    constexpr struct {
        const char *prefix, *region;
    } rows[] = {
        {"SCUS", "NTSC-U"}, {"SLUS", "NTSC-U"}, {"LSP9", "NTSC-U"}, {"SCES", "PAL"},    {"SLES", "PAL"},    {"SCED", "PAL"},
        {"SLED", "PAL"},    {"SCPS", "NTSC-J"}, {"SLPS", "NTSC-J"}, {"SLPM", "NTSC-J"}, {"SCPM", "NTSC-J"}, {"ESPM", "NTSC-J"},
    };
    const std::string prefix = uppered(serial.substr(0, 4));
    for (const auto& row : rows)
        if (prefix == row.prefix) return row.region;
    return {};
}

std::string disc_files_fingerprint(const fs::path& image) {
    std::string files;
    ask_drive(image, files, [image](std::string& found) { found = list_files(image); });
    return files.empty() ? "" : sha256_text(files);
}

void apply_netplay_disc_expect(DiscIdentity& identity, const NetplayDiscExpect& expect) {
    std::string& why = identity.netplay_message;
    why.clear();
    if (!identity.toc_available) {
        why = "Disc TOC could not be opened for netplay.";
    } else if (expect.require_full_cue && (identity.cue_fallback || !identity.mounted_via_cue)) {
        why = "Netplay requires the full .cue (with all track files), not a bare .bin / incomplete dump.";
    } else if (expect.required_tracks >= 1 && expect.required_tracks != identity.track_count) {
        why = "Disc has " + std::to_string(identity.track_count) + " track(s); netplay requires " +
              std::to_string(expect.required_tracks) + " (use the supported multi-track .cue dump).";
    } else if (expect.check_leadout && expect.required_leadout_lba != identity.leadout_lba) {
        why = "Disc lead-out LBA " + std::to_string(identity.leadout_lba) + " != required " +
              std::to_string(expect.required_leadout_lba) + ".";
    } else if (!expect.required_disc_fp.empty() && expect.required_disc_fp != identity.toc_fingerprint) {
        why = "Disc TOC fingerprint does not match this build's required dump.";
    }
    identity.netplay_ok = why.empty();
}

DiscIdentity identify_disc(const fs::path& chosen, const std::string& expected_serial, u32 expected_crc, bool compare_crc,
                           bool compute_crc, const NetplayDiscExpect* netplay, std::stop_token stop,
                           const std::string& expected_sha1) {
    DiscIdentity identity;
    identity.has_expected_serial = !expected_serial.empty();
    identity.crc_check_requested = compare_crc;
    const DiscPathResolution resolution = resolve_disc_path(chosen);
    identity.mounted_via_cue = resolution.mounted_via_cue;
    identity.cue_fallback = resolution.cue_fallback;
    identity.cue_auto_selected = resolution.cue_auto_selected;
    const bool chd = path_has_extension_ci(resolution.mount_path, ".chd");
    const auto look = [=](DiscIdentity& found) {
        PS1::ISOReader disc;
        disc.Open(resolution.mount_path.string());
        Crc crc = {expected_crc, expected_sha1, compute_crc, stop};
        if (const u32 music = disc.TrackPregapLBA(2)) crc.data_end = u64(music) * RAW_SECTOR_SIZE;
        fill_toc_from_mount(found, disc);
        if (chd)
            identify_chd(found, disc, resolution.mount_path, expected_serial, crc);
        else
            identify_file(found, resolution, expected_serial, crc);
        if (found.missing.empty() && lacks_tracks(disc, resolution))
            found.missing = "This disc has music, but no .cue file lists its tracks.";
        if (found.missing.empty() && lacks_streams(disc))
            found.missing = "This image format can't hold movie sound. Use a .cue with its .bin instead.";
    };
    if (!ask_drive(resolution.mount_path, identity, look)) {
        identity.message = DRIVE_IS_SILENT;
        return identity;
    }
    if (netplay) {
        NetplayDiscExpect expect = *netplay;
        if (chd) expect.require_full_cue = false; // a CHD image contains all tracks, as a full cue sheet does
        apply_netplay_disc_expect(identity, expect);
    }
    return identity;
}

} // namespace PSXTovelV4
