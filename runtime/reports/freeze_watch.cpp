#include "runtime/reports/freeze_watch.h"

#include "common/json.h"
#include "common/log.h"
#include "platform/files.h"
#include "platform/native_stack.h"
#include "platform/threads.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/events.h"
#include "runtime/core/interrupts.h"
#include "runtime/core/timers.h"
#include "runtime/core/traps.h"
#include "runtime/devices/mdec/mdec.h"
#include "runtime/devices/sio/sio.h"
#include "runtime/devices/sio/sio_debug.h"
#include "runtime/diagnostics/cycle_profile.h"
#include "runtime/diagnostics/dispatch_trace.h"
#include "runtime/gpu/diagnostics.h"
#include "runtime/gpu/gpu.h"
#include "runtime/interpreter/interpreter.h"
#include "runtime/memory/memory.h"
#include "runtime/reports/crash_report_local.h"
#include "runtime/reports/freeze_policy.h"
#include "runtime/window/cadence.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cinttypes>
#include <cstdio>
#include <ctime>
#include <filesystem>
#include <vector>

namespace fs = std::filesystem;

namespace {

struct Sample {
    WedgeSample wedge;
    u64 frame; // number of the frame as counted by the guest, as in all records
    u64 cycle, interpreted, profile_total;
    u32 i_stat, i_mask;
    u16 port_status, port_control, timer1;
    bool in_exception;
    u32 card_step; // the furthest step that any exchange with a memory card has reached
    u64 timer1_fired;
    i64 wall;
};
constexpr int RING = 64, WINDOW = 20; // numbers of samples; ten are taken per second
constexpr auto TICK = std::chrono::milliseconds(100);

struct Watch {
    char backend[32];
    int emulation_thread;
    Sample ring[RING]; // the latest sample is at (seen - 1) % RING
    u32 seen;          // number of samples since the start or the last pause
    FreezeDumpPolicy policy;
    u32 dumps_begun;
} s_watch;
std::atomic<bool> s_paused = true, s_fatal_dumped, s_dumping;

// Takes a sample. Reads the emulation thread's variables without synchronization, because a torn value only spoils one sample.
Sample look() {
    const u64 exceptions = psx_interrupt_stats().taken;
    const u64 drawn = g_gpu_counts.draws + g_gpu_counts.fills + g_gpu_counts.copies;
    WedgeSample wedge = {g_frame_count, exceptions, g_guest_place.moves, g_guest_place.function, g_debug_last_store_pc, drawn};
    if (psx_get_in_exception() && s_watch.seen) { // judge the interrupted code, not the handler
        const WedgeSample& before = s_watch.ring[(s_watch.seen - 1) % RING].wedge;
        wedge = {wedge.frame, exceptions, before.moves, before.current_func, before.last_store_pc, wedge.drawn};
    }
    const SioDebugState port = sio_debug_state();
    TimersSnapshot timers;
    timers_get_snapshot(&timers);
    return {wedge,
            interrupts_vblank_count(),
            psx_cycle_count,
            g_dirty_ram_insns_run,
            guest_cycle_profile().total(),
            i_stat,
            i_mask,
            port.stat,
            port.ctrl,
            timers.counts[1],
            psx_get_in_exception() != 0,
            sio_debug_stats().card_furthest_step,
            timers_fired(1),
            time(nullptr)};
}

int held() { return int(s_watch.seen < RING ? s_watch.seen : RING); }
const Sample& sample(int ago) { return s_watch.ring[(s_watch.seen - 1 - u32(ago)) % RING]; }

// Returns how many different functions the profile has recorded since `from`: 9 if there are more than 8, -1 without a profile.
// The functions of interpreted code aren't known, so blocks of 256 bytes are counted instead.
int function_diversity(u64 from) {
    constexpr int MOST = 8;
    Ring<CycleSample>& profile = guest_cycle_profile();
    u32 functions[MOST] = {};
    int count = 0, seen = 0;
    for (u64 n = std::max(from, profile.oldest()); n < profile.total(); n++) {
        const CycleSample* s = profile.get(n);
        if (!s || (s->flags & 1)) continue;
        seen++;
        const u32 function = s->phase ? s->block / 256 : s->fn;
        if (std::find(functions, functions + count, function) != functions + count) continue;
        if (count == MOST) return MOST + 1;
        functions[count++] = function;
    }
    return seen ? count : -1;
}

int classify() {
    if (held() < WINDOW) return WEDGE_NONE;
    WedgeSample window[WINDOW];
    for (int i = 0; i < WINDOW; i++) window[i] = sample(WINDOW - 1 - i).wedge;
    const int kind = freeze_wedge_classify(window, WINDOW, -1, mdec_recently_active);
    if (kind != SPIN_FREEZE) return kind;
    return freeze_wedge_classify(window, WINDOW, function_diversity(sample(WINDOW - 1).profile_total), mdec_recently_active);
}

// --- Text ---

void add_sample(JsonText& out, const char* separator, const Sample& s) {
    out.format("%s{\"wall\":%" PRId64 ",\"frame\":%" PRIu64 ",\"cyc\":%" PRIu64 ",\"exc_re\":%" PRIu64, separator, s.wall,
               s.frame, s.cycle, s.wedge.exceptions);
    out.format(",\"dirty_insns\":%" PRIu64 ",\"cur_fn\":\"0x%08X\",\"store_pc\":\"0x%08X\"", s.interpreted,
               s.wedge.current_func, s.wedge.last_store_pc);
    out.format(",\"i_stat\":\"0x%08X\",\"i_mask\":\"0x%08X\",\"sio_stat\":\"0x%04X\",\"sio_ctrl\":\"0x%04X\"", s.i_stat,
               s.i_mask, s.port_status, s.port_control);
    out.format(",\"in_exc\":%d,\"mc_max\":%u,\"t1_count\":%u,\"t1_irq_fired\":%" PRIu64 "}", s.in_exception, s.card_step,
               s.timer1, s.timer1_fired);
}

// Adds the state of devices, which shows whether a game waits for its card or a timer, or just loops.
void add_devices(JsonText& out) {
    const SioDebugState port = sio_debug_state();
    const SioStats& stats = sio_debug_stats();
    out.format("  \"sio_irq_pending\":%d,\n  \"sio_irq_countdown\":%d,\n", port.acknowledge_pending, port.acknowledge_cycles);
    out.format("  \"sio_stat\":\"0x%04X\",\n  \"sio_ctrl\":\"0x%04X\",\n", port.stat, port.ctrl);
    out.format("  \"sio_card_active\":%d,\n  \"mc_max_state\":%u,\n  \"tx_writes\":%u,\n", sio_card_protocol_active(),
               stats.card_furthest_step, stats.writes);
    TimersSnapshot timers;
    timers_get_snapshot(&timers);
    const u32 mode = timers.modes[1];
    out.format("  \"t1_count\":%u,\n  \"t1_target\":%u,\n  \"t1_mode\":\"0x%04X\",\n", timers.counts[1], timers.targets[1],
               mode);
    out.format("  \"t1_clock_src\":%u,\n  \"t1_irq_on_target\":%u,\n  \"t1_irq_fired\":%" PRIu64 ",\n", mode >> 8 & 3,
               mode >> 4 & 1, timers_fired(1));
}

void add_head(JsonText& out) {
    const Sample now = look();
    const InterruptStats& interrupts = psx_interrupt_stats();
    const FreezeDumpPolicy& p = s_watch.policy;
    out.format("{\n  \"backend\":\"%s\",\n  \"wall_clock_epoch\":%" PRId64 ",\n  \"frame_count\":%" PRIu64
               ",\n  \"psx_cycle_count\":%" PRIu64 ",\n",
               s_watch.backend, now.wall, now.frame, now.cycle);
    out.format("  \"current_func\":\"0x%08X\",\n  \"last_store_pc\":\"0x%08X\",\n", now.wedge.current_func,
               now.wedge.last_store_pc);
    out.format("  \"total_checks\":%" PRIu64 ",\n  \"dispatch_count\":%" PRIu64 ",\n", interrupts.checks, g_disp_tail_seq);
    out.format("  \"in_exception\":%d,\n  \"exception_entries\":%" PRIu64 ",\n", now.in_exception, now.wedge.exceptions);
    out.format("  \"i_stat\":\"0x%08X\",\n  \"i_mask\":\"0x%08X\",\n", now.i_stat, now.i_mask);
    out.format("  \"vblank_raise_count\":%" PRIu64 ",\n  \"vblank_deliver_count\":%" PRIu64 ",\n", now.frame,
               interrupts.deliveries[IRQ_VBLANK]);
    out.format("  \"vblank_ack_count\":%" PRIu64 ",\n", interrupts.acknowledged_vblanks);
    out.format("  \"irq_deliver_count\":%" PRIu64 ",\n", now.wedge.exceptions);
    add_devices(out);
    out.format("  \"dirty_ram_blocks\":%" PRIu64 ",\n  \"dirty_ram_insns\":%" PRIu64 ",\n", g_dirty_ram_blocks_run,
               now.interpreted);
    out.format("  \"automatic_freeze_dumps\":%u,\n  \"failed_freeze_dumps\":%u,\n  \"suppressed_freeze_events\":%u,\n"
               "  \"automatic_freeze_dump_limit\":2,\n  \"fatal\":",
               p.written, p.failed, p.suppressed);
    g_psx_fatal_reason ? report_text(out, g_psx_fatal_reason, 384) : out.raw("null");
}

void add_ring(JsonText& out, const char* name) {
    out.format(",\n  \"%s\":[", name);
    for (int ago = held(); ago-- > 0;) add_sample(out, ago == held() - 1 ? "\n    " : ",\n    ", sample(ago));
    out.raw("\n  ],\n");
}

void add_stack(JsonText& out) {
    constexpr int DEEPEST = 128;
    u64 frames[DEEPEST];
    const int count =
        current_thread_id() == s_watch.emulation_thread ? 0 : thread_stack(s_watch.emulation_thread, frames, DEEPEST);
    static LoadedModule s_modules[REPORTED_MODULES];
    const int modules = loaded_modules(s_modules, REPORTED_MODULES);
    out.raw("[");
    for (int i = 0; i < count; i++) {
        out.format("%s{\"depth\":%d,\"addr\":\"0x%016" PRIX64 "\"", i ? "," : "", i, frames[i]);
        u64 displacement = 0;
        if (const std::string symbol = symbol_at(frames[i], &displacement); !symbol.empty()) {
            out.raw(",\"symbol\":");
            report_text(out, symbol.c_str(), 511);
            out.format(",\"displacement\":%" PRIu64, displacement);
        }
        if (const LoadedModule* module = module_of(frames[i], s_modules, modules)) {
            out.raw(",\"module\":");
            report_text(out, module->path, 512);
            out.format(",\"rva\":\"0x%" PRIX64 "\"", frames[i] - module->base);
        }
        out.raw("}");
    }
    out.raw("]");
}

// Adds stacks of the thread that runs the guest. Several samples show where it loops.
void add_stacks(JsonText& out, int kind) {
    out.raw("  \"main_stack\":");
    kind == HARD_FREEZE ? add_stack(out) : out.raw("[]");
    out.raw(",\n  \"main_stack_samples\":[");
    const bool moves = kind != HARD_FREEZE && kind != WEDGE_FATAL;
    for (int i = 0; moves && i < 8; i++) {
        if (i) out.raw(",");
        add_stack(out);
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
    }
    out.raw("],\n");
}

void end_with_guest(JsonText& out) {
    report_guest(out, debug_cpu_ptr, true);
    out.rewind(out.length() - 2); // drops the last comma
    out.raw("\n}\n");
}

// --- Files ---

constexpr char DUMP_NAME[] = "psx_freeze_dump_";

void write_heartbeat() {
    static char s_text[64 << 10];
    JsonText out(s_text, sizeof s_text);
    add_head(out);
    add_ring(out, "ring");
    end_with_guest(out);
    write_file_fast("psx_freeze_heartbeat.json", s_text, out.length());
}

// The contents of recorders may be long, so they are inserted between two halves of the text.
bool write_dump(int kind, bool with_recorders) {
    if (s_dumping.exchange(true)) return false;
    static char s_text[1 << 20];
    JsonText out(s_text, sizeof s_text);
    add_head(out);
    out.format(",\n  \"present_slow_count\":%u,\n  \"present_vsync_disabled\":%d", g_present_slow_count,
               g_present_vsync_disabled);
    out.format(",\n  \"wedge_kind\":%d,\n  \"wedge_kind_name\":\"%s\"", kind, wedge_kind_name(kind));
    add_ring(out, "heartbeat_ring");
    const size_t half = out.length();
    add_stacks(out, kind);
    end_with_guest(out);
    std::string recorders;
    if (with_recorders && g_freeze_dump_rings) recorders = "  " + g_freeze_dump_rings() + ",\n";
    char name[128];
    snprintf(name, sizeof name, "%s%s_%" PRId64 "_%u.json", DUMP_NAME, s_watch.backend, i64(time(nullptr)),
             s_watch.dumps_begun++);
    const bool written = write_report_file(name, {{s_text, half}, recorders, {s_text + half, out.length() - half}});
    // If the run ends because of a fatal error, the code that ends it writes to the log.
    const char* what = kind == SPIN_FREEZE ? "the game is waiting for input, or hangs" : "the game hangs or is extremely slow";
    if (written && kind != WEDGE_FATAL) log_warn("%s; see %s", what, name);
    s_dumping = false;
    return written;
}

// Keeps only the newest dumps. Slow runs write dumps as well, which would pile up over the years.
void remove_old_dumps() {
    constexpr size_t KEPT = 6;
    std::error_code error;
    std::vector<std::pair<fs::file_time_type, fs::path>> dumps;
    for (const fs::directory_entry& entry : fs::directory_iterator(".", error))
        if (entry.path().filename().string().starts_with(DUMP_NAME))
            dumps.emplace_back(entry.last_write_time(error), entry.path());
    std::ranges::sort(dumps, std::greater());
    for (size_t i = KEPT; i < dumps.size(); i++) fs::remove(dumps[i].second, error);
}

void tick() {
    if (s_paused) s_watch.seen = 0;
    s_watch.ring[s_watch.seen++ % RING] = look();
    const int kind = s_paused ? int(WEDGE_NONE) : classify();
    if (!s_paused && freeze_dump_policy_observe(s_watch.policy, kind, g_psx_fatal_reason != nullptr))
        freeze_dump_policy_record_result(s_watch.policy, write_dump(kind, true));
    write_heartbeat();
}

} // namespace

std::string (*g_freeze_dump_rings)();

void freeze_heartbeat_start(const char* backend) {
    if (s_watch.emulation_thread) return;
    snprintf(s_watch.backend, sizeof s_watch.backend, "%s", backend);
    s_watch.emulation_thread = current_thread_id();
    remove_old_dumps();
    std::thread watch;
    const auto run = [] {
        for (;; std::this_thread::sleep_for(TICK)) tick();
    };
    start_thread(watch, run) ? watch.detach() : log_warn("can't start the thread that detects hangs");
}

void freeze_heartbeat_set_paused(bool paused) { s_paused = paused; }

void freeze_heartbeat_fatal_dump(bool in_handler) {
    if (s_watch.emulation_thread && s_watch.seen && !s_fatal_dumped.exchange(true)) write_dump(WEDGE_FATAL, !in_handler);
}
