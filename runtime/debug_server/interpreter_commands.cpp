// The interpreter: how much it runs, why it stopped, and the latest instructions one by one.
#include "platform/files.h"
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/ring_lists.h"
#include "runtime/diagnostics/instruction_trace.h"
#include "runtime/interpreter/interpreter.h"
#include "runtime/memory/code_tracking.h"

static void tell_stats(const DebugRequest&, DebugReply& reply) {
    reply.number("blocks_run", i64(g_dirty_ram_blocks_run)).number("insns_run", i64(g_dirty_ram_insns_run));
    reply.number("aborts", i64(g_interpreter_unsupported.count)).array("dirty_bitmap_words");
    for (u32 i = 0; i < dirty_ram_get_bitmap_word_count(); i++) reply.hex(nullptr, dirty_ram_get_bitmap_word(i));
    u64 mismatches;
    TextMismatch last;
    dirty_ram_text_exact_mismatch_stats(&mismatches, &last);
    reply.close().number("text_native_blocked", i64(dirty_ram_text_native_blocked()));
    reply.number("text_diverged_pages", i64(dirty_ram_text_diverged_pages()))
        .number("text_exact_mismatches", i64(mismatches));
    reply.hex("text_exact_last_range", last.range_lo).number("text_exact_last_len", last.range_len);
    reply.hex("text_exact_last_mismatch", last.address).hex("text_exact_last_live", last.live_byte, 2);
    reply.hex("text_exact_last_ref", last.image_byte, 2);
}

static void tell_unsupported(const DebugRequest&, DebugReply& reply) {
    const UnsupportedInstruction& u = g_interpreter_unsupported;
    reply.number("aborts", i64(u.count)).hex("last_pc", u.pc).hex("last_insn", u.word);
    reply.text("reason", u.reason ? u.reason : "");
}

// --- Instructions: recorded from the first question on, until "arm" is 0 or the guest comes to a chosen place ---------

static bool keep_recording(const DebugRequest& request) {
    const bool wanted = request.flag("arm") != 0 && !instruction_trace_freeze().frozen;
    return instruction_trace_arm(wanted);
}

static void show(DebugReply& reply, u64 n, const InstructionRecord& r) {
    reply.object().number("seq", i64(n)).number("cycle", i64(r.cycle)).number("frame", r.frame).hex("pc", r.pc);
    reply.hex("insn", r.instruction).registers("regs", r.gpr).close();
}

static void list_instructions(const DebugRequest& request, DebugReply& reply) {
    if (!keep_recording(request)) return reply.fail("oom");
    const DebugAddresses wanted(request, "pc_lo", "pc_hi");
    list_latest(reply, g_instruction_trace, request.number("count", 256, 1, INSTRUCTION_RECORDS),
                [&](u64 n, const InstructionRecord& r) {
                    if (!wanted.hold(r.pc)) return false;
                    show(reply, n, r);
                    return true;
                });
}

static void save_instructions(const DebugRequest& request, DebugReply& reply) {
    if (!keep_recording(request)) return reply.fail("oom");
    char path[512] = "dirty_insn_log.json";
    request.text("path", path, sizeof path);
    DebugReply file;
    file.begin_plain();
    add_latest(file, "instructions", g_instruction_trace, INSTRUCTION_RECORDS, show);
    const std::string& text = file.finish();
    if (!write_file_fast(path, text.data(), text.size())) return reply.fail("open failed");
    reply.text("file", path).number("entries", i64(g_instruction_trace.total() - g_instruction_trace.oldest()));
}

static void gate(const DebugRequest& request, DebugReply& reply) {
    const DebugAddresses wanted(request, "lo", "hi");
    instruction_trace_gate(wanted.low, wanted.high);
    reply.hex("gate_lo", wanted.low).hex("gate_hi", wanted.high);
}

static void tell_freeze(const DebugRequest&, DebugReply& reply) {
    const InstructionFreeze& f = instruction_trace_freeze();
    reply.hex("freeze_addr", f.address).number("nth", f.nth).number("count", f.count).flag("frozen", f.frozen);
    reply.number("insn_log_seq", i64(g_instruction_trace.total()));
}

static void freeze(const DebugRequest& request, DebugReply& reply) {
    u32 address = instruction_trace_freeze().address;
    request.word("addr", &address);
    instruction_trace_freeze_at(address, u32(request.number("nth", 1, 1, 1 << 30)));
    if (!instruction_trace_arm(true)) return reply.fail("oom");
    tell_freeze(request, reply);
}

static void tell_frozen_registers(const DebugRequest&, DebugReply& reply) {
    const InstructionFreeze& f = instruction_trace_freeze();
    reply.flag("valid", f.frozen).hex("pc", f.address).registers("regs", f.gpr);
}

static const DebugCommand s_commands[] = {{"dirty_ram_stats", tell_stats},
                                          {"dirty_ram_unsupported", tell_unsupported},
                                          {"dirty_insn_log", list_instructions},
                                          {"dirty_insn_dump_file", save_instructions},
                                          {"dirty_insn_gate", gate},
                                          {"insn_freeze", freeze},
                                          {"insn_freeze_status", tell_freeze},
                                          {"insn_freeze_snapshot", tell_frozen_registers}};
const DebugFamily INTERPRETER_COMMANDS = s_commands;
