// The C sources as a whole: functions in numbered files, and the tables that lead the dispatcher to them.
#pragma once

#include "translator/discover.h"

struct SourceFile {
    std::string name, text;
};

struct Naming {
    std::string name;   // of the image: its files begin with it
    std::string prefix; // of the functions, so that several programs can be linked together
    u32 files = 1;      // that functions are spread over, by their addresses
};

std::vector<SourceFile> write_program_sources(const Image& image, const std::vector<Routine>& routines, const Naming& naming);
std::vector<SourceFile> write_bios_sources(const Image& image, const std::vector<Routine>& routines, const Naming& naming);

// Letters and digits of a name, for C.
std::string identifier(const std::string& name);
