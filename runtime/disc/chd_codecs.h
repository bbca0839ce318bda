// Unpacks the hunks of a compressed disc image.
#pragma once

#include "common/types.h"

#include <memory>
#include <vector>

class ChdDecoder {
public:
    virtual ~ChdDecoder() = default;
    // Unpacks a hunk. Returns false if the packed bytes don't fill the hunk exactly.
    virtual bool decode(const u8* packed, size_t packed_size, u8* hunk, size_t hunk_size) = 0;
};

// Returns null if the codec is unknown.
std::unique_ptr<ChdDecoder> chd_make_decoder(u32 codec, u32 hunk_size);
