// Network play functions that nothing in this program calls. Session layers, and the tools around them, are written against
// these names, so each exists and answers as if there were no session. They accept any arguments, because only the layer
// defines those. A layer that defines some of these functions itself must not include the header that contains them.
#pragma once

#include "runtime/netplay/layer.h"

// clang-format off
#define NETPLAY_IDLE(name) inline void name(...) {}
#define NETPLAY_ZERO(name) inline int name(...) { return 0; }
#define NETPLAY_FAILS(name) inline int name(...) { return -1; }
#define NETPLAY_NO_TEXT(name) inline const char* name(...) { return ""; }
// clang-format on
