// Guesses which accesses go to the scratchpad, from where their addresses come. Code is written for what is guessed: a load
// from there takes less time than one from RAM. A wrong guess costs speed only.
#pragma once

#include "translator/discover.h"

#include <set>

// The addresses of the loads and stores.
std::set<u32> find_scratchpad_accesses(const Image& image, const Routine& routine);
