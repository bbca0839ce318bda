// Lists the sections of a state, in the order in which they are written. A device that is added to the machine needs a row
// here.
#pragma once

#include "runtime/include/cpu_state.h"

#include <span>

enum : u32 { OLDEST_STATE_VERSION = 7, STATE_VERSION = 9, NEVER_NEEDED = ~0u };

struct StateSection {
    u32 tag;
    const char* name;
    // Files from this version on must have the section, unless there is nothing to save.
    u32 needed_since;

    u32 (*bytes)();        // current size, or 0 if there is nothing to save
    const u8* (*memory)(); // the content in place, or null if `write` copies it
    void (*write)(const CPUState& cpu, u8* out);

    // Longer sections are refused. 0 stands for the current size, or for 4 KB if there is nothing to save now.
    u32 most_bytes;
    bool (*is_valid)(const u8* data, u32 size);
    void (*read)(CPUState& cpu, const u8* data, u32 size); // only called with valid data; can't fail
    void (*do_without)(); // called for states without this section; null if there is nothing to do
};
std::span<const StateSection> state_sections();

enum : u32 { SECTION_CPU = 1, SECTION_CPU_TIMING = 20, SECTION_KNOWN_CARDS = 23, SECTION_PROGRAM = 24 };
u32 state_pc(const u8* cpu_section);

// Checksum of the program file that the disc starts, or 0 if it isn't known. Addresses in a state are only valid for this
// program.
extern u64 g_state_program;
