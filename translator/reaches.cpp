#include "translator/reaches.h"

#include <algorithm>

namespace {

// Returns the address bits that have to be clear, or -1 for instructions that aren't grouped, such as loads and stores that
// merge with old contents.
int alignment(Instruction i) {
    switch (i.opcode()) {
    case OP_LB:
    case OP_LBU:
    case OP_SB: return 0;
    case OP_LH:
    case OP_LHU:
    case OP_SH: return 1;
    case OP_LW:
    case OP_SW:
    case OP_LWC2:
    case OP_SWC2: return 3;
    }
    return -1;
}

i32 down_to(i32 offset, i32 from) { return from - (from - offset + 3) / 4 * 4; }
i32 up_to(i32 offset, i32 from) { return from + (offset - from + 3) / 4 * 4; }

} // namespace

// Adds an access to the reach. Returns false if it doesn't fit. Keeps `low` and `high` a whole number of words apart, so that
// both are as well aligned as the accesses between them.
bool Reaches::join(Reach& reach, Instruction i) {
    enum : i32 { LONGEST = 1024, WATCHED_BLOCK = 1 << WATCH_SHIFT };
    i32 offset = (i32)i.signed_immediate();
    u32 align = (u32)alignment(i);
    if ((offset - reach.low) & (i32)std::min(align, reach.align)) return false;
    // If the new access has the stricter alignment, the reach adopts it.
    i32 from = align > reach.align ? offset : reach.low;
    i32 low = std::min(down_to(std::min(offset, reach.low), from), from), high = up_to(std::max(offset, reach.high), from);
    if (high - low > LONGEST) return false;
    if (is_store(i)) {
        i32 store_low = reach.has_stores ? std::min(reach.store_low, offset) : offset;
        i32 store_high = reach.has_stores ? std::max(reach.store_high, offset) : offset;
        if (store_high - store_low >= WATCHED_BLOCK) return false;
        reach.store_low = store_low;
        reach.store_high = store_high;
        reach.has_stores = true;
    }
    reach.low = low;
    reach.high = high;
    reach.align = std::max(reach.align, align);
    return true;
}

Reaches::Reaches(const Parts& all, const Part& part) : member_(part.count, -1) {
    // The fewest accesses for which a common check pays off.
    enum : u32 { WORTHWHILE = 3 };
    int open[32];
    std::vector<u32> sizes;
    std::fill_n(open, 32, -1);
    for (u32 n = 0; n < part.count; n++) {
        Instruction i = all.at(part.start + 4 * n);
        bool is_to_ram = !all.is_to_scratchpad(part.start + 4 * n);
        if (i.opcode() >= OP_LB && alignment(i) >= 0 && i.rs() && is_to_ram) {
            int& reach = open[i.rs()];
            if (reach < 0 || !join(reaches_[(u32)reach], i)) {
                i32 offset = (i32)i.signed_immediate();
                Reach alone = {i.rs(), n, offset, offset, (u32)alignment(i)};
                if (is_store(i)) alone.has_stores = true, alone.store_low = alone.store_high = offset;
                reach = (int)reaches_.size();
                reaches_.push_back(alone);
                sizes.push_back(0);
            }
            member_[n] = reach;
            sizes[(u32)reach]++;
        }
        for (u32 r = 1; r < 32; r++)
            if (registers_written(i) & bit(r)) open[r] = -1;
    }
    // A failed check stops before the instruction, which is impossible in a delay slot.
    for (int& reach : member_) {
        if (reach < 0) continue;
        bool begins_in_slot = part.has_slot() && reaches_[(u32)reach].first + 1 == part.count;
        if (sizes[(u32)reach] < WORTHWHILE || begins_in_slot) reach = -1;
    }
}
