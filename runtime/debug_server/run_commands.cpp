// Debug commands that pause and end the guest, and check whether it hangs.
#include "platform/environment.h"
#include "runtime/core/cycles.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/events.h"
#include "runtime/core/interrupts.h"
#include "runtime/core/misses.h"
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/exports.h"
#include "runtime/debug_server/frame_hooks.h"
#include "runtime/devices/sio/sio_debug.h"
#include "runtime/diagnostics/dispatch_trace.h"
#include "runtime/interpreter/interpreter.h"
#include "runtime/interpreter/precise_slice.h"
#include "runtime/memory/memory.h"
#include "runtime/netplay/netplay.h"
#include "runtime/window/menu_host.h"

#include <algorithm>
#include <map>
#include <vector>

enum { MOST_PAUSES = 8 };

static int s_pauses; // number of nested pauses; the guest waits while it is above 0
static int s_frames_to_go;
static bool s_quit;

bool is_paused() { return s_pauses > 0; }
bool wants_quit() { return s_quit; }

void read_initial_pause() { s_pauses = env_is_1("PSX_DEBUG_PAUSED"); }

void pause_after_steps() {
    if (s_frames_to_go && --s_frames_to_go == 0) s_pauses++;
}

static void ping(const DebugRequest&, DebugReply& reply) {
    reply.number("frame", i64(interrupts_vblank_count()));
    reply.number("dispatch_miss_total", i64(psx_unknown_dispatch_total()));
    reply.number("dispatch_miss_unique", i64(count_unknown_addresses().size()));
    reply.number("segment_miss_total", i64(psx_segment_miss_total()));
}

static void quit(const DebugRequest&, DebugReply&) { s_quit = true; }

static void tell_frame(const DebugRequest&, DebugReply& reply) { reply.number("frame", i64(interrupts_vblank_count())); }

// Adds a pause if "on" is 1, and removes one if it is 0. If "frames" is given, the removed pause is added again after that many
// frames.
static void host_pause(const DebugRequest& request, DebugReply& reply) {
    const int on = request.flag("on");
    if (on == 1 && (s_pauses == MOST_PAUSES || psx_netplay_active())) {
        reply.set_ok(false);
    } else if (on == 1) {
        s_pauses++;
        s_frames_to_go = 0;
    } else if (on == 0 && s_pauses) {
        s_pauses--;
        s_frames_to_go = request.number("frames", 0, 0, 1 << 30);
    }
    reply.number("depth", psx_host_pause_depth() + s_pauses);
}

// Answers to commands that were removed. Some tools still send them, so the answers say what to use instead.
static const char PAUSE[] = "pause is removed; query a ring buffer (fn_entry_tail, wtrace_dump, gpu_frame_dump, etc.) "
                            "instead of synthesizing a snapshot";
static const char CONTINUE[] = "continue is removed (pause is removed; nothing to resume)";
static const char STEP[] = "step is removed; query a ring buffer over the window of interest instead of advancing N "
                           "frames synchronously";
static const char RUN_TO_FRAME[] = "run_to_frame is removed; use frame_range / read_frame_ram against the live frame "
                                   "ring buffer instead";
template <const char* TEXT> static void refuse(const DebugRequest&, DebugReply& reply) { reply.fail(TEXT); }

// --- Does it hang? ---

// Lists the functions that the guest entered last, the most frequent ones first. This shows where the guest loops.
static void add_latest_functions_by_count(DebugReply& reply, u64 window) {
    Ring<FunctionTraceRecord>& trace = fntrace_ring(); // this trace reaches further back than g_disp_tail
    const bool has_trace = fntrace_records_all();
    const u64 total = has_trace ? trace.total() : g_disp_tail_seq;
    const u64 kept = has_trace ? total - trace.oldest() : std::min<u64>(total, DISPATCH_TAIL_ENTRIES);
    const u64 seen = std::min(kept, window);
    std::map<u32, u32> counts;
    for (u64 n = total - seen; n < total; n++)
        counts[has_trace ? trace.get(n)->address : g_disp_tail[n % DISPATCH_TAIL_ENTRIES].address]++;
    reply.number("window", i64(window)).number("recent_total", i64(seen));
    reply.hex("recent_func_min", counts.empty() ? 0 : counts.begin()->first);
    reply.hex("recent_func_max", counts.empty() ? 0 : counts.rbegin()->first);
    std::vector<std::pair<u32, u32>> order(counts.begin(), counts.end());
    std::stable_sort(order.begin(), order.end(), [](const auto& a, const auto& b) { return a.second > b.second; });
    if (order.size() > 16) order.resize(16);
    reply.array("hist");
    for (const auto& [function, count] : order) reply.object().hex("func", function).number("count", count).close();
    reply.close();
}

