// Examines the running process, which may be broken: its memory, loaded modules and call stacks. Everything but symbol_at is
// safe in signal handlers once crash_signals_install has run.
#pragma once

#include "common/types.h"

#include <string>

// Copies from an address that may be bad. Returns the number of bytes copied, which is less than `count` if some are missing.
size_t read_own_memory(u64 address, void* to, size_t count);

struct LoadedModule {
    u64 base;             // address of the file's first byte
    u64 end;              // address after the last mapped byte
    u64 text_lo, text_hi; // the executable part
    char path[512];       // path of the file, cut if it is too long
};

// Fills `out` with the program, which comes first, and its libraries. Returns their number.
int loaded_modules(LoadedModule* out, int capacity);

// Returns the module whose executable part contains `address`, or null if there is none.
const LoadedModule* module_of(u64 address, const LoadedModule* modules, int count);

// Gets the return addresses of the calling thread, innermost first. Returns their number.
int own_stack(u64* out, int capacity);

// Like own_stack, but for another thread, which is only stopped during the walk. Returns 0 if that thread doesn't answer within
// five seconds. Only one thread may call this at a time.
int thread_stack(int thread_id, u64* out, int capacity);
int current_thread_id();

// Returns the name of the function that contains `address`, or "" if it is unknown. Knows all functions of the program, but
// only the exported ones of libraries.
std::string symbol_at(u64 address, u64* displacement);
