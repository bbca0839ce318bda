#include "runtime/disc/iso.h"

#include "common/host_spans.h"
#include "runtime/disc/iso_reader.h"

#include <memory>

IsoHandle iso_open(const char* path) {
    auto reader = std::make_unique<PS1::ISOReader>();
    return reader->Open(path) ? reader.release() : nullptr;
}

void iso_close(IsoHandle disc) { delete disc; }
std::string iso_open_anew(IsoHandle disc) { return disc ? disc->OpenAnew() : ""; }

const IsoContent* g_iso_content;

// --- Sectors ---

static int read(IsoHandle disc, int lba, bool raw, void* buffer, int length) {
    const u32 size = raw ? RAW_SECTOR_SIZE : USER_DATA_SIZE;
    if (!disc || !buffer || length < int(size)) return 0;
    u8* sector = static_cast<u8*>(buffer);
    const u64 start = host_span_begin();
    const bool done = (g_iso_content && g_iso_content->read_extent(u32(lba), raw, sector)) ||
                      (raw ? disc->ReadRawSector(u32(lba), sector) : disc->ReadSector(u32(lba), sector));
    if (done && g_iso_content) g_iso_content->patch(u32(lba), raw, sector);
    host_span_end(SPAN_DISC_READ, start, u32(lba));
    return done;
}

int iso_read_sector(IsoHandle disc, int lba, void* buffer, int length) { return read(disc, lba, false, buffer, length); }

int iso_read_raw_sector(IsoHandle disc, int lba, void* buffer, int length) { return read(disc, lba, true, buffer, length); }

static u32 mods_audio_tracks() { return g_iso_content ? g_iso_content->audio_track_count() : 0; }

int iso_read_cdda_sector(IsoHandle disc, int lba, void* buffer, int length) {
    if (!mods_audio_tracks()) return iso_read_raw_sector(disc, lba, buffer, length);
    if (!disc || !buffer || length < int(RAW_SECTOR_SIZE)) return 0;
    u8* sector = static_cast<u8*>(buffer);
    u32 image_lba;
    const IsoAudio audio = g_iso_content->read_audio(u32(lba), sector, &image_lba);
    return audio == IsoAudio::read || (audio == IsoAudio::from_image && disc->ReadRawSector(image_lba, sector));
}

// --- The table of contents ---

static u32 extent_start() { return g_iso_content ? g_iso_content->extent_start() : 0; }
static bool is_extent(IsoHandle disc, int track) { return extent_start() && track == disc->TrackCount() + 1; }

u32 iso_sector_count(IsoHandle disc) {
    if (!disc) return 0;
    const u32 count = disc->GetSectorCount();
    return g_iso_content ? g_iso_content->sector_count(count) : count;
}
u32 iso_missing_sectors(IsoHandle disc) { return disc ? disc->MissingSectors() : 0; }
int iso_track_count(IsoHandle disc) { return disc ? disc->TrackCount() + (extent_start() != 0) : 1; }
u32 iso_track_start_lba(IsoHandle disc, int track) {
    if (!disc) return 0;
    return is_extent(disc, track) ? extent_start() : disc->TrackStartLBA(track);
}
u32 iso_track_pregap_lba(IsoHandle disc, int track) {
    if (!disc) return 0;
    return is_extent(disc, track) ? extent_start() : disc->TrackPregapLBA(track);
}
int iso_track_is_audio(IsoHandle disc, int track) { return disc && disc->TrackIsAudio(track); }

u32 iso_cdda_sector_count(IsoHandle disc) {
    return mods_audio_tracks() ? g_iso_content->audio_track_start(0) : iso_sector_count(disc);
}
int iso_cdda_track_count(IsoHandle disc) {
    const u32 tracks = mods_audio_tracks();
    return tracks ? int(tracks) : iso_track_count(disc);
}
u32 iso_cdda_track_start_lba(IsoHandle disc, int track) {
    return mods_audio_tracks() ? g_iso_content->audio_track_start(track) : iso_track_start_lba(disc, track);
}
u32 iso_cdda_track_pregap_lba(IsoHandle disc, int track) {
    return mods_audio_tracks() ? g_iso_content->audio_track_start(track) : iso_track_pregap_lba(disc, track);
}
int iso_cdda_track_is_audio(IsoHandle disc, int track) {
    const u32 tracks = mods_audio_tracks();
    return tracks ? track >= 2 && track <= int(tracks) : iso_track_is_audio(disc, track);
}
