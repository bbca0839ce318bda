// The hooks for the widescreen engine's sites. Each hook applies the rule for its instruction. Hooks are only installed while
// the engine is on, or while a margin is forced.
#include "runtime/widescreen/cull_local.h"

#include "runtime/hooks/sites.h"
#include "runtime/include/guest_instruction.h"
#include "runtime/memory/memory.h"
#include "runtime/widescreen/backdrops.h"
#include "runtime/widescreen/columns.h"
#include "runtime/widescreen/primitives.h"

#include <optional>
#include <vector>

namespace {

using Answer = std::optional<u32>; // empty if the instruction has to run unchanged

// --- Branches ---

bool unpatched_branch_is_taken(Instruction in, i32 rs, i32 rt) {
    switch (in.opcode()) {
    case OP_BEQ: return rs == rt;
    case OP_BNE: return rs != rt;
    case OP_BLEZ: return rs <= 0;
    case OP_BGTZ: return rs > 0;
    }
    return in.rt() & RT_BGEZ ? rs >= 0 : rs < 0;
}

bool is_taken(u32 pc, Instruction in, i32 rs, i32 rt) {
    const bool is_keep = psx_ws_is_cull_branch_keep_site(pc) && psx_ws_x_margin() > 0;
    const bool tests_sign = in.opcode() == OP_REGIMM;
    int taken = unpatched_branch_is_taken(in, rs, rt);
    if (tests_sign && !(in.rt() & RT_BGEZ)) {
        if (psx_ws_is_cull_bltz_site(pc))
            taken = psx_ws_cull_bltz(rs);
        else if (psx_ws_is_cull_screen_x_site(pc))
            taken = psx_ws_cull_bltz_hi(rs);
    } else if (tests_sign && psx_ws_is_cull_bgez_site(pc)) {
        taken = psx_ws_cull_bgez(rs);
    }
    if (is_keep) taken = 0;
    if (tests_sign || in.opcode() == OP_BNE) taken = psx_ws_masked_reject_site(pc, in.word, u32(rs), taken);
    if (tests_sign || in.opcode() == OP_BLEZ || in.opcode() == OP_BGTZ) taken = psx_ws_nclip_branch(pc, in.word, rs, taken);
    return taken;
}

void branch(const CPUState* cpu, SiteStep& step) {
    const Instruction in = {step.instruction};
    const i32 rs = i32(cpu->gpr[in.rs()]), rt = i32(cpu->gpr[in.rt()]);
    const bool taken = is_taken(step.address, in, rs, rt);
    if (taken == unpatched_branch_is_taken(in, rs, rt)) return;
    if (taken)
        step.instruction = u32(OP_BEQ) << 26 | in.immediate(); // r0 equals r0: always taken
    else
        step.done = true;
}

// --- Arithmetic: what the register gets ---

Answer compare_immediate(CPUState* cpu, u32 pc, Instruction in, u32 rs) {
    const u32 imm = in.signed_immediate();
    const int vanilla = i32(rs) < i32(imm);
    i32 kept;
    if (psx_ws_aspect_cone_site(cpu, pc, in.word, vanilla, &kept)) return kept;
    if (psx_ws_cull_keep_site(pc, in.word, vanilla, &kept)) return kept;
    if (psx_ws_is_cull_depth_site(pc)) return i32(rs) < psx_ws_depth_bound(i32(imm));
    if (!imm && psx_ws_is_cull_screen_x_site(pc)) return psx_ws_cull_bltz_hi(i32(rs));
    if (psx_ws_is_cull_slti_lower_site(pc)) return psx_ws_cull_slti_lower(i32(rs), in.word);
    if (psx_ws_is_cull_slti_site(pc)) return psx_ws_cull_slti(i32(rs), i32(imm));
    return {};
}

Answer compare_unsigned_immediate(u32 pc, Instruction in, u32 rs) {
    const u32 imm = in.signed_immediate();
    i32 kept;
    if (psx_ws_cull_keep_site(pc, in.word, rs < imm, &kept)) return kept;
    if (psx_ws_is_cull_depth_site(pc)) return rs < u32(psx_ws_depth_bound(i32(imm)));
    if (psx_ws_is_cull_vxrange_site(pc)) return psx_ws_cull_vxrange(rs, imm);
    if (psx_ws_is_cull_range_site(pc)) return rs < imm + 2 * u32(psx_ws_activation_margin());
    if (psx_ws_is_cull_screen_x_site(pc)) return psx_ws_cull_sltiu(rs, imm);
    return {};
}

Answer add_immediate(u32 pc, Instruction in, u32 rs) {
    const u32 imm = in.signed_immediate();
    u32 angle;
    if (psx_ws_angle_site(pc, in.word, &angle)) return angle;
    if (in.opcode() == OP_ADDIU && !in.rs() && psx_ws_is_signed_x_bound_site(pc, in.word))
        return u32(psx_ws_screen_x_bound(i32(imm)));
    if (in.opcode() != OP_ADDIU) return {};
    if (psx_ws_is_cull_bias_lower_site(pc)) return rs + imm - u32(psx_ws_activation_margin());
    if (psx_ws_is_cull_bias_site(pc)) return rs + imm + u32(psx_ws_activation_margin());
    return {};
}

Answer load_upper(u32 pc, Instruction in) {
    const u32 value = in.immediate() << 16;
    if (psx_ws_is_signed_x_bound_site(pc, in.word)) return u32(psx_ws_player_x_bound(i32(value)));
    if (psx_ws_is_cull_screen_x_site(pc)) return psx_ws_cull_lui_hi(in.immediate(), value);
    return {};
}

Answer compute(CPUState* cpu, u32 pc, Instruction in, u32 rs, u32 rt) {
    i32 kept;
    switch (in.function()) {
    case FN_SUB:
    case FN_SUBU:
        if (in.rs() || !psx_ws_is_cull_negsub_site(pc)) return {};
        return u32(-psx_ws_x_margin()) - rt;
    case FN_AND: {
        const u32 reg = psx_ws_sxy_cull_vertex_reg(pc, in.word, psx_guest_read_word);
        if (!reg) return {};
        return psx_ws_cull_sxy_and(reg == in.rt() ? rs : rt, cpu->gpr[reg]);
    }
    case FN_SLT:
        if (psx_ws_cull_scale_site(pc, in.word, rs, rt, &kept)) return kept;
        if (psx_ws_aspect_cone_site(cpu, pc, in.word, i32(rs) < i32(rt), &kept)) return kept;
        if (psx_ws_cull_keep_site(pc, in.word, i32(rs) < i32(rt), &kept)) return kept;
        return {};
    case FN_SLTU:
        if (psx_ws_cull_packed_x_site(pc, in.word, rs, rt, &kept)) return kept;
        if (psx_ws_cull_scale_site(pc, in.word, rs, rt, &kept)) return kept;
        if (psx_ws_cull_keep_site(pc, in.word, rs < rt, &kept)) return kept;
        if (psx_ws_is_cull_screen_x_site(pc)) return psx_ws_cull_sltu_band(rs, rt);
        return {};
    }
    return {};
}

Answer compute(CPUState* cpu, u32 pc, Instruction in) {
    const u32 rs = cpu->gpr[in.rs()], rt = cpu->gpr[in.rt()];
    switch (in.opcode()) {
    case OP_SPECIAL: return compute(cpu, pc, in, rs, rt);
    case OP_ADDI:
    case OP_ADDIU: return add_immediate(pc, in, rs);
    case OP_SLTI: return compare_immediate(cpu, pc, in, rs);
    case OP_SLTIU: return compare_unsigned_immediate(pc, in, rs);
    case OP_LUI: return load_upper(pc, in);
    case OP_ORI:
        if (in.rs() || !psx_ws_is_signed_x_bound_site(pc, in.word)) return {};
        return u32(psx_ws_screen_x_bound(i32(in.immediate())));
    }
    return {};
}

// --- Loads and stores ---

Answer load(u32 pc, Instruction in, u32 address) {
    if (address % (in.opcode() == OP_LW ? 4 : 2)) return {}; // the instruction itself will fault
    u32 value;
    switch (in.opcode()) {
    case OP_LW: value = psx_guest_read_word(address); break;
    case OP_LH: value = u32(i16(psx_guest_read_half(address))); break;
    case OP_LHU: value = psx_guest_read_half(address); break;
    default: return {};
    }
    u32 wide = value;
    if (in.opcode() == OP_LW && psx_ws_is_local_viewport_width_site(pc))
        wide = psx_ws_local_viewport_width(value);
    else if (in.opcode() == OP_LW && psx_ws_is_cull_plane_nx_site(pc))
        wide = u32(psx_ws_plane_nx(i32(value)));
    else if (in.opcode() == OP_LW && psx_ws_is_cull_xclip_load_site(pc))
        wide = u32(psx_ws_xclip_bound(i32(value)));
    else if (psx_ws_is_cull_clip_edge_x_load_site(pc))
        wide = u32(psx_ws_clip_edge_x(i32(value), i32(psx_ws_clip_edge_width())));
    return wide == value ? Answer() : Answer(wide);
}

void store(const CPUState* cpu, SiteStep& step, Instruction in) {
    const u32 address = cpu->gpr[in.rs()] + in.signed_immediate(), value = cpu->gpr[in.rt()];
    if (in.opcode() != OP_SH || address % 2 || !psx_ws_is_backdrop_site(step.address)) return;
    const u32 wide = u32(psx_ws_backdrop_x(i16(value)));
    if (u16(wide) == u16(value)) return;
    psx_host_write_half(address, wide & 0xFFFF);
    step.done = true;
}

// --- Columns of a scrolling background ---

// Returns what a simple instruction leaves in its register. Returns nothing for other instructions.
Answer unpatched_result(const CPUState* cpu, Instruction in) {
    const u32 rs = cpu->gpr[in.rs()], rt = cpu->gpr[in.rt()], imm = in.signed_immediate(), address = rs + imm;
    switch (in.opcode()) {
    case OP_ADDIU: return rs + imm;
    case OP_ANDI: return rs & in.immediate();
    case OP_ORI: return rs | in.immediate();
    case OP_LW: return address % 4 ? Answer() : psx_guest_read_word(address);
    case OP_LH: return address % 2 ? Answer() : u32(i16(psx_guest_read_half(address)));
    case OP_LHU: return address % 2 ? Answer() : psx_guest_read_half(address);
    case OP_SPECIAL: break;
    default: return {};
    }
    switch (in.function()) {
    case FN_ADDU: return rs + rt;
    case FN_SUBU: return rs - rt;
    case FN_OR: return rs | rt;
    case FN_AND: return rs & rt;
    case FN_SLL: return rt << in.shift();
    case FN_SRL: return rt >> in.shift();
    case FN_SRA: return u32(i32(rt) >> in.shift());
    }
    return {};
}

Answer column(const CPUState* cpu, u32 pc, Instruction in) {
    const bool compares = in.opcode() == OP_SLTI || (in.opcode() == OP_SPECIAL && in.function() == FN_SLT);
    const Answer usual = compares ? Answer(cpu->gpr[in.rs()]) : unpatched_result(cpu, in);
    const u32 cap = in.opcode() == OP_SLTI ? in.signed_immediate() : cpu->gpr[in.rt()];
    u32 answer;
    return usual && ws_column_answer(pc, *usual, i32(cap), &answer) ? Answer(answer) : Answer();
}

void at_column_site(CPUState* cpu, SiteStep& step, void*) {
    const Instruction in = {step.instruction};
    if (physical_address(g_ws_bg2d_sites.init_function) == physical_address(step.address)) return psx_ws_qorv_bg_stage_init();
    const Answer answer = column(cpu, step.address, in);
    if (!answer) return;
    cpu->gpr[written_register(in)] = *answer;
    step.done = true;
}

// --- Functions that are called with a sprite of the HUD ---

std::vector<u32> s_sprite_functions;
void at_sprite_function(CPUState* cpu, SiteStep&, void*) { psx_ws_sprite_tag(cpu); }

// --- All together ---

void at_site(CPUState* cpu, SiteStep& step, void*) {
    const Instruction in = {step.instruction};
    if (in.opcode() == OP_REGIMM || (in.opcode() >= OP_BEQ && in.opcode() <= OP_BGTZ)) return branch(cpu, step);
    if (is_store(in)) return store(cpu, step, in);
    const bool loads = is_load(in);
    const Answer answer =
        loads ? load(step.address, in, cpu->gpr[in.rs()] + in.signed_immediate()) : compute(cpu, step.address, in);
    if (!answer) return;
    cpu->gpr[written_register(in)] = *answer;
    step.done = true;
}

// Installs `hook` at the `wanted` addresses, and removes it from the others.
struct Sites {
    SiteHook hook;
    std::vector<u32> known, wanted;

