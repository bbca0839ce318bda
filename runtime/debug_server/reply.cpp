#include "runtime/debug_server/reply.h"

#include "common/json.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <iterator>

const char* const REGISTER_NAMES[32] = {"zero", "at", "v0", "v1", "a0", "a1", "a2", "a3", "t0", "t1", "t2",
                                        "t3",   "t4", "t5", "t6", "t7", "s0", "s1", "s2", "s3", "s4", "s5",
                                        "s6",   "s7", "t8", "t9", "k0", "k1", "gp", "sp", "fp", "ra"};

void DebugReply::add_quoted(const char* value) {
    text_ += '"';
    if (strpbrk(value, "\"\\") || std::any_of(value, value + strlen(value), [](char c) { return u8(c) < ' '; })) {
        std::string escaped(6 * strlen(value) + 1, 0);
        json_escape_string(escaped.data(), escaped.size(), value);
        text_ += escaped.c_str();
    } else {
        text_ += value;
    }
    text_ += '"';
}

void DebugReply::begin_member(const char* key) {
    const char last = text_.back();
    if (last != '{' && last != '[') text_ += ',';
    if (!key) return;
    add_quoted(key);
    text_ += ':';
}

DebugReply& DebugReply::number(const char* key, i64 value) {
    char digits[24];
    begin_member(key);
    text_.append(digits, std::to_chars(digits, std::end(digits), value).ptr);
    return *this;
}

DebugReply& DebugReply::real(const char* key, double value, int decimals) {
    char digits[400]; // the largest value has 309 digits before the point
    begin_member(key);
    if (std::isfinite(value))
        text_.append(digits, std::to_chars(digits, std::end(digits), value, std::chars_format::fixed, decimals).ptr);
    else
        text_ += "null";
    return *this;
}

DebugReply& DebugReply::hex(const char* key, u32 value, int digits) {
    static const char DIGITS[] = "0123456789ABCDEF";
    begin_member(key);
    text_ += "\"0x";
    while (digits < 8 && value >> 4 * digits) digits++;
    for (int shift = 4 * digits; shift;) text_ += DIGITS[value >> (shift -= 4) & 15];
    text_ += '"';
    return *this;
}

DebugReply& DebugReply::flag(const char* key, bool value) {
    begin_member(key);
    text_ += value ? "true" : "false";
    return *this;
}

DebugReply& DebugReply::registers(const char* key, const u32 (&gpr)[32]) {
    object(key);
    for (int i = 0; i < 32; i++) hex(REGISTER_NAMES[i], gpr[i]);
    return close();
}

DebugReply& DebugReply::text(const char* key, const char* value) {
    begin_member(key);
    add_quoted(value);
    return *this;
}

DebugReply& DebugReply::members(const char* text) {
    begin_member(nullptr);
    text_ += text;
    return *this;
}

DebugReply& DebugReply::open(const char* key, char bracket) {
    begin_member(key);
    text_ += bracket;
    open_ += bracket;
    return *this;
}

DebugReply& DebugReply::close() {
    text_ += open_.back() == '{' ? '}' : ']';
    open_.pop_back();
    return *this;
}

void DebugReply::begin(int id) {
    id_ = id;
    is_answer_ = true;
    set_ok(true);
}

void DebugReply::begin_plain() { text_ = open_ = "{"; }

void DebugReply::set_ok(bool ok) {
    begin_plain();
    number("id", id_).flag("ok", ok);
}

void DebugReply::fail(const char* message) {
    set_ok(false);
    text("error", message);
}

void DebugReply::discard() {
    text_.clear();
    open_.clear();
}

std::string& DebugReply::finish() {
    if (text_.empty()) return text_;
    while (!open_.empty()) close();
    text_ += '\n';
    return text_;
}
