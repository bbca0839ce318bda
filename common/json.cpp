#include "common/json.h"
#include <algorithm>
#include <climits>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>

// Escapes one character for a JSON string. Returns its new length, at most 6.
static size_t escaped(char c, char (&out)[8]) {
    if (c == '"' || c == '\\') {
        out[0] = '\\';
        out[1] = c;
        return 2;
    }
    if (static_cast<u8>(c) < 0x20) return snprintf(out, sizeof out, "\\u00%02X", static_cast<unsigned>(c));
    out[0] = c;
    return 1;
}

void json_escape_string(char* out, size_t capacity, const char* text) {
    if (capacity == 0) return;
    size_t length = 0;
    for (; text && *text; ++text) {
        char piece[8];
        const size_t count = escaped(*text, piece);
        if (length + count >= capacity) break;
        memcpy(out + length, piece, count);
        length += count;
    }
    out[length] = 0;
}

std::string json_string(const std::string& text) {
    constexpr size_t LONGEST_ESCAPE = 6;
    std::string json(text.size() * LONGEST_ESCAPE + 2, '"');
    json_escape_string(&json[1], json.size() - 1, text.c_str());
    json.resize(strlen(json.c_str()));
    return json + '"';
}

JsonText::JsonText(char* buffer, size_t capacity) : buffer_(buffer), capacity_(capacity) { buffer_[0] = 0; }

char* JsonText::claim(size_t count) {
    if (count >= capacity_ - length_) {
        truncated_ = true;
        return nullptr;
    }
    char* to = buffer_ + length_;
    length_ += count;
    buffer_[length_] = 0;
    return to;
}

void JsonText::rewind(size_t length) {
    length_ = std::min(length, length_);
    buffer_[length_] = 0;
}

void JsonText::format(const char* format, ...) {
    const size_t room = capacity_ - length_;
    va_list arguments;
    va_start(arguments, format);
    const int count = vsnprintf(buffer_ + length_, room, format, arguments);
    va_end(arguments);
    if (count >= 0 && static_cast<size_t>(count) < room) {
        length_ += count;
    } else {
        buffer_[length_] = 0;
        truncated_ = true;
    }
}

void JsonText::raw(const char* text) {
    const size_t count = strlen(text);
    if (char* to = claim(count)) memcpy(to, text, count);
}

void JsonText::string(const char* text) {
    size_t count = 2;
    char piece[8];
    for (const char* c = text; *c; ++c) count += escaped(*c, piece);
    char* to = claim(count);
    if (!to) return;
    *to++ = '"';
    for (const char* c = text; *c; ++c) {
        const size_t length = escaped(*c, piece);
        memcpy(to, piece, length);
        to += length;
    }
    *to = '"';
}

void JsonText::hex(const void* bytes, size_t count) {
    static const char digits[] = "0123456789abcdef";
    char* to = count < capacity_ / 2 ? claim(2 * count + 2) : nullptr;
    if (!to) {
        truncated_ = true;
        return;
    }
    *to++ = '"';
    for (size_t i = 0; i < count; ++i) {
        const u8 byte = static_cast<const u8*>(bytes)[i];
        *to++ = digits[byte >> 4];
        *to++ = digits[byte & 15];
    }
    *to = '"';
}

// Returns the text after the key and its colon, or null.
static const char* find_value(const char* request, const char* key) {
    char quoted[128];
    snprintf(quoted, sizeof quoted, "\"%s\"", key);
    const char* at = strstr(request, quoted);
    if (!at) return nullptr;
    at += strlen(quoted);
    return at + strspn(at, " \t:");
}

int json_get_int(const char* request, const char* key, int fallback) {
    const char* at = find_value(request, key);
    if (!at) return fallback;
    if (*at == '"') ++at;
    if (*at != '-' && (*at < '0' || *at > '9')) return fallback;
    return static_cast<int>(std::clamp<long long>(strtoll(at, nullptr, 0), INT_MIN, INT_MAX));
}

int json_get_flag(const char* request, const char* key, int fallback) {
    const char* at = find_value(request, key);
    if (at && strncmp(at, "true", 4) == 0) return 1;
    if (at && strncmp(at, "false", 5) == 0) return 0;
    return json_get_int(request, key, fallback);
}

static u32 take_digits(const char*& at) {
    u32 code = 0;
    int length = 0;
    if (sscanf(at, "%4x%n", &code, &length) == 1) at += length;
    return code;
}

static void add_utf8(std::string& text, u32 code) {
    if (code < 0x80) {
        text += char(code);
        return;
    }
    const int more = code < 0x800 ? 1 : code < 0x10000 ? 2 : 3; // bytes after the first
    text += char((0xF80 >> more & 0xFF) | code >> 6 * more);
    for (int i = more - 1; i >= 0; i--) text += char(0x80 | (code >> 6 * i & 0x3F));
}

static void take_letter(const char*& at, std::string& text) {
    if (*at != '\\' || !at[1]) {
        text += *at++;
        return;
    }
    const char kind = at[1];
    at += 2;
    if (kind != 'u') {
        text += kind == 'n' ? '\n' : kind == 't' ? '\t' : kind;
        return;
    }
    u32 code = take_digits(at);
    if (code >> 10 == 0xD800 >> 10 && at[0] == '\\' && at[1] == 'u') { // the low surrogate follows
        at += 2;
        code = 0x10000 + ((code & 0x3FF) << 10 | (take_digits(at) & 0x3FF));
    }
    add_utf8(text, code);
}

char* json_get_str(const char* request, const char* key, char* out, size_t capacity) {
    const char* at = find_value(request, key);
    if (!at || capacity == 0) return nullptr;

    std::string text;
    if (*at == '"') {
        for (at++; *at && *at != '"';) take_letter(at, text);
    } else {
        text.assign(at, strcspn(at, "}, \t"));
        if (!text.empty() && text.find_first_not_of("0123456789") == text.npos) {
            char number[24];
            snprintf(number, sizeof number, "0x%llX", strtoull(text.c_str(), nullptr, 10));
            text = number;
        }
    }
    const size_t length = std::min(text.size(), capacity - 1);
    memcpy(out, text.data(), length);
    out[length] = 0;
    return out;
}
