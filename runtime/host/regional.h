// One package with a program for each region's edition of the game. regional-launch.toml, beside the program that players
// start, says which disc belongs to whom; a disc of another edition is handed to its program, which then knows that file
// too. Without it nothing happens.
//
//     disc_selection_locked = true                # the launcher offers no other disc
//     [[profile]]
//     id = "SLZZ-09017"                           # the disc's serial...
//     sha256 = "..."                              # ...and what its data file is
//     size = 12345678
//     backend = "europe/psxtovel"                 # seen from that folder
#pragma once

#include <filesystem>
#include <string>

namespace PSXTovelV4::regional {

constexpr int START_HERE = -1;
// First of all in main. START_HERE, or the exit code that the program ends with.
int startup(int argc, char** argv);

// A disc chosen in the launcher: 0 it is for this program, 1 for another one (handoff starts it), -1 the question failed.
int picked(const std::filesystem::path& disc);
int handoff(); // returns only when it failed, with the exit code

const std::string& selected_disc(); // that this program was started for; "": none
bool disc_selection_is_locked();
std::filesystem::path title_file(); // the game.toml of this edition, there or not; "": any will do
std::string artwork_folder();       // covers of this edition; "": none

} // namespace PSXTovelV4::regional
