// Variables of the environment; docs/environment.md lists all that the program reads. An empty one counts as not set,
// except for the few readers that ask env_is_set.
#pragma once

#include "common/types.h"

#include <climits>
#include <cstdlib>
#include <vector>

// The variable's text: never null, and "" when it isn't set.
inline const char* env_text(const char* name) {
    const char* text = std::getenv(name);
    return text ? text : "";
}

// Two rules for switches: most variables are on with anything but 0, some only with 1.
inline bool env_on(const char* name, bool usual = false) {
    const char first = *env_text(name);
    return first ? first != '0' : usual;
}
inline bool env_is_1(const char* name) { return *env_text(name) == '1'; }

// A number, decimal or with 0x, clamped to the limits; anything else counts as 0. If that differs from what was written, the
// log says so.
int env_number(const char* name, int usual, int low = INT_MIN, int high = INT_MAX);
double env_real(const char* name, double usual);

// Guest addresses in hexadecimal, with or without 0x, separated by commas, dashes or blanks. Anything else is ignored, with a
// warning.
std::vector<u32> env_addresses(const char* name);
u32 env_address(const char* name, u32 usual); // the first address; `usual` if there is none

// True even if the variable is empty.
inline bool env_is_set(const char* name) { return std::getenv(name) != nullptr; }
