// Paths that outlast the run without being settings: "disc.cfg", "bios.cfg" and, for cartridges, "rom.cfg", a path a line;
// and "game.cfg", the description of the title that the program was built for.
// Such a file lies beside the program. Setting up a title also leaves copies where the tools look that make its program.
#pragma once

#include "platform/files.h"

#include <filesystem>
#include <vector>

// The first path in the folder's file; empty when there is none, or no file.
std::filesystem::path remembered_path(const std::filesystem::path& name,
                                      const std::filesystem::path& folder = program_folder());
// Without paths the file goes: nobody has chosen yet. An empty path stands for "none", which is a choice, too.
void remember_paths(const std::filesystem::path& name, const std::vector<std::filesystem::path>& paths,
                    const std::filesystem::path& folder = program_folder());

// The working folder, this program's, and that of the program that was just built, if any.
std::vector<std::filesystem::path> setup_folders(const std::filesystem::path& built_program = {});
