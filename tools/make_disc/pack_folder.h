// Makes a disc from a folder. Its optional "disc.layout" describes what files alone can't.
#pragma once

#include "tools/make_disc/disc.h"

extern const char* const LAYOUT_FILE;
extern const char* const LAYOUT_HELP; // how to write one

// Throws std::runtime_error with a message for the user. Things that are odd, yet possible, become warnings.
Disc pack_folder(const std::filesystem::path& folder, std::vector<std::string>& warnings);
