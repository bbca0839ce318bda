// Checks the translated functions of overlays against the interpreter while the guest runs. The guest gets the interpreter's
// results. A function that goes wrong never runs again; one that has agreed often enough runs unchecked.
#pragma once

#include "common/types.h"

#include <vector>

void overlay_loader_set_diff_mode(int on);
int overlay_loader_get_diff_mode();
// Limits the checks to functions that contain this address, however often they have agreed. 0 selects all functions again.
void overlay_loader_set_diff_address(u32 address);

enum DivergenceKind : u32 {
    DIFFERENT_PC = 1,
    DIFFERENT_REGISTER = 2,
    DIFFERENT_HI = 3,
    DIFFERENT_LO = 4,
    DIFFERENT_GTE_DATA = 6,
    DIFFERENT_GTE_CONTROL = 7,
    DIFFERENT_CYCLES = 15,
    DIFFERENT_STORE = 16
};

struct Divergence {
    u64 sequence; // number of the check
    u32 address;  // where translated code was entered
    DivergenceKind kind;
    u32 index;               // number of the register
    u64 native, interpreted; // the values that differ
    u64 native_cycles, interpreter_cycles;
    u32 native_stores, interpreter_stores;
    u32 pc, store_address;
};

// Registers at the first difference.
struct ShadowRegisters {
    u32 gpr[32], hi, lo;
};
struct ShadowReport {
    u64 divergences = 0;             // number of differences found, including those without a record
    std::vector<Divergence> records; // at most 16 for each address, and 512 in all
    ShadowRegisters native = {}, interpreted = {};
};
const ShadowReport& overlay_loader_shadow_report();
