// What a command gets: the machine between two blocks of guest code, and the fields of the request.
#pragma once

#include "common/json.h"
#include "runtime/include/cpu_state.h"

#include <algorithm>

struct DebugRequest {
    const char* line; // JSON
    CPUState* cpu;
    u32 pc; // where the guest continues

    int number(const char* key, int fallback) const { return json_get_int(line, key, fallback); }
    int number(const char* key, int fallback, int lowest, int highest) const {
        return std::clamp(number(key, fallback), lowest, highest);
    }
    // For sequence numbers and cycles, which may also be given as text.
    u64 big_number(const char* key, u64 fallback) const;
    // A switch: -1 without the key, else 0 or 1.
    int flag(const char* key) const {
        const int value = json_get_flag(line, key, -1);
        return value < 0 ? -1 : value != 0;
    }
    // Guest addresses and values: hexadecimal text with or without 0x, or a bare decimal number.
    bool word(const char* key, u32* out) const;
    bool text(const char* key, char* out, size_t size) const { return json_get_str(line, key, out, size); }
};
