// Debug commands that show where the host's time goes, and how long it takes until the player's input affects the picture.
#include "common/host_spans.h"
#include "common/launch_timing.h"
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/exports.h"
#include "runtime/diagnostics/latency_ring.h"
#include "runtime/window/cadence.h"

static void tell_latency(const DebugRequest& request, DebugReply& reply) {
    static const struct {
        const char* key;
        LatencyRingMark from, to;
    } SPANS[] = {{"frame_period", LATENCY_INPUT, LATENCY_INPUT},
                 {"input_to_swap", LATENCY_INPUT, LATENCY_SWAP_BEGIN},
                 {"swap_block", LATENCY_SWAP_BEGIN, LATENCY_SWAP_END},
                 {"input_to_paced", LATENCY_INPUT, LATENCY_PACED}};
    const int window = request.number("window", 240, 1, 4096);
    reply.object("summary").text("backend", renderer_name()).number("present_mode", g_video_vsync);
    reply.number("frames", i64(latency_ring_frames()));
    for (const auto& span : SPANS) {
        const LatencyStats s = latency_ring_stats(span.from, span.to, window);
        reply.object(span.key).real("mean_us", s.mean_us, 1).real("min_us", s.min_us, 1);
        reply.real("max_us", s.max_us, 1).real("p50_us", s.p50_us, 1).real("p95_us", s.p95_us, 1);
        reply.number("n", s.count).close();
    }
    reply.close();
    if (request.flag("raw") != 1) return;

    static const char* const KEYS[LATENCY_MARKS] = {"input", "paced", "swap_begin", "swap_end"};
    const u64 end = latency_ring_frames(), count = u64(request.number("count", 120, 1, 4096));
    u64 start = 0, ns[LATENCY_MARKS];
    reply.array("frames");
    for (u64 frame = end - std::min(end, count); frame < end; frame++) {
        if (!latency_ring_get(frame, ns)) continue;
        if (!start) start = ns[LATENCY_INPUT];
        reply.object().number("f", i64(frame));
        for (int mark = 0; mark < LATENCY_MARKS; mark++)
            reply.real(KEYS[mark], ns[mark] ? double(i64(ns[mark] - start)) / 1000 : -1, 1);
        reply.close();
    }
}

static void list_spans(const DebugRequest& request, DebugReply& reply) {
    const u64 total = host_span_total(), oldest = total - std::min<u64>(total, HOST_SPANS);
    const int from = request.number("from", -1);
    int left = request.number("n", 4096, 1, HOST_SPANS);
    reply.number("total", i64(total)).number("oldest", i64(oldest)).number("now_us", i64(host_clock_us()));
    reply.array("events");
    for (u64 n = std::max(oldest, u64(std::max(from, 0))); n < total && left; n++) {
        HostSpan s;
        if (!host_span_get(n, s)) continue;
        reply.array().number(nullptr, i64(n)).text(nullptr, host_span_kind_name(s.kind));
        reply.number(nullptr, i64(s.start_us)).number(nullptr, s.duration_us).number(nullptr, s.frame);
        reply.number(nullptr, s.on_main_thread).number(nullptr, s.argument).close();
        left--;
    }
}

static void list_frames(const DebugRequest& request, DebugReply& reply) {
    const u64 total = host_frame_stamp_total(), oldest = total - std::min<u64>(total, FRAME_STAMPS);
    const u64 from = std::max(oldest, u64(std::max(request.number("from", -1), 0)));
    const u64 end = std::min(total, from + u64(request.number("n", 20000, 1, FRAME_STAMPS)));
    reply.number("total", i64(total)).number("oldest", i64(oldest)).number("from", i64(from));
    reply.number("now_us", i64(host_clock_us())).number("stride", 6).array("f");
    for (u64 n = from; n < end; n++) {
        HostFrameStamp s;
        if (!host_frame_stamp_get(n, s)) continue;
        reply.number(nullptr, s.frame).number(nullptr, i64(s.us)).number(nullptr, s.a).number(nullptr, s.b);
        reply.number(nullptr, s.page_faults).number(nullptr, s.read_kib);
    }
}

// Lists the steps of a launch. Steps may be nested. The time of a step includes the steps within it.
static void list_launch_steps(const DebugRequest& request, DebugReply& reply) {
    using namespace PSXTovelV4;
    static HostLaunchTimingRecord s_records[std::size(HostLaunchTimingRing().records)];
    u64 total, overwritten;
    const u32 most = u32(request.number("count", std::size(s_records), 1, std::size(s_records)));
    const u32 count = host_launch_timing_snapshot(s_records, most, &total, &overwritten);
    reply.text("clock", "steady_us").flag("nested_durations_overlap", true);
    reply.number("capacity", std::size(s_records)).number("total", i64(total));
    reply.number("overwritten", i64(overwritten)).array("entries");
    for (const HostLaunchTimingRecord& r : std::span(s_records, count)) {
        reply.object().number("seq", i64(r.sequence)).number("scope_id", i64(r.span));
        reply.number("parent_id", i64(r.parent)).text("stage", host_launch_timing_stage_name(r.stage));
        reply.number("start_us", i64(r.start_us)).number("duration_us", i64(r.duration_us));
        reply.number("ok", r.ok).text("package", r.package).text("feature", r.feature);
        reply.number("labels_truncated", i64(r.labels_truncated)).close();
    }
}

static const DebugCommand s_commands[] = {{"latency", tell_latency},
                                          {"host_span_ring", list_spans},
                                          {"frame_wall_ring", list_frames},
                                          {"host_launch_timings", list_launch_steps}};
const DebugFamily HOST_TIME_COMMANDS = s_commands;
