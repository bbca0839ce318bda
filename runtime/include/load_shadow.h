// The time model of loads (guest_cycles.h) in a form that can be evaluated ahead of time. The translator uses it for the code
// that it writes, and the runtime uses it where translated code is entered in the middle of a shadow.
//
// A shadow has four forms, shown here right after `lw t0` from RAM, and one instruction later if that didn't touch t0:
//
//   CPUState, between engines and in step.cpp   load_pending 8, load_latency 5      load_cur 8, load_ready[8] 5
//   LoadShadow, to reason with                  {8, 5, true}                        {8, 5}
//   a word, from translated function to         8 << 9 | 5 | SHADOW_PENDING         8 << 9 | 5
//     translated function (translated_code.h)
//   variables of fast.cpp                       loaded 8, left 5, free_from is      the same, free_from is the next
//                                               one after the next op               op's position
//
// pack and unpack_shadow convert between LoadShadow and a word. take_shadow and put_shadow in runtime/core/translated_code.cpp,
// and TAKE_SHADOW and GIVE_SHADOW in fast.cpp, convert from and to CPUState.
#pragma once

#include "runtime/include/guest_instruction.h"
#include "runtime/include/translated_code.h"

struct LoadShadow {
    u8 reg = 0;
    u8 slots = 0;         // number of instructions that are still free
    bool pending = false; // set if the load was the last instruction; the next one isn't free yet
    // Set after a move from a coprocessor if the next instruction is free after all, thanks to an earlier load.
    bool free = false;

    bool is_none() const { return !slots && !pending; }
    // Fetching an instruction from memory takes longer than any load. It therefore ends the shadow, unless that hasn't begun
    // yet.
    void end_by_fetch() { *this = pending ? LoadShadow{reg, slots, true} : LoadShadow{}; }
    friend bool operator==(const LoadShadow& a, const LoadShadow& b) {
        bool is_same = a.reg == b.reg && a.slots == b.slots && a.pending == b.pending && a.free == b.free;
        return is_same || (a.is_none() && b.is_none());
    }
};

// Packs a shadow into the word that translated functions pass to each other.
inline u32 pack(LoadShadow shadow) {
    if (shadow.is_none()) return 0;
    u32 flags = (shadow.pending ? (u32)SHADOW_PENDING : 0) | (shadow.free ? (u32)SHADOW_FREE : 0);
    return (u32)shadow.reg << (SHADOW_REG + 1) | shadow.slots | flags;
}
inline LoadShadow unpack_shadow(u32 shadow) {
    return {(u8)(shadow >> (SHADOW_REG + 1) & 31), (u8)(shadow & SHADOW_SLOTS), (shadow & SHADOW_PENDING) != 0,
            (shadow & SHADOW_FREE) != 0};
}

inline bool touches(Instruction i, u32 reg) {
    TouchedRegisters t = touched_registers(i);
    return reg && (t.a == reg || t.b == reg || t.c == reg);
}

inline bool is_cached(u32 address) { return address < 0xA0000000; }

// Returns whether the instruction is a load that ends every earlier shadow.
inline bool ends_shadows(Instruction i) { return is_load(i) || i.opcode() == OP_LWC2; }
inline bool is_move_from_coprocessor(Instruction i) {
    return (i.opcode() == OP_COP0 || i.opcode() == OP_COP2) && (i.rs() & 20) == 0;
}

// Runs one instruction through the model and returns its cycles, without any wait for the multiplier or the geometry engine.
// Loads are from main RAM, or from the scratchpad, which takes no time. Fetching only counts in uncached code, where every
// instruction comes from memory.
inline u32 pass_instruction(LoadShadow& shadow, Instruction i, bool cached, bool from_scratchpad = false) {
    if (!cached) {
        enum : u32 { UNCACHED_FETCH = 4 };
        shadow.end_by_fetch();
        return UNCACHED_FETCH + pass_instruction(shadow, i, true, from_scratchpad);
    }
    u32 own = shadow.pending ? !shadow.free : !shadow.slots, bus = shadow.pending ? 0 : 2;
    if (is_load(i)) {
        shadow = {(u8)i.rt(), from_scratchpad ? (u8)0 : (u8)RAM_LATENCY, true};
        return own + (from_scratchpad ? 0 : RAM_LATENCY + bus);
    }
    if (i.opcode() == OP_LWC2) {
        shadow = {};
        return own + (from_scratchpad ? 0 : RAM_LATENCY - 1 + bus);
    }
    if (shadow.pending) {
        shadow.pending = shadow.free = false;
    } else {
        if (shadow.slots) shadow.slots--;
        if (touches(i, shadow.reg)) shadow.slots = 0;
    }
    if (is_move_from_coprocessor(i)) shadow = {(u8)i.rt(), 0, true, shadow.slots != 0};
    return own;
}

// What the shadow of an earlier load saves in a straight run of instructions.
struct Arrival {
    u32 saved = 0;   // cycles: one for each free instruction, or two for a load right after the load
    LoadShadow left; // the shadow after the run; none if the run has used it up
};

// Runs `count` instructions from pc on through the model, with and without the shadow, and returns the difference. `count` may
// include the flag SCRATCHPAD_FIRST (translated_code.h).
template <typename InstructionAt> Arrival arrive(LoadShadow shadow, u32 pc, u32 count, InstructionAt at) {
    Arrival arrival;
    LoadShadow clean;
    bool from_scratchpad = count & SCRATCHPAD_FIRST;
    for (u32 n = 0; n < (count & ~(u32)SCRATCHPAD_FIRST); n++) {
        Instruction i = at(pc + 4 * n);
        arrival.saved += pass_instruction(clean, i, is_cached(pc), from_scratchpad);
        arrival.saved -= pass_instruction(shadow, i, is_cached(pc), from_scratchpad);
        if (shadow == clean) return arrival;
    }
    arrival.left = shadow;
    return arrival;
}

// Packs the shadow in which a block was entered, together with the cycles that it saves. The block's code keeps both in this
// form.
inline u32 pack_entered(LoadShadow before, u32 saved, u32 count) {
    u32 entered = pack(before) | saved << SHADOW_EARLY;
    return before.pending && count ? (entered & ~(u32)SHADOW_PENDING) | SHADOW_LATE : entered;
}
