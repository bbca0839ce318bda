#include "runtime/host/run_exit.h"

#include "common/log.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "platform/process.h"
#include "runtime/core/cycles.h"
#include "runtime/core/run_loop.h"
#include "runtime/core/traps.h"
#include "runtime/devices/memcard/memcard.h"
#include "runtime/diagnostics/dispatch_trace.h"
#include "runtime/host/session.h"
#include "runtime/interpreter/interpreter.h"
#include "runtime/interpreter/precise_slice.h"
#include "runtime/media/boot_program.h"
#include "runtime/memory/memory.h"
#include "runtime/menu/menu.h"
#include "runtime/mods/kept_options.h"
#include "runtime/netplay/netplay.h"
#include "runtime/overlay/overlay.h"
#include "runtime/reports/crash_report.h"
#include "runtime/reports/freeze_watch.h"
#include "runtime/reports/quit.h"
#include "runtime/state/rewind.h"
#include "runtime/state/savestate.h"
#include "textures/textures.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

// --- The exit trace ---

static void write_calls(FILE* file) {
    constexpr u64 MOST = 128;
    Ring<FunctionTraceRecord>& ring = fntrace_ring();
    const u64 end = ring.total();
    for (u64 seq = end - std::min(end, MOST); seq < end; seq++) {
        const FunctionTraceRecord& r = *ring.get(seq);
        fprintf(file,
                "    {\"seq\":%llu,\"frame\":%u,\"target\":\"0x%08X\",\"ra\":\"0x%08X\",\"sp\":\"0x%08X\","
                "\"a0\":\"0x%08X\",\"a1\":\"0x%08X\"}%s\n",
                (unsigned long long)seq, r.frame, r.address, r.ra, r.sp, r.a0, r.a1, seq + 1 < end ? "," : "");
    }
}

static void write_stack(FILE* file, CPUState* cpu) {
    constexpr u32 WORDS = 40, BELOW = 64;
    const u32 base = (cpu->gpr[29] - BELOW) & ~3u;
    for (u32 i = 0; i < WORDS; i++) {
        u32 word = 0;
        psx_peek_word(base + 4 * i, &word);
        fprintf(file, "    {\"addr\":\"0x%08X\",\"val\":\"0x%08X\"}%s\n", base + 4 * i, word, i + 1 < WORDS ? "," : "");
    }
}

static void write_exit_trace(CPUState* cpu) {
    PrintedReport file;
    fprintf(file,
            "{\n  \"final_pc\": \"0x%08X\",\n  \"final_ra\": \"0x%08X\",\n  \"final_sp\": \"0x%08X\",\n"
            "  \"fntrace_seq\": %llu,\n  \"tail\": [\n",
            cpu->pc, cpu->gpr[31], cpu->gpr[29], (unsigned long long)fntrace_ring().total());
    write_calls(file);
    fprintf(file, "  ],\n  \"stack\": [\n");
    write_stack(file, cpu);
    fprintf(file, "  ]\n}\n");
    file.write("psx_cps_exit_trace.json");
}

// --- The end ---

void shutdown_runtime() {
    psx_exit_begins();
    psx_netplay_shutdown();
    psx_rewind_shutdown();
    savestate_finish();
    memcard_flush_all();
    game_options_save_now();
    native_overlays_end();
    gpu_hd_textures_shutdown(); // writes pending texture dumps
    menu_detach();              // saves the volume
    psx_exit_needs_only_devices();
    session_end();
}

int restart_program(bool with_launcher, const std::string& match_end) {
    if (!match_end.empty()) setenv("PSX_MATCH_END", match_end.c_str(), 1);
    if (!g_restart_disc.empty()) setenv("PSX_DISC", g_restart_disc.c_str(), 1);
    // This cancels a pending alarm, which would otherwise carry over into the restarted program.
    psx_exit_begins();
    const char* where = with_launcher ? "--launcher" : "--no-launcher";
    log_error("relaunching");
    log_error("relaunch failed (%s)", process_restart({"--launcher", "--no-launcher"}, where).c_str());
    return EXIT_FAILURE;
}

int run_and_exit(CPUState* cpu) {
    freeze_heartbeat_set_paused(false);
    const bool stopped = psx_scheduler_run(cpu);
    freeze_heartbeat_set_paused(true);
    // The guest was stopped between two blocks. This is the address of the next one.
    if (session_quit_requested()) cpu->pc = g_debug_block_pc;
    write_exit_trace(cpu);
    if (env_on("PSX_EXIT_HALT")) psx_fatal_halt("top-level dispatch returned PC=0 (abnormal boot exit — inspect live)");
    if (!stopped) trap_jump_to_null(cpu);
    log_plain_info("psxtovel runtime: execution completed, PC=0x%08X", cpu->pc);
    log_plain_info("psxtovel runtime: [slice diag] slice_fired=%llu slice_irq_taken=%llu dirty_insns=%llu "
                   "exit_pc=0x%08X reason=%u iter=%u dispatchable=%u dirty=%u in_text=%u want=%u",
                   (unsigned long long)g_slice_fired, (unsigned long long)g_slice_irq_taken,
                   (unsigned long long)g_dirty_ram_insns_run, g_slice_exit_pc, g_slice_exit_reason, g_slice_exit_iter,
                   g_slice_exit_dispatchable, g_slice_exit_dirty, g_slice_exit_in_text, g_slice_exit_want);
    const bool has_failed = !session_quit_requested() && disc_is_damaged();
    shutdown_runtime();
    if (has_failed) return EXIT_FAILURE;
    if (session_next() == AFTER_SESSION_EXIT) return EXIT_SUCCESS;
    return restart_program(session_next() == AFTER_SESSION_LAUNCHER, netplay_end_text());
}
