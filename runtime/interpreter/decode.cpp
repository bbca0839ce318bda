// Decodes guest code into the form that fast.cpp runs. The decoded code is kept for each block of memory until
// the block's words change.
#include "runtime/interpreter/interpreter_local.h"

#include "runtime/core/code_tables.h"
#include "runtime/core/dispatch.h"
#include "runtime/hooks/sites.h"
#include "runtime/interpreter/precise_slice.h"
#include "runtime/memory/memory.h"
#include "runtime/overlay/evidence.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

DecodedBlock* g_interpreter_ram_blocks[WATCH_BLOCKS];

namespace {

constexpr u32 ROM_BLOCKS = BIOS_ROM_BYTES >> WATCH_SHIFT;

// Blocks are never freed, because code in a block may still be running when the block becomes invalid.
DecodedBlock* s_ram_blocks[WATCH_BLOCKS];
DecodedBlock* s_rom_blocks[ROM_BLOCKS];
bool s_has_decoded; // whether anything was decoded since interpreter_forget_decoded_code

u32 register_bits(Instruction i) {
    TouchedRegisters t = touched_registers(i);
    return (u32)((1ull << t.a | 1ull << t.b | 1ull << t.c) & 0xFFFFFFFE); // the mask drops the bits of $zero and NO_LOAD
}

Op plain(OpKind kind, u32 a, u32 b, u32 c, u32 imm = 0) {
    // An overflow raises an exception even if the result goes to register 0.
    bool can_overflow = kind == DO_ADD || kind == DO_SUB || kind == DO_ADDI;
    return {c ? kind : can_overflow ? DO_ODD : DO_NOP, (u8)a, (u8)b, (u8)c, imm};
}

Op decode_special(Instruction i) {
    static const struct {
        u8 function;
        OpKind kind;
    } three_registers[] = {{FN_SLLV, DO_SLLV}, {FN_SRLV, DO_SRLV}, {FN_SRAV, DO_SRAV}, {FN_ADD, DO_ADD}, {FN_ADDU, DO_ADDU},
                           {FN_SUB, DO_SUB},   {FN_SUBU, DO_SUBU}, {FN_AND, DO_AND},   {FN_OR, DO_OR},   {FN_XOR, DO_XOR},
                           {FN_NOR, DO_NOR},   {FN_SLT, DO_SLT},   {FN_SLTU, DO_SLTU}};
    u32 rs = i.rs(), rt = i.rt(), rd = i.rd();
    for (auto& row : three_registers)
        if (row.function == i.function()) return plain(row.kind, rs, rt, rd);
    switch (i.function()) {
    case FN_SLL: return plain(DO_SLL, rt, 0, rd, i.shift());
    case FN_SRL: return plain(DO_SRL, rt, 0, rd, i.shift());
    case FN_SRA: return plain(DO_SRA, rt, 0, rd, i.shift());
    case FN_JR: return {DO_JR, (u8)rs, 0, 0, 0};
    case FN_JALR: // can't be restarted if it reads and links the same register
        if (rd == 0) return {DO_JR, (u8)rs, 0, 0, 0};
        return {rd == rs ? DO_ODD : DO_JALR, (u8)rs, 0, (u8)rd, 0};
    case FN_SYSCALL:
    case FN_BREAK: return {DO_ODD, 0, 0, 0, 0};
    case FN_MFHI: return {DO_MFHI, 0, 0, (u8)rd, 0};
    case FN_MFLO: return {DO_MFLO, 0, 0, (u8)rd, 0};
    case FN_MTHI: return {DO_MTHI, (u8)rs, 0, 0, 0};
    case FN_MTLO: return {DO_MTLO, (u8)rs, 0, 0, 0};
    case FN_MULT: return {DO_MULT, (u8)rs, (u8)rt, 0, 0};
    case FN_MULTU: return {DO_MULTU, (u8)rs, (u8)rt, 0, 0};
    case FN_DIV: return {DO_DIV, (u8)rs, (u8)rt, 0, 0};
    case FN_DIVU: return {DO_DIVU, (u8)rs, (u8)rt, 0, 0};
    }
    return {DO_ODD, 0, 0, 0, 0}; // unknown functions do nothing, but may raise an exception
}

Op decode(Instruction i) {
    u32 rs = i.rs(), rt = i.rt(), imm = i.signed_immediate(), distance = 4 + (imm << 2);
    Op odd = {DO_ODD, 0, 0, 0, 0};
    auto branch = [&](OpKind kind) { return Op{kind, (u8)rs, (u8)rt, 0, distance}; };
    auto load = [&](OpKind kind) { return rt ? Op{kind, (u8)rs, 0, (u8)rt, imm} : odd; };
    auto store = [&](OpKind kind) { return Op{kind, (u8)rs, (u8)rt, 0, imm}; };
    switch (i.opcode()) {
    case OP_SPECIAL: return decode_special(i);
    case OP_REGIMM: return rt == RT_BLTZ ? branch(DO_BLTZ) : rt == RT_BGEZ ? branch(DO_BGEZ) : odd;
    case OP_J: return {DO_J, 0, 0, 0, i.jump_target(0)};
    case OP_JAL: return {DO_JAL, 0, 0, 0, i.jump_target(0)};
    case OP_BEQ: return branch(DO_BEQ);
    case OP_BNE: return branch(DO_BNE);
    case OP_BLEZ: return branch(DO_BLEZ);
    case OP_BGTZ: return branch(DO_BGTZ);
    case OP_ADDI: return plain(DO_ADDI, rs, 0, rt, imm);
    case OP_ADDIU: return plain(DO_ADDIU, rs, 0, rt, imm);
    case OP_SLTI: return plain(DO_SLTI, rs, 0, rt, imm);
    case OP_SLTIU: return plain(DO_SLTIU, rs, 0, rt, imm);
    case OP_ANDI: return plain(DO_ANDI, rs, 0, rt, i.immediate());
    case OP_ORI: return plain(DO_ORI, rs, 0, rt, i.immediate());
    case OP_XORI: return plain(DO_XORI, rs, 0, rt, i.immediate());
    case OP_LUI: return plain(DO_LUI, 0, 0, rt, i.immediate() << 16);
    case OP_COP2: return instruction_is_supported(i) ? Op{DO_ASIDE, 0, 0, 0, 0} : odd;
    case OP_LWC2:
    case OP_SWC2: return {DO_ASIDE, 0, 0, 0, 0};
    case OP_LB: return load(DO_LB);
    case OP_LBU: return load(DO_LBU);
    case OP_LH: return load(DO_LH);
    case OP_LHU: return load(DO_LHU);
    case OP_LW: return load(DO_LW);
    case OP_LWL: return load(DO_LWL);
    case OP_LWR: return load(DO_LWR);
    case OP_SB: return store(DO_SB);
    case OP_SH: return store(DO_SH);
    case OP_SW: return store(DO_SW);
    case OP_SWL: return store(DO_SWL);
    case OP_SWR: return store(DO_SWR);
    }
    return odd;
}

// Returns whether the instruction after a load can notice that the loaded value arrives late.
bool sees_old_value(Instruction load, Instruction next) {
    bool merges = (next.opcode() == OP_LWL || next.opcode() == OP_LWR) && next.rt() == load.rt();
    bool replaces = is_load(next) && next.rt() == load.rt(); // the first load's value is never written
    return !merges && (replaces || (read_registers(next) >> load.rt() & 1));
}

bool is_overwritten(const DecodedBlock& block, u32 n) { return n < BLOCK_OPS && (block.overwritten >> n & 1); }

// Returns whether fast.cpp can't run the op. This may depend on the instruction after it.
bool is_odd(const DecodedBlock& block, u32 n, OpKind kind, u32 address) {
    if (kind == DO_ODD || is_overwritten(block, n) || dispatch_must_see_address(address + 4 * n)) return true;
    if (g_dispatch_sees_calls && (kind == DO_JAL || kind == DO_JALR)) return true;
    const Instruction branch = {block.words[n]};
    const u32 from = address + 4 * n, to = branch.branch_target(from);
    if (is_loop(branch, from, to) && dispatch_must_see_address(to)) return true; // step.cpp has to record the loop
    if (site_is_at(address + 4 * n) || (is_branch(kind) && site_is_at(address + 4 * n + 4))) return true;
    Instruction next = {block.words[n + 1]};
    if (is_branch(kind)) {
        OpKind slot = decode(next).kind;
        return is_branch(slot) || slot >= DO_ASIDE || is_overwritten(block, n + 1);
    }
    return is_ram_load(kind) && (is_overwritten(block, n + 1) || sees_old_value({block.words[n]}, next));
}

// Decodes op `n` of the block at `address`.
void decode_op(DecodedBlock& block, u32 n, u32 address) {
    Op& op = block.ops[n];
    op = decode({block.words[n]});
    if (is_odd(block, n, op.kind, address)) op.kind = DO_ODD;
    block.translated &= ~(1ull << n);
    u32 at = address + 4 * n;
    block.translated |= (u64)(has_translated_code(at) || (g_code_evidence && code_evidence_wants(at))) << n;
    if (n == BLOCK_OPS - 1 && is_branch(op.kind)) block.ops[BLOCK_OPS] = decode({block.words[BLOCK_OPS]});
    if ((n & 3) == 3) op.kind = (OpKind)(op.kind + AT_LINE_END);
}

// Decodes the ops from `first` up to `end`, and the earlier ops that depend on them. Each op depends on the next one, and a
// load depends on several.
void decode_ops(DecodedBlock& block, u32 first, u32 end, u32 address) {
    enum : u32 { LOOK_AHEAD = RAM_LATENCY + 1 };
    first -= std::min<u32>(first, LOOK_AHEAD);
    if (end >= BLOCK_OPS) {
        end = BLOCK_OPS;
        // The last entry leads to the next block. If the last op is a branch, its delay slot takes this place instead. With
        // precise slices the run stops here, so that the time is checked more often.
        block.ops[end] = {g_psx_precise_slice ? DO_ODD : DO_NEXT_BLOCK, 0, 0, 0, 0};
    }
    for (u32 n = first; n < end; n++) decode_op(block, n, address);
    for (u32 n = first; n < end; n++)
        if (is_ram_load(block.ops[n].kind)) block.ops[n].b = (u8)free_slots(block, n, n + 2, block.ops[n].c, RAM_LATENCY);
}

// Decodes the words that have changed since the last time.
void decode_block(DecodedBlock& block, const u32* words, u32 address) {
    u32 first = BLOCK_OPS + 1, end = 0;
    for (u32 n = 0; n <= BLOCK_OPS; n++) {
        if (block.is_decoded && block.words[n] == words[n] && !is_overwritten(block, n)) continue;
        first = std::min(first, n);
        end = n + 1;
        block.words[n] = words[n];
        block.touched[n] = register_bits({words[n]});
    }
    block.is_decoded = true;
    block.overwritten = 0;
    if (end) decode_ops(block, first, end, address);
}

// Returns whether the block's last instruction can only be decoded together with the first one of the next block. This is true
// for a branch, whose delay slot is there, and for a load, because the next instruction may read the register too early.
bool needs_next_word(const u32* words) {
    Instruction last = {words[BLOCK_OPS - 1]};
    return is_control_transfer(last) || is_load(last);
}

DecodedBlock* make_valid(DecodedBlock*& block, const u8* memory, u32 address) {
    if (!block && !(block = (DecodedBlock*)calloc(1, sizeof(DecodedBlock)))) return nullptr;
    u32 words[BLOCK_OPS + 1];
    memcpy(words, memory, 4 * BLOCK_OPS);
    words[BLOCK_OPS] = 0;
    if (needs_next_word(words)) psx_peek_word(address + 4 * BLOCK_OPS, &words[BLOCK_OPS]);
    decode_block(*block, words, address);
    s_has_decoded = true;
    return block;
}

} // namespace

