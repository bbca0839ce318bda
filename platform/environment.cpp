#include "platform/environment.h"

#include "common/log.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <set>
#include <string>

// Once for each variable: some are read again and again.
static void tell(const char* name, double value) {
    static std::mutex s_lock;
    static std::set<std::string> s_told;
    const std::lock_guard guard(s_lock);
    if (s_told.insert(name).second) log_warn("%s=%s counts as %g", name, env_text(name), value);
}

static bool is_number(const char* text, const char* end) { return end != text && !end[strspn(end, " ")]; }

int env_number(const char* name, int usual, int low, int high) {
    const char* text = env_text(name);
    if (!*text) return usual;
    char* end;
    const long written = std::strtol(text, &end, 10);
    const int number = int(std::clamp<long>(written, low, high));
    if (number != written || !is_number(text, end)) tell(name, number);
    return number;
}

double env_real(const char* name, double usual) {
    const char* text = env_text(name);
    if (!*text) return usual;
    char* end;
    const double number = std::strtod(text, &end);
    if (!is_number(text, end)) tell(name, number);
    return number;
}
