#include "guest/title/shore/bits.h"

#include "guest/title/geometry.h"

/* An AC code begins with zeros and a one. The number of zeros selects one of these lists. The next bits choose a pair of (zeros
 * skipped, level) from the list, and the last bit is the sign. */
typedef struct CodeList {
    u8 index_bits;
    u8 first; /* index of the list's first pair in s_pairs */
} CodeList;

#define PAIR(skip, level) ((skip) << 10 | (level))
static const u16 s_pairs[] = {
    PAIR(7, 1),
    PAIR(6, 1),
    PAIR(1, 2),
    PAIR(5, 1),
    PAIR(2, 2),
    PAIR(9, 1),
    PAIR(0, 4),
    PAIR(8, 1),
    PAIR(16, 1),
    PAIR(5, 2),
    PAIR(0, 7),
    PAIR(2, 3),
    PAIR(1, 4),
    PAIR(15, 1),
    PAIR(14, 1),
    PAIR(4, 2),
    PAIR(0, 11),
    PAIR(8, 2),
    PAIR(4, 3),
    PAIR(0, 10),
    PAIR(2, 4),
    PAIR(7, 2),
    PAIR(21, 1),
    PAIR(20, 1),
    PAIR(0, 9),
    PAIR(19, 1),
    PAIR(18, 1),
    PAIR(1, 5),
    PAIR(3, 3),
    PAIR(0, 8),
    PAIR(6, 2),
    PAIR(17, 1),
    PAIR(10, 2),
    PAIR(9, 2),
    PAIR(5, 3),
    PAIR(3, 4),
    PAIR(2, 5),
    PAIR(1, 7),
    PAIR(1, 6),
    PAIR(0, 15),
    PAIR(0, 14),
    PAIR(0, 13),
    PAIR(0, 12),
    PAIR(26, 1),
    PAIR(25, 1),
    PAIR(24, 1),
    PAIR(23, 1),
    PAIR(22, 1),
    PAIR(0, 31),
    PAIR(0, 30),
    PAIR(0, 29),
    PAIR(0, 28),
    PAIR(0, 27),
    PAIR(0, 26),
    PAIR(0, 25),
    PAIR(0, 24),
    PAIR(0, 23),
    PAIR(0, 22),
    PAIR(0, 21),
    PAIR(0, 20),
    PAIR(0, 19),
    PAIR(0, 18),
    PAIR(0, 17),
    PAIR(0, 16),
    PAIR(0, 40),
    PAIR(0, 39),
    PAIR(0, 38),
    PAIR(0, 37),
    PAIR(0, 36),
    PAIR(0, 35),
    PAIR(0, 34),
    PAIR(0, 33),
    PAIR(0, 32),
    PAIR(1, 14),
    PAIR(1, 13),
    PAIR(1, 12),
    PAIR(1, 11),
    PAIR(1, 10),
    PAIR(1, 9),
    PAIR(1, 8),
    PAIR(1, 18),
    PAIR(1, 17),
    PAIR(1, 16),
    PAIR(1, 15),
    PAIR(6, 3),
    PAIR(16, 2),
    PAIR(15, 2),
    PAIR(14, 2),
    PAIR(13, 2),
    PAIR(12, 2),
    PAIR(11, 2),
    PAIR(31, 1),
    PAIR(30, 1),
    PAIR(29, 1),
    PAIR(28, 1),
    PAIR(27, 1),
    /* pairs for codes that begin with 00100 */
    PAIR(13, 1),
    PAIR(0, 6),
    PAIR(12, 1),
    PAIR(11, 1),
    PAIR(3, 2),
    PAIR(1, 3),
    PAIR(0, 5),
    PAIR(10, 1),
};
enum { FEWEST_ZEROS = 3, ESCAPE_ZEROS = 5, MOST_ZEROS = 11, BEHIND_00100 = 96 };
/* The lists, by the number of zeros from 3 on. */
static const CodeList s_lists[] = {{2, 0}, {2, 4}, {0, 0}, {3, 8}, {4, 16}, {4, 32}, {4, 48}, {4, 64}, {4, 80}};