u32 free_slots(const DecodedBlock& block, u32 entered, u32 from, u32 reg, u32 most) {
    // How these ops change a load's shadow is only known at run time.
    auto breaks_off = [](OpKind kind) { return base_kind(kind) >= DO_NEXT_BLOCK || waits_for_hi_lo(kind); };
    if (from > entered && breaks_off(block.ops[from - 1].kind)) return most;
    for (u32 n = 0; n < most; n++) {
        u32 at = from + n;
        if (at > BLOCK_OPS || base_kind(block.ops[at].kind) >= DO_NEXT_BLOCK) return most;
        if (block.touched[at] >> reg & 1 && reg) return n + 1;
        bool is_slot = at > entered && is_branch(block.ops[at - 1].kind);
        if (is_slot || breaks_off(block.ops[at].kind)) return most;
    }
    return most;
}

DecodedBlock* interpreter_block(u32 address) {
    u32 p = physical_address(address);
    if (address >= 0xA0000000 || (address >= 0x20000000 && address < 0x80000000) || (address & 3)) return nullptr;
    if (!(address & NOT_MAIN_RAM)) {
        u32 n = (p & g_psx_ram_mask) >> WATCH_SHIFT, next = (n + 1) & (g_psx_ram_mask >> WATCH_SHIFT);
        DecodedBlock* block = make_valid(s_ram_blocks[n], g_psx_ram + (n << WATCH_SHIFT), n << WATCH_SHIFT);
        if (!block) return nullptr;
        g_psx_block_watch[n] |= WATCH_DECODED;
        if (needs_next_word(block->words)) g_psx_block_watch[next] |= WATCH_DECODED;
        return g_interpreter_ram_blocks[n] = block;
    }
    if (p < BIOS_ROM || p >= BIOS_ROM + BIOS_ROM_BYTES) return nullptr;
    u32 n = (p - BIOS_ROM) >> WATCH_SHIFT;
    if (s_rom_blocks[n] && s_rom_blocks[n]->is_decoded) return s_rom_blocks[n];
    return make_valid(s_rom_blocks[n], memory_get_bios_ptr() + (n << WATCH_SHIFT), BIOS_ROM + (n << WATCH_SHIFT));
}

