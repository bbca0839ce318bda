// What a state consists of: one row for each section, in the order in which they are written. A device that joins the
// machine gets a row here.
#pragma once

#include "runtime/include/cpu_state.h"

#include <span>

enum : u32 { OLDEST_STATE_VERSION = 7, STATE_VERSION = 9, NEVER_NEEDED = ~0u };

struct StateSection {
    u32 tag;
    const char* name;
    u32 needed_since; // files from this version on must have the section, if there is anything to save

    u32 (*bytes)();        // now; 0: there is nothing to save
    const u8* (*memory)(); // the content in place; null: `write` copies it
    void (*write)(const CPUState& cpu, u8* out);

    u32 most_bytes; // longer sections are refused; 0: the present size, or 4 KB if there is nothing to save now
    bool (*is_valid)(const u8* data, u32 size);
    void (*read)(CPUState& cpu, const u8* data, u32 size); // only for valid data; can't fail
    void (*do_without)();                                  // for states in which it is missing; null when nothing is to be done
};
std::span<const StateSection> state_sections();

enum : u32 { SECTION_CPU = 1, SECTION_CPU_TIMING = 20, SECTION_KNOWN_CARDS = 23, SECTION_PROGRAM = 24 };
u32 state_pc(const u8* cpu_section);

// The program that the disc starts, as a checksum of its file; 0: not known. Addresses in a state are only valid for that one.
extern u64 g_state_program;
