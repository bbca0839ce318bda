// The mounted disc as the CD-ROM controller sees it. Sectors are counted from the start of the data track
// (disc time 00:02:00 is LBA 0). Functions that return an int return 1 for success and 0 for failure.
// Emulation thread only.
#pragma once

#include "common/types.h"

#include <string>

struct MountedDisc;
using IsoHandle = MountedDisc*;

// A cue sheet, a single image file or a CHD image; null when it can't be mounted.
IsoHandle iso_open(const char* path);
void iso_close(IsoHandle disc);

// Call after a failed read; see ISOReader::Reopen. Also returns the disc's path while its drive doesn't answer.
std::string iso_reopen(IsoHandle disc);
// Whether the last read failed only because the drive hasn't answered yet. To get the answer, read the same sector again.
bool iso_should_retry(IsoHandle disc);

// The 2048 user bytes of a data sector; `length` is the room in the buffer.
int iso_read_sector(IsoHandle disc, int lba, void* buffer, int length);
// A whole sector of 2352 bytes. Images that hold only user data have none.
int iso_read_raw_sector(IsoHandle disc, int lba, void* buffer, int length);
// The same for CD audio: 588 stereo samples, little-endian.
int iso_read_cdda_sector(IsoHandle disc, int lba, void* buffer, int length);

// The table of contents. Tracks are numbered from 1; a track that isn't there starts at 0.
u32 iso_sector_count(IsoHandle disc);
u32 iso_missing_sectors(IsoHandle disc); // that the disc has after the image's last one
int iso_track_count(IsoHandle disc);
u32 iso_track_start_lba(IsoHandle disc, int track);
u32 iso_track_pregap_lba(IsoHandle disc, int track);
int iso_track_is_audio(IsoHandle disc, int track);

// The same for CD audio playback.
u32 iso_cdda_sector_count(IsoHandle disc);
int iso_cdda_track_count(IsoHandle disc);
u32 iso_cdda_track_start_lba(IsoHandle disc, int track);
u32 iso_cdda_track_pregap_lba(IsoHandle disc, int track);
int iso_cdda_track_is_audio(IsoHandle disc, int track);

// How mods (runtime/mods) change the disc: other bytes, sectors after the image's last one, other CD audio tracks.
enum class IsoAudio { missing, read, from_image };
struct IsoContent {
    void (*patch)(u32 lba, bool raw, u8* sector);
    bool (*read_extent)(u32 lba, bool raw, u8* sector);
    u32 (*extent_start)(); // 0: there is none; else it is a track of its own
    u32 (*sector_count)(u32 image_sectors);
    u32 (*track_count)();                // 0: the image's own tracks
    u32 (*audio_track_start)(int track); // track 0: the end of the last one
    IsoAudio (*read_audio)(u32 lba, u8* sector, u32* image_lba);
};
extern const IsoContent* g_iso_content; // null: the disc is unchanged
