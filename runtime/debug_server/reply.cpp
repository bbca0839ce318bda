#include "runtime/debug_server/reply.h"

#include "common/json.h"

#include <cstdarg>
#include <cstring>

const char* const REGISTER_NAMES[32] = {"zero", "at", "v0", "v1", "a0", "a1", "a2", "a3", "t0", "t1", "t2",
                                        "t3",   "t4", "t5", "t6", "t7", "s0", "s1", "s2", "s3", "s4", "s5",
                                        "s6",   "s7", "t8", "t9", "k0", "k1", "gp", "sp", "fp", "ra"};

void DebugReply::append(const char* format, ...) {
    char piece[128];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(piece, sizeof piece, format, arguments);
    va_end(arguments);
    text_ += piece;
}

void DebugReply::begin_member(const char* key) {
    const char last = text_.back();
    if (last != '{' && last != '[') text_ += ',';
    if (key) append("\"%s\":", key);
}

DebugReply& DebugReply::number(const char* key, i64 value) {
    begin_member(key);
    append("%lld", (long long)value);
    return *this;
}

DebugReply& DebugReply::real(const char* key, double value, int decimals) {
    begin_member(key);
    append("%.*f", decimals, value);
    return *this;
}

DebugReply& DebugReply::hex(const char* key, u32 value, int digits) {
    begin_member(key);
    append("\"0x%0*X\"", digits, value);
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
    std::string escaped(6 * strlen(value) + 1, 0);
    json_escape_string(escaped.data(), escaped.size(), value);
    text_ += '"';
    text_ += escaped.c_str();
    text_ += '"';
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
    set_ok(true);
}

void DebugReply::begin_plain() { text_ = open_ = "{"; }

void DebugReply::set_ok(bool ok) {
    text_.clear();
    open_.assign(1, '{');
    append("{\"id\":%d,\"ok\":%s", id_, ok ? "true" : "false");
}

void DebugReply::fail(const char* message) {
    set_ok(false);
    text("error", message);
}

std::string& DebugReply::finish() {
    while (!open_.empty()) close();
    text_ += '\n';
    return text_;
}
