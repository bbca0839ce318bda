// How the families of a session layer answer while none is attached. Which arguments an operation takes is that
// layer's to say; until then it takes any.
#pragma once

#include "common/types.h"

#include <algorithm>
#include <cstring>

// clang-format off
#define NETPLAY_IDLE(name) inline void name(...) {}
#define NETPLAY_ZERO(name) inline int name(...) { return 0; }
#define NETPLAY_FAILS(name) inline int name(...) { return -1; }
#define NETPLAY_NO_TEXT(name) inline const char* name(...) { return ""; }
// clang-format on

inline void netplay_answer(char* to, size_t size, const char* text) {
    if (to && size > 0) *std::copy_n(text, std::min(size - 1, strlen(text)), to) = 0;
}
