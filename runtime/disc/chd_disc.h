// Presents a compressed disc image as a disc: its tracks are laid out over LBAs, and its sectors have the layout of a raw dump.
#pragma once

#include "runtime/disc/chd.h"
#include "runtime/disc/iso_reader.h"

namespace PS1 {

// The types have the same order as the codes in the file format.
enum class CHDTrackMode { MODE1, MODE1_RAW, MODE2, MODE2_FORM1, MODE2_FORM2, MODE2_FORM_MIX, MODE2_RAW, AUDIO };

struct CHDSpan {
    u32 start_lba;
    u32 count;
    u64 chd_frame; // number of the image's frame that holds the first of these sectors
    CHDTrackMode mode;
    bool has_data; // false for a gap that isn't stored, and reads as zeros
};

struct CHDState {
    chd_file* file = nullptr;
    i64 file_size = 0;
    u32 frames_per_hunk = 0;
    i64 cached_hunk = -1; // number of the hunk in `hunk`; -1 if none
    u32 total_frames = 0; // length of the disc in sectors
    std::vector<u8> hunk;
    std::vector<CHDSpan> spans;

    CHDState() = default;
    CHDState(const CHDState&) = delete;
    CHDState& operator=(const CHDState&) = delete;
    ~CHDState();
};

// Returns null if the image or its track table is unusable.
std::unique_ptr<CHDState> open_chd(const std::string& path, std::vector<CDTrack>& tracks);

// Returns whether the whole sector can be read. Some tracks only contain the user data of their sectors.
bool chd_has_raw(const CHDState& chd, u32 lba);
// Reads a raw sector of 2352 bytes. Returns false if that isn't possible.
bool read_chd_raw(CHDState& chd, u32 lba, u8* buffer);
// Reads the 2048 bytes of user data in a sector.
bool read_chd_user(CHDState& chd, u32 lba, u8* buffer);

} // namespace PS1
