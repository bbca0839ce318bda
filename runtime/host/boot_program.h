// The game's program on the disc in the drive, and what the host does when it starts.
#pragma once

#include "common/types.h"

#include <filesystem>
#include <string>
#include <vector>

struct BootProgram {
    std::string file; // its path on the disc; empty: there is none
    u32 entry, load_address, size;
    std::filesystem::path disc; // empty: `file` lies beside the title's description
    std::vector<u8> loader;     // what the program that loads it has in its place, from `entry` on
};
// `described` is the program that the disc's title is known by, if any. The disc may boot another one that loads it.
BootProgram find_boot_program(const std::filesystem::path& disc, const std::filesystem::path& described = {});
std::vector<u8> read_boot_program(const BootProgram& program); // its whole file, header first; empty: it can't be read

// Tells it from every other, by what lies in its file: 16 hexadecimal digits, or none without a program.
std::string boot_program_fingerprint(const BootProgram& program);

// Makes the guest's step from the kernel into the game known to the runtime.
void expect_boot_program(const BootProgram& program);
const BootProgram& boot_program(); // that one
// Whether it is the game that this runtime was made for.
bool is_own_title(const BootProgram& program);
bool boot_program_is_own_title();
// Whether the game's program or anything that the game has asked for couldn't be read.
bool disc_is_damaged();
// A savestate may bring the game in without that step.
void boot_program_was_restored();
