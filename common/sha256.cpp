#include "common/sha256.h"

#include <algorithm>
#include <bit>
#include <cstring>

#if defined(__x86_64__)
#include <cpuid.h>
#include <immintrin.h>
#endif

namespace {

constexpr u32 INITIAL[8] = {0x6A09E667, 0xBB67AE85, 0x3C6EF372, 0xA54FF53A, 0x510E527F, 0x9B05688C, 0x1F83D9AB, 0x5BE0CD19};

alignas(16) constexpr u32 K[64] = {
    0x428A2F98, 0x71374491, 0xB5C0FBCF, 0xE9B5DBA5, 0x3956C25B, 0x59F111F1, 0x923F82A4, 0xAB1C5ED5, 0xD807AA98, 0x12835B01,
    0x243185BE, 0x550C7DC3, 0x72BE5D74, 0x80DEB1FE, 0x9BDC06A7, 0xC19BF174, 0xE49B69C1, 0xEFBE4786, 0x0FC19DC6, 0x240CA1CC,
    0x2DE92C6F, 0x4A7484AA, 0x5CB0A9DC, 0x76F988DA, 0x983E5152, 0xA831C66D, 0xB00327C8, 0xBF597FC7, 0xC6E00BF3, 0xD5A79147,
    0x06CA6351, 0x14292967, 0x27B70A85, 0x2E1B2138, 0x4D2C6DFC, 0x53380D13, 0x650A7354, 0x766A0ABB, 0x81C2C92E, 0x92722C85,
    0xA2BFE8A1, 0xA81A664B, 0xC24B8B70, 0xC76C51A3, 0xD192E819, 0xD6990624, 0xF40E3585, 0x106AA070, 0x19A4C116, 0x1E376C08,
    0x2748774C, 0x34B0BCB5, 0x391C0CB3, 0x4ED8AA4A, 0x5B9CCA4F, 0x682E6FF3, 0x748F82EE, 0x78A5636F, 0x84C87814, 0x8CC70208,
    0x90BEFFFA, 0xA4506CEB, 0xBEF9A3F7, 0xC67178F2};

u32 big_endian(const u8* p) { return u32(p[0]) << 24 | u32(p[1]) << 16 | u32(p[2]) << 8 | p[3]; }

void store_big_endian(u8* p, u32 value) {
    for (int i = 0; i < 4; i++) p[i] = static_cast<u8>(value >> (24 - 8 * i));
}

void compress_plain(u32 state[8], const u8* p, u64 blocks) {
    for (; blocks > 0; blocks--, p += 64) {
        u32 w[64];
        for (int i = 0; i < 16; i++) w[i] = big_endian(p + 4 * i);
        for (int i = 16; i < 64; i++) {
            const u32 s0 = std::rotr(w[i - 15], 7) ^ std::rotr(w[i - 15], 18) ^ (w[i - 15] >> 3);
            const u32 s1 = std::rotr(w[i - 2], 17) ^ std::rotr(w[i - 2], 19) ^ (w[i - 2] >> 10);
            w[i] = w[i - 16] + s0 + w[i - 7] + s1;
        }
        u32 a = state[0], b = state[1], c = state[2], d = state[3];
        u32 e = state[4], f = state[5], g = state[6], h = state[7];
        for (int i = 0; i < 64; i++) {
            const u32 s1 = std::rotr(e, 6) ^ std::rotr(e, 11) ^ std::rotr(e, 25);
            const u32 t1 = h + s1 + ((e & f) ^ (~e & g)) + K[i] + w[i];
            const u32 s0 = std::rotr(a, 2) ^ std::rotr(a, 13) ^ std::rotr(a, 22);
            const u32 t2 = s0 + ((a & b) ^ (a & c) ^ (b & c));
            h = g, g = f, f = e, e = d + t1;
            d = c, c = b, b = a, a = t1 + t2;
        }
        state[0] += a, state[1] += b, state[2] += c, state[3] += d;
        state[4] += e, state[5] += f, state[6] += g, state[7] += h;
    }
}

#if defined(__x86_64__)

// The processor's SHA instructions keep the state in two registers, ABEF and CDGH, and do four rounds for four message words.
__attribute__((target("sha,ssse3,sse4.1"))) void compress_by_instructions(u32 state[8], const u8* p, u64 blocks) {
    const __m128i swap = _mm_set_epi64x(0x0C0D0E0F08090A0B, 0x0405060700010203);
    __m128i dcba = _mm_loadu_si128(reinterpret_cast<const __m128i*>(state));
    __m128i hgfe = _mm_loadu_si128(reinterpret_cast<const __m128i*>(state + 4));
    dcba = _mm_shuffle_epi32(dcba, 0xB1);
    hgfe = _mm_shuffle_epi32(hgfe, 0x1B);
    __m128i abef = _mm_alignr_epi8(dcba, hgfe, 8);
    __m128i cdgh = _mm_blend_epi16(hgfe, dcba, 0xF0);

    for (; blocks > 0; blocks--, p += 64) {
        const __m128i abef_before = abef, cdgh_before = cdgh;
        __m128i w[4];
#pragma GCC unroll 16
        for (int i = 0; i < 16; i++) {
            __m128i& words = w[i & 3];
            if (i < 4) {
                words = _mm_loadu_si128(reinterpret_cast<const __m128i*>(p + 16 * i));
                words = _mm_shuffle_epi8(words, swap);
            } else {
                const __m128i last = w[(i + 3) & 3];
                words = _mm_sha256msg1_epu32(words, w[(i + 1) & 3]);
                words = _mm_add_epi32(words, _mm_alignr_epi8(last, w[(i + 2) & 3], 4));
                words = _mm_sha256msg2_epu32(words, last);
            }
            const __m128i k = _mm_load_si128(reinterpret_cast<const __m128i*>(K + 4 * i));
            const __m128i sum = _mm_add_epi32(words, k);
            cdgh = _mm_sha256rnds2_epu32(cdgh, abef, sum);
            abef = _mm_sha256rnds2_epu32(abef, cdgh, _mm_shuffle_epi32(sum, 0x0E));
        }
        abef = _mm_add_epi32(abef, abef_before);
        cdgh = _mm_add_epi32(cdgh, cdgh_before);
    }

    const __m128i feba = _mm_shuffle_epi32(abef, 0x1B);
    const __m128i dchg = _mm_shuffle_epi32(cdgh, 0xB1);
    _mm_storeu_si128(reinterpret_cast<__m128i*>(state), _mm_blend_epi16(feba, dchg, 0xF0));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(state + 4), _mm_alignr_epi8(dchg, feba, 8));
}

