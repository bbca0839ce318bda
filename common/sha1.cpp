#include "common/sha1.h"

#include "common/bytes.h"

#include <algorithm>
#include <bit>
#include <cstring>

void Sha1::compress(const u8* block) {
    u32 w[80];
    for (int i = 0; i < 16; i++) w[i] = load_be32(block + 4 * i);
    for (int i = 16; i < 80; i++) w[i] = std::rotl(w[i - 3] ^ w[i - 8] ^ w[i - 14] ^ w[i - 16], 1);
    u32 a = state_[0], b = state_[1], c = state_[2], d = state_[3], e = state_[4];
    for (int i = 0; i < 80; i++) {
        const u32 mixed = i < 20   ? ((b & c) | (~b & d)) + 0x5A827999
                          : i < 40 ? (b ^ c ^ d) + 0x6ED9EBA1
                          : i < 60 ? ((b & c) | (b & d) | (c & d)) + 0x8F1BBCDC
                                   : (b ^ c ^ d) + 0xCA62C1D6;
        const u32 next = std::rotl(a, 5) + mixed + e + w[i];
        e = d, d = c, c = std::rotl(b, 30), b = a, a = next;
    }
    state_[0] += a, state_[1] += b, state_[2] += c, state_[3] += d, state_[4] += e;
}

void Sha1::update(const void* data, size_t size) {
    const u8* p = static_cast<const u8*>(data);
    while (size > 0) {
        const size_t waiting = total_ % 64, taken = std::min(size, 64 - waiting);
        if (taken == 64) {
            compress(p);
        } else {
            std::memcpy(buffer_ + waiting, p, taken);
            if (waiting + taken == 64) compress(buffer_);
        }
        total_ += taken;
        p += taken;
        size -= taken;
    }
}

Sha1Digest Sha1::finish() {
    const u64 bits = total_ * 8;
    const u8 padding[64] = {0x80};
    update(padding, 1 + (119 - total_ % 64) % 64);
    u8 length[8];
    store_be64(length, bits);
    update(length, sizeof length);
    Sha1Digest digest;
    for (int i = 0; i < 5; i++) store_be32(&digest[4 * i], state_[i]);
    return digest;
}
