// The local variables of a translated function, most of them guest registers, and the places where it can stop.
#pragma once

#include "translator/parts.h"
#include "translator/text.h"

#include <set>

class Locals {
public:
    // Registers that may differ from the context's at the instruction being written, and registers whose variables are valid on
    // every path to it.
    Registers changed = 0, held = 0;

    // Returns a register's name in C, for reading it.
    std::string read(u32 n);
    void write(Text& c, u32 n, const std::string& value);
    void wrote(Registers registers);

    void write_back(Text& c, Registers registers);
    static void read_all(Text& c, Registers registers);

    // Returns C statements that stop before the instruction at `address`. `paid_early` is the number of cycles to give back if
    // the variable `shadow` says that the shadow there has ended.
    std::string stop(const Moment& now, u32 address, u32 paid_early);

    // Declares the pointer through which a reach accesses memory (translator/reaches.h).
    void use_base(u32 reg) { bases_ |= bit(reg); }

    bool can_stop() const { return !stops_.empty(); }
    void declare(Text& c, Registers used, u32 entry) const;
    void read_at_start(Text& c) const { read_all(c, read_at_start_); }
    void write_stops(Text& c);

private:
    std::vector<std::string> places_;
    std::set<std::pair<Registers, bool>> stops_; // registers to write back, and whether `shadow` matters
    Registers read_at_start_ = 0, bases_ = 0;
};