    void update() {
        std::sort(wanted.begin(), wanted.end());
        wanted.erase(std::unique(wanted.begin(), wanted.end()), wanted.end());
        if (wanted == known) return;
        for (const u32 address : known) site_remove(address, hook, nullptr);
        for (const u32 address : wanted) site_add(address, hook, nullptr);
        known = wanted;
    }
};
Sites s_culls = {at_site, {}, {}}, s_columns = {at_column_site, {}, {}}, s_sprites = {at_sprite_function, {}, {}};

} // namespace

void ws_sites_changed() {
    s_culls.wanted.clear();
    s_columns.wanted.clear();
    if (g_ws_on || g_ws.margin_override > 0) {
        const auto add = [](u32 address) { s_culls.wanted.push_back(address); };
        ws_each_cull_site(add);
        ws_each_cone_site(add);
        ws_each_backdrop_site(add);
        ws_each_width_site(add);
    }
    if (g_ws.mode == WS_NATIVE_WIDE) ws_each_column_site([](u32 address) { s_columns.wanted.push_back(address); });
    s_sprites.wanted = g_ws_on ? s_sprite_functions : std::vector<u32>();
    s_culls.update();
    s_columns.update();
    s_sprites.update();
}

void gpu_ws_set_sprite_functions(const u32* functions, int count) {
    s_sprite_functions.assign(functions, functions + count);
    ws_sites_changed();
}
