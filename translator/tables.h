// The C sources as a whole: functions in numbered files, and the tables that lead the dispatcher to them.
#pragma once

#include "translator/discover.h"

struct SourceFile {
    std::string name, text;
};

struct Naming {
    std::string name; // of the image: names of files and functions begin with it
    u32 files = 1;    // that functions are spread over, by their addresses
};

std::vector<SourceFile> write_sources(const Image& image, const std::vector<Routine>& routines,
                                      const Naming& naming);
