#include "runtime/disc/chd_map.h"

#include "runtime/disc/chd_format.h"

namespace {

constexpr int SYMBOLS = 16, LONGEST_CODE = 8;

// Reads single bits, beginning with the highest bit of each byte. Reading past the end returns zeros and sets `overrun`.
struct BitReader {
    std::span<const u8> bytes;
    u64 at = 0; // position in bits
    bool overrun = false;

    u32 bit() {
        if (at >= u64(bytes.size()) * 8) {
            overrun = true;
            return 0;
        }
        const u32 value = bytes[at / 8] >> (7 - at % 8) & 1;
        at++;
        return value;
    }
    u32 read(int count) {
        u32 value = 0;
        for (int i = 0; i < count; i++) value = value << 1 | bit();
        return value;
    }
};

// The tree of codes, as a table. The next 8 bits are the index of an entry, which contains the symbol and the length of its
// code.
struct CodeTree {
    struct Entry {
        u8 symbol, length; // a length of 0 means that no code begins like this
    };
    Entry table[1 << LONGEST_CODE] = {};

    bool read(BitReader& in) {
        u8 lengths[SYMBOLS] = {};
        for (int symbol = 0; symbol < SYMBOLS;) {
            const u32 value = in.read(4);
            u32 length = value, repeat = 1;
            if (value == 1 && (length = in.read(4)) != 1) repeat = in.read(4) + 3;
            if (length > LONGEST_CODE || symbol + repeat > SYMBOLS) return false;
            for (; repeat > 0; repeat--) lengths[symbol++] = static_cast<u8>(length);
        }
        return !in.overrun && assign_codes(lengths);
    }

    // Assigns canonical codes, beginning with the longest. Half of the next free code is the first code of the next shorter
    // length. Returns false if the codes don't fill the whole tree, unless there is only one.
    bool assign_codes(const u8* lengths) {
        u32 code = 0;
        int used = 0;
        for (int length = LONGEST_CODE; length >= 1; length--) {
            for (int symbol = 0; symbol < SYMBOLS; symbol++) {
                if (lengths[symbol] != length) continue;
                if (code >> length) return false;
                const u32 first = code << (LONGEST_CODE - length), count = 1u << (LONGEST_CODE - length);
                for (u32 i = first; i < first + count; i++) table[i] = {static_cast<u8>(symbol), static_cast<u8>(length)};
                code++;
                used++;
            }
            if (length > 1) {
                if (code & 1) return false;
                code /= 2;
            }
        }
        return code == 2 || (code == 1 && used == 1);
    }

    // Returns the next symbol, or SYMBOLS if the bits don't begin a code.
    u32 next(BitReader& in) const {
        const u64 at = in.at;
        const bool overrun = in.overrun;
        // This may read past the end, because the last codes are often shorter.
        const Entry entry = table[in.read(LONGEST_CODE)];
        in.at = at + entry.length;
        in.overrun = overrun || in.at > u64(in.bytes.size()) * 8;
        return entry.length && !in.overrun ? entry.symbol : SYMBOLS;
    }
};

bool read_types(BitReader& in, const CodeTree& tree, std::vector<ChdHunk>& hunks) {
    u8 type = 0;
    for (size_t i = 0; i < hunks.size();) {
        const u32 symbol = tree.next(in);
        u32 count = 1;
        if (symbol == CHD_RUN_SHORT) {
            count = tree.next(in) + 3;
            if (count >= SYMBOLS + 3) return false;
        } else if (symbol == CHD_RUN_LONG) {
            const u32 high = tree.next(in), low = tree.next(in);
            if (high >= SYMBOLS || low >= SYMBOLS) return false;
            count = 16 * high + low + 19;
        } else if (symbol <= CHD_PARENT_NEXT) {
            type = static_cast<u8>(symbol);
        } else {
            return false;
        }
        if (count > hunks.size() - i) return false;
        for (; count > 0; count--) hunks[i++].type = type;
    }
    return true;
}

} // namespace

std::optional<u16> chd_unpack_map(std::span<const u8> packed, const ChdMapShape& shape, std::vector<ChdHunk>& hunks) {
    if (packed.size() < CHD_MAP_HEADER_SIZE) return {};
    const u8* header = packed.data();
    u64 offset = chd_get(header + 4, 6);
    const int length_bits = header[12], hunk_bits = header[13], parent_bits = header[14];
    if (length_bits > 24 || hunk_bits > 32 || parent_bits > 32) return {};

    BitReader in{packed.subspan(CHD_MAP_HEADER_SIZE)};
    CodeTree tree;
    hunks.assign(shape.hunk_count, {});
    if (!tree.read(in) || !read_types(in, tree, hunks)) return {};

    u16 crc = 0xFFFF;
    u32 same_as = 0;
    for (u32 i = 0; i < shape.hunk_count; i++) {
        ChdHunk& hunk = hunks[i];
        u8 record[CHD_MAP_RECORD_SIZE] = {};
        if (hunk.type <= CHD_PLAIN) {
            hunk.length = hunk.type == CHD_PLAIN ? shape.hunk_size : in.read(length_bits);
            hunk.crc = static_cast<u16>(in.read(16));
            hunk.offset = offset;
            const bool known = hunk.type == CHD_PLAIN || (shape.known_slots >> hunk.type & 1);
            if (!known || hunk.length > shape.hunk_size || offset > shape.file_size || hunk.length > shape.file_size - offset)
                return {};
            record[0] = hunk.type;
            chd_put(record + 1, 3, hunk.length);
            chd_put(record + 4, 6, offset);
            chd_put(record + 10, 2, hunk.crc);
            offset += hunk.length;
        } else if (hunk.type == CHD_SAME_AS || hunk.type == CHD_SAME_AS_LAST || hunk.type == CHD_SAME_AS_NEXT) {
            if (hunk.type == CHD_SAME_AS) same_as = in.read(hunk_bits);
            if (hunk.type == CHD_SAME_AS_NEXT) same_as++;
            if (same_as >= i) return {}; // a hunk may only refer to earlier ones, so there are no circles
            record[0] = CHD_SAME_AS;
            chd_put(record + 4, 6, same_as);
            hunk = hunks[same_as];
        } else {
            return {}; // the hunk is in a parent image
        }
        crc = chd_crc16(record, sizeof record, crc);
    }
    if (in.overrun) return {};
    return crc;
}
