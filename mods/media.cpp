// Loads media that players supply: another game's disc, a cartridge dump, or any file with a known digest.
#include "common/bytes.h"
#include "common/text.h"
#include "mods/mods_local.h"
#include "platform/files.h"
#include "runtime/disc/iso_reader.h"

#include <cstring>

namespace PSXTovelV4 {

// --- Discs: the user data of the first track ---

static void read_disc_sector(PS1::ISOReader& reader, u32 lba, u8* buffer) {
    u8 raw[RAW_SECTOR_SIZE] = {};
    if (!reader.ReadRawSector(lba, raw)) {
        require(reader.ReadSector(lba, buffer), "cannot read donor volume sector");
        return;
    }
    const u8 mode = raw[15];
    require(mode == 1 || mode == 2, "donor volume contains a non-data sector");
    memcpy(buffer, raw + (mode == 1 ? 16 : 24), USER_DATA_SIZE); // mode 2 has a subheader of 8 bytes
}

static void load_disc(const std::filesystem::path& path, u64 size, std::vector<u8>& bytes) {
    PS1::ISOReader reader;
    require(reader.Open(path.string()), "cannot open donor disc");
    u8 volume[USER_DATA_SIZE];
    read_disc_sector(reader, 16, volume);
    require(!memcmp(volume, "\1CD001\1", 7) && !memcmp(volume + 128, "\0\x08\x08\0", 4),
            "donor disc is not a 2048-byte ISO9660 volume");

    const u32 sectors = reader.TrackCount() <= 1 ? reader.GetSectorCount() : u32(reader.TrackPregapLBA(2));
    const u32 volume_sectors = load_le32(volume + 80);
    require(!reader.TrackIsAudio(1) && reader.TrackStartLBA(1) == 0 && load_be32(volume + 84) == volume_sectors &&
                volume_sectors >= sectors && sectors >= 17 && size == u64(sectors) * USER_DATA_SIZE,
            "donor data-track size does not match");
    bytes.resize(size);
    for (u32 lba = 0; lba < sectors; lba++) read_disc_sector(reader, lba, &bytes[u64(lba) * USER_DATA_SIZE]);
}

// --- Cartridges: dumps come in three byte orders ---

static void put_big_endian(std::vector<u8>& rom) {
    const u32 first = load_be32(rom.data());
    require(first == 0x80371240 || first == 0x37804012 || first == 0x40123780, "unrecognized N64 ROM byte order");
    if (first == 0x37804012)
        for (size_t i = 0; i < rom.size(); i += 2) std::swap(rom[i], rom[i + 1]);
    if (first == 0x40123780)
        for (size_t i = 0; i < rom.size(); i += 4) std::reverse(&rom[i], &rom[i] + 4);
}

static void load_file(const std::filesystem::path& path, const std::string& format, u64 size, std::vector<u8>& bytes) {
    const i64 on_disk = ::file_size(path);
    require(on_disk < 0 || u64(on_disk) == size, "donor file size does not match");
    const bool is_rom = format == "n64-rom";
    if (is_rom) require(size >= 64 && size <= 64 << 20 && size % 4 == 0, "invalid N64 ROM size");
    require(::read_file(path, bytes, size) == FileRead::ok && bytes.size() == size, "cannot read complete donor file");
    if (is_rom) put_big_endian(bytes);
}

bool load_mod_media(const std::filesystem::path& path, const std::string& format, u64 size, const std::string& sha256,
                    std::shared_ptr<const std::vector<u8>>& out, std::string* error) try {
    out.reset();
    if (error) error->clear();
    require(size >= 1 && size <= LARGEST_MEDIUM && is_digest(sha256), "invalid donor size or SHA-256");
    const auto bytes = std::make_shared<std::vector<u8>>();
    if (format == "psx-disc") {
        load_disc(path, size, *bytes);
    } else {
        require(format == "file" || format == "n64-rom", "unsupported donor media format");
        load_file(path, format, size, *bytes);
    }
    require(sha256_text(*bytes) == sha256, "donor SHA-256 does not match");
    out = bytes;
    return true;
} catch (const std::exception& problem) {
    return fail(error, problem.what());
}

} // namespace PSXTovelV4
