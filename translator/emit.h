// Writes a routine as a C function.
#pragma once

#include "translator/discover.h"

std::string write_function(const Image& image, const Routine& routine, const std::string& name);
