#include "runtime/disc/iso.h"

#include "runtime/disc/iso_reader.h"

#include <memory>

using PS1::RAW_SECTOR_SIZE;
using PS1::USER_DATA_SIZE;

IsoHandle iso_open(const char* path) {
    auto reader = std::make_unique<PS1::ISOReader>();
    return reader->Open(path) ? reader.release() : nullptr;
}

void iso_close(IsoHandle disc) { delete disc; }

int iso_read_sector(IsoHandle disc, int lba, void* buffer, int length) {
    if (!disc || !buffer || length < static_cast<int>(USER_DATA_SIZE)) return 0;
    return disc->ReadSector(static_cast<u32>(lba), static_cast<u8*>(buffer));
}

int iso_read_raw_sector(IsoHandle disc, int lba, void* buffer, int length) {
    if (!disc || !buffer || length < static_cast<int>(RAW_SECTOR_SIZE)) return 0;
    return disc->ReadRawSector(static_cast<u32>(lba), static_cast<u8*>(buffer));
}

int iso_read_cdda_sector(IsoHandle disc, int lba, void* buffer, int length) {
    return iso_read_raw_sector(disc, lba, buffer, length);
}

u32 iso_sector_count(IsoHandle disc) { return disc ? disc->GetSectorCount() : 0; }
int iso_track_count(IsoHandle disc) { return disc ? disc->TrackCount() : 1; }
u32 iso_track_start_lba(IsoHandle disc, int track) { return disc ? disc->TrackStartLBA(track) : 0; }
u32 iso_track_pregap_lba(IsoHandle disc, int track) { return disc ? disc->TrackPregapLBA(track) : 0; }
int iso_track_is_audio(IsoHandle disc, int track) { return disc && disc->TrackIsAudio(track); }

u32 iso_cdda_sector_count(IsoHandle disc) { return iso_sector_count(disc); }
int iso_cdda_track_count(IsoHandle disc) { return iso_track_count(disc); }
u32 iso_cdda_track_start_lba(IsoHandle disc, int track) { return iso_track_start_lba(disc, track); }
u32 iso_cdda_track_pregap_lba(IsoHandle disc, int track) { return iso_track_pregap_lba(disc, track); }
int iso_cdda_track_is_audio(IsoHandle disc, int track) { return iso_track_is_audio(disc, track); }
