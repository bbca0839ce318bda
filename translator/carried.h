// Finds the instructions that pass words on unchanged: loads whose word is later stored or passed to a function, the moves in
// between, and those stores. Precise geometry follows vertices through these instructions, so other loads, moves and
// stores of the processor's registers don't have to report to it.
#pragma once

#include "translator/discover.h"

#include <set>

// Returns the addresses of these instructions in a routine.
std::set<u32> find_carried_words(const Image& image, const Routine& routine);
