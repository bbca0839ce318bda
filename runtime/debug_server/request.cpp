#include "runtime/debug_server/request.h"

#include <cstdlib>

bool DebugRequest::word(const char* key, u32* out) const {
    char digits[32], *end;
    if (!json_get_str(line, key, digits, sizeof digits)) return false;
    const unsigned long long value = strtoull(digits, &end, 16);
    if (end == digits || *end || value > ~0u) return false;
    *out = u32(value);
    return true;
}

u64 DebugRequest::big_number(const char* key, u64 fallback) const {
    char digits[32];
    return text(key, digits, sizeof digits) ? strtoull(digits, nullptr, 0) : fallback;
}
