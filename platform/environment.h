// Reads environment variables. docs/environment.md lists all variables that the program uses. An empty variable counts as not
// set, except where env_is_set is called.
#pragma once

#include "common/types.h"

#include <climits>
#include <cstdlib>
#include <vector>

// Returns the variable's text, or "" if it isn't set. Never returns null.
inline const char* env_text(const char* name) {
    const char* text = std::getenv(name);
    return text ? text : "";
}

// Most switches are on with any value but 0, and `usual` if they aren't set. A few are only on with 1; they use env_is_1.
inline bool env_on(const char* name, bool usual = false) {
    const char first = *env_text(name);
    return first ? first != '0' : usual;
}
inline bool env_is_1(const char* name) { return *env_text(name) == '1'; }

// Returns the variable's number, decimal or with 0x, clamped to the limits. Returns `usual` if the variable isn't set. Text
// that isn't a number counts as 0. If the result differs from what was written, a warning is logged.
int env_number(const char* name, int usual, int low = INT_MIN, int high = INT_MAX);
double env_real(const char* name, double usual);

// Returns the guest addresses that the variable lists: hexadecimal, with or without 0x, separated by commas, dashes or blanks.
// Anything else is ignored with a warning.
std::vector<u32> env_addresses(const char* name);
u32 env_address(const char* name, u32 usual); // returns the first address, or `usual` if there is none

// Returns true if the variable is set, even if it is empty.
inline bool env_is_set(const char* name) { return std::getenv(name) != nullptr; }
