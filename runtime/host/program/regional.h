// One package with a program for each regional edition of the game. regional-launch.toml, beside the program that players
// start, assigns discs to programs. A disc of another edition is handed to its program, which then reads the same file. Without
// that file nothing happens.
//
//     disc_selection_locked = true                # the launcher offers no other disc
//     [[profile]]
//     id = "SLZZ-09017"                           # the disc's serial...
//     sha256 = "..."                              # ...and the hash of its data file
//     size = 12345678
//     backend = "europe/psxtovel"                 # relative to this file's folder
#pragma once

#include <filesystem>
#include <string>

namespace PSXTovelV4::regional {

constexpr int START_HERE = -1;
// Call at the beginning of start-up. Returns START_HERE, or the exit code to end the program with.
int startup(int argc, char** argv);

// Call when a disc is chosen in the launcher. 0: it is for this program; 1: for another one, which handoff() starts; -1: error.
int picked(const std::filesystem::path& disc);
int handoff(); // returns only when it failed, with the exit code

const std::string& selected_disc(); // that this program was started for; "": none
bool disc_selection_is_locked();
std::filesystem::path title_file(); // this edition's game.toml, which may be missing; "": there are no editions
std::string artwork_folder();       // covers of this edition; "": none

} // namespace PSXTovelV4::regional
