#include "common/text.h"
#include <bit>

// Reads the UTF-8 sequence at this position. Returns its length, or 0 if it is invalid.
static size_t read_utf8(const std::string& text, size_t at, u32& code) {
    static const u32 lowest[] = {0, 0, 0x80, 0x800, 0x10000}; // lowest valid code for each length
    const u8 first = u8(text[at]);
    code = first;
    if (first < 0x80) return 1;
    const size_t length = size_t(std::countl_one(first));
    if (length < 2 || length > 4 || length > text.size() - at) return 0;
    code = first & (0x7F >> length);
    for (size_t i = 1; i < length; i++) {
        if ((text[at + i] & 0xC0) != 0x80) return 0;
        code = code << 6 | (text[at + i] & 0x3F);
    }
    return code < lowest[length] || code > 0x10FFFF || (code >= 0xD800 && code < 0xE000) ? 0 : length;
}

static size_t utf8_length(const std::string& text, size_t at) {
    u32 code;
    return read_utf8(text, at, code);
}

bool is_utf8(const std::string& text) {
    size_t at = 0;
    while (at < text.size()) {
        const size_t length = utf8_length(text, at);
        if (!length) return false;
        at += length;
    }
    return true;
}

std::string as_utf8(const std::string& text) {
    std::string out;
    for (size_t at = 0; at < text.size();) {
        const size_t length = utf8_length(text, at);
        const u8 code = u8(text[at]);
        if (length)
            out.append(text, at, length);
        else
            out += {char(0xC0 | code >> 6), char(0x80 | (code & 0x3F))};
        at += length ? length : 1;
    }
    return out;
}

// --- Without accents ---

u32 next_character(const std::string& text, size_t& at) {
    u32 code;
    const size_t length = read_utf8(text, at, code);
    at += length ? length : 1;
    return length ? code : 0;
}

std::string_view plain_spelling(u32 c) {
    static constexpr struct {
        char32_t character;
        std::string_view spelling;
    } SPELLINGS[] = {{U'Æ', "AE"}, {U'æ', "ae"},  {U'Œ', "OE"}, {U'œ', "oe"}, {U'Ĳ', "IJ"}, {U'ĳ', "ij"},
                     {U'Þ', "Th"}, {U'þ', "th"},  {U'ß', "ss"}, {U'‘', "'"},  {U'’', "'"},  {U'‚', "'"},
                     {U'“', "\""}, {U'”', "\""},  {U'„', "\""}, {U'«', "\""}, {U'»', "\""}, {U'–', "-"},
                     {U'—', "-"},  {U'…', "..."}, {U'¡', ""},   {U'¿', ""}};
    static constexpr std::string_view LETTERS = // from U+00C0 to U+017F
        "AAAAAAACEEEEIIIIDNOOOOOxOUUUUYTsaaaaaaaceeeeiiiidnooooo/ouuuuyty"
        "AaAaAaCcCcCcCcDdDdEeEeEeEeEeGgGgGgGgHhHhIiIiIiIiIiIiJjKkkLlLlLlL"
        "lLlNnNnNnnNnOoOoOoOoRrRrRrSsSsSsSsTtTtTtUuUuUuUuUuUuWwYyYZzZzZzs";
    for (const auto& row : SPELLINGS)
        if (row.character == c) return row.spelling;
    return c - 0xC0 < LETTERS.size() ? LETTERS.substr(c - 0xC0, 1) : " ";
}

std::string as_ascii(const std::string& text) {
    const std::string utf8 = as_utf8(text);
    std::string out;
    for (size_t at = 0; at < utf8.size();) {
        const u32 c = next_character(utf8, at);
        const std::string_view plain = c < 0x80 ? "" : plain_spelling(c);
        if (c < 0x80)
            out += char(c);
        else
            out += plain == " " ? "?" : plain;
    }
    return out;
}
