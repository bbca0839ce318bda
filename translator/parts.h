// Splits a routine into parts, from which its C is written: blocks whose cycles and registers are known.
//
// A block is cut further where its cycles can't be known in advance. Within a part they are, provided that it is entered
// outside of any load's shadow; an earlier shadow is accounted for on entry (runtime/include/load_shadow.h).
#pragma once

#include "translator/discover.h"

#include "runtime/include/load_shadow.h"

#include <map>
#include <set>

// One bit per general register, followed by HI, LO and the time from which these two can be read.
using Registers = u64;
enum : u32 { HI = 32, LO = 33, READY = 34, REGISTERS = 35 };
constexpr Registers ALL_REGISTERS = (1ull << REGISTERS) - 2;
constexpr Registers bit(u32 reg) { return 1ull << reg & ~1ull; }

Registers registers_read(Instruction i);
Registers registers_written(Instruction i);

// How many instructions of a part an earlier load's shadow can reach. In uncached code the second fetch ends it.
enum : u32 { SHADOW_REACHES = RAM_LATENCY + 1, SHADOW_REACHES_UNCACHED = 2 };

// A place in a part: before instruction n.
struct Moment {
    u32 n = 0;
    u32 cycles = 0;    // since the part was entered
    LoadShadow shadow; // of the part's own loads
    bool has_loaded = false, is_out_of_reach = false;
    // Whether a shadow from before the part may still be there.
    bool is_early() const { return !is_out_of_reach; }
};

struct Part : Block {
    std::vector<Moment> moments; // count + 1 of them
    u32 key;                     // number of instructions, with SCRATCHPAD_FIRST if the first load is from the scratchpad
    bool is_thin;                // short enough for an earlier load's shadow to last beyond its end
    bool ends_waiting;           // the last instruction, MFHI or MFLO, waits in a load's shadow
    bool is_engine_done;         // on every path here, the geometry engine has finished its last command
    bool ends_reading_engine;    // the last instruction is MFC2 or CFC2: if it waited, that casts a shadow
    std::vector<u32> refetches;  // instructions at which a separate part takes over if they have to be fetched

    // Whether the part starts with a check that no event is due before the next part that checks again.
    bool checks_time = false;
    u32 longest = 0; // cycles until then, at most

    // On entry: registers that may differ from the context's, and registers that local variables hold on every path here.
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
    // Whether a load or store most likely goes to the scratchpad.
    bool is_to_scratchpad(u32 address) const { return scratchpad_accesses_.count(address); }
    bool carries_word(u32 address) const { return carried_words_.count(address); }
    // What an earlier shadow saves in the part.
    Arrival arrival(const Part& part, LoadShadow shadow) const;
    // The same for each register, packed for psx_arrive_fast. psx_shadow_after_fast takes touched_in.
    u64 free_in(const Part& part) const;
    // What fetching instruction n costs beyond the wait, because it ends the shadow of the part's own last load: one cycle for
    // each instruction that would have run free. NOT_HERE if the shadow doesn't end within the part, or another one may begin
    // first.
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
