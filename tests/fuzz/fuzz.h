// Fuzz targets: one program that lets libFuzzer damage untrusted input. In build/asan:
//
//   bin/fuzz --seeds FOLDER               writes good inputs for each target, made by our own writers
//   FUZZ=cue bin/fuzz FOLDER/cue ...      tries one target; libFuzzer's options follow
//   FUZZ=cue bin/fuzz FILE                the same input once more
//
// ctest does this for every target. To add one, add its row in one of the files, and its name in tests/CMakeLists.txt.
#pragma once

#include "common/types.h"

#include <span>
#include <string>
#include <vector>

struct FuzzTarget {
    const char* name;
    std::vector<std::string> (*seeds)();
    void (*take)(std::span<const u8> input);
};
using FuzzTargets = std::span<const FuzzTarget>;

extern const FuzzTargets DISC_TARGETS, FILE_TARGETS, MACHINE_TARGETS, MOD_TARGETS;

inline std::string as_string(std::span<const u8> input) { return {input.begin(), input.end()}; }
