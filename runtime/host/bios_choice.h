// Which BIOS image the console gets. Translated BIOS code only fits the image it was made from, so an image is known by
// size and CRC, and one that no registered backend belongs to is refused.
#pragma once

#include "runtime/overlay/bios_module.h"

#include <filesystem>
#include <string>

// The player's own choice if it can be used, else the program's own BIOS, else what the player picks. Its backend is
// active then. Empty: none, and the player knows why.
std::filesystem::path resolve_bios_for_runtime(const std::string& cli_bios, const char* argv0, bool cli_given);

// What the launcher begins with: the image of the command line, the last one, or one that lies near the program and is
// remembered then. Empty: the program's own.
std::filesystem::path known_bios(const std::string& cli_bios, const char* argv0, bool cli_given);

extern bool g_own_bios_allowed; // a title may insist on another

// Makes the images of retail consoles known. Once, before the first question about an image.
void register_known_bios_images();

// --- Images ---
// Files that are far too large aren't read, and have no checksum.
const PsxBiosBackend* bios_backend_for_file(const std::filesystem::path& p, u32* crc = nullptr, u64* size = nullptr);
bool validate_bios_for_launch(const std::filesystem::path& p); // and activates it; tells the player why not
std::string bios_accepted_images();                            // for messages

// The library of translated code that belongs to a player's image.
BiosModuleSource bios_module_source(const std::filesystem::path& p, const PsxBiosBackend* backend, const char* argv0);

// --- Files ---
// resolve_bios_rom (config/host_paths.h), looked for from the working folder and from the executable's upward.
std::filesystem::path resolve_bios_path(const std::filesystem::path& name, const char* argv0);
