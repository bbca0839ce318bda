// The stages of drawing spans, which are the loops that run for every row and every pixel. soft_spans.cpp includes this file
// once for each kind of processor, inside a namespace in which VECTOR is the size of the processor's vectors in bytes.

#include "runtime/render/soft_blending.h"

typedef u16 Pixels __attribute__((vector_size(VECTOR)));
typedef i16 Signed __attribute__((vector_size(VECTOR)));                          // processors compare signed lanes faster
typedef u16 PixelsAt __attribute__((vector_size(VECTOR), aligned(2), may_alias)); // pixels in memory, which may not be aligned
constexpr u32 PIXELS = VECTOR / sizeof(u16);
static_assert(BLOCK % PIXELS == 0);

template <typename T> static inline void store(void* to, T value) {
    typedef T At __attribute__((aligned(2), may_alias));
    *static_cast<At*>(to) = value;
}

// Fixed-point numbers along a span, with 8 integer bits and 24 fractional ones.
typedef u32 Numbers __attribute__((vector_size(VECTOR)));
constexpr u32 NUMBERS = VECTOR / sizeof(u32);

// Returns how much a number changes over `first` pixels, over `first` + `each` pixels, and so on. These counts are below 16, so
// their products with 28-bit numbers fit.
static inline Numbers ahead(u64 step, u32 first, u32 each) {
    Numbers pixels;
    for (u32 i = 0; i < NUMBERS; i++) pixels[i] = first + each * i;
    return pixels * u32(step >> 32) + (pixels * (u32(step) >> 4) >> 28);
}

// --- A triangle's rows ---

// Added to numbers from -512 to 511, so that their integer parts are always in the same bits. Larger steps are never used,
// because a primitive whose attributes are that steep has rows of a single pixel.
constexpr double ALIGN = 1024 + 512;
static inline FixedPair to_fixed(Pair number) { return FixedPair(number + ALIGN) << 14; }

template <int FIRST, int END> static void add_rows(const Painter& painter, const Side sides[2], int y, int end) {
    const Canvas& canvas = *painter.canvas;
    const Planes& planes = painter.planes;
    const int clip_left = canvas.x1, clip_right = canvas.x2 + 1, stride = canvas.stride;
    Side now[2] = {sides[0], sides[1]};
    FixedPair steps[WALKS];
    for (int i = FIRST; i < END; i++) steps[i] = to_fixed(planes.per_pixel(i));
    for (u16* row = canvas.row(y); y < end; y++, row += stride) {
        const int x0 = std::max(now[0].column(), clip_left), x1 = std::min(now[1].column(), clip_right);
        if (x0 < x1) {
            if (painter.spans.full()) soft_paint_spans(painter);
            Span& span = painter.spans.add(row, y, x0, x1);
            for (int i = FIRST; i < END; i++) span.walks[i] = {to_fixed(planes.at(i, x0, y) + NUDGE), steps[i]};
        }
        now[0].advance(1);
        now[1].advance(1);
    }
}

// --- Texels ---

// A texel's position is its distance from the first texel that the texture window shows. It is measured in bits for 4-bit
// texels, and in texels otherwise. A row of VRAM has 2 to the power of ROW_BITS positions.
template <int COLORS> constexpr int ROW_BITS = COLORS == 0 ? 14 : 12 - COLORS;

