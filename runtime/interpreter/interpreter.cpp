#include "runtime/interpreter/interpreter_local.h"

#include "runtime/core/dispatch.h"
#include "runtime/diagnostics/instruction_trace.h"
#include "runtime/interpreter/precise_slice.h"
#include "runtime/memory/memory.h"
#include "runtime/overlay/evidence.h"

u64 g_dirty_ram_blocks_run, g_dirty_ram_insns_run;
u64 g_interpreter_stays_until;
UnsupportedInstruction g_interpreter_unsupported;

// Reads the instruction at pc. Returns false if step.cpp can't run it or its delay slot.
static bool fetch(const CPUState* ctx, u32 pc, u32& word) {
    enum : u32 { SP = 29, RA = 31 };
    u32 slot = 0;
    const char* reason = nullptr;
    if (!psx_peek_code(pc, &word)) {
        reason = "no memory";
    } else if (!instruction_is_supported({word})) {
        reason = "unknown instruction";
    } else if (is_control_transfer({word}) && psx_peek_code(pc + 4, &slot)) {
        reason = is_control_transfer({slot})         ? "control-transfer in delay slot"
                 : !instruction_is_supported({slot}) ? "unknown instruction"
                                                     : nullptr;
    }
    if (reason) g_interpreter_unsupported = {reason, pc, word, ctx->gpr[RA], ctx->gpr[SP], g_interpreter_unsupported.count + 1};
    return !reason;
}

static std::map<u32, InterpreterEntry> s_entries;
static bool s_entries_wanted;

const std::map<u32, InterpreterEntry>& interpreter_entries() {
    s_entries_wanted = true;
    return s_entries;
}

static void note_entry(const CPUState* ctx, u32 pc) {
    enum : size_t { MOST = 1 << 18 };
    enum : u32 { RA = 31 };
    static InterpreterEntry* s_latest;
    static u64 s_insns_before;
    if (s_latest) s_latest->insns += g_dirty_ram_insns_run - s_insns_before;
    s_insns_before = g_dirty_ram_insns_run;
    s_latest = nullptr;
    const u32 place = physical_address(pc);
    if (s_entries.size() == MOST && !s_entries.contains(place)) return;
    s_latest = &s_entries[place];
    s_latest->calls++;
    s_latest->ra = ctx->gpr[RA];
}

// Returns whether the address is in the program's part of RAM, above the kernel's.
static bool is_programs(u32 address) {
    enum : u32 { USER_RAM = 0x10000 };
    return !(address & NOT_MAIN_RAM) && (address & g_psx_ram_mask) >= USER_RAM;
}

static bool is_call(Instruction i) { return i.opcode() == OP_JAL || (i.opcode() == OP_SPECIAL && i.function() == FN_JALR); }

int interpreter_run(CPUState* ctx, u32 pc, u32 return_pc) {
    g_dirty_ram_blocks_run++;
    if (RARELY(s_entries_wanted)) note_entry(ctx, pc);
    bool sliced = false;
    SliceExit why = SLICE_REACHED_ADDRESS;
    // The interpreter often finishes a translated kernel function and goes on with the program, which may have no translation.
    // Reports must then name the program's address, and not the kernel function.
    bool is_in_kernel = !g_guest_place.interpreted && !is_programs(g_guest_place.function);
    for (bool began = false;;) {
        if (RARELY(is_in_kernel) && is_programs(pc)) {
            g_guest_place.function = pc;
            g_guest_place.interpreted = true;
            is_in_kernel = false;
        }
        if (RARELY(g_psx_precise_slice)) sliced = psx_slice_includes(ctx, pc, sliced);
        if (!sliced && interpreter_can_run_fast(ctx, pc)) {
            FastRun run = interpreter_run_fast(ctx, pc, return_pc);
            began |= run.pc != pc || run.why != Stop::ODD_INSTRUCTION;
            pc = run.pc;
            if (run.why == Stop::BLOCK_END) psx_block_end(ctx, pc);
            if (run.why == Stop::RETURNED || (run.why == Stop::BLOCK_END && !goes_on(pc, return_pc))) break;
            if (run.why == Stop::BLOCK_END || interpreter_decode_again(pc)) continue;
        }
        if (began && (load_delay_is_armed() ? dispatch_must_see_address(pc) : dispatch_wants_address(ctx, pc))) break;
        if (RARELY(g_code_evidence) && code_evidence_note(ctx, pc)) {
            interpreter_ignore_place(pc);
            continue;
        }
        u32 word = 0;
        if (!fetch(ctx, pc, word)) {
            if (!began) return 0;
            why = SLICE_UNSUPPORTED;
            break;
        }
        began = true;
        const bool is_seen_call = RARELY(g_dispatch_sees_calls) && is_call({word});
        instruction_trace_note(ctx, pc);
        note_odd_instruction(pc);
        bool transferred;
        pc = interpreter_step_word(ctx, pc, word, &transferred);
        if (!transferred) continue;
        land_load_delay(ctx); // other code may read the register now, and must see the loaded value
        psx_block_end(ctx, pc);
        if (!goes_on(pc, return_pc) || is_seen_call) break;
    }
    land_load_delay(ctx);
    if (sliced) psx_slice_end(ctx, pc, why);
    ctx->pc = pc;
    return 1;
}

bool dirty_ram_run_span(CPUState* ctx, u32 start, u32 end, u64 most_cycles) {
    enum : u32 { RA = 31 };
    // The last condition is true if the addresses are in different segments.
    if (start >= end || (start | end) & 3 || (start ^ end) >> 29) return false;
    const auto is_inside = [=](u32 address) { return address - start <= end - start; };
    const u64 limit = psx_cycle_count + most_cycles;
    u32 pc = start, word = 0;
    while (pc != end && is_inside(pc) && psx_cycle_count < limit && fetch(ctx, pc, word)) {
        bool transferred;
        pc = interpreter_step_word(ctx, pc, word, &transferred);
        if (!transferred) continue;
        land_load_delay(ctx);
        psx_block_end(ctx, pc);
        const u32 back = ctx->gpr[RA];
        if (is_inside(pc) || !is_inside(back)) continue;
        psx_dispatch_call(ctx, pc, back);
        pc = back;
    }
    land_load_delay(ctx);
    ctx->pc = pc;
    return pc == end;
}
