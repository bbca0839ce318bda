// Libraries of translated code that the runtime loads while the guest runs (runtime/include/overlay_library.h).
#pragma once

#include "translator/tables.h"

// The headers that a library's C code is compiled with. The build writes this list, which ends with null pointers.
struct LibraryHeader {
    const char *path, *text;
};
extern const LibraryHeader LIBRARY_HEADERS[];

struct LibrarySource {
    std::string code;     // the whole library in C
    std::string manifest; // see runtime/overlay/manifest.h
};
LibrarySource write_library(const Image& image, const std::vector<const Routine*>& routines);

// Writes a library for a whole BIOS image (runtime/overlay/bios_module.h). The last file contains the tables.
std::vector<SourceFile> write_bios_library(const Image& image, const std::vector<Routine>& routines);
// Compiles that library and returns the exit code. Prints each step to standard output as it begins: "dump:", "emit:",
// "compile:", "self-check:", and finally "PSX_BIOS_MODULE_PUBLISHED path".
int compile_bios(const Image& image, const std::string& library, u32 jobs);

// Compiles the functions in a capture file and its history into libraries in `folder`: those that ran and those that they call,
// but none that a library there already has. Prints each library to standard output as soon as it is finished, and the totals
// at the end:
//     PSX_SHARD_PUBLISHED path
//     PSX_SHARD_RESULT ok=3 failed=0 skipped=41
// Returns the exit code.
int compile_captures(const std::string& captures, const std::string& folder, const std::string& compiler, u32 jobs);
