// Writes the instructions of one part in C.
#pragma once

#include "translator/locals.h"
#include "translator/reaches.h"

class InstructionWriter {
public:
    // Set `in_shadow` if the part may be entered in the shadow of an earlier load.
    InstructionWriter(const Parts& all, const Part& part, bool in_shadow, Locals& locals)
        : all_(all), part_(part), in_shadow_(in_shadow), reaches_(all, part), locals_(locals), has_engine_(part.is_engine_done),
          is_engine_done_(part.is_engine_done) {}

    void write(Text& c, u32 n);
    // Writes what the branch or jump at n does before its delay slot runs. Returns its condition in C, or "" if it has none.
    std::string decide(Text& c, u32 n);
    // Returns C statements that stop before instruction n. If n is a delay slot, they stop before its branch.
    std::string stop(u32 n) const;

    // Returns true if the shadow of an earlier load may still save cycles.
    bool is_early(const Moment& now) const { return in_shadow_ && now.is_early(); }
    // Called if fetching instruction n may end the shadow of the part's own load. From there on, the C variable `shadow` says
    // whether that has happened.
    void may_lose_shadow(u32 n) { lost_from_ = n; }
    // Returns the extra cycles that were charged in advance for instruction n and those after it, because fetching a line may
    // have ended the shadow that covers them. Returns 0 if there were none.
    u32 paid_early(u32 n) const;

private:
    const Moment& at(u32 n) const { return part_.moments[n]; }
    u32 address(u32 n) const { return part_.start + 4 * n; }
    std::string read(u32 reg) { return locals_.read(reg); }
    std::string operand(Instruction i, u32 reg);

    void compute_address(Text& c, Instruction i);
    void check_reach(Text& c, u32 n, const Reach& reach);
    void load(Text& c, u32 n, Instruction i);
    void store(Text& c, u32 n, Instruction i);
    std::string time_after(u32 n) const;
    void start_calculation(Text& c, u32 n, const std::string& latency);
    void wait_for_result(Text& c, u32 n);
    void multiply(Text& c, u32 n, Instruction i);
    void check_engine(Text& c, u32 n);
    void wait_for_engine(Text& c, u32 n);
    void set_engine(Text& c, u32 reg, const std::string& value);
    void coprocessor2(Text& c, u32 n, Instruction i);
    void add(Text& c, u32 n, const char* operation, u32 to, const std::string& a, const std::string& b);
    void special(Text& c, u32 n, Instruction i);
    void immediate(Text& c, u32 n, Instruction i);

    const Parts& all_;
    const Part& part_;
    bool in_shadow_;
    Reaches reaches_;
    Locals& locals_;
    u32 lost_from_ = ~0u;
    // What is known at the current instruction.
    bool is_result_there_ = false; // the multiplier or divider has finished
    bool has_engine_;              // the geometry engine is switched on
    bool is_engine_done_;          // the engine has finished its last command
};
