// Cue sheets: the text that says which files, tracks and index points make up a disc.
#pragma once

#include "common/types.h"

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

namespace PSXTovelV4 {

struct CueFileRef {
    std::string name; // as written
    std::filesystem::path path;
    bool binary; // raw sectors, not WAVE or MP3
    bool exists; // and isn't empty
};

// Positions and lengths are in frames (75 a second). A negative one marks a damaged line.
struct CueTrack {
    i32 number;
    bool audio;
    size_t file_index;
    i32 index1; // from the start of the file
    i32 index0; // start of the pregap within the file; 0 when there is none
    bool has_index0;
    i32 pregap; // silence before index 1 that no file holds
    i32 postgap;
    i32 sector_size; // 2048, 2336, 2352; 0 when the sheet doesn't say
};

struct CueSheet {
    bool opened = false;
    std::vector<CueFileRef> files;
    std::vector<CueTrack> tracks;

    bool usable() const; // every file is there and holds sectors
    bool has_non_binary_file() const;
    size_t data_file_index() const; // the file with the first data track
};

// Never fails: lines that make no sense are skipped, and an unreadable file gives a sheet that isn't opened.
CueSheet parse_cue_sheet(const std::filesystem::path& cue);

// Resolves a file name in a sheet that is in `folder`. Either slash separates folders; upper and lower case are equal.
std::filesystem::path resolve_cue_relative_file(const std::filesystem::path& folder, const std::string& name);

// The first entry of the folder that `wanted` accepts, in the file system's own order; empty: none.
std::filesystem::path find_in_folder(const std::filesystem::path& folder,
                                     const std::function<bool(const std::filesystem::path&)>& wanted);

// `extension` with its dot: ".cue".
bool path_has_extension_ci(const std::filesystem::path& path, const char* extension);

} // namespace PSXTovelV4
