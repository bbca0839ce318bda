// Text functions that don't depend on the player's language. Only ASCII letters change their case, so UTF-8 stays intact.
#pragma once

#include "common/sha256.h"
#include "common/types.h"
#include <algorithm>
#include <span>
#include <string>
#include <string_view>

inline char lowered(char c) { return c >= 'A' && c <= 'Z' ? char(c + ('a' - 'A')) : c; }
inline char uppered(char c) { return c >= 'a' && c <= 'z' ? char(c - ('a' - 'A')) : c; }

inline std::string lowered(std::string text) {
    for (char& c : text) c = lowered(c);
    return text;
}
inline std::string uppered(std::string text) {
    for (char& c : text) c = uppered(c);
    return text;
}
inline bool same_in_any_case(std::string_view a, std::string_view b) {
    return std::equal(a.begin(), a.end(), b.begin(), b.end(), [](char x, char y) { return lowered(x) == lowered(y); });
}

// Returns the text without the white space around it.
inline std::string_view trimmed_view(std::string_view text) {
    constexpr std::string_view BLANKS = " \t\r\n\v\f";
    const size_t first = std::min(text.find_first_not_of(BLANKS), text.size());
    return text.substr(first, text.find_last_not_of(BLANKS) + 1 - first);
}
inline std::string trimmed(std::string_view text) { return std::string(trimmed_view(text)); }

// Returns the bytes as text, with two lower-case hexadecimal digits for each byte.
inline std::string hex_text(std::span<const u8> bytes) {
    constexpr char DIGITS[] = "0123456789abcdef";
    std::string text;
    text.reserve(2 * bytes.size());
    for (const u8 byte : bytes) text += {DIGITS[byte >> 4], DIGITS[byte & 15]};
    return text;
}
inline std::string sha256_text(std::span<const u8> bytes) {
    u8 digest[32];
    psx_sha256_compute(bytes.data(), bytes.size(), digest);
    return hex_text(digest);
}
inline std::string sha256_text(std::string_view text) {
    return sha256_text(std::span(reinterpret_cast<const u8*>(text.data()), text.size()));
}

// Returns true if the text is valid UTF-8, which TOML files require.
bool is_utf8(const std::string& text);
// Converts a name from another system, which may be in Latin-1. Valid UTF-8 stays as it is.
std::string as_utf8(const std::string& text);

// --- For fonts without accents ---
// Returns the next character of a UTF-8 text, or 0 for an invalid byte.
u32 next_character(const std::string& text, size_t& at);
// Returns a character from U+0080 on in ASCII, such as "e" for "é". Returns " " for characters without such a spelling.
std::string_view plain_spelling(u32 character);
// Returns a text in ASCII, with "?" for characters without such a spelling.
std::string as_ascii(const std::string& text);
