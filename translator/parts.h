// A routine in the pieces that its C is made of: blocks with their time and registers worked out.
//
// Time decides where a block has to be cut further. Inside a part everything is known when it is entered in no load's
// shadow; a shadow from before is settled on the way in (runtime/include/load_shadow.h).
#pragma once

#include "translator/discover.h"

#include "runtime/include/load_shadow.h"

#include <map>
#include <set>

// One bit for each general register, and behind them HI, LO and the time at which these can be read.
using Registers = u64;
enum : u32 { HI = 32, LO = 33, READY = 34, REGISTERS = 35 };
constexpr Registers ALL_REGISTERS = (1ull << REGISTERS) - 2;
constexpr Registers bit(u32 reg) { return 1ull << reg & ~1ull; }

Registers registers_read(Instruction i);
Registers registers_written(Instruction i);

// So many instructions of a part, at most. Where each one is fetched from memory, the second fetch is the end.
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
    u32 key;                     // its count, as the runtime wants it (SCRATCHPAD_FIRST)
    bool is_thin;                // a shadow from before may outlive it
    bool ends_waiting;           // MFHI or MFLO came last, and waits in a shadow
    bool is_engine_done;         // the geometry engine with its last command, on every way here
    bool ends_reading_engine;    // MFC2 or CFC2 came last: if it waited, that casts a shadow
    std::vector<u32> refetches;  // instructions that go on in a part of their own when they have to be fetched

    // Nothing may be due before the part is left, nor in the parts behind it up to the next ones that look again.
    bool looks_at_time = false;
    u32 longest = 0; // cycles until then, at most

    // What holds on the way in: registers that may differ from the ones in the context, and those that local variables
    // hold on every way here.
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
    // The same for psx_arrive_quickly, and what psx_outlive_quickly wants to know.
    u64 free_in(const Part& part) const;
    // What fetching instruction n costs beyond the wait, because it ends the shadow of the part's own last load: as many
    // instructions lose their freedom. NOT_HERE where that isn't over within the part, or something else casts a shadow before.
    enum : u32 { NOT_HERE = ~0u };
    u32 lost_by_fetch(const Part& part, u32 n) const;
    u32 touched_in(const Part& part) const;

private:
    void add(Block block, bool is_engine_done = false);
    bool absorbs_wait(const Part& part, u32 reg) const;
    void follow_registers(u32 entry);
    void find_looks_at_time(u32 entry);
    const std::set<u32>& scratchpad_accesses_;
    std::set<u32> carried_words_;
};
