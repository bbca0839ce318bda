// Finds the instructions that only carry words around: loads whose word is stored as it is or handed to a function, the moves
// between, and those stores. Precise geometry follows vertices on this way; all others need not tell it anything.
#pragma once

#include "translator/discover.h"

#include <set>

// Their addresses.
std::set<u32> find_carried_words(const Image& image, const Routine& routine);
