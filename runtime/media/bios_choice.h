// Chooses the console's BIOS image. Translated BIOS code only fits the image that it was made from. Images are therefore
// identified by size and CRC, and an image without a registered backend is refused.
#pragma once

#include "runtime/overlay/bios_module.h"

#include <filesystem>
#include <string>

// Returns the player's chosen image if it is valid, or else the bundled BIOS. If the title can't use the bundled BIOS and no
// image was chosen, the player picks one now. Also activates the image's backend. Returns an empty path if there is no image;
// the player has been told why.
std::filesystem::path resolve_bios_for_runtime(const std::string& cli_bios, const char* argv0, bool cli_given);
// Like resolve_bios_for_runtime, but for a match, in which all players need the same BIOS: the SCPH-1001 if `is_retail` is set
// and the player has it, or else the bundled one. Returns an empty path if the title can't use the bundled BIOS, or if it is
// missing.
std::filesystem::path bios_for_match(bool is_retail, const std::string& cli_bios, const char* argv0, bool cli_given);

// Returns the image that the launcher starts with: the one from the command line, or else the one that was used last, or else a
// retail image near the program, which is then remembered. Returns an empty path for the bundled BIOS, or if the image can't be
// reached.
std::filesystem::path known_bios(const std::string& cli_bios, const char* argv0, bool cli_given);

extern bool g_own_bios_allowed; // if false, the title needs another BIOS

// Registers the BIOS images of retail consoles. Call once, before looking up any image.
void register_known_bios_images();

// --- Images ---
// Returns the backend for an image, or null. Files that are far too large aren't read, and have no checksum.
const PsxBiosBackend* bios_backend_for_file(const std::filesystem::path& p, u32* crc = nullptr, u64* size = nullptr);
// Activates the image's backend. If the image isn't valid, tells the player why and returns false.
bool validate_bios_for_launch(const std::filesystem::path& p);
std::string bios_accepted_images(); // returns a list for messages to the player

// Returns the library with the translated code of a player's image.
BiosModuleSource bios_module_source(const std::filesystem::path& p, const PsxBiosBackend* backend, const char* argv0);

// --- Files ---
// Looks for `name` in the working folder, then in the executable's folder. See resolve_bios_rom in config/host_paths.h.
std::filesystem::path resolve_bios_path(const std::filesystem::path& name, const char* argv0);
