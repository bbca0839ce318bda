// Strings in the launcher's C records: fixed-size fields that are always terminated, and pointers that may be null.
#pragma once

#include "common/text.h"

#include <cstring>

inline bool has_text(const char* text) { return text && *text; }
inline const char* text_or(const char* text, const char* otherwise) { return has_text(text) ? text : otherwise; }

inline bool same_text_any_case(const char* a, const char* b) { return same_in_any_case(text_or(a, ""), text_or(b, "")); }

// Copies a text to a field. If the text is too long, it is cut to fit, but never within a UTF-8 sequence.
void copy_text(char* field, size_t size, const char* text);
template <size_t N> void copy_text(char (&field)[N], const char* text) { copy_text(field, N, text); }
