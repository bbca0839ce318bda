// How the families of a session layer answer while none is attached. Which arguments an operation takes is that
// layer's to say; until then it takes any.
#pragma once

#include "common/types.h"

#include <cstddef>
#include <cstdio>

#define NETPLAY_IDLE(name) inline void name(...) {}
#define NETPLAY_ZERO(name) inline int name(...) { return 0; }
#define NETPLAY_FAILS(name) inline int name(...) { return -1; }
#define NETPLAY_NO_TEXT(name) inline const char* name(...) { return ""; }

inline void netplay_answer(char* to, size_t size, const char* text) {
    if (to && size > 0) snprintf(to, size, "%s", text);
}
template <class... Values> void netplay_answer_zero(Values*... to) { ((to ? void(*to = 0) : void()), ...); }
