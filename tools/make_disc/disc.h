// A disc to be written, and the kinds of image to which it can be written.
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

// A disc whose tracks follow each other without gaps. Sectors are made on demand, and writers ask for them in order.
struct Disc {
    std::vector<DiscTrack> tracks;
    // Writes the 2352 bytes of a sector to `sector`, as in a raw dump.
    std::function<void(u32 lba, u8* sector)> read;

    u32 sector_count() const;
};

// All writers throw std::runtime_error with a message for the user, and leave no half-written file behind.

// Writes the sheet and, beside it, one .bin for the whole disc or for each track.
void write_cue(const Disc& disc, const std::filesystem::path& cue, bool file_per_track = false);

// Writes the data track's user data, 2048 bytes per sector. If the track has sectors that don't fit into that, such as streams
// and movies, writes whole sectors instead and returns false.
bool write_iso(const Disc& disc, const std::filesystem::path& iso);

struct ChdOptions {
    std::vector<std::string> codecs = {"cdzl", "cdfl"}; // up to four; none for an uncompressed image
    u32 frames_per_hunk = 8;
};
void write_chd(const Disc& disc, const std::filesystem::path& chd, const ChdOptions& options = {});

// The subheader of a sector in the data track. Files use form 1, which has 2048 bytes with checksum and parity. Streamed sound
// uses form 2, which has 2324 bytes without parity.
struct Subheader {
    u8 file, channel, submode, coding;
};
constexpr u32 FORM1_SIZE = 2048, FORM2_SIZE = 2324;
// Size of a sector's body, which is everything after the header. Bodies can be used anywhere on the disc.
constexpr u32 SECTOR_BODY_SIZE = 2336;
void make_form1_body(u8* body, Subheader subheader, const u8* data);
void make_form2_body(u8* body, Subheader subheader, const u8* data);
