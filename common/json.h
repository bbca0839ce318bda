// Writes JSON text for reports and debug replies, and reads the fields of one-line debug requests. Unless noted otherwise,
// writing allocates no memory, so that crash handlers can do it.
#pragma once

#include "common/types.h"

#include <string>

// Writes `text` as the inside of a JSON string, and always ends it with a NUL. Stops before the first character or escape that
// doesn't fit. If `text` is null, writes an empty text.
void json_escape_string(char* out, size_t capacity, const char* text);
// Returns `text` as a JSON string with its quotes. Allocates memory, so crash handlers must not call this.
std::string json_string(const std::string& text);

// Appends pieces of JSON to the caller's buffer, whose text always ends with a NUL. A piece that doesn't fit is left out
// completely and sets truncated().
class JsonText {
public:
    JsonText(char* buffer, size_t capacity);

    void format(const char* format, ...) __attribute__((format(printf, 2, 3)));
    void raw(const char* text);                // appends the text as it is
    void string(const char* text);             // appends the text in quotes, with escapes
    void hex(const void* bytes, size_t count); // appends two lower-case digits per byte, in quotes

    const char* text() const { return buffer_; }
    size_t length() const { return length_; }
    bool truncated() const { return truncated_; }
    void rewind(size_t length); // removes everything after the first `length` characters

private:
    char* claim(size_t count);

    char* buffer_;
    size_t capacity_;
    size_t length_ = 0;
    bool truncated_ = false;
};

// These functions aren't a JSON parser. They find a field by searching the request for the first "key" in quotes.

// Returns the number after the key, clamped to 32 bits. It may be decimal, hexadecimal (0x) or octal (0), and may be in quotes.
// Returns `fallback` for anything else.
int json_get_int(const char* request, const char* key, int fallback);

// Like json_get_int, but also accepts the words true and false without quotes, as 1 and 0.
int json_get_flag(const char* request, const char* key, int fallback);

// Copies the text after the key to `out`, cut off if it doesn't fit, and returns `out`. Returns null if the key is missing. A
// decimal number without quotes is returned as hexadecimal text ("0x...").
char* json_get_str(const char* request, const char* key, char* out, size_t capacity);
