// The game's program on the disc in the drive, and what the host does when it starts.
#pragma once

#include "common/types.h"

#include <filesystem>
#include <string>
#include <vector>

struct BootProgram {
    std::string file; // its path on the disc; empty: there is none
    u32 entry, load_address, size;
    std::filesystem::path disc; // empty: `file` is beside the title's description
    std::vector<u8> loader;     // if another program loads it: that program's bytes from `entry` on
};
// `described`: the program that game.toml names, if any. The disc may boot another program, which loads that one.
BootProgram find_boot_program(const std::filesystem::path& disc, const std::filesystem::path& described = {});
std::vector<u8> read_boot_program(const BootProgram& program); // its whole file, header first; empty: it can't be read

// Identifies the program by its file's content: 16 hexadecimal digits, or "" without a program.
std::string boot_program_fingerprint(const BootProgram& program);

// Sets the program to expect: the runtime then notices when the guest enters it, which is when the game starts.
void expect_boot_program(const BootProgram& program);
const BootProgram& boot_program(); // the expected one
// Whether the program is the built-in title's.
bool is_own_title(const BootProgram& program);
bool boot_program_is_own_title();
// Whether the game's program or anything that the game has asked for couldn't be read.
bool disc_is_damaged();
// Call after loading a savestate, which may put the guest into the game without passing the program's entry point.
void boot_program_was_restored();
