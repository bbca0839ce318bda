// The time model of loads (guest_cycles.h) in a form that can be worked out beforehand: by the translator for code that it
// writes, and by the runtime where translated code is entered in the middle of a shadow.
#pragma once

#include "runtime/include/guest_cycles.h"
#include "runtime/include/guest_instruction.h"

struct LoadShadow {
    u8 reg = 0;
    u8 slots = 0;         // instructions that still run free
    bool pending = false; // the load was the last instruction: the next one isn't free yet

    bool is_none() const { return !slots && !pending; }
    friend bool operator==(const LoadShadow& a, const LoadShadow& b) {
        return (a.is_none() && b.is_none()) || (a.reg == b.reg && a.slots == b.slots && a.pending == b.pending);
    }
};

inline bool touches(Instruction i, u32 reg) {
    TouchedRegisters t = touched_registers(i);
    return reg && (t.a == reg || t.b == reg || t.c == reg);
}

inline bool is_cached(u32 address) { return address < 0xA0000000; }

// Runs one instruction through the model and returns its cycles; a load comes from main RAM. Fetching counts only in
// uncached code, where each instruction is waited for.
inline u32 pass_instruction(LoadShadow& shadow, Instruction i, bool cached) {
    if (!cached) {
        enum : u32 { UNCACHED_FETCH = 4 };
        if (!shadow.pending) shadow = {};
        return UNCACHED_FETCH + pass_instruction(shadow, i, true);
    }
    bool is_free = shadow.slots && !shadow.pending;
    if (is_load(i)) {
        u32 cycles = !is_free + RAM_LATENCY + (shadow.pending ? 0u : 2u);
        shadow = {(u8)i.rt(), RAM_LATENCY, true};
        return cycles;
    }
    if (shadow.pending) {
        shadow.pending = false;
        return 1;
    }
    if (is_free) shadow.slots--;
    if (touches(i, shadow.reg)) shadow.slots = 0;
    return !is_free;
}

// What a shadow from before saves in a straight run of instructions.
struct Arrival {
    u32 saved = 0;   // cycles: one for each free instruction, or two for a load right behind the load
    LoadShadow left; // behind the run; none when the run absorbed it
};

template <typename InstructionAt> Arrival arrive(LoadShadow shadow, u32 pc, u32 count, InstructionAt at) {
    Arrival arrival;
    LoadShadow clean;
    for (u32 n = 0; n < count; n++) {
        Instruction i = at(pc + 4 * n);
        arrival.saved += pass_instruction(clean, i, is_cached(pc)) - pass_instruction(shadow, i, is_cached(pc));
        if (shadow == clean) return arrival;
    }
    arrival.left = shadow;
    return arrival;
}
