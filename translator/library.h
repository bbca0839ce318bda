// Libraries of translated code that the runtime loads while the guest runs (runtime/include/overlay_library.h).
#pragma once

#include "translator/tables.h"

// The headers that their C is compiled with; ends with nulls. The build writes them.
struct LibraryHeader {
    const char *path, *text;
};
extern const LibraryHeader LIBRARY_HEADERS[];

struct LibrarySource {
    std::string code;     // all of it, in C
    std::string manifest; // runtime/overlay/manifest.h
};
LibrarySource write_library(const Image& image, const std::vector<const Routine*>& routines);

// A whole BIOS image, for runtime/overlay/bios_module.h. The last file has the tables.
std::vector<SourceFile> write_bios_library(const Image& image, const std::vector<Routine>& routines);
// Makes that library; returns the exit code. Tells on standard output of each step as it begins: "dump:", "emit:", "compile:",
// "self-check:", and "PSX_BIOS_MODULE_PUBLISHED path" in the end.
int compile_bios(const Image& image, const std::string& library, u32 jobs);

// Makes libraries of what a capture file and its history hold, into a folder: functions that were run, and those that they
// call, but none that a library there has already. Tells on standard output of each library as it comes, and in the end how
// many there were:
//     PSX_SHARD_PUBLISHED path
//     PSX_SHARD_RESULT ok=3 failed=0 skipped=41
// Returns the exit code.
int compile_captures(const std::string& captures, const std::string& folder, const std::string& compiler, u32 jobs);
