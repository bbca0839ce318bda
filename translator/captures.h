// The file in which the runtime writes down guest code that it had to interpret (runtime/overlay/capture.h).
#pragma once

#include "translator/image.h"

// One image for each stretch of code, with where it was entered and what was run of it.
bool read_captures(const std::string& path, std::vector<Image>& images, std::string& error);
