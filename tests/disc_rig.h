// Helpers for disc tests, such as a small disc with a file system and two audio tracks.
#pragma once

#include "common/sha256.h"
#include "runtime/disc/iso_reader.h"
#include "tests/temp_folder.h"
#include "tools/make_disc/disc.h"
#include "tools/make_disc/file_system.h"

#include <algorithm>
#include <fstream>
#include <memory>
#include <random>

inline std::string read_all(const std::filesystem::path& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

inline std::vector<u8> noise(size_t size, u32 seed) {
    std::mt19937 random(seed);
    std::vector<u8> bytes(size);
    for (u8& byte : bytes) byte = static_cast<u8>(random());
    return bytes;
}

inline DiscFile memory_file(const std::string& path, std::vector<u8> bytes) {
    DiscFile file;
    file.path = path;
    file.bytes = std::move(bytes);
    return file;
}

// Returns a disc with three tracks. Track 1 has SYSTEM.CNF, DATA/NOISE.BIN (`size` bytes) and more. Track 2 is noise, and track
// 3 is a ramp. Each of these two has a pregap of 2 seconds.
inline Disc small_disc(size_t size = 5000) {
    const std::string settings = "BOOT = cdrom:\\SLUS_123.45;1\r\n";
    std::vector<DiscFile> files;
    files.push_back(memory_file("SYSTEM.CNF", {settings.begin(), settings.end()}));
    files.push_back(memory_file("SLUS_123.45", std::vector<u8>(3000, 7)));
    files.push_back(memory_file("DATA/NOISE.BIN", noise(size, 1)));
    std::vector<std::string> warnings;
    const auto data = std::make_shared<FileSystem>("TEST DISC", std::move(files), warnings);
    Disc disc;
    disc.tracks = {{false, 0, data->sector_count()}, {true, 150, 201}, {true, 150, 187}};
    disc.read = [data, tracks = disc.tracks](u32 lba, u8* sector) {
        if (lba < tracks[0].count) return data->read(lba, sector);
        const bool second = lba < tracks[0].count + tracks[1].count;
        const u32 at = lba - tracks[0].count - (second ? 0 : tracks[1].count);
        for (u32 i = 0; i < 2352; i++) sector[i] = at < 150 ? 0 : static_cast<u8>(at * 3 + i / 64);
        if (second && at >= 150) std::copy_n(noise(2352, lba).begin(), 2352, sector);
    };
    return disc;
}

// Returns the SHA-256 of a track's raw sectors, as the disc reader returns them.
inline std::string track_digest(PS1::ISOReader& disc, int track) {
    const u32 begin = disc.TrackPregapLBA(track);
    const u32 end = track < disc.TrackCount() ? disc.TrackPregapLBA(track + 1) : disc.GetSectorCount();
    PsxSha256Ctx sha;
    psx_sha256_init(&sha);
    for (u32 lba = begin; lba < end; lba++) {
        u8 sector[RAW_SECTOR_SIZE];
        if (!disc.ReadRawSector(lba, sector)) return "unreadable at " + std::to_string(lba);
        psx_sha256_update(&sha, sector, sizeof sector);
    }
    std::string digest(32, '\0');
    psx_sha256_final(&sha, reinterpret_cast<u8*>(digest.data()));
    return digest;
}

// Uses an image in all the ways that start-up and the drive do.
inline void use_disc(const std::string& path) {
    PS1::ISOReader disc;
    if (!disc.Open(path)) return;
    u8 buffer[RAW_SECTOR_SIZE * 2];
    for (int track = 0; track <= disc.TrackCount() + 1; track++) {
        disc.ReadRawSector(disc.TrackPregapLBA(track), buffer);
        disc.ReadSector(disc.TrackStartLBA(track), buffer);
    }
    disc.ReadRawSector(disc.GetSectorCount() - 1, buffer);
    for (const PS1::ISOFileEntry& entry : disc.ListFiles())
        if (entry.directory) disc.ListFilesByLBA(entry.lba, entry.size);
    disc.ReadFile("SYSTEM.CNF", buffer, sizeof buffer);
    disc.ReadFile("DATA/NOISE.BIN", buffer, sizeof buffer);
}
