// The movie decoder's inverse transform and color conversion.
#include "runtime/devices/mdec/mdec_local.h"

#include "common/log.h"

#include <algorithm>
#include <cstring>

#ifdef __SSE2__
#include <emmintrin.h>
#endif

namespace {

// --- Plain ---

i32 clamp_9bit(i32 value) { return std::clamp((value & 0x1FF) - ((value & 0x100) << 1), -128, 127); }

// Multiplies a by the transpose of b, in 1.15 fixed point.
MdecBlock multiply_plain(const MdecBlock& a, const MdecBlock& b) {
    MdecBlock out;
    for (int i = 0; i < 8; i++) {
        for (int j = 0; j < 8; j++) {
            i32 sum = 0x4000;
            for (int c = 0; c < 8; c++) sum += a.v[8 * i + c] * b.v[8 * j + c];
            out.v[8 * i + j] = i16(sum >> 15);
        }
    }
    return out;
}

void transform_plain(MdecBlock& block, const MdecBlock& matrix, bool) {
    block = multiply_plain(multiply_plain(matrix, block), matrix);
    for (i16& sample : block.v) sample = i16(clamp_9bit(sample));
}

u32 to_5bit(u32 channel) { return std::min(channel + 4, 255u) >> 3; }

void color_plain(const MdecBlock* blocks, MdecPixelFormat format, u8* out) {
    for (int y = 0; y < 16; y++) {
        for (int x = 0; x < 16; x++) {
            const i32 luma = blocks[MDEC_Y + y / 8 * 2 + x / 8].v[y % 8 * 8 + x % 8];
            const i32 cr = blocks[MDEC_CR].v[y / 2 * 8 + x / 2];
            const i32 cb = blocks[MDEC_CB].v[y / 2 * 8 + x / 2];
            const u32 r = u32(clamp_9bit(luma + ((cr * 359 + 128) >> 8)) + 128);
            const u32 g = u32(clamp_9bit(luma + (((cb * -88 & ~31) + (cr * -183 & ~7) + 128) >> 8)) + 128);
            const u32 b = u32(clamp_9bit(luma + ((cb * 454 + 128) >> 8)) + 128);
            if (format.is_24bit) {
                const u8 flip = format.is_signed ? 0x80 : 0;
                for (u32 channel : {r, g, b}) *out++ = u8(channel) ^ flip;
            } else {
                u32 pixel = to_5bit(r) | to_5bit(g) << 5 | to_5bit(b) << 10;
                if (format.bit15) pixel ^= 0x8000;
                if (format.is_signed) pixel ^= 0x4210;
                *out++ = u8(pixel);
                *out++ = u8(pixel >> 8);
            }
        }
    }
}

#ifdef __SSE2__

// --- Vectorized ---

__m128i load(const i16* from) { return _mm_load_si128(reinterpret_cast<const __m128i*>(from)); }
void store(void* to, __m128i value) { _mm_storeu_si128(static_cast<__m128i*>(to), value); }

// Arranges the rows of b as columns of neighboring pairs: out[2 p] holds pair p of rows 0 to 3, and out[2 p + 1] that of rows 4
// to 7.
void pairs_by_column(const MdecBlock& b, __m128i out[8]) {
    for (int half = 0; half < 2; half++) {
        const i16* rows = b.v + 32 * half;
        const __m128i r0 = load(rows), r1 = load(rows + 8), r2 = load(rows + 16), r3 = load(rows + 24);
        const __m128i low01 = _mm_unpacklo_epi32(r0, r1), low23 = _mm_unpacklo_epi32(r2, r3);
        const __m128i high01 = _mm_unpackhi_epi32(r0, r1), high23 = _mm_unpackhi_epi32(r2, r3);
        out[half] = _mm_unpacklo_epi64(low01, low23);
        out[2 + half] = _mm_unpackhi_epi64(low01, low23);
        out[4 + half] = _mm_unpacklo_epi64(high01, high23);
        out[6 + half] = _mm_unpackhi_epi64(high01, high23);
    }
}

__m128i round_and_pack(__m128i low, __m128i high) {
    const __m128i half = _mm_set1_epi32(0x4000);
    return _mm_packs_epi32(_mm_srai_epi32(_mm_add_epi32(low, half), 15), _mm_srai_epi32(_mm_add_epi32(high, half), 15));
}

__m128i multiply_row(__m128i a, const __m128i b[8]) {
    const __m128i p0 = _mm_shuffle_epi32(a, 0x00), p1 = _mm_shuffle_epi32(a, 0x55);
    const __m128i p2 = _mm_shuffle_epi32(a, 0xAA), p3 = _mm_shuffle_epi32(a, 0xFF);
    const auto sum = [&](int half) {
        return _mm_add_epi32(_mm_add_epi32(_mm_madd_epi16(p0, b[half]), _mm_madd_epi16(p1, b[2 + half])),
                             _mm_add_epi32(_mm_madd_epi16(p2, b[4 + half]), _mm_madd_epi16(p3, b[6 + half])));
    };
    return round_and_pack(sum(0), sum(1));
}

__m128i clamp_9bit(__m128i value) {
    value = _mm_srai_epi16(_mm_slli_epi16(value, 7), 7);
    return _mm_min_epi16(_mm_max_epi16(value, _mm_set1_epi16(-128)), _mm_set1_epi16(127));
}

void transform_dc(MdecBlock& block, const MdecBlock& matrix) {
    alignas(16) i16 column[8];
    for (int i = 0; i < 8; i++) column[i] = matrix.v[8 * i];
    const __m128i factors = load(column), zero = _mm_setzero_si128();
    const __m128i low = _mm_unpacklo_epi16(factors, zero), high = _mm_unpackhi_epi16(factors, zero);
    const i32 dc = block.v[0];
    for (int i = 0; i < 8; i++) {
        const __m128i row = _mm_set1_epi32(u16((column[i] * dc + 0x4000) >> 15));
        store(block.v + 8 * i, clamp_9bit(round_and_pack(_mm_madd_epi16(low, row), _mm_madd_epi16(high, row))));
    }
}

void transform_fast(MdecBlock& block, const MdecBlock& matrix, bool dc_only) {
    if (dc_only) return transform_dc(block, matrix);
    __m128i columns[8], half_done[8];
    pairs_by_column(block, columns);
    for (int i = 0; i < 8; i++) half_done[i] = multiply_row(load(matrix.v + 8 * i), columns);
    pairs_by_column(matrix, columns);
    for (int i = 0; i < 8; i++) store(block.v + 8 * i, clamp_9bit(multiply_row(half_done[i], columns)));
}

// The values that the chroma adds to the luma of each color channel, for eight chroma samples. The factors are split so that
// products fit into 16 bits.
struct ChromaRow {
    __m128i r, g, b;
};
ChromaRow chroma_row(const i16* cr_row, const i16* cb_row) {
    const __m128i cr = load(cr_row), cb = load(cb_row), half = _mm_set1_epi16(128);
    const auto scaled = [](__m128i v, int factor) { return _mm_mullo_epi16(v, _mm_set1_epi16(i16(factor))); };
    const __m128i from_cb = _mm_slli_epi16(_mm_srai_epi16(scaled(cb, -88), 5), 2);
    const __m128i from_cr = _mm_srai_epi16(scaled(cr, -183), 3);
    return {_mm_add_epi16(cr, _mm_srai_epi16(_mm_add_epi16(scaled(cr, 359 - 256), half), 8)),
            _mm_srai_epi16(_mm_add_epi16(_mm_add_epi16(from_cb, from_cr), _mm_set1_epi16(128 >> 3)), 5),
            _mm_add_epi16(cb, _mm_srai_epi16(_mm_add_epi16(scaled(cb, 454 - 256), half), 8))};
}

// Returns one color channel of 16 pixels, with values from 0 to 255.
__m128i channel_row(const i16* left, const i16* right, __m128i chroma) {
    const __m128i low = _mm_add_epi16(load(left), _mm_unpacklo_epi16(chroma, chroma));
    const __m128i high = _mm_add_epi16(load(right), _mm_unpackhi_epi16(chroma, chroma));
    const __m128i clamped =
        _mm_packs_epi16(_mm_srai_epi16(_mm_slli_epi16(low, 7), 7), _mm_srai_epi16(_mm_slli_epi16(high, 7), 7));
    return _mm_xor_si128(clamped, _mm_set1_epi8(i8(0x80)));
}

// Moves four pixels, which have three bytes and a zero each, together into the low twelve bytes.
__m128i squeeze(__m128i pixels) {
    const __m128i even = _mm_and_si128(pixels, _mm_set1_epi64x(0xFFFFFF));
    const __m128i odd = _mm_slli_epi64(_mm_srli_epi64(pixels, 32), 24);
    const __m128i pairs = _mm_or_si128(even, odd);
    return _mm_or_si128(_mm_move_epi64(pairs), _mm_slli_si128(_mm_srli_si128(pairs, 8), 6));
}

void store_24bit(u8* out, __m128i r, __m128i g, __m128i b) {
    const __m128i zero = _mm_setzero_si128();
    const __m128i rg_low = _mm_unpacklo_epi8(r, g), rg_high = _mm_unpackhi_epi8(r, g);
    const __m128i b_low = _mm_unpacklo_epi8(b, zero), b_high = _mm_unpackhi_epi8(b, zero);
    const __m128i p0 = squeeze(_mm_unpacklo_epi16(rg_low, b_low));
    const __m128i p1 = squeeze(_mm_unpackhi_epi16(rg_low, b_low));
    const __m128i p2 = squeeze(_mm_unpacklo_epi16(rg_high, b_high));
    const __m128i p3 = squeeze(_mm_unpackhi_epi16(rg_high, b_high));
    store(out, _mm_or_si128(p0, _mm_slli_si128(p1, 12)));
    store(out + 16, _mm_or_si128(_mm_srli_si128(p1, 4), _mm_slli_si128(p2, 8)));
    store(out + 32, _mm_or_si128(_mm_srli_si128(p2, 8), _mm_slli_si128(p3, 4)));
}

void store_15bit(u8* out, __m128i r, __m128i g, __m128i b, __m128i flip) {
    const __m128i zero = _mm_setzero_si128(), round = _mm_set1_epi8(4);
    r = _mm_adds_epu8(r, round);
    g = _mm_adds_epu8(g, round);
    b = _mm_adds_epu8(b, round);
    const auto pixels = [&](__m128i r16, __m128i g16, __m128i b16) {
        const __m128i red = _mm_srli_epi16(r16, 3);
        const __m128i green = _mm_slli_epi16(_mm_srli_epi16(g16, 3), 5);
        const __m128i blue = _mm_slli_epi16(_mm_srli_epi16(b16, 3), 10);
        return _mm_xor_si128(_mm_or_si128(_mm_or_si128(red, green), blue), flip);
    };
    store(out, pixels(_mm_unpacklo_epi8(r, zero), _mm_unpacklo_epi8(g, zero), _mm_unpacklo_epi8(b, zero)));
    store(out + 16, pixels(_mm_unpackhi_epi8(r, zero), _mm_unpackhi_epi8(g, zero), _mm_unpackhi_epi8(b, zero)));
}

void color_fast(const MdecBlock* blocks, MdecPixelFormat format, u8* out) {
    const __m128i flip24 = _mm_set1_epi8(format.is_signed ? i8(0x80) : i8(0));
    const __m128i flip15 = _mm_set1_epi16(i16((format.bit15 ? 0x8000 : 0) ^ (format.is_signed ? 0x4210 : 0)));
    ChromaRow chroma{};
    for (int y = 0; y < 16; y++) {
        if (y % 2 == 0) chroma = chroma_row(blocks[MDEC_CR].v + y / 2 * 8, blocks[MDEC_CB].v + y / 2 * 8);
        const i16* left = blocks[MDEC_Y + y / 8 * 2].v + y % 8 * 8;
        const i16* right = blocks[MDEC_Y + y / 8 * 2 + 1].v + y % 8 * 8;
        const __m128i r = channel_row(left, right, chroma.r);
        const __m128i g = channel_row(left, right, chroma.g);
        const __m128i b = channel_row(left, right, chroma.b);
        if (format.is_24bit)
            store_24bit(out, _mm_xor_si128(r, flip24), _mm_xor_si128(g, flip24), _mm_xor_si128(b, flip24));
        else
            store_15bit(out, r, g, b, flip15);
        out += format.macroblock_bytes() / 16;
    }
}

#endif

u32 next_random(u32& state) { return state = state * 1664525 + 1013904223; }

bool transforms_agree(const MdecPaths& a, const MdecPaths& b) {
    MdecBlock matrix;
    for (int i = 0; i < 64; i++) matrix.v[i] = i16((i % 9 - 4) * 256);
    u32 random = 0xC0FFEE;
    for (int n = 0; n < 512; n++) {
        const bool dc_only = n < 8;
        MdecBlock first{};
        for (i16& v : first.v) v = dc_only ? i16(0) : i16(next_random(random) >> 16);
        if (dc_only) first.v[0] = i16(n * 100);
        MdecBlock second = first;
        a.transform(first, matrix, dc_only);
        b.transform(second, matrix, dc_only);
        if (memcmp(&first, &second, sizeof first) != 0) return false;
    }
    return true;
}

bool colors_agree(const MdecPaths& a, const MdecPaths& b) {
    u32 random = 0xBADC0DEE;
    for (int n = 0; n < 32; n++) {
        const MdecPixelFormat format = {(n & 1) != 0, (n & 2) != 0, (n & 4) != 0};
        MdecBlock blocks[MDEC_BLOCKS];
        for (MdecBlock& block : blocks)
            for (i16& v : block.v) v = i16((next_random(random) >> 24) - 128);
        u8 first[768] = {}, second[768] = {};
        a.color(blocks, format, first);
        b.color(blocks, format, second);
        if (memcmp(first, second, sizeof first) != 0) return false;
    }
    return true;
}

} // namespace

const MdecPaths MDEC_PLAIN = {transform_plain, color_plain};
#ifdef __SSE2__
const MdecPaths MDEC_FAST = {transform_fast, color_fast};
#else
const MdecPaths MDEC_FAST = MDEC_PLAIN;
#endif

bool mdec_paths_agree(const MdecPaths& a, const MdecPaths& b) { return transforms_agree(a, b) && colors_agree(a, b); }

// Chooses the code for all further blocks. Vector code is compared with plain code first. This doesn't happen before the first
// block of a movie.
static void choose_and_transform(MdecBlock& block, const MdecBlock& matrix, bool dc_only) {
    g_mdec_paths = MDEC_FAST;
    if (!mdec_paths_agree(MDEC_FAST, MDEC_PLAIN)) {
        log_warn("movie decoder: vector code gives other pixels than plain code on this machine; using the plain code");
        g_mdec_paths = MDEC_PLAIN;
    }
    g_mdec_paths.transform(block, matrix, dc_only);
}
MdecPaths g_mdec_paths = {choose_and_transform, color_plain};
