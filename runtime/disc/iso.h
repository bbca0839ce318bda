// The mounted disc, as the CD-ROM controller uses it. Sectors are counted from the start of the data track, so LBA 0 is the
// disc time 00:02:00.
//
// Functions that read sectors return 1 for success and 0 for failure. All functions may only be called on the emulation thread.
#pragma once

#include "common/types.h"

#include <string>

struct MountedDisc;
using IsoHandle = MountedDisc*;

// Opens a cue sheet, a single image file, or a CHD image. Returns null if it can't be mounted.
IsoHandle iso_open(const char* path);
void iso_close(IsoHandle disc);

// Reopens the disc's files after a failed read. The result is that of ISOReader::Reopen, or the disc's path if its drive
// doesn't answer.
std::string iso_reopen(IsoHandle disc);
// Returns whether the last read failed only because the drive hasn't answered yet. To get the answer, read the same sector
// again.
bool iso_should_retry(IsoHandle disc);

// Reads the 2048 bytes of user data of a data sector. `length` is the size of the buffer.
int iso_read_sector(IsoHandle disc, int lba, void* buffer, int length);
// Reads a whole sector of 2352 bytes. Fails if the image only contains user data.
int iso_read_raw_sector(IsoHandle disc, int lba, void* buffer, int length);
// Reads a whole sector of CD audio, which has 588 stereo samples, little-endian.
int iso_read_cdda_sector(IsoHandle disc, int lba, void* buffer, int length);

// The table of contents. Tracks are numbered from 1. If a track doesn't exist, its start is 0.
u32 iso_sector_count(IsoHandle disc);
u32 iso_missing_sectors(IsoHandle disc); // sectors of the disc that come after the image's last one
int iso_track_count(IsoHandle disc);
u32 iso_track_start_lba(IsoHandle disc, int track);
u32 iso_track_pregap_lba(IsoHandle disc, int track);
int iso_track_is_audio(IsoHandle disc, int track);

// The table of contents for playing CD audio.
u32 iso_cdda_sector_count(IsoHandle disc);
int iso_cdda_track_count(IsoHandle disc);
u32 iso_cdda_track_start_lba(IsoHandle disc, int track);
u32 iso_cdda_track_pregap_lba(IsoHandle disc, int track);
int iso_cdda_track_is_audio(IsoHandle disc, int track);

// Functions with which mods (runtime/mods) change the disc. They can replace bytes, add sectors after the image's last one, and
// provide other CD audio tracks.
enum class IsoAudio { missing, read, from_image };
struct IsoContent {
    void (*patch)(u32 lba, bool raw, u8* sector);
    bool (*read_extent)(u32 lba, bool raw, u8* sector);
    // Returns where the additional sectors begin, or 0 if there are none. They are a track of their own.
    u32 (*extent_start)();
    u32 (*sector_count)(u32 image_sectors);
    u32 (*track_count)();                // returns 0 to keep the image's own tracks
    u32 (*audio_track_start)(int track); // for track 0, returns the end of the last track
    IsoAudio (*read_audio)(u32 lba, u8* sector, u32* image_lba);
};
extern const IsoContent* g_iso_content; // null if the disc is unchanged