bool has_instructions() {
    static const bool yes = [] {
        u32 a, b, c, d;
        return __get_cpuid_count(7, 0, &a, &b, &c, &d) && (b & bit_SHA) && __builtin_cpu_supports("sse4.1") &&
               __builtin_cpu_supports("ssse3");
    }();
    return yes;
}

#endif

void compress(u32 state[8], const u8* p, u64 blocks) {
#if defined(__x86_64__)
    if (has_instructions()) return compress_by_instructions(state, p, blocks);
#endif
    compress_plain(state, p, blocks);
}

} // namespace

void psx_sha256_init(PsxSha256Ctx* ctx) {
    std::memcpy(ctx->state, INITIAL, sizeof INITIAL);
    ctx->total = 0;
    ctx->waiting = 0;
}

void psx_sha256_update(PsxSha256Ctx* ctx, const void* data, u64 length) {
    if (length == 0) return;
    const u8* p = static_cast<const u8*>(data);
    ctx->total += length;
    if (ctx->waiting > 0) {
        const u64 taken = std::min<u64>(length, 64 - ctx->waiting);
        std::memcpy(ctx->buffer + ctx->waiting, p, taken);
        ctx->waiting += taken;
        p += taken;
        length -= taken;
        if (ctx->waiting < 64) return;
        compress(ctx->state, ctx->buffer, 1);
        ctx->waiting = 0;
    }
    if (length >= 64) compress(ctx->state, p, length / 64);
    ctx->waiting = length % 64;
    if (ctx->waiting > 0) std::memcpy(ctx->buffer, p + length - ctx->waiting, ctx->waiting);
}

void psx_sha256_final(PsxSha256Ctx* ctx, u8 digest[32]) {
    const u64 bits = ctx->total * 8;
    ctx->buffer[ctx->waiting++] = 0x80;
    if (ctx->waiting > 56) {
        std::memset(ctx->buffer + ctx->waiting, 0, 64 - ctx->waiting);
        compress(ctx->state, ctx->buffer, 1);
        ctx->waiting = 0;
    }
    std::memset(ctx->buffer + ctx->waiting, 0, 56 - ctx->waiting);
    store_big_endian(ctx->buffer + 56, static_cast<u32>(bits >> 32));
    store_big_endian(ctx->buffer + 60, static_cast<u32>(bits));
    compress(ctx->state, ctx->buffer, 1);
    for (int i = 0; i < 8; i++) store_big_endian(digest + 4 * i, ctx->state[i]);
}

void psx_sha256_compute(const void* data, u64 length, u8 digest[32]) {
    PsxSha256Ctx ctx;
    psx_sha256_init(&ctx);
    psx_sha256_update(&ctx, data, length);
    psx_sha256_final(&ctx, digest);
}
