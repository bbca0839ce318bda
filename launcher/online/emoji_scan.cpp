#include "launcher/online/emoji.h"

#include <algorithm>
#include <iterator>

u32 utf8_letter(std::string_view text, size_t at, size_t& length) {
    const u8 first = u8(text[at]);
    length = first < 0x80 ? 1 : first >> 5 == 6 ? 2 : first >> 4 == 14 ? 3 : first >> 3 == 30 ? 4 : 0;
    u32 letter = length == 1 ? first : first & (0x7Fu >> length);
    bool valid = length && length <= text.size() - at;
    for (size_t i = 1; valid && i < length; i++) {
        valid = (text[at + i] & 0xC0) == 0x80;
        letter = letter << 6 | (text[at + i] & 0x3F);
    }
    if (valid) return letter;
    length = 1;
    return 0xFFFD;
}

std::string utf8_text(u32 letter) {
    if (letter < 0x80) return {char(letter)};
    if (letter < 0x800) return {char(0xC0 | letter >> 6), char(0x80 | (letter & 0x3F))};
    const char last[] = {char(0x80 | (letter >> 6 & 0x3F)), char(0x80 | (letter & 0x3F))};
    if (letter < 0x10000) return {char(0xE0 | letter >> 12), last[0], last[1]};
    return {char(0xF0 | letter >> 18), char(0x80 | (letter >> 12 & 0x3F)), last[0], last[1]};
}

namespace {

// --- Which letters are emoji: first and last of each run ---

struct Run {
    u32 first, last;
};

constexpr Run EMOJI_BY_DEFAULT[] = {
    {0x231A, 0x231B},   {0x23E9, 0x23EC},   {0x23F0, 0x23F0},   {0x23F3, 0x23F3},   {0x25FD, 0x25FE},   {0x2614, 0x2615},
    {0x2648, 0x2653},   {0x267F, 0x267F},   {0x2693, 0x2693},   {0x26A1, 0x26A1},   {0x26AA, 0x26AB},   {0x26BD, 0x26BE},
    {0x26C4, 0x26C5},   {0x26CE, 0x26CE},   {0x26D4, 0x26D4},   {0x26EA, 0x26EA},   {0x26F2, 0x26F3},   {0x26F5, 0x26F5},
    {0x26FA, 0x26FA},   {0x26FD, 0x26FD},   {0x2705, 0x2705},   {0x270A, 0x270B},   {0x2728, 0x2728},   {0x274C, 0x274C},
    {0x274E, 0x274E},   {0x2753, 0x2755},   {0x2757, 0x2757},   {0x2795, 0x2797},   {0x27B0, 0x27B0},   {0x27BF, 0x27BF},
    {0x2B1B, 0x2B1C},   {0x2B50, 0x2B50},   {0x2B55, 0x2B55},   {0x1F004, 0x1F004}, {0x1F0CF, 0x1F0CF}, {0x1F18E, 0x1F18E},
    {0x1F191, 0x1F19A}, {0x1F201, 0x1F201}, {0x1F21A, 0x1F21A}, {0x1F22F, 0x1F22F}, {0x1F232, 0x1F236}, {0x1F238, 0x1F23A},
    {0x1F250, 0x1F251}, {0x1F300, 0x1F64F}, {0x1F680, 0x1F6FF}, {0x1F7E0, 0x1F7EB}, {0x1F7F0, 0x1F7F0}, {0x1F900, 0x1F9FF},
    {0x1FA70, 0x1FAFF}};

// Characters that are emoji only if AS_EMOJI follows. Otherwise they are text symbols.
constexpr Run EMOJI_WITH_SELECTOR[] = {
    {0x00A9, 0x00A9},   {0x00AE, 0x00AE},   {0x203C, 0x203C},   {0x2049, 0x2049},  {0x2122, 0x2122}, {0x2139, 0x2139},
    {0x2194, 0x2199},   {0x21A9, 0x21AA},   {0x2328, 0x2328},   {0x23CF, 0x23CF},  {0x23ED, 0x23EF}, {0x23F1, 0x23F2},
    {0x23F8, 0x23FA},   {0x24C2, 0x24C2},   {0x25AA, 0x25AB},   {0x25B6, 0x25B6},  {0x25C0, 0x25C0}, {0x25FB, 0x25FC},
    {0x2600, 0x2604},   {0x260E, 0x260E},   {0x2611, 0x2611},   {0x2618, 0x2618},  {0x261D, 0x261D}, {0x2620, 0x2620},
    {0x2622, 0x2623},   {0x2626, 0x2626},   {0x262A, 0x262A},   {0x262E, 0x262F},  {0x2638, 0x263A}, {0x2640, 0x2640},
    {0x2642, 0x2642},   {0x265F, 0x2660},   {0x2663, 0x2663},   {0x2665, 0x2666},  {0x2668, 0x2668}, {0x267B, 0x267B},
    {0x267E, 0x267E},   {0x2692, 0x2692},   {0x2694, 0x2697},   {0x2699, 0x2699},  {0x269B, 0x269C}, {0x26A0, 0x26A0},
    {0x26A7, 0x26A7},   {0x26B0, 0x26B1},   {0x26C8, 0x26C8},   {0x26CF, 0x26CF},  {0x26D1, 0x26D1}, {0x26D3, 0x26D3},
    {0x26E9, 0x26E9},   {0x26F0, 0x26F1},   {0x26F4, 0x26F4},   {0x26F7, 0x26F9},  {0x2702, 0x2702}, {0x2708, 0x2709},
    {0x270C, 0x270D},   {0x270F, 0x270F},   {0x2712, 0x2712},   {0x2714, 0x2714},  {0x2716, 0x2716}, {0x271D, 0x271D},
    {0x2721, 0x2721},   {0x2733, 0x2734},   {0x2744, 0x2744},   {0x2747, 0x2747},  {0x2763, 0x2764}, {0x27A1, 0x27A1},
    {0x2934, 0x2935},   {0x2B05, 0x2B07},   {0x3030, 0x3030},   {0x303D, 0x303D},  {0x3297, 0x3297}, {0x3299, 0x3299},
    {0x1F170, 0x1F171}, {0x1F17E, 0x1F17F}, {0x1F202, 0x1F202}, {0x1F237, 0x1F237}};

template <size_t N> bool is_in(const Run (&runs)[N], u32 letter) {
    const Run* run =
        std::upper_bound(std::begin(runs), std::end(runs), letter, [](u32 value, const Run& r) { return value < r.first; });
    return run != std::begin(runs) && letter <= run[-1].last;
}

constexpr u32 AS_EMOJI = 0xFE0F, KEYCAP = 0x20E3, JOINER = 0x200D, LAST_TAG = 0xE007F;
bool is_skin(u32 letter) { return letter >= 0x1F3FB && letter <= 0x1F3FF; }
bool is_tag(u32 letter) { return letter >= 0xE0020 && letter < LAST_TAG; }
bool is_regional(u32 letter) { return letter >= 0x1F1E6 && letter <= 0x1F1FF; }

// --- One element ---

struct Reader {
    std::string_view text;
    size_t at;

