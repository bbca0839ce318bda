// Writes cue sheets and plain images, and makes the bodies of data sectors.
#include "runtime/disc/cd_sector.h"
#include "tools/make_disc/disc.h"
#include "tools/make_disc/output_file.h"

#include "common/bytes.h"

#include <cstdio>
#include <cstring>
#include <memory>
#include <stdexcept>

namespace {

constexpr u8 FORM2 = 0x20;

std::string disc_time(u32 sectors) {
    char text[16];
    std::snprintf(text, sizeof text, "%02u:%02u:%02u", sectors / 75 / 60 % 100, sectors / 75 % 60, sectors % 75);
    return text;
}

void make_body(u8* body, Subheader s, const u8* data, u32 size) {
    const u8 subheader[8] = {s.file, s.channel, s.submode, s.coding, s.file, s.channel, s.submode, s.coding};
    std::memcpy(body, subheader, sizeof subheader);
    std::memcpy(body + 8, data, size);
    store_le32(body + 8 + size, cd_edc(body, 8 + size));
}

} // namespace

u32 Disc::sector_count() const {
    u32 count = 0;
    for (const DiscTrack& track : tracks) count += track.count;
    return count;
}

void make_form1_body(u8* body, Subheader subheader, const u8* data) {
    make_body(body, subheader, data, FORM1_SIZE);
    u8 sector[RAW_SECTOR_SIZE] = {};
    sector[15] = 2;
    std::memcpy(sector + 16, body, SECTOR_BODY_SIZE);
    cd_write_parity(sector);
    std::memcpy(body, sector + 16, SECTOR_BODY_SIZE);
}

void make_form2_body(u8* body, Subheader subheader, const u8* data) {
    subheader.submode |= FORM2;
    make_body(body, subheader, data, FORM2_SIZE);
}

void write_cue(const Disc& disc, const std::filesystem::path& cue, bool file_per_track) {
    const std::string stem = cue.stem().string();
    std::string sheet;
    std::vector<std::unique_ptr<OutputFile>> bins;
    u32 lba = 0, file_start = 0;
    for (size_t i = 0; i < disc.tracks.size(); i++) {
        const DiscTrack& track = disc.tracks[i];
        const std::string number = std::to_string(i + 1);
        if (i == 0 || file_per_track) {
            const std::string name = stem + (file_per_track ? " (Track " + number + ")" : "") + ".bin";
            bins.push_back(std::make_unique<OutputFile>(cue.parent_path() / name));
            sheet += "FILE \"" + name + "\" BINARY\r\n";
            file_start = lba;
        }
        sheet += "  TRACK " + std::string(i < 9 ? "0" : "") + number + (track.audio ? " AUDIO\r\n" : " MODE2/2352\r\n");
        if (track.pregap > 0) sheet += "    INDEX 00 " + disc_time(lba - file_start) + "\r\n";
        sheet += "    INDEX 01 " + disc_time(lba - file_start + track.pregap) + "\r\n";
        for (const u32 end = lba + track.count; lba < end; lba++) {
            u8 sector[RAW_SECTOR_SIZE];
            disc.read(lba, sector);
            bins.back()->write(sector, sizeof sector);
        }
    }
    OutputFile file(cue);
    file.write(sheet.data(), sheet.size());
    for (const auto& bin : bins) bin->commit();
    file.commit();
}

// Writes the data track. Returns false if only user data is wanted, and a sector has more than that.
static bool write_data_track(const Disc& disc, const std::filesystem::path& path, bool whole_sectors) {
    OutputFile file(path);
    for (u32 lba = 0; lba < disc.tracks[0].count; lba++) {
        u8 sector[RAW_SECTOR_SIZE];
        disc.read(lba, sector);
        if (!whole_sectors && (sector[18] & FORM2)) return false;
        file.write(whole_sectors ? sector : sector + 24, whole_sectors ? RAW_SECTOR_SIZE : FORM1_SIZE);
    }
    file.commit();
    return true;
}

bool write_iso(const Disc& disc, const std::filesystem::path& iso) {
    if (disc.tracks.empty() || disc.tracks[0].audio) throw std::runtime_error("the disc has no data track");
    if (write_data_track(disc, iso, false)) return true;
    write_data_track(disc, iso, true);
    return false;
}
