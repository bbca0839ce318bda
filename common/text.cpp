#include "common/text.h"
#include <bit>

// Returns the length of the UTF-8 sequence at this position, or 0 if it is invalid.
static size_t utf8_length(const std::string& text, size_t at) {
    static const u32 lowest[] = {0, 0, 0x80, 0x800, 0x10000}; // lowest valid code for each length
    const u8 first = u8(text[at]);
    if (first < 0x80) return 1;
    const size_t length = size_t(std::countl_one(first));
    if (length < 2 || length > 4 || length > text.size() - at) return 0;
    u32 code = first & (0x7F >> length);
    for (size_t i = 1; i < length; i++) {
        if ((text[at + i] & 0xC0) != 0x80) return 0;
        code = code << 6 | (text[at + i] & 0x3F);
    }
    return code < lowest[length] || code > 0x10FFFF || (code >= 0xD800 && code < 0xE000) ? 0 : length;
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
