// The program that the kernel will start from the disc in the drive, and what the host does when it starts.
#pragma once

#include "common/types.h"

#include <filesystem>
#include <string>

struct BootProgram {
    std::string file; // its path on the disc; empty: there is none
    u32 entry, load_address, size;
    std::filesystem::path disc;
};
BootProgram find_boot_program(const std::filesystem::path& disc);

// Makes the guest's step from the kernel into the game known to the runtime.
void expect_boot_program(const BootProgram& program);
// Whether it is the game that this runtime was made for.
bool boot_program_is_own_title();
// Tells it from every other, by what lies in its file: 16 hexadecimal digits, or none without a program.
std::string boot_program_fingerprint();
// A savestate may bring the game in without that step.
void boot_program_was_restored();
