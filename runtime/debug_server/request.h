// What a command is given: the machine as it stands between two blocks, and the fields of the request.
#pragma once

#include "common/json.h"
#include "runtime/include/cpu_state.h"

#include <algorithm>

struct DebugRequest {
    const char* line; // JSON
    CPUState* cpu;
    u32 pc; // where the guest goes on

    int number(const char* key, int fallback) const { return json_get_int(line, key, fallback); }
    int number(const char* key, int fallback, int lowest, int highest) const {
        return std::clamp(number(key, fallback), lowest, highest);
    }
    // Numbers of a sequence and cycles, also as text.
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
