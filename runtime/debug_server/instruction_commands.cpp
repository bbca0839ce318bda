// Debug commands that record the guest's instructions one by one. While instructions are recorded or watched, the guest is
// interpreted, which doesn't change its guest time.
#include "platform/files.h"
#include "runtime/core/events.h"
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/ring_lists.h"
#include "runtime/diagnostics/instruction_trace.h"
#include "runtime/include/guest_instruction.h"
#include "runtime/memory/memory.h"

#include <cstring>

enum : u32 { A0 = 4, SP = 29, RA = 31 };

// --- Recorded from the first request on, until "arm" is 0 or the guest reaches a chosen address ---

static bool keep_recording(const DebugRequest& request) {
    const bool wanted = request.flag("arm") != 0 && !instruction_trace_freeze().frozen;
    return instruction_trace_arm(wanted);
}

static void show(DebugReply& reply, u64 n, const InstructionRecord& r) {
    reply.object().number("seq", i64(n)).number("cycle", i64(r.cycle)).number("frame", r.frame);
    reply.hex("pc", r.pc).hex("insn", r.instruction).registers("regs", r.gpr).close();
}

static void list_instructions(const DebugRequest& request, DebugReply& reply) {
    if (!keep_recording(request)) return reply.fail("oom");
    const DebugAddresses wanted(request, "pc_lo", "pc_hi");
    const bool only_changes = request.flag("changed_only") == 1;
    const auto changes_s0 = [](u64 n, const InstructionRecord& r) {
        const InstructionRecord* next = g_instruction_trace.get(n + 1);
        return next && next->gpr[16] != r.gpr[16];
    };
    reply.hex("pc_lo", wanted.low).hex("pc_hi", wanted.high).number("changed_only", only_changes);
    list_ring(
        reply, g_instruction_trace, ring_list(request, 256, INSTRUCTION_RECORDS),
        [&](u64 n, const InstructionRecord& r) { return wanted.hold(r.pc) && (!only_changes || changes_s0(n, r)); }, show);
}

static void write_instructions(const DebugRequest& request, DebugReply& reply, const char* usual_path,
                               bool (*wanted)(u64 n, const InstructionRecord& r)) {
    if (!keep_recording(request)) return reply.fail("oom");
    char path[512];
    if (!request.text("path", path, sizeof path)) snprintf(path, sizeof path, "%s", usual_path);
    DebugReply file;
    file.begin_plain();
    const int count = add_entries(file, g_instruction_trace, {INSTRUCTION_RECORDS, LATEST_ONES, "instructions"}, wanted, show);
    const std::string& text = file.finish();
    if (!write_file_fast(path, text.data(), text.size())) return reply.fail("open failed");
    reply.text("file", path).number("entries", count);
}
static void save_instructions(const DebugRequest& request, DebugReply& reply) {
    write_instructions(request, reply, "dirty_insn_log.json", EVERY_ENTRY);
}

// --- Only the jumps and branches that were taken, and their targets ---

// Returns whether the instruction jumped or branched away. Delay slots aren't recorded, so if a branch isn't taken, the next
// record is at pc + 8.
static bool leaves(u64 n, const InstructionRecord& r) {
    const InstructionRecord* next = g_instruction_trace.get(n + 1);
    return next && is_control_transfer({r.instruction}) && next->pc != r.pc + 8;
}
static bool begins_block(u64 n, const InstructionRecord& r) {
    const InstructionRecord* before = n ? g_instruction_trace.get(n - 1) : nullptr;
    return !before || before->pc + 4 != r.pc;
}

static void add_arguments(DebugReply& reply, const InstructionRecord& r) {
    reply.hex("ra", r.gpr[RA]).hex("a0", r.gpr[A0]).hex("a1", r.gpr[A0 + 1]).hex("a2", r.gpr[A0 + 2]);
    reply.hex("a3", r.gpr[A0 + 3]).hex("sp", r.gpr[SP]);
}

