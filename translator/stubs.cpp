#include "translator/stubs.h"

#include "translator/text.h"

#include <algorithm>

namespace {

// Finds the registers' values after the part. Returns false if the part does more than load constants and jump.
bool load_constants(const Parts& all, const Part& part, std::map<u32, u32>& values) {
    const bool jumps = part.end == End::JUMP || part.end == End::JUMP_REG;
    for (u32 n = 0; n < part.count; n++) {
        Instruction i = all.at(part.start + 4 * n);
        const bool is_jump = jumps && n + 2 == part.count, adds = i.opcode() == OP_ADDIU || i.opcode() == OP_ORI;
        if (is_jump || i.word == 0) continue;
        if (i.opcode() == OP_LUI) {
            values[i.rt()] = i.immediate() << 16;
        } else if (adds && (i.rs() == 0 || values.count(i.rs()))) {
            const u32 from = i.rs() ? values[i.rs()] : 0;
            values[i.rt()] = i.opcode() == OP_ORI ? from | i.immediate() : from + i.signed_immediate();
        } else {
            return false;
        }
    }
    return jumps && !values.count(0);
}

} // namespace

std::string write_stub(const Parts& all, u32 entry, const std::string& name) {
    const Part& part = all.parts.begin()->second;
    std::map<u32, u32> values;
    if (all.parts.size() != 1 || part.count > PSX_STUB_COUNT || !is_cached(entry)) return "";
    if (!load_constants(all, part, values) || values.size() > PSX_STUB_REGISTERS) return "";
    u32 target = part.target;
    if (part.end == End::JUMP_REG) {
        // The jump reads its register before the delay slot runs.
        const u32 reg = all.at(part.end_address() - 8).rs();
        if (!values.count(reg) || (registers_written(all.at(part.end_address() - 4)) & bit(reg))) return "";
        target = values[reg];
    }
    if ((target & 3) || all.find(target)) return "";
    std::string registers, contents;
    for (auto [reg, value] : values) {
        registers += format("%u, ", reg);
        contents += format("0x%Xu, ", value);
    }
    return "PsxFlow " + name + "(CPUState* ctx, i32 left, u64 next) {\n" +
           format("    static const PsxStub stub = {{0x%08Xu, 0, 0, 0, 0, 0, 0}, 0x%08Xu, 0x%llXull, 0x%Xu, %u, ", entry,
                  target, (unsigned long long)all.free_in(part), all.touched_in(part), part.count) +
           "{" + registers + "}, {" + contents + "}};\n    return psx_run_stub(ctx, left, next, &stub);\n}\n";
}