template <int COLORS> static void locate(const Painter& painter, const Span* last, u8 window_and_y) {
    constexpr int TEXEL_BITS = COLORS == 0 ? 2 : 0, U_SHIFT = 24 - TEXEL_BITS, V_SHIFT = 24 - ROW_BITS<COLORS>;
    if (painter.one_by_one) { // a whole block would take longer than this single pixel
        const FixedPair at = painter.spans.begin()->walks[UV].at >> 56;
        u32* const position = painter.spans.positions;
        std::fill_n(position, BLOCK, 0);
        *position = u32(at[0] & painter.texture.window_and_x) << TEXEL_BITS | u32(at[1] & window_and_y) << ROW_BITS<COLORS>;
        return;
    }
    constexpr u32 PARTS = BLOCK / NUMBERS;
    const Numbers u_mask = Numbers{} + (u32(painter.texture.window_and_x) << TEXEL_BITS);
    const Numbers v_mask = Numbers{} + (u32(window_and_y) << ROW_BITS<COLORS>);
    const FixedPair step = painter.spans.begin()->walks[UV].step; // all spans have the same step
    Numbers u_ahead[PARTS], v_ahead[PARTS];
    for (u32 i = 0; i < PARTS; i++) u_ahead[i] = ahead(step[0], i * NUMBERS, 1), v_ahead[i] = ahead(step[1], i * NUMBERS, 1);
    u32* out = nullptr;
    for (const Span* span = painter.spans.begin(); span <= last; span++) {
        u64 u = span->walks[UV].at[0], v = span->walks[UV].at[1];
        out = painter.spans.positions + span->start;
        for (int left = span->x1 - span->x0; left > 0; left -= BLOCK, u += step[0] * BLOCK, v += step[1] * BLOCK)
            for (u32 i = 0; i < PARTS; i++, out += NUMBERS)
                store(out,
                      ((u32(u >> 32) + u_ahead[i]) >> U_SHIFT & u_mask) | ((u32(v >> 32) + v_ahead[i]) >> V_SHIFT & v_mask));
    }
    std::fill_n(out, BLOCK, 0); // the next stage reads positions up to the end of a block
}

// Finds the texels of a primitive in perspective, where the coordinates have to be divided at every pixel.
template <int COLORS> static void locate_in_perspective(const Painter& painter) {
    typedef double Reals __attribute__((vector_size(VECTOR)));
    constexpr u32 LANES = VECTOR / sizeof(double);
    typedef i32 Whole __attribute__((vector_size(VECTOR / 2)));
    constexpr int TEXEL_BITS = COLORS == 0 ? 2 : 0;
    constexpr double HAIR = 1e-9; // quotients that should be integers may be slightly too low
    const Whole u_mask = Whole{} + painter.texture.window_and_x, v_mask = Whole{} + painter.texture.window_and_y;
    const Planes& planes = painter.planes;
    const Pair uv_step = planes.per_pixel(WEIGHTED_UV);
    const double weight_step = planes.per_pixel(WEIGHT)[0];
    Reals lane{};
    for (u32 i = 0; i < LANES; i++) lane[i] = i;
    u32* out = nullptr;
    for (const Span& span : painter.spans) {
        const Pair uv = planes.at(WEIGHTED_UV, span.x0, span.y);
        const double weight = planes.at(WEIGHT, span.x0, span.y)[0];
        out = painter.spans.positions + span.start;
        Reals at = lane;
        for (int left = span.x1 - span.x0; left > 0; left -= int(LANES), out += LANES, at += double(LANES)) {
            const Reals depth = 1 / (weight + weight_step * at); // the division is the slow part here
            const Reals u = (uv[0] + uv_step[0] * at) * depth + HAIR;
            const Reals v = (uv[1] + uv_step[1] * at) * depth + HAIR;
            store(out, (__builtin_convertvector(u, Whole) & u_mask) << TEXEL_BITS | (__builtin_convertvector(v, Whole) & v_mask)
                                                                                        << ROW_BITS<COLORS>);
        }
    }
    std::fill_n(out, BLOCK, 0);
}

// Looks up the texels at the first `count` positions.
template <int COLORS> static void fetch(const u32* at, const u16* page, const u16* clut, u16* out, u32 count) {
    u16* const end = out + count;
    if constexpr (COLORS == 0) {
        const FewColors colors(clut);
        for (; out < end; at += 16, out += 16) colors.look_up(page, at, out);
    } else {
        typedef u16 Eight __attribute__((vector_size(16)));
        const u8* bytes = reinterpret_cast<const u8*>(page);
        const auto texel = [&](int i) { return COLORS == 1 ? clut[bytes[at[i]]] : page[at[i]]; };
        for (; out < end; at += 8, out += 8)
            store(out, Eight{texel(0), texel(1), texel(2), texel(3), texel(4), texel(5), texel(6), texel(7)});
    }
}