// Lists the instructions for which `wanted` returns true, and whose target is in the requested range. The target is the
// instruction that was recorded `later` records after them.
static void list_by_target(const DebugRequest& request, DebugReply& reply, u64 later,
                           bool (*wanted)(u64 n, const InstructionRecord& r),
                           void (*show_one)(DebugReply& to, u64 n, const InstructionRecord& r)) {
    if (!keep_recording(request)) return reply.fail("oom");
    const DebugAddresses targets(request, "target_lo", "target_hi");
    reply.hex("target_lo", targets.low).hex("target_hi", targets.high);
    const auto leads_there = [&](u64 n, const InstructionRecord& r) {
        return wanted(n, r) && targets.hold(g_instruction_trace.get(n + later)->pc);
    };
    list_ring(reply, g_instruction_trace, ring_list(request, 256, INSTRUCTION_RECORDS), leads_there, show_one);
}

static void list_jumps(const DebugRequest& request, DebugReply& reply) {
    list_by_target(request, reply, 1, leaves, [](DebugReply& to, u64 n, const InstructionRecord& r) {
        to.object().number("seq", i64(n)).hex("pc", r.pc);
        to.hex("target", g_instruction_trace.get(n + 1)->pc);
        add_arguments(to, r);
        to.number("frame", r.frame).close();
    });
}

static void list_blocks(const DebugRequest& request, DebugReply& reply) {
    list_by_target(request, reply, 0, begins_block, [](DebugReply& to, u64 n, const InstructionRecord& r) {
        to.object().number("seq", i64(n)).hex("target", r.pc);
        add_arguments(to, r);
        to.hex("t0", r.gpr[8]).hex("t1", r.gpr[9]).hex("t2", r.gpr[10]).number("frame", r.frame).close();
    });
}
static void save_blocks(const DebugRequest& request, DebugReply& reply) {
    write_instructions(request, reply, "dirty_block_log.json", begins_block);
}

// --- Where the recording stops ---

static void gate(const DebugRequest& request, DebugReply& reply) {
    static u32 s_low, s_high = ~0u; // kept between requests, because a request may change only one of them
    if (request.word("lo", &s_low)) s_low = physical_address(s_low);
    if (request.word("hi", &s_high)) s_high = physical_address(s_high);
    instruction_trace_gate(s_low, s_high);
    reply.hex("gate_lo", s_low).hex("gate_hi", s_high);
}

static void tell_freeze(const DebugRequest&, DebugReply& reply) {
    const InstructionFreeze& f = instruction_trace_freeze();
    reply.hex("freeze_addr", f.address).number("nth", f.nth).number("count", f.count);
    reply.flag("frozen", f.frozen).number("insn_log_seq", i64(g_instruction_trace.total()));
}

static void freeze(const DebugRequest& request, DebugReply& reply) {
    u32 address = instruction_trace_freeze().address;
    request.word("addr", &address);
    instruction_trace_freeze_at(address, u32(request.number("nth", 1, 1, 1 << 30)));
    if (!instruction_trace_arm(true)) return reply.fail("oom");
    tell_freeze(request, reply);
}

// Like `freeze`, but always stops the first time that the guest gets to the address.
static void freeze_at_target(const DebugRequest& request, DebugReply& reply) {
    u32 address;
    if (request.word("target", &address)) {
        instruction_trace_freeze_at(address, 1);
        if (!instruction_trace_arm(true)) return reply.fail("oom");
    }
    reply.hex("freeze_on_target", instruction_trace_freeze().address);
}

static void tell_frozen_registers(const DebugRequest&, DebugReply& reply) {
    const InstructionFreeze& f = instruction_trace_freeze();
    u32 word = 0;
    psx_peek_word(f.address, &word);
    reply.flag("valid", f.frozen).hex("pc", f.address).hex("insn", word).hex("tcb", f.thread);
    reply.hex("target", f.address);
    reply.registers("regs", f.gpr);
}

// --- The first time that the guest enters a range of code, or loads a certain return address ---

