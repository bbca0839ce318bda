// Variables of the environment; docs/environment.md lists all that the program reads. An empty one counts as not set.
#pragma once

#include <algorithm>
#include <cstdlib>

// The variable's text: never null, and "" when it isn't set.
inline const char* env_text(const char* name) {
    const char* text = std::getenv(name);
    return text ? text : "";
}

// Two rules for switches, and each variable keeps its own: most are on with anything but 0, some only with 1.
inline bool env_on(const char* name, bool usual = false) {
    const char first = *env_text(name);
    return first ? first != '0' : usual;
}
inline bool env_is_1(const char* name) { return *env_text(name) == '1'; }

// A decimal number, brought into its limits.
inline int env_number(const char* name, int usual, int low, int high) {
    const char* text = env_text(name);
    return *text ? std::clamp(std::atoi(text), low, high) : usual;
}
