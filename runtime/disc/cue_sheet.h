// Reads cue sheets. A cue sheet is a text file that says which files, tracks and index points make up a disc.
#pragma once

#include "common/types.h"

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

namespace PSXTovelV4 {

struct CueFileRef {
    std::string name; // name of the file, as written in the sheet
    std::filesystem::path path;
    bool binary; // the file consists of sectors, and isn't WAVE or MP3
    bool exists; // the file exists and isn't empty
};

// Positions and lengths are in frames (75 a second). A negative one marks a damaged line.
struct CueTrack {
    i32 number;
    bool audio;
    size_t file_index;
    i32 index1; // position of INDEX 01 in the file
    i32 index0; // start of the pregap within the file; 0 when there is none
    bool has_index0;
    i32 pregap; // length of the silence before INDEX 01 that is in no file
    i32 postgap;
    i32 sector_size; // 2048, 2336 or 2352; 0 if the sheet doesn't say
};

struct CueSheet {
    bool opened = false;
    std::vector<CueFileRef> files;
    std::vector<CueTrack> tracks;

    bool usable() const; // true if every file exists and contains sectors
    bool has_non_binary_file() const;
    size_t data_file_index() const; // index of the file with the first data track; 0 if there is none
};

// Reads a cue sheet. This never fails: lines that make no sense are skipped, and if the file is unreadable, `opened` is false.
CueSheet parse_cue_sheet(const std::filesystem::path& cue);

// Returns the path of a file that is named in a sheet in `folder`. Folders may be separated by either kind of slash, and upper
// and lower case are treated alike.
std::filesystem::path resolve_cue_relative_file(const std::filesystem::path& folder, const std::string& name);

// Returns the first entry of the folder for which `wanted` returns true, in the file system's own order. Returns an empty path
// if there is none.
std::filesystem::path find_in_folder(const std::filesystem::path& folder,
                                     const std::function<bool(const std::filesystem::path&)>& wanted);

// Returns whether the path has this extension, ignoring upper and lower case. `extension` includes the dot, as in ".cue".
bool path_has_extension_ci(const std::filesystem::path& path, const char* extension);

} // namespace PSXTovelV4