template <int COLORS> static void sample(const Painter& painter) {
    const Texture& t = painter.texture;
    Spans& spans = painter.spans;
    const Span *first = spans.begin(), *last = spans.end() - 1;
    if (painter.perspective)
        locate_in_perspective<COLORS>(painter);
    else if (painter.upright)
        locate<COLORS>(painter, first, 0); // the columns are the same for all spans; their rows are added below
    else
        locate<COLORS>(painter, last, t.window_and_y);

    // The page and the palette may wrap around at VRAM's right edge.
    const u16* page = t.page_row + t.window_or_y * VRAM_W;
    const u32 page_x = u32(t.page_x + (t.window_or_x >> (2 - COLORS)));
    if (t.page_x + PAGE_WIDTH[COLORS] <= VRAM_W) {
        page += page_x;
    } else {
        constexpr u32 ROW = 1 << ROW_BITS<COLORS>;
        for (u32 i = 0; i < spans.pixels; i++) {
            u32& at = spans.positions[i];
            at = (at & ~(ROW - 1)) | ((at + page_x * (ROW / VRAM_W)) & (ROW - 1));
        }
    }
    u16 wrapped[256];
    const u16* clut = t.clut_row + t.clut_x;
    if (t.clut_x + CLUT_WIDTH[COLORS] > VRAM_W) {
        each_piece(t.clut_x, CLUT_WIDTH[COLORS],
                   [&](int column, int done, int count) { std::copy_n(t.clut_row + column, count, wrapped + done); });
        clut = wrapped;
    }

    if (!painter.upright) return fetch<COLORS>(spans.positions, page, clut, spans.texels, spans.pixels);
    for (const Span* span = first; span <= last; span++) {
        if (span > first && span->start == span[-1].start) continue; // shares the texels of the previous span
        const u32 row = span->walks[UV].at[1] >> 56 & t.window_and_y;
        fetch<COLORS>(spans.positions, page + row * VRAM_W, clut, spans.texels + span->start, u32(span->x1 - span->x0));
    }
}

// --- Painting ---

static inline Pixels choose(Pixels mask, Pixels yes, Pixels no) { return (yes & mask) | (no & ~mask); }
static inline Pixels where_masked(Pixels pixels) { return Pixels(Signed(pixels) < 0); }

// Dithering offsets, multiplied by 16. There are four rows, and each can be read from any of its first four columns on.
static constexpr auto DITHERING = [] {
    std::array<std::array<i16, PIXELS + 3>, 4> rows{};
    for (int y = 0; y < 4; y++)
        for (int x = 0; x < int(rows[y].size()); x++) rows[y][x] = i16(dithering(x, y) * 16);
    return rows;
}();

// Reduces color channels to 5 bits. They have 8 bits and are multiplied by 16.
template <bool DITHERS> static inline Pixels cut_off(const Pixels color[3], Signed dither) {
    const auto channel = [&](int i) {
        Signed value = Signed(color[i] >> 7);
        if constexpr (DITHERS) {
            value = (Signed(color[i]) + dither) >> 7;
            value = value < 0 ? Signed{} : value;
        }
        return Pixels(value > 31 ? Signed{} + 31 : value) << 5 * i;
    };
    return channel(0) | channel(1) | channel(2);
}

// The colors of a block of pixels, which change along a span.
struct Shades {
    u64 at[3], step[3];
    Numbers even[3], odd[3]; // change from the block's first pixel to its even and odd pixels

    explicit Shades(const Span& span) { // all spans have the same steps
        for (int i = 0; i < 3; i++) {
            step[i] = span.walks[RED_GREEN + i / 2].step[i % 2];
            even[i] = ahead(step[i], 0, 2), odd[i] = ahead(step[i], 1, 2);
        }
    }
    void begin(const Span& span, u32 skip) {
        for (int i = 0; i < 3; i++) at[i] = span.walks[RED_GREEN + i / 2].at[i % 2] - step[i] * skip;
    }
    Pixels channel(int i) const {
        const u32 first = u32(at[i] >> 32);
        return Pixels((first + even[i]) >> 24 | (first + odd[i]) >> 24 << 16);
    }
    void next() {
        for (int i = 0; i < 3; i++) at[i] += step[i] * PIXELS;
    }
};

