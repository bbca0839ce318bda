// Converts the whole machine to a stream of bytes and back. Savestate files contain this stream, and rewinding and the
// self-check compare it.
//
// A state belongs to one BIOS image and one program. The functions identify them by the sum of the image's words and by the
// program's entry address, and refuse states of another machine. Functions that take a CPUState must be called at a block
// end outside any handler (psx_poll_add in runtime/core/interrupts.h). cpu->pc is the address at which the guest continues.
#pragma once

#include "runtime/include/cpu_state.h"

#include <memory>
#include <string>
#include <vector>

// --- Files ---
// Saves a state. An old file is kept until the new one is complete.
bool boot_state_save(const CPUState* cpu, u32 bios_checksum, u32 entry_pc, const char* path);
// Loads a state. The guest then continues at cpu->pc. If the state can't be loaded, nothing changes.
bool boot_state_load(const char* path, u32 bios_checksum, u32 entry_pc, CPUState* cpu);

// --- Memory ---
using StateBytes = std::vector<u8>;
StateBytes boot_state_save_buffer(const CPUState* cpu, u32 bios_checksum, u32 entry_pc);
bool boot_state_load_buffer(const void* data, size_t size, u32 bios_checksum, u32 entry_pc, CPUState* cpu);
// Returns the entry address of the program that a state belongs to, or 0 if it is unknown.
u32 boot_state_entry_pc(const void* data, size_t size);
// Returns the checksum of the program in which the state was saved, or 0 if it is unknown. The first kilobytes of the file are
// enough.
u64 boot_state_program(const void* data, size_t size);
// Returns true if the header fits this machine. Otherwise `reason` receives the mismatches found, separated by commas.
bool boot_state_check_buffer(const void* data, size_t size, u32 bios_checksum, u32 entry_pc, std::string* reason);

// --- Saving without making the guest wait ---
// Saves a state without compressing it. boot_state_compress() can do that later, on another thread. Both forms can be loaded.
void boot_state_save_raw(const CPUState* cpu, u32 bios_checksum, u32 entry_pc, StateBytes& out);
StateBytes boot_state_compress(const StateBytes& raw);
// Passes the bytes that boot_state_save_raw would store to `put`. They come in pieces, and aren't copied first.
using StatePut = void (*)(void* to, const void* data, size_t size);
void boot_state_visit(const CPUState* cpu, u32 bios_checksum, u32 entry_pc, StatePut put, void* to);

// --- Loading in two steps ---
// A state that has been read and checked, so that applying it can't fail.
class CheckedState {
public:
    CheckedState();
    ~CheckedState();
    // Returns false if the state is refused. The log then contains the reason. `data` has to outlive this object.
    bool read(const void* data, size_t size, u32 bios_checksum, u32 entry_pc);
    u32 pc() const; // address at which the guest resumes
    void apply(CPUState* cpu) const;

private:
    struct Sections;
    std::unique_ptr<Sections> sections_;
};
