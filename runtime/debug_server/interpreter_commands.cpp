// Debug commands for the interpreter: how much it runs, why it stopped, and whether translated code does the same.
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/ring_lists.h"
#include "runtime/interpreter/interpreter.h"
#include "runtime/interpreter/lockstep.h"
#include "runtime/memory/code_tracking.h"

#include <climits>
#include <cstring>

// Lists where the guest entered the interpreter since the first request. "skip" leaves out the first entries.
static void add_entries(const DebugRequest& request, DebugReply& reply) {
    const DebugAddresses wanted(request, "lo", "hi");
    const int skip = request.number("skip", 0, 0, INT_MAX);
    int matching = 0, emitted = 0;
    reply.array("per_pc");
    for (const auto& [pc, entry] : interpreter_entries()) {
        if (!wanted.hold(pc) || matching++ < skip || reply.is_full()) continue;
        emitted++;
        reply.object().hex("pc", pc).number("hits", i64(entry.calls)).number("insns", i64(entry.insns));
        reply.number("entries", i64(entry.calls)).hex("ext_ra", entry.ra).zeros({"occ_crc", "occ_ok"}).close();
    }
    reply.close().number("per_pc_matching", matching).number("per_pc_skipped", std::min(skip, matching));
    reply.number("per_pc_emitted", emitted);
}

static void add_pages(DebugReply& reply, const char* key, bool (*is_set)(u32 page)) {
    reply.array(key);
    for (u32 word = 0; word < dirty_ram_get_bitmap_word_count(); word++) {
        u32 bits = 0;
        for (u32 bit = 0; bit < 32; bit++) bits |= u32(is_set(32 * word + bit)) << bit;
        reply.hex(nullptr, bits);
    }
    reply.close();
}

static void tell_stats(const DebugRequest& request, DebugReply& reply) {
    reply.hex("dirty_bitmap", dirty_ram_get_bitmap_word(0)).zeros({"guard_yields", "native_handoffs"});
    add_entries(request, reply);
    reply.number("blocks_run", i64(g_dirty_ram_blocks_run)).number("insns_run", i64(g_dirty_ram_insns_run));
    reply.number("aborts", i64(g_interpreter_unsupported.count)).array("dirty_bitmap_words");
    for (u32 i = 0; i < dirty_ram_get_bitmap_word_count(); i++) reply.hex(nullptr, dirty_ram_get_bitmap_word(i));
    u64 mismatches;
    TextMismatch last;
    dirty_ram_text_exact_mismatch_stats(&mismatches, &last);
    reply.close().number("text_native_blocked", i64(dirty_ram_text_native_blocked()));
    reply.number("text_diverged_pages", i64(dirty_ram_text_diverged_pages()));
    reply.number("text_exact_mismatches", i64(mismatches)).hex("text_exact_last_range", last.range_lo);
    reply.number("text_exact_last_len", last.range_len).hex("text_exact_last_mismatch", last.address);
    reply.hex("text_exact_last_live", last.live_byte, 2).hex("text_exact_last_ref", last.image_byte, 2);
    add_pages(reply, "text_modified_bitmap_words", dirty_ram_text_page_modified);
    add_pages(reply, "text_diverged_bitmap_words", dirty_ram_text_page_diverged);
}

static void tell_unsupported(const DebugRequest&, DebugReply& reply) {
    const UnsupportedInstruction& u = g_interpreter_unsupported;
    reply.number("aborts", i64(u.count)).hex("last_pc", u.pc).hex("last_insn", u.word);
    reply.text("reason", u.reason ? u.reason : "").hex("entry", u.pc);
    reply.hex("entry_ra", u.ra).hex("entry_sp", u.sp);
    // Both are 0, because the unknown instruction is always the one at which the interpreter was entered.
    reply.zeros({"midblock", "entry_insns"});
}

// --- Comparing both engines ---

static void choose_checks(const DebugRequest& request) {
    const int first = request.number("lo", -1), last = request.number("hi", -1);
    if (const int only_counts = request.flag("record_only"); only_counts >= 0) ls_set_record_only(only_counts);
    if (first >= 0 && last >= 0) ls_set_window(u32(first), u32(last));
}

static void tell_why_not(DebugReply& reply) {
    if (g_psx_slow_access & SLOW_INSTRUCTION_TRACE)
        reply.text("note", "an instruction log is armed: no translated code runs, and nothing is checked");
}

static void check_blocks(const DebugRequest& request, DebugReply& reply) {
    choose_checks(request);
    char text[2048];
    ls_get_diverge_json(text, sizeof text);
    reply.members((std::string("\"lockstep\":") + text).c_str());
    tell_why_not(reply);
}

// Reports the same results as check_blocks, but under other names. "entry" is the address where translated code was entered.
static void check_functions(const DebugRequest& request, DebugReply& reply) {
    choose_checks(request);
    const LockstepDifference& d = ls_difference();
    const LockstepCounters counters = lockstep_counters();
    const char* kind = strcmp(d.kind, "reg") == 0 ? "gpr" : d.kind;
    reply.object("lockstep_func").number("found", d.found()).text("kind", kind).number("frame", d.frame);
    reply.hex("entry", d.block).hex("pc", d.pc).hex("addr", d.address);
    reply.hex("interp_expected", u32(d.expected)).hex("compiled_actual", u32(d.actual)).number("reg", d.reg);
    reply.number("segments_checked", i64(counters.checked));
    reply.number("skipped_unhandled", i64(counters.skipped));
    reply.zeros({"skipped_irq", "skipped_overflow", "skipped_conflict", "skipped_disabled"});
    reply.numbers("window", counters.first, counters.last).zeros({"trace_ops", "replay_ops", "steps"});
    reply.members(ls_get_trace_json().c_str()).close();
    tell_why_not(reply);
}

static const DebugCommand s_commands[] = {{"dirty_ram_stats", tell_stats},
                                          {"dirty_ram_unsupported", tell_unsupported},
                                          {"lockstep", check_blocks},
                                          {"lockstep_func", check_functions}};
const DebugFamily INTERPRETER_COMMANDS = s_commands;
