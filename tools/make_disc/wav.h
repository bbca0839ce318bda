// Reads WAV files, and converts them to another rate and number of channels.
#pragma once

#include "common/types.h"

#include <filesystem>
#include <vector>

struct Sound {
    u32 rate;
    int channels; // 1 or 2
    std::vector<i16> samples;

    size_t frames() const { return samples.size() / static_cast<size_t>(channels); }
};

// Throws std::runtime_error if the file isn't a WAV file of 8, 16, 24 or 32 bits.
Sound read_wav(const std::filesystem::path& path);
Sound convert_sound(const Sound& sound, u32 rate, int channels);
