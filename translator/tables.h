// The C sources as a whole: functions in numbered files, and the tables that lead the dispatcher to them.
#pragma once

#include "runtime/include/dispatch_tables.h"
#include "translator/discover.h"

struct SourceFile {
    std::string name, text;
};

struct Naming {
    std::string name;        // of the image: the prefix of file and function names
    u32 files = 1;           // number of files that functions are spread over, by their addresses
    bool in_library = false; // for a BIOS: the program that loads the library has the dispatcher
};

// What every source begins with.
extern const char SOURCE_HEAD[];

// The guest code that a function was made from, and a CRC-32 over such ranges in the image.
std::vector<PsxCodeRange> ranges_of(const Routine& routine);
u32 hash_of(const Image& image, const PsxCodeRange* ranges, u32 count);

std::vector<SourceFile> write_sources(const Image& image, const std::vector<Routine>& routines, const Naming& naming);
