#include "platform/environment.h"

#include "common/log.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <set>
#include <string>

// Warns only once about each variable, because some are read again and again.
static void warn_once(const char* name, double value) {
    static std::mutex s_lock;
    static std::set<std::string> s_told;
    const std::lock_guard guard(s_lock);
    if (s_told.insert(name).second) log_warn("%s=%s is invalid; using %g", name, env_text(name), value);
}

static bool is_number(const char* text, const char* end) { return end != text && !end[strspn(end, " ")]; }

int env_number(const char* name, int usual, int low, int high) {
    const char* text = env_text(name);
    if (!*text) return usual;
    char* end;
    const bool is_hexadecimal = !strncmp(text, "0x", 2);
    const long written = std::strtol(text, &end, is_hexadecimal ? 16 : 10);
    const int number = int(std::clamp<long>(written, low, high));
    if (number != written || !is_number(text, end)) warn_once(name, number);
    return number;
}

std::vector<u32> env_addresses(const char* name) {
    constexpr char BETWEEN[] = " \t\r\n,;:-";
    std::vector<u32> addresses;
    for (const char* at = env_text(name); *(at += strspn(at, BETWEEN));) {
        char* end;
        const unsigned long address = std::strtoul(at, &end, 16);
        const char* next = at + strcspn(at, BETWEEN);
        if (end == next && address <= UINT_MAX)
            addresses.push_back(u32(address));
        else
            log_warn("%s: %.*s isn't an address such as 80012340", name, int(next - at), at);
        at = next;
    }
    return addresses;
}

u32 env_address(const char* name, u32 usual) {
    const std::vector<u32> addresses = env_addresses(name);
    return addresses.empty() ? usual : addresses[0];
}

double env_real(const char* name, double usual) {
    const char* text = env_text(name);
    if (!*text) return usual;
    char* end;
    const double number = std::strtod(text, &end);
    if (!is_number(text, end)) warn_once(name, number);
    return number;
}
