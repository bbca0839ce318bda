// Finds the game's program on the disc in the drive, and prepares the host when that program starts.
#pragma once

#include "common/types.h"

#include <filesystem>
#include <string>
#include <vector>

struct BootProgram {
    std::string file; // path on the disc; empty if there is no program
    u32 entry, load_address, size;
    // Disc image that contains the file. If empty, `file` is beside the title's description.
    std::filesystem::path disc;
    // If another program loads this one, that program's bytes from `entry` on. Otherwise empty.
    std::vector<u8> loader;
};
// Finds the game's program. `described` is the program that game.toml names, if any. If the disc first boots another program,
// which then loads the described one, the described one is returned.
BootProgram find_boot_program(const std::filesystem::path& disc, const std::filesystem::path& described = {});
// Returns the program's whole file, including its header, or nothing if it can't be read.
std::vector<u8> read_boot_program(const BootProgram& program);

// Returns 16 hexadecimal digits that identify the program by its file's content, or "" if there is no program.
std::string boot_program_fingerprint(const BootProgram& program);

// Sets the program that the guest will enter when the game starts. From then on, the runtime waits for this moment.
void expect_boot_program(const BootProgram& program);
const BootProgram& boot_program(); // the program that was set with expect_boot_program
// Returns whether the program is that of the built-in title.
bool is_own_title(const BootProgram& program);
bool boot_program_is_own_title();
// Returns whether anything couldn't be read: the game's program, or data that the game has asked for.
bool disc_is_damaged();
// Call after loading a savestate, which may put the guest into the game without passing the program's entry point.
void boot_program_was_restored();
