// Names that belong to playing over the net and that nothing in this program calls. Session layers and what is made around them
// are written against them, so each is there and answers as without a session. Which arguments it takes is that layer's to say;
// until then it takes any. A layer that needs another answer gives its name one.
#pragma once

#include "runtime/netplay/layer.h"

// clang-format off
#define NETPLAY_IDLE(name) inline void name(...) {}
#define NETPLAY_ZERO(name) inline int name(...) { return 0; }
#define NETPLAY_FAILS(name) inline int name(...) { return -1; }
#define NETPLAY_NO_TEXT(name) inline const char* name(...) { return ""; }
// clang-format on
