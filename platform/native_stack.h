// Looking at our own process while it may be broken: memory that might not be there, modules, call stacks.
// Everything but symbol_at is safe in signal handlers once crash_signals_install has run.
#pragma once

#include "common/types.h"

#include <string>

// Copies from an address that may be bad. Returns the bytes copied: fewer than asked when part of it can't be
// read.
size_t read_own_memory(u64 address, void* to, size_t count);

struct LoadedModule {
    u64 base;             // where the file's first byte is in memory
    u64 end;              // after its last mapped byte
    u64 text_lo, text_hi; // its executable part
    char path[512];       // cut if longer
};

// Fills `out` with the program (first) and its libraries; returns how many.
int loaded_modules(LoadedModule* out, int capacity);

// The module whose executable part holds `address`, or null.
const LoadedModule* module_of(u64 address, const LoadedModule* modules, int count);

// Return addresses of the calling thread, innermost first; returns how many.
int own_stack(u64* out, int capacity);

// The same for another thread, stopped only for the walk itself. 0 when it doesn't answer within 100 ms.
// One caller at a time.
int thread_stack(int thread_id, u64* out, int capacity);
int current_thread_id();

// Returns the function that contains `address`: any of the program's, or one that a library exports. Empty if unknown.
std::string symbol_at(u64 address, u64* displacement);
