// Lets one package contain a program for each regional edition of the game.
//
// The file regional-launch.toml, beside the program that players start, assigns discs to programs. If a disc belongs to another
// edition, that edition's program is started, and reads the same file. Without that file, nothing happens.
//
//     disc_selection_locked = true                # the launcher offers no other disc
//     [[profile]]
//     id = "SLZZ-09017"                           # the disc's serial
//     sha256 = "..."                              # hash of the disc's data file
//     size = 12345678
//     backend = "europe/psxtovel"                 # relative to this file's folder
#pragma once

#include <filesystem>
#include <string>

namespace PSXTovelV4::regional {

constexpr int START_HERE = -1;
// Call at the beginning of start-up. Returns START_HERE, or the exit code with which the program should end.
int startup(int argc, char** argv);

// Call when a disc is chosen in the launcher. Returns 1 if it is for another program, which handoff() starts, 0 if it isn't,
// and -1 on errors.
int picked(const std::filesystem::path& disc);
// Starts the program that picked() has found. Only returns on failure, with the exit code.
int handoff();

// Returns the disc that this program was started for, or an empty string.
const std::string& selected_disc();
bool disc_selection_is_locked();
// Returns the game.toml of this edition, which may be missing. Returns an empty path if there are no editions.
std::filesystem::path title_file();
// Returns the folder with the covers of this edition, or an empty string.
std::string artwork_folder();

} // namespace PSXTovelV4::regional
