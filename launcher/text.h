// Texts of the launcher's C records: fixed fields that always end, and pointers that may be null.
#pragma once

#include "common/text.h"

#include <cstring>

inline bool has_text(const char* text) { return text && *text; }
inline const char* text_or(const char* text, const char* otherwise) { return has_text(text) ? text : otherwise; }

inline bool same_text_any_case(const char* a, const char* b) { return same_in_any_case(text_or(a, ""), text_or(b, "")); }

// As much as fits, and no part of a letter.
void copy_text(char* field, size_t size, const char* text);
template <size_t N> void copy_text(char (&field)[N], const char* text) { copy_text(field, N, text); }