// Reports values that change while the guest is running. Compare two answers, some frames apart, to see which of them still
// change.
static void check_for_freeze(const DebugRequest& request, DebugReply& reply) {
    const SioStats& sio = sio_debug_stats();
    const SioDebugState port = sio_debug_state();
    const u64 next_interrupt = interrupts_next_delivery(request.cpu);
    const bool has_cooldown = ~next_interrupt && next_interrupt > psx_cycle_count;
    reply.hex("current_func", g_guest_place.function).hex("last_store_pc", g_debug_last_store_pc);
    reply.hex("pc", request.pc).number("total_checks", i64(psx_interrupt_stats().checks));
    reply.number("dispatch_count", i64(g_disp_tail_seq)).number("in_exception", psx_get_in_exception());
    reply.number("post_exception_cooldown", has_cooldown ? i64(next_interrupt - psx_cycle_count) : 0);
    reply.number("exception_entries", i64(psx_interrupt_stats().taken));
    reply.number("sio_irq_pending", port.acknowledge_pending);
    reply.number("sio_irq_countdown", port.acknowledge_cycles).hex("sio_stat", port.stat, 4);
    reply.hex("sio_ctrl", port.ctrl, 4).number("sio_card_active", port.card_step != 0).hex("i_stat", i_stat);
    reply.hex("i_mask", i_mask).number("dirty_ram_blocks", i64(g_dirty_ram_blocks_run));
    reply.number("dirty_ram_insns", i64(g_dirty_ram_insns_run));
    reply.number("dirty_ram_aborts", i64(g_interpreter_unsupported.count));
    reply.number("slice_fired", i64(g_slice_fired)).number("slice_irq_taken", i64(g_slice_irq_taken));
    reply.hex("slice_block", g_slice_last_block).hex("slice_first_pc", g_slice_last_first_pc);
    reply.hex("slice_first_insn", g_slice_last_first_insn).hex("slice_committed", g_slice_last_committed);
    reply.hex("slice_istat", g_slice_last_istat).hex("slice_imask", g_slice_last_imask);
    reply.hex("slice_sr", g_slice_last_sr).number("slice_entry_deliverable", g_slice_entry_deliverable);
    reply.number("fn_entry_total", i64(fntrace_ring().total()));
    reply.number("sio_irq_total", i64(sio_debug_rings().irqs.total())).number("sio_byte_seq", sio.exchanges);
    reply.number("mc_max_state", sio.card_furthest_step).number("mc_aborts", sio.card_aborts);
    reply.number("mc_read_done", sio.card_reads_done).number("tx_writes", sio.writes);
    reply.number("psx_cycle_count", i64(psx_cycle_count));
    reply.number("frame_count", i64(interrupts_vblank_count())).number("paused", is_paused());
    reply.number("step_count", s_frames_to_go).number("client_connected", 1);
    const std::map<u32, u32> nowhere = count_unknown_addresses();
    reply.number("pczero_count", nowhere.count(0) ? nowhere.at(0) : 0);
    reply.zeros({"exception_reentry_blocks", "async_rfe_set", "async_rfe_fire", "reach_dirty", "reach_traps",
                 "dirty_ram_guard_yields", "run_to", "pczero_in_exc", "nestgate_depth", "nestgate_rfepend",
                 "nestgate_escreason", "nestgate_iec"});
    for (const char* key : {"async_rfe_resume_pc", "dirty_safe_resume_pc", "reach_async", "pczero_addr", "pczero_ra",
                            "pczero_async_rfe", "pczero_dirty_safe"})
        reply.hex(key, 0);
    add_latest_functions_by_count(reply, u64(request.number("window", 256, 1, 65536)));
}

static const DebugCommand s_commands[] = {
    {"ping", ping},
    {"quit", quit},
    {"frame", tell_frame},
    {"host_pause", host_pause},
    {"pause", refuse<PAUSE>},
    {"continue", refuse<CONTINUE>},
    {"step", refuse<STEP>},
    {"run_to_frame", refuse<RUN_TO_FRAME>},
    {"freeze_check", check_for_freeze},
};
const DebugFamily RUN_COMMANDS = s_commands;
