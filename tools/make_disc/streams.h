// Makes files that the drive plays while it reads them: several interleaved sounds, or a movie interleaved with its sound. Both
// are returned as sector bodies (disc.h).
#pragma once

#include "common/types.h"
#include "tools/make_disc/wav.h"

#include <filesystem>
#include <vector>

struct StreamOptions {
    u8 file = 1;      // the subheader's file number
    u32 speed = 2;    // 1: 75 sectors a second, 2: 150
    u32 rate = 37800; // or 18900
    int channels = 2;
};

// Each sound becomes a channel of its own, from 0 up; all run at the same time.
std::vector<u8> make_sound_stream(const std::vector<Sound>& sounds, const StreamOptions& options);

struct MovieOptions {
    StreamOptions stream;
    double frames_per_second = 15;
    int version = 2; // of the bit stream; 3 is smaller
};

// `sound` may be null. Throws std::runtime_error when a picture can't be read or has another size than the first.
std::vector<u8> make_movie(const std::vector<std::filesystem::path>& pictures, const Sound* sound, const MovieOptions& options);
