// How values are written in the configuration files.
#pragma once

#include "common/types.h"

#include <exception>
#include <filesystem>
#include <string>

namespace PSXTovelV4 {

// Returns the exception's message, with the line if that is known: many rows may have a key of that name.
std::string fault_with_line(const std::exception& fault);

// Parses a hexadecimal number, with or without 0x. Throws if it isn't one; `label` names the key in the message.
u32 parse_hex(const std::string& text, const std::string& label);

// "16:9" and the like, from 4:3 to 32:9. False: nothing is stored.
bool parse_aspect_ratio(const std::string& text, int* width, int* height);

// 1 analog, 2 digital; anything else is `fallback`. "hybrid" is analog in settings.toml and refused in game.toml.
int pad_mode_from_settings_string(const std::string& text, int fallback);
int pad_mode_from_string(const std::string& text, int fallback);
const char* pad_mode_to_string(int mode);
inline constexpr char PAD_MODES[] = R"("analog" or "digital")"; // as messages name them

// The device that a player uses: "keyboard", "none", any gamepad, or one by its GUID. "" is none, too.
bool is_any_gamepad(const std::string& device);
bool is_player_device(const std::string& device);
inline constexpr char PLAYER_DEVICES[] = R"("keyboard", "auto", "none" or a gamepad's GUID)";

// Returns the folder that relative paths in the file start from: that of a packaged program, else that of the project around
// the file, else the file's own.
std::filesystem::path find_project_root(const std::filesystem::path& config_path);
// Finds a file that the configuration file names: in the project, or else next to the configuration file, because a player's
// folder is seldom a project of its own.
std::filesystem::path find_named_file(const std::filesystem::path& config_path, const std::string& name);

// A program's file name without .bin or .exe.
std::string derive_out_stem(const std::string& name);

} // namespace PSXTovelV4
