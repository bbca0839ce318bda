// Reads the game's Shift-JIS text, and encodes translations in the same way.
#include "common/text.h"
#include "runtime/memory/memory.h"
#include "runtime/translation/text_xlate_local.h"

#include <algorithm>

u8 text_byte(u32 address) {
    return is_text_address(address) ? memory_get_ram_ptr()[physical_address(address) & g_psx_ram_mask] : 0;
}

u64 text_hash(std::span<const u8> bytes) {
    u64 hash = 0x14650FB0739D0383;
    for (const u8 byte : bytes) hash = (hash ^ byte) * 0x100000001B3;
    return hash;
}

// --- Reading ---

bool sj_is_lead(u8 c) { return (c >= 0x81 && c <= 0x9F) || (c >= 0xE0 && c <= 0xFC); }
static bool is_trail(u8 c) { return (c >= 0x40 && c <= 0x7E) || (c >= 0x80 && c <= 0xFC); }
static bool is_single(u8 c) { return (c >= 0x20 && c <= 0x7E) || (c >= 0xA1 && c <= 0xDF); }

bool sj_read_record(u32 address, TextRecord& record) {
    constexpr u32 LONGEST = 511, ENOUGH_WIDE = 2, ENOUGH = 3;
    const u8 first = text_byte(address);
    if (!is_single(first) && !sj_is_lead(first)) return false;
    record.length = 0;
    record.term = Term::nul;
    u32 characters = 0, wide = 0;
    for (u32 i = 0;; i++) {
        if (i > LONGEST) return false;
        const u8 c = text_byte(address + i), next = text_byte(address + i + 1);
        if (c == 0) break;
        if (c == 0xFF && next == 0xFF) {
            record.term = Term::ffff;
            break;
        }
        const bool is_wide = sj_is_lead(c) && is_trail(next);
        if (record.length + 1 + is_wide > sizeof record.bytes) return false;
        record.bytes[record.length++] = c;
        if (is_wide) {
            record.bytes[record.length++] = next;
            i++;
        }
        wide += is_wide;
        characters += is_wide || is_single(c);
    }
    return wide >= ENOUGH_WIDE || characters >= ENOUGH;
}

// Returns true for the first byte of kana, signs, and the kanji that are in use.
static bool is_common(u8 lead) { return sj_is_lead(lead) && (lead <= 0x83 || (lead >= 0x88 && lead <= 0xEA)); }

// The second byte of a full-width character is never a line feed.
bool sj_has_lines(std::span<const u8> bytes) { return std::ranges::find(bytes, '\n') != bytes.end(); }

namespace {
struct FullWidthCount {
    int all, common, kana;
};
} // namespace

static FullWidthCount count_full_width(std::span<const u8> bytes) {
    FullWidthCount found = {};
    for (size_t i = 0; i + 1 < bytes.size(); i++) {
        const u8 c = bytes[i], next = bytes[i + 1];
        if (!sj_is_lead(c) || !is_trail(next)) continue;
        i++;
        found.all++;
        found.common += is_common(c);
        found.kana += c == 0x83 || (c == 0x82 && next > 0x4E);
    }
    return found;
}

bool sj_capture_worthy(std::span<const u8> bytes) {
    const FullWidthCount found = count_full_width(bytes);
    return bytes.size() > 3 && found.kana >= 2 && 5 * found.common >= 4 * found.all && 4 * found.common >= int(bytes.size());
}

int sj_byte_order(std::span<const u8> bytes) {
    int words = 0; // number of letters whose low byte comes first; they only begin at even positions
    for (size_t i = 0; i + 1 < bytes.size(); i += 2) words += is_common(bytes[i + 1]) && is_trail(bytes[i]);
    return count_full_width(bytes).common - words;
}

// --- Writing ---

static u16 sj_code(u32 c) {
    constexpr u32 WIDE_FIRST = 0xFF01, WIDE_LAST = 0xFF5E;
    static constexpr u16 SIGNS[] = {// from '!' to '/', ':' to '@', '[' to '_'
                                    0x8149, 0x8168, 0x8140, 0x8190, 0x8193, 0x8195, 0x8166, 0x8169, 0x816A,
                                    0x8196, 0x817B, 0x8143, 0x817C, 0x8144, 0x815E, 0x8146, 0x8147, 0x8183,
                                    0x8181, 0x8184, 0x8148, 0x8197, 0x816D, 0x8140, 0x816E, 0x8140, 0x8151};
    if (c >= WIDE_FIRST && c <= WIDE_LAST) c = c - WIDE_FIRST + '!';
    if (c == '\n') return CODE_LINE;
    if (c == '\f') return CODE_FORM_FEED;
    if (c == '\r') return CODE_RETURN;
    if ((c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9')) return u16(0x8200 + c + 0x1F);
    if (c >= 'a' && c <= 'z') return u16(0x8200 + c + 0x20);
    if (c >= '!' && c <= '/') return SIGNS[c - '!'];
    if (c >= ':' && c <= '@') return SIGNS[c - ':' + 15];
    if (c >= '[' && c <= '_') return SIGNS[c - '[' + 22];
    return SJ_SPACE;
}

void sj_append(std::vector<u8>& bytes, u16 code, bool low_first) {
    const u8 low = u8(code), high = u8(code >> 8);
    if (low_first || code >= CODE_RETURN)
        bytes.insert(bytes.end(), {low, high});
    else
        bytes.insert(bytes.end(), {high, low});
}

std::vector<u16> sj_encode(const std::string& utf8) {
    constexpr u32 LAST_ASCII = 0x7F, FIRST_WIDE = 0x2E80;
    std::vector<u16> codes;
    for (size_t at = 0; at < utf8.size();) {
        const u32 c = next_character(utf8, at);
        if (c <= LAST_ASCII || c >= FIRST_WIDE)
            codes.push_back(sj_code(c));
        else
            for (const char plain : plain_spelling(c)) codes.push_back(sj_code(u32(plain)));
    }
    return codes;
}
