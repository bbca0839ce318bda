// Converts values from and to their form in configuration files.
#pragma once

#include "common/types.h"

#include <exception>
#include <filesystem>
#include <string>

namespace PSXTovelV4 {

// Returns the exception's message. Adds the line if it is known, because many rows may have a key of that name.
std::string fault_with_line(const std::exception& fault);

// Parses a hexadecimal number, with or without 0x. Throws if the text isn't one. `label` names the key in the message.
u32 parse_hex(const std::string& text, const std::string& label);

// Parses an aspect ratio such as "16:9", from 4:3 to 32:9. Returns false, and stores nothing, if the text is invalid.
bool parse_aspect_ratio(const std::string& text, int* width, int* height);

// Returns 1 for "analog", 2 for "digital", and `fallback` for anything else. In settings.toml, "hybrid" counts as
// analog. In game.toml, it is refused.
int pad_mode_from_settings_string(const std::string& text, int fallback);
int pad_mode_from_string(const std::string& text, int fallback);
const char* pad_mode_to_string(int mode);
inline constexpr char PAD_MODES[] = R"("analog" or "digital")"; // the valid values, as messages name them

// A player's device is "keyboard", "none", any gamepad, or a single one, which is named by its GUID.
// An empty text means "none", too.
bool is_any_gamepad(const std::string& device);
bool is_player_device(const std::string& device);
inline constexpr char PLAYER_DEVICES[] = R"("keyboard", "auto", "none" or a gamepad's GUID)";

// Returns the folder where relative paths in the file start. For a packaged program, this is its folder. Otherwise, it is the
// folder of the project around the file or, if there is none, the file's own.
std::filesystem::path find_project_root(const std::filesystem::path& config_path);
// Finds a file that the configuration file names. Looks in the project first, and then next to the configuration file, because
// a player's folder is seldom a project of its own.
std::filesystem::path find_named_file(const std::filesystem::path& config_path, const std::string& name);

// Returns a program's file name without .bin or .exe.
std::string derive_out_stem(const std::string& name);

} // namespace PSXTovelV4
