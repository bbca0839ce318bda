// Pictures that the guest's own code draws between two frames: how many, what they cost, and why there were none.
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/ring_lists.h"
#include "runtime/render_pass/accesses.h"
#include "runtime/render_pass/frame_trace.h"
#include "runtime/render_pass/gl_passes.h"
#include "runtime/render_pass/render_pass.h"

#include <cstring>

// --- Counts -----------------------------------------------------------------------------------------------------------

static void add_planning(DebugReply& reply) {
    RenderPassPlanDiag p;
    gl_renderer_pass_plan_diag(&p);
    reply.object("admission").number("plans", i64(p.plans)).number("zero_credit_refusals", i64(p.starved));
    reply.real("idle_ms", p.idle_ms, 3).real("present_ms", p.present_ms, 3).real("prior_pass_ms", p.pass_ms, 3);
    reply.real("present_reserve_ms", p.present_cost_ms, 3).real("spare_ms", p.slack_ms, 3).real("frame_ms", p.span_ms, 3);
    reply.real("cost_ms", p.cost_ms, 3).real("budget_ms", p.budget_ms, 3).number("wanted", p.candidates);
    reply.number("planned", p.planned).close();
}

static void add_last_failure(DebugReply& reply, const RenderPassAttempt& failure) {
    if (!failure.reason) return void(reply.members("\"last_failure\":null"));
    const RenderPassRequest& r = failure.request;
    reply.object("last_failure").text("reason", failure.reason).number("guest_cycle", i64(failure.cycle));
    reply.number("status", failure.status).number("alpha_q16", r.phase).number("struct_size", r.size);
    reply.object("rect").number("x", r.x).number("y", r.y).number("w", r.w).number("h", r.h).close().close();
}

static void tell_passes(const DebugRequest&, DebugReply& reply) {
    RenderPassStats s;
    PassCounts g;
    render_pass_get_stats(&s);
    gl_renderer_pass_diag(&g);
    reply.number("status", transaction_status(PASS_PICTURE)).number("disabled", s.disabled);
    const auto add = [&](const std::initializer_list<std::pair<const char*, u64>>& counts) {
        for (const auto& [key, count] : counts) reply.number(key, i64(count));
    };
    add({{"plans", s.plans}, {"planned", s.phases}, {"wanted", s.candidates}, {"passes", s.commits}});
    add({{"pass_attempts", s.attempts}, {"argument_refused", s.bad_arguments}, {"status_refused", s.refused}});
    add({{"begin_refused", s.not_begun}, {"checkpoint_refused", s.no_checkpoint}, {"discarded", s.declined}});
    add({{"aborted", s.faults}, {"watchdog", s.overruns}, {"vram_leaks", s.vram_leaks}, {"device_reads", s.refused_reads}});
    add({{"verify_checks", s.verified}, {"verify_mismatch", s.mismatches}});
    add({{"spans", s.spans_run}, {"span_failures", s.spans_failed}, {"guest_cycles_last", s.last_cycles}});
    reply.hex("last_device_read", g_render_pass_refused_read.address);
    reply.number("last_device_read_width", g_render_pass_refused_read.size).object("dropped");
    const char* const devices[DROP_CLASSES] = {"spu", "cd", "timer", "dma", "gpu", "other"};
    for (int i = 0; i < DROP_CLASSES; i++) reply.number(devices[i], i64(g_render_pass_dropped_writes[i]));
    reply.close().real("last_pass_ms", s.last_ms, 3).real("avg_pass_ms", s.average_ms, 3);
    reply.real("avg_begin_ms", s.checkpoint_ms, 3).real("avg_guest_ms", s.run_ms, 3).real("avg_end_ms", s.end_ms, 3);
    reply.real("avg_restore_ms", s.restore_ms, 3);
    u64 bytes = 0;
    const u32 textures = gl_renderer_pass_image_textures(&bytes);
    add({{"promotions", g.promotions}, {"pass_presents", g.presents}, {"blended_presents", g.blends}, {"expired", g.expired}});
    add({{"late_presents", g.late}, {"unmatched_flips", g.unmatched}, {"early_presents", g.early}, {"cost_us", g.cost_us}});
    add({{"cost_rewarms", g.rewarms}, {"frame_images", g.frames}, {"journaled", g.journaled}});
    add({{"backups_reused", g.backups_reused}, {"image_textures", textures}, {"image_bytes", bytes}});
    add_planning(reply);
    add_last_failure(reply, s.last_failure);
    reply.text("last_abort_detail", s.last_abort ? s.last_abort : "");
}

