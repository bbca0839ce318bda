// Debug commands that list the latest events of devices and interrupts. Recording starts with the first request.
#include "runtime/core/interrupts.h"
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/exports.h"
#include "runtime/debug_server/ring_lists.h"
#include "runtime/diagnostics/event_ring.h"

#include <iterator>

static void tail_events(const DebugRequest& request, DebugReply& reply) {
    event_ring_arm();
    const int count = request.number("n", 64, 1, 4000);
    std::string text(size_t(count + 4) * 256, 0);
    text.resize(size_t(event_ring_dump_json(text.data(), i32(text.size()), count)));
    reply.members(("\"ring\":" + text).c_str());
}

static void dump_events(const DebugRequest& request, DebugReply& reply) {
    event_ring_arm();
    char path[256] = "event_ring.json";
    request.text("path", path, sizeof path);
    const int count = event_ring_dump_file(path);
    if (count < 0) return reply.fail("event_ring file open failed");
    reply.text("file", path).number("entries", count);
}

static void clear_events(const DebugRequest&, DebugReply& reply) {
    event_ring_clear();
    reply.flag("cleared", true);
}

// --- Interrupt requests from devices ---

static void control_devices(const DebugRequest& request, DebugReply& reply) {
    if (request.flag("reset") == 1) event_ring_clear();
    const int on = request.flag("arm");
    if (on == 1) event_ring_arm(DEVICE_TRACE_RECORDS);
    if (on == 0) g_event_ring.disarm();
    reply.number("armed", g_event_ring.armed()).number("total", i64(g_event_ring.total()));
}

static bool is_raised(u64, const PsxEventRecord& e) { return e.kind == EVENT_ISTAT_RAISE; }

static void show_device_event(DebugReply& reply, u64 n, const PsxEventRecord& e) {
    static const char* const NAMES[] = {"vblank", "gpu",  "cdrom", "dma", "timer0", "timer1",
                                        "timer2", "sio0", "sio1",  "spu", "pio"};
    static_assert(std::size(NAMES) == IRQ_LINES);
    reply.object().number("seq", i64(n)).number("cycle", i64(e.cycle)).number("frame", e.frame);
    reply.number("srcn", e.detail).text("src", e.detail < IRQ_LINES ? NAMES[e.detail] : "?");
    reply.number("detail", e.aux).close();
}

void add_latest_device_events(DebugReply& reply, const char* key, int count) {
    add_entries(reply, g_event_ring, {count, LATEST_ONES, key}, is_raised, show_device_event);
}

static void list_device_events(const DebugRequest& request, DebugReply& reply) {
    const int source = request.number("src", -1);
    const u64 first = request.big_number("cyc_lo", 0), end = request.big_number("cyc_hi", ~0ull);
    RingList how = ring_list(request, EVENT_RECORDS, DEVICE_TRACE_RECORDS);
    how.list = "events";
    reply.number("armed", g_event_ring.armed());
    const auto wanted = [=](u64 n, const PsxEventRecord& e) {
        return is_raised(n, e) && (source < 0 || source == e.detail) && e.cycle >= first && e.cycle < end;
    };
    reply.number("count", list_ring(reply, g_event_ring, how, wanted, show_device_event));
}

static const DebugCommand s_commands[] = {{"event_ring_tail", tail_events},
                                          {"event_ring_dump", dump_events},
                                          {"event_ring_clear", clear_events},
                                          {"devtrace_ctl", control_devices},
                                          {"devtrace_dump", list_device_events}};
const DebugFamily EVENT_COMMANDS = s_commands;
