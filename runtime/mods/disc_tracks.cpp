// Lets plugins add sectors and CD audio to the disc.
#include "runtime/disc/iso_reader.h"
#include "runtime/include/plugin_api.h"
#include "runtime/mods/mod_runtime_local.h"

#include <algorithm>
#include <cstring>

using namespace PSXTovelV4;

enum : u32 { EXTENT_SECTOR = 2336, MOST_TRACKS = 98, PREGAP = 150 };

static bool open_disc(PS1::ISOReader& disc) {
    const auto& path = mods().effective_disc.empty() ? mods().measured_disc : mods().effective_disc;
    return !path.empty() && disc.Open(path.string());
}

// Returns a part of one of the calling plugin's resources, or null if the resource is too short.
static const u8* resource_part(const char* id, u64 offset, u64 size) {
    const u8* data;
    u64 available;
    if (!psx_mod_current_resource_bytes(id, &data, &available)) return nullptr;
    return available >= offset && available - offset >= size ? data + offset : nullptr;
}

// --- Data ---

static u32 extent_begin() {
    const auto& extents = mods().disc.extents;
    if (!extents.empty()) return extents.back().start + extents.back().count;
    PS1::ISOReader disc;
    return open_disc(disc) && disc.TrackCount() <= int(MOST_TRACKS) ? disc.GetSectorCount() : 0;
}

int psx_mod_append_disc_extent(const char* resource, u64 byte_offset, u32 sectors, u32* first_sector) {
    *first_sector = 0;
    if (!mods().activating || !sectors) return 0;
    const u8* data = resource_part(resource, byte_offset, u64(sectors) * EXTENT_SECTOR);
    const u32 begin = data ? extent_begin() : 0;
    if (!begin || u64(begin) + sectors + PREGAP > PS1::MAX_DISC_SECTORS) return 0;
    for (u32 i = 0; i < sectors; i++) // each sector starts with two copies of its subheader
        if (memcmp(data + u64(i) * EXTENT_SECTOR, data + u64(i) * EXTENT_SECTOR + 4, 4)) return 0;
    mods().disc.extents.push_back({begin, sectors, data});
    *first_sector = begin;
    return 1;
}

// --- Audio ---

static bool append_track(u32 sectors, u32 image_sector, const u8* data) {
    auto& tracks = mods().disc.tracks;
    const u32 begin = tracks.empty() ? u32(PREGAP) : tracks.back().start + tracks.back().count;
    if (!sectors || u64(begin) + sectors + PREGAP >= PS1::MAX_DISC_SECTORS) return false;
    tracks.push_back({begin, sectors, image_sector, data});
    return true;
}

static bool append_row(const PsxModCddaTrackSpec& row) {
    if (row.resource) {
        const u8* data = resource_part(row.resource, row.byte_offset, u64(row.sectors) * RAW_SECTOR_SIZE);
        return !row.image_track && data && append_track(row.sectors, 0, data);
    }
    PS1::ISOReader disc;
    const int track = int(row.image_track);
    if (row.byte_offset || row.sectors || !open_disc(disc) || track < 1 || track > disc.TrackCount() ||
        !disc.TrackIsAudio(track))
        return false;
    const u32 begin = disc.TrackStartLBA(track);
    const u32 end = track < disc.TrackCount() ? disc.TrackPregapLBA(track + 1) : disc.GetSectorCount();
    return begin < end && append_track(end - begin, begin, nullptr);
}

int psx_mod_append_cdda_tracks(const PsxModCddaTrackSpec* rows, u32 count, u32* starts, u32* counts) {
    if (!count || count > MOST_TRACKS || !starts || !counts) return 0;
    std::fill_n(starts, count, 0);
    std::fill_n(counts, count, 0);
    auto& tracks = mods().disc.tracks;
    const size_t before = tracks.size();
    if (!mods().activating || !rows || before + count > MOST_TRACKS) return 0;
    if (!std::all_of(rows, rows + count, append_row)) {
        tracks.resize(before);
        return 0;
    }
    for (u32 i = 0; i < count; i++) {
        starts[i] = tracks[before + i].start;
        counts[i] = tracks[before + i].count;
    }
    return 1;
}
