// Raw dumps are images with 96 bytes of subchannel data after each sector. Games can't start from them. A script beside the
// program, tools/prepare_disc.py, converts them into normal disc images.
#pragma once

#include <filesystem>
#include <string>

bool has_size_of_dump(const std::filesystem::path& disc);
bool dump_converter_exists();
// Converts a dump, and stores the path of the new image in `made`. Returns an error message, or "" on success.
std::string convert_dump(const char* dump, std::filesystem::path& made);
// Returns the disc image that was made from this dump earlier. Returns an empty path if there is none, or if the
// dump has changed since then.
std::filesystem::path converted_dump(const std::filesystem::path& dump);
