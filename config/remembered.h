// Paths that are kept between runs but aren't settings. Each file has one path per line. "disc.cfg", "bios.cfg" and, for
// cartridges, "rom.cfg" name the files that the player chose. "game.cfg" names the game.toml that the program was built for.
// These files are next to the program. Setting up a title also saves copies in other folders (setup_folders), where the next
// setup looks for them.
#pragma once

#include "platform/files.h"

#include <filesystem>
#include <vector>

// Returns the first path in the folder's file, or an empty path if there is none.
std::filesystem::path remembered_path(const std::filesystem::path& name,
                                      const std::filesystem::path& folder = program_folder());
// Writes the paths to the file. Without paths, deletes the file, which means that nothing has been chosen. An empty path means
// "none", which is a choice, too.
void remember_paths(const std::filesystem::path& name, const std::vector<std::filesystem::path>& paths,
                    const std::filesystem::path& folder = program_folder());

// Returns the working folder, this program's folder, and that of the program that was just built, if any.
std::vector<std::filesystem::path> setup_folders(const std::filesystem::path& built_program = {});