namespace {

struct Moment {
    bool wanted, reached;
    u32 pc, frame;
    u32 gpr[32];
    void keep(const CPUState* cpu, u32 at) {
        wanted = false;
        reached = true;
        pc = at;
        frame = u32(interrupts_vblank_count());
        memcpy(gpr, cpu->gpr, sizeof gpr);
    }
};
struct {
    Moment moment;
    u32 low, high; // physical addresses
} s_stretch;
struct {
    Moment moment;
    u32 value, instruction, address;
} s_load;

void note_load(const CPUState* cpu, u32 pc) {
    u32 word, value;
    if (!psx_peek_word(pc, &word)) return;
    const Instruction i = {word};
    const u32 address = cpu->gpr[i.rs()] + i.signed_immediate();
    if (i.opcode() != OP_LW || i.rt() != RA || !psx_peek_word(address, &value) || value != s_load.value) return;
    s_load.instruction = word;
    s_load.address = address;
    s_load.moment.keep(cpu, pc);
}

void watch(const CPUState* cpu, u32 pc) {
    const u32 physical = physical_address(pc);
    if (s_stretch.moment.wanted && physical >= s_stretch.low && physical < s_stretch.high) s_stretch.moment.keep(cpu, pc);
    if (s_load.moment.wanted) note_load(cpu, pc);
    if (!s_stretch.moment.wanted && !s_load.moment.wanted) instruction_trace_watch(nullptr);
}

void want(Moment& moment, bool on) {
    moment.wanted = on;
    if (on) moment.reached = false;
    instruction_trace_watch(s_stretch.moment.wanted || s_load.moment.wanted ? watch : nullptr);
}

} // namespace

static void watch_stretch(const DebugRequest& request, DebugReply& reply) {
    u32 low, high;
    if (!request.word("lo", &low)) return reply.fail("missing lo");
    if (!request.word("hi", &high)) return reply.fail("missing hi");
    if (physical_address(low) >= physical_address(high)) return reply.fail("invalid range");
    s_stretch = {{}, physical_address(low), physical_address(high)};
    want(s_stretch.moment, true);
    reply.flag("active", true).hex("lo", low).hex("hi", high);
}
static void unwatch_stretch(const DebugRequest&, DebugReply&) { want(s_stretch.moment, false); }

static void tell_stretch(const DebugRequest&, DebugReply& reply) {
    const Moment& m = s_stretch.moment;
    reply.flag("active", m.wanted).hex("lo", s_stretch.low).hex("hi", s_stretch.high);
    reply.number("hits", m.reached).hex("target", m.pc).hex("ra", m.gpr[RA]).hex("a0", m.gpr[A0]);
    reply.hex("a1", m.gpr[A0 + 1]).hex("a2", m.gpr[A0 + 2]).hex("a3", m.gpr[A0 + 3]).hex("sp", m.gpr[SP]);
    reply.number("frame", m.frame).flag("paused", false).registers("regs", m.gpr);
}

static void watch_return_address(const DebugRequest& request, DebugReply& reply) {
    if (u32 value; request.word("value", &value)) {
        s_load = {{}, value, 0, 0};
        want(s_load.moment, value != 0);
    }
    const Moment& m = s_load.moment;
    reply.hex("watch", s_load.value).flag("valid", m.reached).hex("load_pc", m.pc);
    reply.hex("insn", s_load.instruction).hex("before_ra", m.gpr[RA]).hex("src_addr", s_load.address);
    reply.registers("regs", m.gpr);
}

static const DebugCommand s_commands[] = {{"dirty_insn_log", list_instructions},
                                          {"dirty_insn_dump_file", save_instructions},
                                          {"dirty_flow_log", list_jumps},
                                          {"dirty_block_log", list_blocks},
                                          {"dirty_block_dump_file", save_blocks},
                                          {"dirty_insn_gate", gate},
                                          {"insn_freeze", freeze},
                                          {"insn_freeze_status", tell_freeze},
                                          {"insn_freeze_target", freeze_at_target},
                                          {"insn_freeze_snapshot", tell_frozen_registers},
                                          {"dirty_break_range", watch_stretch},
                                          {"dirty_break_clear", unwatch_stretch},
                                          {"dirty_break_state", tell_stretch},
                                          {"ra_load_watch", watch_return_address}};
const DebugFamily INSTRUCTION_COMMANDS = s_commands;
