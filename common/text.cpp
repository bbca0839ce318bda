#include "common/text.h"
#include <bit>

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