// Call when the first word of the next block was written. Invalidates the last instruction if it was decoded with that word.
static void forget_last_op(DecodedBlock*& block) {
    if (!block || !needs_next_word(block->words)) return;
    block->ops[BLOCK_OPS - 1].kind = DO_ODD;
    block->words[BLOCK_OPS] = ~block->words[BLOCK_OPS]; // no longer matches memory, so the word is decoded again
    block = nullptr;
}

// Programs often keep data right after their code. Once a program has written a word, fast.cpp no longer runs it. The word is
// only decoded again if it turns out to be code.
void interpreter_note_own_write(u32 offset) {
    if (g_code_evidence) code_evidence_note_write(offset);
    u32 n = offset >> WATCH_SHIFT, word = offset / 4 % BLOCK_OPS;
    if (word == 0) forget_last_op(g_interpreter_ram_blocks[(n - 1) & (g_psx_ram_mask >> WATCH_SHIFT)]);
    DecodedBlock* block = g_interpreter_ram_blocks[n];
    if (!block || is_overwritten(*block, word)) return;
    block->overwritten |= 1ull << word;
    decode_ops(*block, word, word + 1, n << WATCH_SHIFT);
}

bool interpreter_decode_again(u32 pc) {
    if (pc & NOT_CACHED_RAM) return false;
    DecodedBlock*& block = g_interpreter_ram_blocks[(pc & g_psx_ram_mask) >> WATCH_SHIFT];
    bool was_written = block && (block->overwritten >> pc / 4 % BLOCK_OPS & 3); // the instruction itself or its delay slot
    if (was_written) block = nullptr;
    return was_written;
}

void interpreter_note_code_write(u32 block) {
    if (g_code_evidence) code_evidence_drop(block);
    g_interpreter_ram_blocks[block] = nullptr;
    g_interpreter_ram_blocks[(block - 1) & (g_psx_ram_mask >> WATCH_SHIFT)] = nullptr;
}

void interpreter_ignore_place(u32 pc) {
    if (pc & NOT_CACHED_RAM) return;
    DecodedBlock* block = g_interpreter_ram_blocks[(pc & g_psx_ram_mask) >> WATCH_SHIFT];
    if (block && !has_translated_code(pc)) block->translated &= ~(1ull << pc / 4 % BLOCK_OPS);
}

void interpreter_forget_decoded_code() {
    if (!s_has_decoded) return;
    s_has_decoded = false;
    for (DecodedBlock*& block : g_interpreter_ram_blocks) block = nullptr;
    for (DecodedBlock* block : s_ram_blocks)
        if (block) block->is_decoded = false;
    for (DecodedBlock* block : s_rom_blocks)
        if (block) block->is_decoded = false;
}
