#include "common/toml_text.h"

#include "common/types.h"

#include <bit>
#include <sstream>
#include <stdexcept>

bool is_utf8(const std::string& text) {
    static const u32 lowest[] = {0, 0, 0x80, 0x800, 0x10000}; // by the length of the sequence
    for (size_t at = 0; at < text.size();) {
        const u8 first = u8(text[at++]);
        if (first < 0x80) continue;
        const int length = std::countl_one(first);
        if (length < 2 || length > 4) return false;
        u32 code = first & (0x7F >> length);
        for (int i = 1; i < length; i++, at++) {
            if (at == text.size() || (text[at] & 0xC0) != 0x80) return false;
            code = code << 6 | (text[at] & 0x3F);
        }
        if (code < lowest[length] || code > 0x10FFFF || (code >= 0xD800 && code < 0xE000)) return false;
    }
    return true;
}

// Brackets within brackets, and names with dots: toml11 calls itself for each.
static bool is_deep(const std::string& text) {
    enum { MOST_BRACKETS = 100, MOST_DOTS = 1000 };
    int brackets = 0, dots = 0; // open ones; in this line
    for (const char c : text) {
        if (c == '[' || c == '{') brackets++;
        if ((c == ']' || c == '}') && brackets) brackets--;
        dots = c == '\n' ? 0 : dots + (c == '.');
        if (brackets > MOST_BRACKETS || dots > MOST_DOTS) return true;
    }
    return false;
}

toml::value parse_toml(const std::string& text, const std::string& name) {
    if (!is_utf8(text)) throw std::runtime_error(name + " isn't UTF-8 text");
    if (is_deep(text)) throw std::runtime_error(name + " has too many levels");
    std::istringstream stream(text);
    return toml::parse(stream, name);
}
