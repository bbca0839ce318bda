// Chooses the stages that draw a primitive's spans, from those for this computer's processor.
#include <algorithm>
#include <array>

#ifdef __x86_64__
#include <immintrin.h>
#endif

#include "runtime/render/soft_local.h"

static Spans s_spans; // shared, because only one primitive is drawn at a time

namespace {

enum Source { ONE_COLOR, COLORS, RAW_TEXELS, MODULATED_TEXELS, DITHERED_TEXELS, SHADED_TEXELS, SOURCES };
constexpr int OPAQUE = 4; // follows the four blending modes

using Paint = decltype(Painter::paint);
struct Stages {
    decltype(Painter::add_rows) add_rows[SOURCES];
    decltype(Painter::sample) sample[3]; // one function for each number of colors that a texture can have
    const Paint* paint[SOURCES][2];      // by source and mask test; each entry points to one function per blending mode
};

namespace any_processor {

constexpr u32 VECTOR = 16;

// A palette for 4-bit texels.
struct FewColors {
    const u16* clut;
    explicit FewColors(const u16* from) : clut(from) {}
    // Looks up sixteen texels. Their positions are in bits.
    void look_up(const u16* page, const u32* at, u16* out) const {
        const u8* bytes = reinterpret_cast<const u8*>(page);
        for (int i = 0; i < 16; i++) out[i] = clut[bytes[at[i] / 8] >> (at[i] % 8) & 15];
    }
};

#include "runtime/render/soft_span_stages.h"

} // namespace any_processor

#ifdef __x86_64__
#ifdef __clang__
#pragma clang attribute push(__attribute__((target("avx2,bmi2"))), apply_to = function)
#else
#pragma GCC push_options
#pragma GCC target("avx2,bmi2")
#endif
namespace avx2 {

constexpr u32 VECTOR = 32;

// A palette for 4-bit texels. Its low bytes are in one vector and its high bytes in another, so that sixteen texels can be
// looked up at once.
struct FewColors {
    __m128i low, high;
    explicit FewColors(const u16* clut) {
        const __m128i *halves = reinterpret_cast<const __m128i*>(clut), byte = _mm_set1_epi16(255);
        const __m128i a = _mm_loadu_si128(halves), b = _mm_loadu_si128(halves + 1);
        low = _mm_packus_epi16(_mm_and_si128(a, byte), _mm_and_si128(b, byte));
        high = _mm_packus_epi16(_mm_srli_epi16(a, 8), _mm_srli_epi16(b, 8));
    }
    void look_up(const u16* page, const u32* at, u16* out) const {
        const u8* bytes = reinterpret_cast<const u8*>(page);
        const auto byte = [&](int i) { return char(bytes[at[i] / 8]); };
        const __m128i pairs = _mm_setr_epi8(byte(0), byte(1), byte(2), byte(3), byte(4), byte(5), byte(6), byte(7), byte(8),
                                            byte(9), byte(10), byte(11), byte(12), byte(13), byte(14), byte(15));
        // Returns bit 2 of four positions. It is set if the texel is in the upper half of its byte.
        const auto odd = [&](int i) {
            return _mm_and_si128(_mm_loadu_si128(reinterpret_cast<const __m128i*>(at + i)), _mm_set1_epi32(4));
        };
        const __m128i upper_half =
            _mm_slli_epi16(_mm_packs_epi16(_mm_packs_epi32(odd(0), odd(4)), _mm_packs_epi32(odd(8), odd(12))), 5);
        const __m128i index = _mm_and_si128(_mm_blendv_epi8(pairs, _mm_srli_epi16(pairs, 4), upper_half), _mm_set1_epi8(15));
        const __m128i low_bytes = _mm_shuffle_epi8(low, index), high_bytes = _mm_shuffle_epi8(high, index);
        _mm_storeu_si128(reinterpret_cast<__m128i*>(out), _mm_unpacklo_epi8(low_bytes, high_bytes));
        _mm_storeu_si128(reinterpret_cast<__m128i*>(out + 8), _mm_unpackhi_epi8(low_bytes, high_bytes));
    }
};

#include "runtime/render/soft_span_stages.h"

} // namespace avx2
#ifdef __clang__
#pragma clang attribute pop
#else
#pragma GCC pop_options
#endif
#endif

const Stages* s_stages = &any_processor::STAGES;

} // namespace

int sw_set_avx2(int on) {
#ifdef __x86_64__
    const bool usable = on && __builtin_cpu_supports("avx2") && __builtin_cpu_supports("bmi2");
    s_stages = usable ? &avx2::STAGES : &any_processor::STAGES;
    return usable;
#else
    (void)on;
    return 0;
#endif
}

// --- Drawing ---

static void run_stages(const Painter& painter) {
    if (painter.sample) painter.sample(painter);
    painter.paint(painter);
}

static void run_stages_for_each_pixel(const Painter& painter) {
    Spans& spans = painter.spans;
    Span all[Spans::MOST];
    const Span* const end = std::copy(spans.begin(), spans.end(), all);
    for (const Span* span = all; span < end; span++)
        for (int x = span->x0; x < span->x1; x++) {
            spans.clear();
            Span& pixel = spans.add(span->row, span->y, x, x + 1);
            for (int i = 0; i < WALKS; i++) pixel.walks[i].at = span->walks[i].at + span->walks[i].step * u64(x - span->x0);
            run_stages(painter);
        }
}

void soft_paint_spans(const Painter& painter) {
    if (painter.one_by_one)
        run_stages_for_each_pixel(painter);
    else if (painter.spans.count)
        run_stages(painter);
    painter.spans.clear();
}

static void paint_plain(const Painter& painter) {
    const u16 color = color15(painter.color) | painter.set_mask;
    for (const Span& span : painter.spans) std::fill(span.row + span.x0, span.row + span.x1, color);
}

// --- Choosing ---

static Painter painter_for(const GpuShape& shape, Source source) {
    const GpuRules& rules = shape.rules;
    Painter painter(s_spans);
    painter.add_rows = s_stages->add_rows[source];
    painter.sample = nullptr;
    painter.paint = s_stages->paint[source][rules.mask.check][rules.blending < 0 ? OPAQUE : rules.blending];
    painter.color = shape.corner[0].color;
    painter.set_mask = rules.mask.set ? MASK_BIT : 0;
    painter.dithers = shape.rules.dither;
    painter.upright = painter.perspective = painter.one_by_one = false;
    return painter;
}

Painter painter_for_color(const GpuShape& shape) {
    Painter painter = painter_for(shape, ONE_COLOR);
    if (shape.rules.blending < 0 && !shape.rules.mask.check) painter.paint = paint_plain;
    return painter;
}

Painter painter_for_colors(const GpuShape& shape) { return painter_for(shape, COLORS); }

static Painter textured_painter(const GpuShape& shape, Source source) {
    Painter painter = painter_for(shape, source);
    painter.texture = soft_texture(shape);
    painter.sample = g_soft.filter ? soft_sample_filtered : s_stages->sample[painter.texture.colors];
    return painter;
}

Painter painter_for_texels(const GpuShape& shape) {
    if (shape.raw) return textured_painter(shape, RAW_TEXELS);
    if (shape.rules.dither) return textured_painter(shape, DITHERED_TEXELS);
    return textured_painter(shape, shape.corner[0].color == NEUTRAL_COLOR ? RAW_TEXELS : MODULATED_TEXELS);
}

Painter painter_for_shaded_texels(const GpuShape& shape) { return textured_painter(shape, SHADED_TEXELS); }
