// JSON text for reports and debug replies, and the fields of one-line debug requests. Writing allocates nothing, so that crash
// handlers can do it.
#pragma once

#include "common/types.h"

#include <string>

// Writes `text` as the inside of a JSON string, always ended by a NUL. Stops where the next character or
// escape wouldn't fit; null gives "".
void json_escape_string(char* out, size_t capacity, const char* text);
// Returns a whole JSON string, with its quotes. Allocates memory, so it isn't for crash handlers.
std::string json_string(const std::string& text);

// Text appended piece by piece to the caller's buffer, NUL-terminated at every moment. A piece that doesn't
// fit is left out whole and sets truncated().
class JsonText {
public:
    JsonText(char* buffer, size_t capacity);

    void format(const char* format, ...) __attribute__((format(printf, 2, 3)));
    void raw(const char* text);                // unchanged
    void string(const char* text);             // quoted and escaped
    void hex(const void* bytes, size_t count); // quoted, two lower-case digits per byte

    const char* text() const { return buffer_; }
    size_t length() const { return length_; }
    bool truncated() const { return truncated_; }
    void rewind(size_t length); // takes back everything after the first `length` characters

private:
    char* claim(size_t count);

    char* buffer_;
    size_t capacity_;
    size_t length_ = 0;
    bool truncated_ = false;
};

// Fields of a request line are found by searching for the first "key" in quotes; this is no JSON parser.

// The number after the key, also in quotes: decimal, 0x hexadecimal or 0 octal, clamped to 32 bits.
// Anything else gives `fallback`.
int json_get_int(const char* request, const char* key, int fallback);

// The same, but the bare words true and false count as 1 and 0. For switches.
int json_get_flag(const char* request, const char* key, int fallback);

// The text after the key, cut to fit `out`;
// a bare decimal number arrives as "0x..." text. Null without the key.
char* json_get_str(const char* request, const char* key, char* out, size_t capacity);
