// A compressed disc image as a disc: its tracks laid out over LBAs, its sectors in the order of a raw dump.
#pragma once

#include "runtime/disc/chd.h"
#include "runtime/disc/iso_reader.h"

namespace PS1 {

// The order of the format's own type codes.
enum class CHDTrackMode { MODE1, MODE1_RAW, MODE2, MODE2_FORM1, MODE2_FORM2, MODE2_FORM_MIX, MODE2_RAW, AUDIO };

struct CHDSpan {
    u32 start_lba;
    u32 count;
    u64 chd_frame; // where the first of them is stored
    CHDTrackMode mode;
    bool has_data; // false: a gap that isn't stored, reads as zeros
};

struct CHDState {
    chd_file* file = nullptr;
    i64 file_size = 0;
    u32 frames_per_hunk = 0;
    i64 cached_hunk = -1; // the one in `hunk`
    u32 total_frames = 0; // the disc's length in LBAs
    std::vector<u8> hunk;
    std::vector<CHDSpan> spans;

    CHDState() = default;
    CHDState(const CHDState&) = delete;
    CHDState& operator=(const CHDState&) = delete;
    ~CHDState();
};

// Null when the image or its track table is unusable.
std::unique_ptr<CHDState> open_chd(const std::string& path, std::vector<CDTrack>& tracks);

bool chd_has_raw(const CHDState& chd, u32 lba); // false also for tracks that keep only their user data
// 2352 bytes; false if the image doesn't have them.
bool read_chd_raw(CHDState& chd, u32 lba, u8* buffer);
// The 2048 user bytes.
bool read_chd_user(CHDState& chd, u32 lba, u8* buffer);

} // namespace PS1