    u32 peek(size_t& length) const { return at < text.size() ? utf8_letter(text, at, length) : (length = 0); }
    template <typename Wanted> bool take(const Wanted& wanted) {
        size_t length;
        const u32 letter = peek(length);
        if (!length || !wanted(letter)) return false;
        at += length;
        return true;
    }
    bool take(u32 letter) {
        return take([=](u32 found) { return found == letter; });
    }
};

// Skips tags. Tags without an end tag don't count.
void take_tags(Reader& reader) {
    Reader tags = reader;
    while (tags.take(is_tag)) {
    }
    if (tags.at != reader.at && tags.take(LAST_TAG)) reader = tags;
}

// Returns the end of the emoji at `from`, or `from` if there is none.
size_t scan_element(std::string_view text, size_t from) {
    Reader reader = {text, from};
    size_t length;
    const u32 first = reader.peek(length);
    if (!length) return from;
    reader.at += length;
    if (first == '#' || first == '*' || (first >= '0' && first <= '9')) {
        reader.take(AS_EMOJI);
        return reader.take(KEYCAP) ? reader.at : from;
    }
    if (is_regional(first)) {
        reader.take(is_regional);
        return reader.at;
    }
    if (is_in(EMOJI_BY_DEFAULT, first)) {
        reader.take(AS_EMOJI);
        if (!is_skin(first)) reader.take(is_skin);
        take_tags(reader);
        return reader.at;
    }
    if (!is_in(EMOJI_WITH_SELECTOR, first) || !reader.take(AS_EMOJI)) return from;
    reader.take(is_skin);
    return reader.at;
}

} // namespace

bool tovel_emoji_scan(std::string_view text, size_t from, size_t& start, size_t& length) {
    for (size_t at = from, skipped; at < text.size(); at += skipped) {
        size_t end = scan_element(text, at);
        utf8_letter(text, at, skipped);
        if (end == at) continue;
        for (Reader reader = {text, end}; reader.take(JOINER); reader.at = end) {
            const size_t next = scan_element(text, reader.at);
            if (next == reader.at) break;
            end = next;
        }
        start = at;
        length = end - at;
        return true;
    }
    return false;
}
