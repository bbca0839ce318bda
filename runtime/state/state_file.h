// The whole machine as one stream of bytes: what a savestate file holds, and what rewind and the self-check compare.
//
// A state belongs to one BIOS image and one program; the functions take both, as the sum of the image's words and the
// program's entry address, and refuse a state of another machine. Call all of this at a block end outside any handler
// (psx_poll_add in runtime/core/interrupts.h), with cpu->pc as the address at which the guest continues.
#pragma once

#include "runtime/include/cpu_state.h"

#include <memory>
#include <string>
#include <vector>

// --- Files ---
// The old file is kept until the new one is complete.
bool boot_state_save(const CPUState* cpu, u32 bios_checksum, u32 entry_pc, const char* path);
// A state that can't be loaded changes nothing. After a successful load, the guest continues at cpu->pc.
bool boot_state_load(const char* path, u32 bios_checksum, u32 entry_pc, CPUState* cpu);

// --- Memory ---
using StateBytes = std::vector<u8>;
StateBytes boot_state_save_buffer(const CPUState* cpu, u32 bios_checksum, u32 entry_pc);
bool boot_state_load_buffer(const void* data, size_t size, u32 bios_checksum, u32 entry_pc, CPUState* cpu);
// Returns the entry address of the program that a state belongs to, or 0 if it is unknown.
u32 boot_state_entry_pc(const void* data, size_t size);
// Returns the checksum of the program that the state was saved in, or 0 if unknown. The file's first kilobytes are enough.
u64 boot_state_program(const void* data, size_t size);
// Whether the header fits this machine; otherwise `reason` names every mismatch, separated by commas.
bool boot_state_check_buffer(const void* data, size_t size, u32 bios_checksum, u32 entry_pc, std::string* reason);

// --- Saving without making the guest wait ---
// Saves without compressing, which can follow on another thread. Both forms can be loaded.
void boot_state_save_raw(const CPUState* cpu, u32 bios_checksum, u32 entry_pc, StateBytes& out);
StateBytes boot_state_compress(const StateBytes& raw);
// Passes the bytes that boot_state_save_raw stores to `put`, piece by piece and without copying them first.
using StatePut = void (*)(void* to, const void* data, size_t size);
void boot_state_visit(const CPUState* cpu, u32 bios_checksum, u32 entry_pc, StatePut put, void* to);

// --- Loading in two steps ---
// A state that has been read and checked: applying it can't fail.
class CheckedState {
public:
    CheckedState();
    ~CheckedState();
    // Returns false if the state is refused; the log says why. `data` has to outlive this object.
    bool read(const void* data, size_t size, u32 bios_checksum, u32 entry_pc);
    u32 pc() const; // where its guest resumes
    void apply(CPUState* cpu) const;

private:
    struct Sections;
    std::unique_ptr<Sections> sections_;
};
