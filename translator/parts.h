// Splits a routine into parts, from which its C code is written. A part is a block, or a piece of one, whose cycles and
// registers are known.
//
// Blocks are cut where their cycles can't be known in advance. The cycles of a part are only known if it is entered outside of
// any load's shadow. An earlier shadow is accounted for on entry (runtime/include/load_shadow.h).
#pragma once

#include "translator/discover.h"

#include "runtime/include/load_shadow.h"

#include <map>
#include <set>

// A set of registers. Has one bit per general register, followed by HI, LO and the time from which these two can be read.
using Registers = u64;
enum : u32 { HI = 32, LO = 33, READY = 34, REGISTERS = 35 };
constexpr Registers ALL_REGISTERS = (1ull << REGISTERS) - 2;
constexpr Registers bit(u32 reg) { return 1ull << reg & ~1ull; }

Registers registers_read(Instruction i);
Registers registers_written(Instruction i);

// Number of instructions in a part that an earlier load's shadow can reach. In uncached code, the second fetch ends the shadow.
enum : u32 { SHADOW_REACHES = RAM_LATENCY + 1, SHADOW_REACHES_UNCACHED = 2 };

// The state of a part before its instruction n.
struct Moment {
    u32 n = 0;
    u32 cycles = 0;    // cycles since the part was entered
    LoadShadow shadow; // the shadow of the part's own loads
    bool has_loaded = false, is_out_of_reach = false;
    // Returns true if a shadow from before the part may still be there.
    bool is_early() const { return !is_out_of_reach; }
};

struct Part : Block {
    std::vector<Moment> moments; // one before each instruction, and one at the end
    u32 key;                     // number of instructions, with SCRATCHPAD_FIRST if the first load is from the scratchpad
    bool is_thin;                // short enough for an earlier load's shadow to last beyond its end
    bool ends_waiting;           // the last instruction, MFHI or MFLO, waits in a load's shadow
    bool is_engine_done;         // on every path here, the geometry engine has finished its last command
    bool ends_reading_engine;    // the last instruction, MFC2 or CFC2, casts a shadow if it waits
    std::vector<u32> refetches;  // instructions at which a separate part takes over if they have to be fetched

    // Set if the part starts with a check that no event is due before the next part that checks again.
    bool checks_time = false;
    u32 longest = 0; // the most cycles until that next check

    // Registers that may differ from the context's on entry, and registers that local variables hold on every path to the part.
    Registers changed = 0, held = ALL_REGISTERS;

    const Moment& end_moment() const { return moments.back(); }
};

struct Parts {
    const Image& image;
    std::map<u32, Part> parts;
    Registers used = 0;

    Parts(const Image& image, const Routine& routine);
    Instruction at(u32 address) const { return {image.word(address)}; }
    const Part* find(u32 address) const;
    // Returns true if a load or store most likely accesses the scratchpad.
    bool is_to_scratchpad(u32 address) const { return scratchpad_accesses_.count(address); }
    bool carries_word(u32 address) const { return carried_words_.count(address); }
    // Returns the cycles that an earlier shadow saves in the part, and what is left of the shadow.
    Arrival arrival(const Part& part, LoadShadow shadow) const;
    // Returns the saved cycles for a shadow of each register, packed for psx_arrive_fast. psx_shadow_after_fast takes the
    // result of touched_in.
    u64 free_in(const Part& part) const;
    // Returns what fetching instruction n costs beyond the wait, because it ends the shadow of the part's own last load: one
    // cycle for each instruction that would have been free. Returns NOT_HERE if the shadow doesn't end within the part, or
    // another one may begin first.
    enum : u32 { NOT_HERE = ~0u };
    u32 lost_by_fetch(const Part& part, u32 n) const;
    u32 touched_in(const Part& part) const;

private:
    void add(Block block, bool is_engine_done = false);
    bool absorbs_wait(const Part& part, u32 reg) const;
    void follow_registers(u32 entry);
    void find_time_checks(u32 entry);
    const std::set<u32>& scratchpad_accesses_;
    std::set<u32> carried_words_;
};
