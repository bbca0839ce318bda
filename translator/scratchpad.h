// Guesses which loads and stores access the scratchpad, by tracing their addresses. The code is written for the guess, because
// a load from the scratchpad takes fewer cycles than one from RAM. A wrong guess only costs speed.
#pragma once

#include "translator/discover.h"

// Fills in each routine's `scratchpad_accesses`. Pointers are followed from function to function as well.
void find_scratchpad_accesses(const Image& image, std::vector<Routine>& routines);
