// Guesses which accesses go to the scratchpad, from where their addresses come. Code is written for what is guessed: a load
// from there takes less time than one from RAM. A wrong guess costs speed only.
#pragma once

#include "translator/discover.h"

// Fills in each routine's `scratchpad_accesses`. Pointers are followed from function to function as well.
void find_scratchpad_accesses(const Image& image, std::vector<Routine>& routines);