// --- Trying things ----------------------------------------------------------------------------------------------------

static void refuse_passes(const DebugRequest& request, DebugReply& reply) {
    const int on = gl_renderer_pass_force_refuse(request.number("on", 1));
    reply.number("on", on).number("status", transaction_status(PASS_PICTURE));
}

static void write_passes(const DebugRequest& request, DebugReply& reply) {
    char path[400];
    const int count = request.number("count", 1);
    if (!request.text("path", path, sizeof path)) return reply.fail("missing path");
    if (!gl_renderer_pass_dump_arm(path, count)) return reply.fail("need a count and the path of a folder");
    reply.number("count", count);
}

// --- One by one -------------------------------------------------------------------------------------------------------

static void add_record(DebugReply& reply, u64 number, const FrameTraceRecord& r) {
    reply.object().number("seq", i64(number + 1)).number("open_ms", i64(r.open_ms)).number("guest_frame", i64(r.guest_frame));
    reply.number("guest_cycle", i64(r.guest_cycle)).number("attempt", i64(r.attempt));
    reply.number("pair_age_ms", i64(r.pair_age_ms)).number("prims", r.prims).number("tex_prims", r.tex_prims);
    reply.number("cycles_l", r.cycles).number("vram_leaks", r.vram_leaks).number("tex_bytes", i64(r.tex_bytes));
    reply.number("flags", r.flags);
    reply.text("failure", r.failure).text("note", r.note).object("stages_us");
    for (u32 stage = 0; stage < FRAME_TRACE_STAGES; stage++)
        reply.number(psx_frame_trace_stage_name(stage), r.stages_us[stage]);
    reply.close().close();
}

// For the trace viewers of browsers. The stages of an attempt stand one after the other.
static void add_trace_events(DebugReply& reply, u64 number, const FrameTraceRecord& r) {
    u64 start_us = r.open_ms * 1000;
    for (u32 stage = 0; stage < FRAME_TRACE_STAGES; stage++) {
        const u32 us = r.stages_us[stage];
        if (!us) continue;
        reply.object().text("name", psx_frame_trace_stage_name(stage)).text("ph", "X").number("ts", i64(start_us));
        reply.number("dur", us).number("pid", 1).number("tid", 1).object("args").number("seq", i64(number + 1));
        reply.number("attempt", i64(r.attempt)).text("flags", psx_frame_trace_flag_names(r.flags).c_str()).close().close();
        start_us += us;
    }
}

static void list_attempts(const DebugRequest& request, DebugReply& reply) {
    Ring<FrameTraceRecord>& ring = g_frame_trace;
    char format[16] = "json";
    request.text("format", format, sizeof format);
    const bool events = !strcmp(format, "chrome");
    const int most = std::max(request.number("max", 240), 0), count = most ? most : int(ring.capacity());
    reply.number("enabled", ring.armed()).number("capacity", i64(ring.capacity())).number("count", i64(ring.total()));
    reply.number("dropped", i64(ring.oldest())).text("format", format).number("max", most).object("trace");
    const auto add = [=](DebugReply& to, u64 n, const FrameTraceRecord& r) { (events ? add_trace_events : add_record)(to, n, r); };
    add_latest(reply, events ? "traceEvents" : "records", ring, count, add);
}

static const DebugCommand s_commands[] = {{"render_pass_stats", tell_passes},
                                          {"render_pass_refuse", refuse_passes},
                                          {"render_pass_dump", write_passes},
                                          {"frame_trace", list_attempts}};
const DebugFamily RENDER_PASS_COMMANDS = s_commands;
