// Unpacks the hunks of a compressed disc image.
#pragma once

#include "common/types.h"

#include <memory>
#include <vector>

class ChdDecoder {
public:
    virtual ~ChdDecoder() = default;
    // Fills the whole hunk; false when the packed bytes don't give exactly that.
    virtual bool decode(const u8* packed, size_t packed_size, u8* hunk, size_t hunk_size) = 0;
};

// Null for an unknown codec.
std::unique_ptr<ChdDecoder> chd_make_decoder(u32 codec, u32 hunk_size);
