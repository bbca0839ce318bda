// Runs requests and answers them, and decides when to do so.
#include "common/host_spans.h"
#include "common/log.h"
#include "platform/clock.h"
#include "platform/line_server.h"
#include "runtime/core/cycles.h"
#include "runtime/core/events.h"
#include "runtime/core/interrupts.h"
#include "runtime/core/run_loop.h"
#include "runtime/core/timers.h"
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/debug_server.h"
#include "runtime/debug_server/frame_hooks.h"
#include "runtime/devices/cdrom/cdrom_debug.h"
#include "runtime/devices/dma/dma_debug.h"
#include "runtime/devices/mdec/mdec_debug.h"
#include "runtime/devices/sio/sio.h"
#include "runtime/devices/sio/sio_debug.h"
#include "runtime/devices/spu/spu_debug.h"
#include "runtime/diagnostics/audio_trace.h"
#include "runtime/diagnostics/dispatch_trace.h"
#include "runtime/diagnostics/latency_ring.h"
#include "runtime/frame/events.h"
#include "runtime/frame/loading.h"
#include "runtime/gpu/diagnostics.h"
#include "runtime/reports/crash_report.h"
#include "runtime/reports/freeze_watch.h"
#include "runtime/reports/quit.h"
#include "runtime/window/message_boxes.h"
#include "runtime/window/window.h"

#include <cstring>
#include <string_view>

enum { DEFAULT_PORT = 4370, PAUSE_NAP_NS = 1000000 };

static LineServer* s_server;
static int s_port;
static DebugReply s_reply;
static u64 s_frame;
static u64 s_last_look; // guest time at which requests were last answered
static CPUState* s_cpu;

// --- One request ---

// Reads the command's name from JSON, or from a line with nothing but the name. JSON in the middle of a line, as in a web
// page's request, isn't accepted.
static void read_name(const char* line, char (&name)[64]) {
    if (*line == '{' && json_get_str(line, "cmd", name, sizeof name)) return;
    const std::string_view whole(line, std::min(strlen(line), sizeof name - 1));
    name[whole.copy(name, whole.find_last_not_of(" \r") + 1)] = 0;
}

static void run_request(const DebugRequest& request) {
    char name[64];
    read_name(request.line, name);
    s_reply.begin(request.number("id", 0));
    if (!*request.line)
        s_reply.discard();
    else if (const DebugCommand* command = find_debug_command(name))
        command->run(request, s_reply);
    else
        s_reply.fail("unknown command");
}

static void serve(u32 pc) {
    static char line[LINE_BYTES];
    if (!line_server_take(s_server, line)) return;
    run_request({line, s_cpu, pc});
    line_server_answer(s_server, s_reply.finish());
}

// --- When requests are served ---

static void look_at_frame() {
    const u64 frame = interrupts_vblank_count();
    if (frame == s_frame) return;
    s_frame = frame;
    record_frame(*s_cpu, u32(frame) - 1);
    capture_frame(*s_cpu, u32(frame) - 1);
    keep_display(u32(frame) - 1);
    check_watchpoints(u32(frame) - 1);
    record_accesses_of(u32(frame), s_cpu);
    pause_after_steps();
}

static void wait_while_paused(u32 pc) {
    if (!is_paused()) return;
    freeze_heartbeat_set_paused(true);
    while (is_paused() && !wants_quit() && (g_sdl_window ? drain_host_events() : !session_quit_requested())) {
        sleep_ns(PAUSE_NAP_NS);
        serve(pc);
    }
    freeze_heartbeat_set_paused(false);
}

static void quit() {
    debug_server_shutdown();
    session_quit("tcp_quit");
    psx_stop_guest();
}

static void look(CPUState* cpu, u32 pc) {
    if (!s_server) return;
    s_cpu = cpu;
    look_at_frame();
    serve(pc);
    wait_while_paused(pc);
    s_last_look = psx_get_cycle_count();
    if (wants_quit() && !sio_guest_is_saving()) quit();
}

// Answers requests from within the device service if the guest never leaves its interrupt handler.
static void look_at_stuck_guest() {
    const u64 since = psx_get_cycle_count() - s_last_look;
    if (s_cpu && since > 4ull * g_psx_vblank_cycles) look(s_cpu, s_cpu->pc);
}

// Answers requests after the guest has stopped for good, so that its state can still be inspected.
static void serve_after_halt(const char* reason) {
    if (!s_server || !s_cpu) return;
    log_plain_error("FATAL: %s — emulation halted; TCP debug server stays live on port %d for post-mortem ring queries.",
                    reason, s_port);
    while (!wants_quit() && !psx_exit_requested() && (!g_sdl_window || drain_host_events())) {
        serve(s_cpu->pc);
        sleep_ns(PAUSE_NAP_NS);
    }
    if (wants_quit()) host_messages_set_unattended(true); // the client knows why, and nobody may be there to close a message
    debug_server_shutdown();                              // still sends the last answer
}

void debug_server_end_frame() {
    if (!s_server) return;
    override_pads();
    psx_poll_soon();
    look_at_stuck_guest();
}

void debug_server_serve_held() {
    if (!s_server || !s_cpu) return;
    serve(s_cpu->pc);
    if (wants_quit()) session_quit("tcp_quit"); // this also ends the menu
}

// --- Start and end ---

// Starts or stops recording the devices. They are recorded from the start, so that requests can ask about what happened
// earlier.
static void record_devices(bool on) {
    cdrom_debug_arm(on);
    dma_debug_arm(on);
    mdec_debug_arm(on);
    sio_debug_arm(on);
    spu_event_arm(on);
    audio_trace_arm(on);
    host_spans_arm(on);
    latency_ring_arm(on);
    load_transitions_arm(on);
    gpu_debug_arm(on);
}

// Answers a ping on the server's own thread, so that there is an answer even while the guest hangs.
static const char* answer_ping(const char* line) {
    return strstr(line, "\"ping\"") ? "{\"id\":0,\"ok\":true,\"pong\":true,\"io_thread\":true}\n" : nullptr;
}

bool debug_server_init(int port) {
    if (port <= 0) port = DEFAULT_PORT;
    std::string error;
    s_server =
        line_server_start({port, "psx-dbg-io", answer_ping, "{\"ok\":false,\"err\":\"emu busy or frozen\"}\n", 30000}, &error);
    if (!s_server) {
        log_warn("debug server can't listen on 127.0.0.1:%d: %s", port, error.c_str());
        return false;
    }
    s_port = port;
    g_psx_post_mortem = serve_after_halt;
    record_devices(true);
    fntrace_arm_from_env("PSX_FNTRACE_ARM");
    read_initial_pause();
    read_initial_pad();
    read_recorded_frame();
    read_watched_stores();
    read_function_filter();
    read_initial_probes();
    psx_poll_add(look);
    log_warn("debug server LISTENING on 127.0.0.1:%d", port);
    return true;
}

void debug_server_shutdown() {
    if (!s_server) return;
    line_server_stop(s_server);
    s_server = nullptr;
    record_devices(false);
}
