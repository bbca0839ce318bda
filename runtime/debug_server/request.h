// What a debug command gets: the machine between two blocks of guest code, and the fields of the request.
#pragma once

#include "common/json.h"
#include "runtime/include/cpu_state.h"

#include <algorithm>

struct DebugRequest {
    const char* line; // the request as JSON text
    CPUState* cpu;
    u32 pc; // address at which the guest continues

    int number(const char* key, int fallback) const { return json_get_int(line, key, fallback); }
    int number(const char* key, int fallback, int lowest, int highest) const {
        return std::clamp(number(key, fallback), lowest, highest);
    }
    // Returns a sequence number or a number of cycles. The request may also contain it as text.
    u64 big_number(const char* key, u64 fallback) const;
    // Returns a switch as 0 or 1, or -1 if the request doesn't have the key.
    int flag(const char* key) const {
        const int value = json_get_flag(line, key, -1);
        return value < 0 ? -1 : value != 0;
    }
    // Reads a guest address or value: hexadecimal text with or without 0x, or a bare decimal number. Returns false and leaves
    // `out` unchanged if there is none.
    bool word(const char* key, u32* out) const;
    bool text(const char* key, char* out, size_t size) const { return json_get_str(line, key, out, size); }
};
