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
    u32 rate = 37800; // 37800 or 18900
    int channels = 2;
};

// Makes a stream in which each sound has a channel of its own, starting at 0. All sounds play at the same time.
std::vector<u8> make_sound_stream(const std::vector<Sound>& sounds, const StreamOptions& options);

struct MovieOptions {
    StreamOptions stream;
    double frames_per_second = 15;
    int version = 2; // of the bit stream: 2, or 3 for smaller movies
};

// Makes a movie, which is silent if `sound` is null. Throws std::runtime_error if a picture can't be read, or has another size
// than the first one.
std::vector<u8> make_movie(const std::vector<std::filesystem::path>& pictures, const Sound* sound, const MovieOptions& options);
