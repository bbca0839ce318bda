// Writes all C sources of an image: its functions in numbered files, and the tables by which the dispatcher finds them.
#pragma once

#include "runtime/include/dispatch_tables.h"
#include "translator/discover.h"

struct SourceFile {
    std::string name, text;
};

struct Naming {
    std::string name; // name of the image, and prefix of file and function names
    u32 files = 1;    // number of files that functions are spread over, by their addresses
    // Set for a BIOS that becomes a library. The program that loads the library has the dispatcher.
    bool in_library = false;
};

// Lines that every source has before its code.
extern const char SOURCE_HEAD[];

// Returns the guest code that a function was made from. hash_of() returns the CRC-32 of such ranges in the image.
std::vector<PsxCodeRange> ranges_of(const Routine& routine);
u32 hash_of(const Image& image, const PsxCodeRange* ranges, u32 count);

std::vector<SourceFile> write_sources(const Image& image, const std::vector<Routine>& routines, const Naming& naming);
