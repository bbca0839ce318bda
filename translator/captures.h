// Reads the file in which the runtime captures guest code that it had to interpret (runtime/overlay/capture.h).
#pragma once

#include "translator/image.h"

// Adds one image for each captured range of memory, with the addresses where it was entered and the instructions that ran.
bool read_captures(const std::string& path, std::vector<Image>& images, std::string& error);
