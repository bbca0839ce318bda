// Which BIOS image the console gets. Translated BIOS code only fits the image it was made from, so an image is known by
// size and CRC, and one that no registered backend belongs to is refused.
#pragma once

#include "runtime/overlay/bios_module.h"

#include <filesystem>
#include <string>

// Returns the player's chosen image if it is valid, else the bundled BIOS, else an image that the player picks now, and
// activates its backend. Empty: none; the player has been told why.
std::filesystem::path resolve_bios_for_runtime(const std::string& cli_bios, const char* argv0, bool cli_given);

// The image that the launcher starts with: from the command line, else the one used last, else a retail image found near the
// program, which is then remembered. Empty: the bundled BIOS.
std::filesystem::path known_bios(const std::string& cli_bios, const char* argv0, bool cli_given);

extern bool g_own_bios_allowed; // false: the title needs another BIOS

// Registers the BIOS images of retail consoles. Call once, before looking up any image.
void register_known_bios_images();

// --- Images ---
// Files that are far too large aren't read, and have no checksum.
const PsxBiosBackend* bios_backend_for_file(const std::filesystem::path& p, u32* crc = nullptr, u64* size = nullptr);
bool validate_bios_for_launch(const std::filesystem::path& p); // activates it if valid, else tells the player why
std::string bios_accepted_images();                            // for messages

// The library of translated code that belongs to a player's image.
BiosModuleSource bios_module_source(const std::filesystem::path& p, const PsxBiosBackend* backend, const char* argv0);

// --- Files ---
// Applies resolve_bios_rom (config/host_paths.h) to `name` in the working folder, then in the executable's.
std::filesystem::path resolve_bios_path(const std::filesystem::path& name, const char* argv0);
