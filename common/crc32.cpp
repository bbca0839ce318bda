#include "common/crc32.h"

#include <array>

#if defined(__x86_64__)
#include <immintrin.h>
#endif

namespace {

using Tables = std::array<std::array<u32, 256>, 8>;

// Row k advances the CRC of a byte by k further zero bytes, so eight look-ups absorb eight bytes at once.
constexpr Tables make_tables() {
    Tables t{};
    for (u32 i = 0; i < 256; i++) {
        u32 value = i;
        for (int bit = 0; bit < 8; bit++) value = (value >> 1) ^ ((value & 1) ? 0xEDB88320u : 0);
        t[0][i] = value;
    }
    for (size_t row = 1; row < 8; row++)
        for (size_t i = 0; i < 256; i++) t[row][i] = (t[row - 1][i] >> 8) ^ t[0][t[row - 1][i] & 0xFF];
    return t;
}

constexpr Tables s_tables = make_tables();

u32 update_by_tables(u32 crc, const u8* p, u64 length) {
    const Tables& t = s_tables;
    for (; length >= 8; p += 8, length -= 8) {
        const u32 low = crc ^ (p[0] | u32(p[1]) << 8 | u32(p[2]) << 16 | u32(p[3]) << 24);
        crc = t[7][low & 0xFF] ^ t[6][(low >> 8) & 0xFF] ^ t[5][(low >> 16) & 0xFF] ^ t[4][low >> 24] ^ t[3][p[4]] ^
              t[2][p[5]] ^ t[1][p[6]] ^ t[0][p[7]];
    }
    for (; length > 0; p++, length--) crc = (crc >> 8) ^ t[0][(crc ^ *p) & 0xFF];
    return crc;
}

#if defined(__x86_64__)

constexpr u64 FOLD_MINIMUM = 64;

#define CLMUL_TARGET __attribute__((target("pclmul,sse4.1")))

// x shifted on by the distance that the constants stand for, plus what lies there.
CLMUL_TARGET inline __m128i fold(__m128i x, __m128i constants, __m128i next) {
    const __m128i low = _mm_clmulepi64_si128(x, constants, 0x00);
    const __m128i high = _mm_clmulepi64_si128(x, constants, 0x11);
    return _mm_xor_si128(_mm_xor_si128(low, high), next);
}

CLMUL_TARGET inline __m128i load(const u8* p) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(p)); }

// Carry-less multiplication folds 64 bytes a step. Takes whole 16-byte pieces, at least FOLD_MINIMUM bytes.
// Constants: x^n mod P for the fold distances of 512 and 128 bits, then Barrett's pair, all bit-reflected.
CLMUL_TARGET u32 update_by_folding(u32 crc, const u8* p, u64 length) {
    const __m128i by_512 = _mm_set_epi64x(0x1C6E41596, 0x154442BD4);
    const __m128i by_128 = _mm_set_epi64x(0x0CCAA009E, 0x1751997D0);
    const __m128i by_64 = _mm_set_epi64x(0, 0x163CD6124);
    const __m128i barrett = _mm_set_epi64x(0x1F7011641, 0x1DB710641);
    const __m128i low_32 = _mm_setr_epi32(-1, 0, -1, 0);

    __m128i x0 = _mm_xor_si128(load(p), _mm_cvtsi32_si128(static_cast<int>(crc)));
    __m128i x1 = load(p + 16), x2 = load(p + 32), x3 = load(p + 48);
    for (p += 64, length -= 64; length >= 64; p += 64, length -= 64) {
        x0 = fold(x0, by_512, load(p));
        x1 = fold(x1, by_512, load(p + 16));
        x2 = fold(x2, by_512, load(p + 32));
        x3 = fold(x3, by_512, load(p + 48));
    }
    x0 = fold(fold(fold(x0, by_128, x1), by_128, x2), by_128, x3);
    for (; length >= 16; p += 16, length -= 16) x0 = fold(x0, by_128, load(p));

    x0 = _mm_xor_si128(_mm_srli_si128(x0, 8), _mm_clmulepi64_si128(x0, by_128, 0x10));
    x0 = _mm_xor_si128(_mm_srli_si128(x0, 4), _mm_clmulepi64_si128(_mm_and_si128(x0, low_32), by_64, 0x00));
    __m128i q = _mm_clmulepi64_si128(_mm_and_si128(x0, low_32), barrett, 0x10);
    q = _mm_clmulepi64_si128(_mm_and_si128(q, low_32), barrett, 0x00);
    return static_cast<u32>(_mm_extract_epi32(_mm_xor_si128(x0, q), 1));
}

bool can_fold() {
    static const bool yes = __builtin_cpu_supports("pclmul") && __builtin_cpu_supports("sse4.1");
    return yes;
}

#endif

} // namespace

u32 crc32_update(u32 running, const void* data, u64 length) {
    const u8* p = static_cast<const u8*>(data);
#if defined(__x86_64__)
    if (length >= FOLD_MINIMUM && can_fold()) {
        const u64 folded = length & ~u64(15);
        running = update_by_folding(running, p, folded);
        p += folded;
        length -= folded;
    }
#endif
    return update_by_tables(running, p, length);
}

u32 crc32_compute(const void* data, u64 length) { return ~crc32_update(0xFFFFFFFFu, data, length); }
