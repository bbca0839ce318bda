// Makes a disc from a folder. An optional "disc.layout" in the folder describes what files alone can't.
#pragma once

#include "tools/make_disc/disc.h"

extern const char* const LAYOUT_FILE;
extern const char* const LAYOUT_HELP; // explains how to write a layout

// Throws std::runtime_error with a message for the user. `warnings` receives messages about things that are odd, but possible.
Disc pack_folder(const std::filesystem::path& folder, std::vector<std::string>& warnings);
