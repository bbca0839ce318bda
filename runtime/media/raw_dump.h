// Raw dumps: images with 96 subchannel bytes after each sector, from which no game starts. A script beside the program,
// tools/prepare_disc.py, converts them into disc images.
#pragma once

#include <filesystem>
#include <string>

bool has_size_of_dump(const std::filesystem::path& disc);
bool dump_converter_exists();
// Returns an error message, or "" on success.
std::string convert_dump(const char* dump, std::filesystem::path& made);
// Returns the disc image that was made of the dump earlier. Empty: none, or the dump has changed since.
std::filesystem::path converted_dump(const std::filesystem::path& dump);