enum { END_OF_BLOCK = 0xFE00 };

/* Returns the code at the start of the window, with its length in the lowest 8 bits. Returns 0 if there is no valid code. The
 * window needs at least 17 bits. */
static u32 decode(u32 window) {
    u32 pair, length;
    if (window >> 30 == 2) return END_OF_BLOCK << 8 | 2;
    if (window >> 30 == 3) {
        pair = PAIR(0, 1), length = 2;
    } else if (window >> 29 == 3) {
        pair = PAIR(1, 1), length = 3;
    } else if (window >> 29 == 2) {
        pair = window >> 28 & 1 ? PAIR(2, 1) : PAIR(0, 2), length = 4;
    } else if (window >> 28 == 3) {
        pair = window >> 27 & 1 ? PAIR(3, 1) : PAIR(4, 1), length = 5;
    } else if (window >> 27 == 5) {
        pair = PAIR(0, 3), length = 5;
    } else if (window >> 27 == 4) {
        pair = s_pairs[BEHIND_00100 + (window >> 24 & 7)], length = 8;
    } else {
        /* The geometry engine counts leading zeros. */
        GTE_SET(30, window);
        __asm__ volatile("nop\n\tnop");
        u32 zeros = (u32)GTE_GET(31);
        if (zeros > MOST_ZEROS || zeros == ESCAPE_ZEROS) return 0;
        CodeList list = s_lists[zeros - FEWEST_ZEROS];
        length = zeros + 1 + list.index_bits;
        pair = s_pairs[list.first + (window >> (32 - length) & ((1u << list.index_bits) - 1))];
    }
    /* If the sign bit is set, the level, which has ten bits, is negative. */
    if (window >> (31 - length) & 1) pair = (pair & 0xFC00) | (-pair & 0x3FF);
    return pair << 8 | (length + 1);
}

/* A table with all codes of up to 8 bits, indexed by the next 8 bits of the window. */
#define SHORT_CODES ((u32*)0x1F800000)

void bits_prepare(void) {
    for (u32 i = 0; i < 256; i++) {
        u32 code = decode(i << 24);
        SHORT_CODES[i] = (code & 0xFF) <= 8 ? code : 0;
    }
}

typedef struct FrameHeader {
    u16 words, sign, scale, version;
} FrameHeader;

u32 bits_unpack(const void* frame, u32* to, u32 room) {
    enum { SIGN = 0x3800, VERSION = 2, END = 0x1FF };
    const FrameHeader* header = frame;
    const u16* from = (const u16*)(header + 1);
    if (header->sign != SIGN || header->version != VERSION || header->words >= room) return 0;
    to[0] = (u32)SIGN << 16 | header->words;
    u16 *code = (u16*)(to + 1), *end = code + header->words * 2;
    u32 scale = (u32)header->scale << 10;
    /* The window has at least 17 bits before each lookup. */
    u32 window = (u32)from[0] << 16 | from[1];
    int have = 32;
    from += 2;
#define DROP(count)                                                                                                            \
    do {                                                                                                                       \
        window <<= (count);                                                                                                    \
        have -= (int)(count);                                                                                                  \
        if (have <= 16) {                                                                                                      \
            window |= (u32)*from++ << (16 - have);                                                                             \
            have += 16;                                                                                                        \
        }                                                                                                                      \
    } while (0)
    while (code < end && window >> 22 != END) {
        *code++ = (u16)(scale | window >> 22);
        DROP(10);
        while (code < end) {
            u32 found = SHORT_CODES[window >> 24];
            if (!found) found = decode(window);
            if (found) {
                *code++ = (u16)(found >> 8);
                DROP(found & 0xFF);
                if (found >> 8 == END_OF_BLOCK) break;
            } else if (window >> 26 == 1) { /* after 000001, the skip and the level follow as they are */
                u32 skip = window >> 20 & 0x3F;
                DROP(12);
                *code++ = (u16)(skip << 10 | window >> 22);
                DROP(10);
            } else {
                return 0;
            }
        }
    }
#undef DROP
    while (code < end) *code++ = END_OF_BLOCK;
    return header->words;
}