template <Source SOURCE, int BLEND, bool CHECK_MASK> static void paint(const Painter& painter) {
    constexpr bool TEXTURED = SOURCE != ONE_COLOR && SOURCE != COLORS, SHADED = SOURCE == COLORS || SOURCE == SHADED_TEXELS;
    constexpr bool DITHERS = SHADED || SOURCE == DITHERED_TEXELS;
    Signed lane;
    for (u32 i = 0; i < PIXELS; i++) lane[i] = i16(i);
    const Pixels set_mask = Pixels{} + painter.set_mask, one_color = Pixels{} + color15(painter.color);
    Pixels color[3];
    for (int i = 0; i < 3; i++) {
        const u16 channel = painter.color >> 8 * i & 255;
        color[i] = Pixels{} + channel;
    }
    const int dither_column = -painter.canvas->shift * painter.canvas->scale & 3;
    Shades shades(*painter.spans.begin());

    for (const Span& span : painter.spans) {
        const u32 start = u32(span.x0), end = u32(span.x1) - 1, skip = start % PIXELS;
        PixelsAt* canvas = reinterpret_cast<PixelsAt*>(span.row + start - skip);
        const PixelsAt* texels = reinterpret_cast<PixelsAt*>(painter.spans.texels + span.start - skip);
        if (SHADED) shades.begin(span, skip);

        Signed dither{};
        if (DITHERS && painter.dithers)
            dither = Signed(*reinterpret_cast<const PixelsAt*>(&DITHERING[span.y & 3][dither_column]));

        const auto colored = [&](Pixels texel) __attribute__((always_inline)) {
            Pixels product[3];
            for (int i = 0; i < 3; i++) product[i] = (SHADED ? shades.channel(i) : color[i]) * (texel >> 5 * i & 31);
            return cut_off<DITHERS>(product, dither);
        };
        const auto paint_block = [&](Pixels keep) __attribute__((always_inline)) {
            constexpr u16 NEUTRAL = 0x4210;
            const Pixels back = *canvas;
            Pixels front, mask_bit{};
            if constexpr (TEXTURED) {
                const Pixels texel = *texels;
                keep |= Pixels(texel == 0);
                mask_bit = texel & MASK_BIT;
                front = SOURCE == RAW_TEXELS ? texel & 0x7FFF : colored(texel);
            } else {
                front = SHADED ? colored(Pixels{} + NEUTRAL) : one_color;
                front &= 0x7FFF; // changes nothing, but helps GCC to generate faster blending
            }
            if constexpr (CHECK_MASK) keep |= where_masked(back);
            if constexpr (BLEND != OPAQUE) {
                const Pixels blended = blend_colors<Pixels>(BLEND, back & 0x7FFF, front);
                front = TEXTURED ? choose(where_masked(mask_bit), blended, front) : blended;
            }
            *canvas++ = choose(keep, back, front | mask_bit | set_mask);
            texels++;
            if (SHADED) shades.next();
        };
        Pixels keep = Pixels(lane < i16(skip));
        if (u32 blocks = end / PIXELS - start / PIXELS) {
            paint_block(keep);
            while (--blocks) paint_block(Pixels{});
            keep = Pixels{};
        }
        paint_block(keep | Pixels(lane > i16(end % PIXELS)));
    }
}

// --- The table ---

template <Source SOURCE, bool CHECK_MASK>
static constexpr Paint BY_BLEND[] = {paint<SOURCE, 0, CHECK_MASK>, paint<SOURCE, 1, CHECK_MASK>, paint<SOURCE, 2, CHECK_MASK>,
                                     paint<SOURCE, 3, CHECK_MASK>, paint<SOURCE, OPAQUE, CHECK_MASK>};
static constexpr Stages STAGES = {
    .add_rows = {add_rows<UV, UV>, add_rows<RED_GREEN, WALKS>, add_rows<UV, RED_GREEN>, add_rows<UV, RED_GREEN>,
                 add_rows<UV, RED_GREEN>, add_rows<UV, WALKS>},
    .sample = {sample<0>, sample<1>, sample<2>},
    .paint = {{BY_BLEND<ONE_COLOR, false>, BY_BLEND<ONE_COLOR, true>},
              {BY_BLEND<COLORS, false>, BY_BLEND<COLORS, true>},
              {BY_BLEND<RAW_TEXELS, false>, BY_BLEND<RAW_TEXELS, true>},
              {BY_BLEND<MODULATED_TEXELS, false>, BY_BLEND<MODULATED_TEXELS, true>},
              {BY_BLEND<DITHERED_TEXELS, false>, BY_BLEND<DITHERED_TEXELS, true>},
              {BY_BLEND<SHADED_TEXELS, false>, BY_BLEND<SHADED_TEXELS, true>}},
};
