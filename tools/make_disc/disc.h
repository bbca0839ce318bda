// A disc about to be written, and the kinds of image it can be written to.
#pragma once

#include "common/types.h"

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

struct DiscTrack {
    bool audio;
    u32 pregap; // silent sectors at the start, included in `count`
    u32 count;
};

// Tracks follow each other without gaps. Sectors are made on demand: writers ask for them in order.
struct Disc {
    std::vector<DiscTrack> tracks;
    // Fills 2352 bytes, as in a raw dump.
    std::function<void(u32 lba, u8* sector)> read;

    u32 sector_count() const;
};

// All writers throw std::runtime_error with a message for the user, and leave no half-written file behind.

// Writes the sheet and, beside it, one .bin for the whole disc or for each track.
void write_cue(const Disc& disc, const std::filesystem::path& cue, bool file_per_track = false);

// The data track's user data, 2048 bytes per sector. Returns false when the track has sectors that don't fit into that (streams
// and movies): the image then holds whole sectors.
bool write_iso(const Disc& disc, const std::filesystem::path& iso);

struct ChdOptions {
    std::vector<std::string> codecs = {"cdzl", "cdfl"}; // up to 4; none: uncompressed
    u32 frames_per_hunk = 8;
};
void write_chd(const Disc& disc, const std::filesystem::path& chd, const ChdOptions& options = {});

// Sectors of the data track. The data area is mode 2 form 1: 2048 bytes with checksum and parity.
struct Subheader {
    u8 file, channel, submode, coding;
};
constexpr u32 FORM1_SIZE = 2048, FORM2_SIZE = 2324;
// Sector bodies of 2336 bytes: everything after the header. They can be used anywhere on the disc.
constexpr u32 SECTOR_BODY_SIZE = 2336;
void make_form1_body(u8* body, Subheader subheader, const u8* data);
void make_form2_body(u8* body, Subheader subheader, const u8* data);
