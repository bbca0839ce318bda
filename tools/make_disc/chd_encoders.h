// Packs the hunks of a compressed disc image.
#pragma once

#include "common/types.h"

#include <string>
#include <vector>

// Returns the packed hunk, or nothing if it can't be packed. Can be called on any thread.
using ChdEncoder = std::vector<u8> (*)(const u8* hunk, size_t hunk_size);

// Returns the encoder for cdzl, cdlz, cdzs or cdfl, or null for any other name.
ChdEncoder chd_find_encoder(const std::string& codec);
