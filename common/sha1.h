// SHA-1, which identifies compressed disc images and cartridges.
#pragma once

#include "common/types.h"

#include <array>

using Sha1Digest = std::array<u8, 20>;

class Sha1 {
public:
    void update(const void* data, size_t size);
    Sha1Digest finish();

private:
    void compress(const u8* block);

    u32 state_[5] = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0};
    u64 total_ = 0;
    u8 buffer_[64];
};
