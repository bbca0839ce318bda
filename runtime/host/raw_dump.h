// Raw dumps: images whose sectors have their 96 subchannel bytes behind them, so that no game starts from them. A script
// beside the program, tools/prepare_disc.py, makes disc images of them.
#pragma once

#include <filesystem>
#include <string>

bool has_size_of_dump(const std::filesystem::path& disc);
bool dump_converter_is_there();
// Returns what went wrong.
std::string convert_dump(const char* dump, std::filesystem::path& made);
// What was made of it earlier. Empty: nothing, or the dump was changed since.
std::filesystem::path converted_dump(const std::filesystem::path& dump);
