// The answer to one request, which is a JSON object that grows member by member. Members of an array have no key: pass null.
#pragma once

#include "common/text.h"
#include "common/types.h"
#include <initializer_list>
#include <string>

extern const char* const REGISTER_NAMES[32];

class DebugReply {
public:
    // --- For commands ---
    DebugReply& number(const char* key, i64 value);
    DebugReply& real(const char* key, double value, int decimals);
    DebugReply& hex(const char* key, u32 value, int digits = 8); // writes text such as "0x0000ABCD"
    DebugReply& flag(const char* key, bool value);
    DebugReply& registers(const char* key, const u32 (&gpr)[32]); // uses the names of the registers as keys
    DebugReply& text(const char* key, const char* value);
    DebugReply& bytes(const char* key, const u8* data, size_t count) { // writes text such as "00ff..."
        return bytes(key, count, [data](size_t i) { return data[i]; });
    }
    template <typename ByteAt> DebugReply& bytes(const char* key, size_t count, ByteAt byte_at);
    DebugReply& members(const char* text); // members that are already JSON text, without braces
    template <typename... T> DebugReply& numbers(const char* key, T... values) { // writes an array such as [1,2,3]
        array(key);
        (number(nullptr, i64(values)), ...);
        return close();
    }

    DebugReply& object(const char* key = nullptr) { return open(key, '{'); }
    DebugReply& array(const char* key = nullptr) { return open(key, '['); }
    DebugReply& close(); // closes the innermost object or array

    // Adds members that are always 0 here, because clients may expect them.
    DebugReply& zeros(std::initializer_list<const char*> keys) {
        for (const char* key : keys) number(key, 0);
        return *this;
    }

    void fail(const char* message); // replaces everything written so far with an error message
    void discard();                 // removes everything, so that no answer is sent
    // Sets whether the command has succeeded. Only needed by commands that report more than a message when they fail. Call this
    // before adding any member.
    void set_ok(bool ok);
    // Returns whether the answer has reached its largest size. Lists have to stop then.
    bool is_full() const { return is_answer_ && text_.size() >= MOST_BYTES; }

    // --- For the server ---
    void begin(int id);
    void begin_plain(); // begins an object for a file; it has no size limit
    std::string& finish();

private:
    enum : size_t { MOST_BYTES = 12 << 20 };

    DebugReply& open(const char* key, char bracket);
    void begin_member(const char* key);
    void add_quoted(const char* text);

    int id_ = 0;
    bool is_answer_ = false;
    std::string text_;
    std::string open_; // brackets that aren't closed yet
};

template <typename ByteAt> DebugReply& DebugReply::bytes(const char* key, size_t count, ByteAt byte_at) {
    begin_member(key);
    text_ += '"';
    for (size_t i = 0; i < count; i++) {
        const u8 byte = byte_at(i);
        text_ += hex_text({&byte, 1});
    }
    text_ += '"';
    return *this;
}
