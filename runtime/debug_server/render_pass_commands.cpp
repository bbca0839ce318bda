// Debug commands for the pictures that the guest's own code draws between two frames: how many there were, what they cost, and
// why there were none.
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/ring_lists.h"
#include "runtime/render_pass/accesses.h"
#include "runtime/render_pass/frame_trace.h"
#include "runtime/render_pass/gl_passes.h"
#include "runtime/render_pass/gl_stereo.h"
#include "runtime/render_pass/render_pass.h"
#include "runtime/render_pass/stereo.h"

#include <cstring>

// --- Counts ---

static void add_planning(DebugReply& reply) {
    RenderPassPlanDiag p;
    gl_renderer_pass_plan_diag(&p);
    reply.object("admission").number("plans", i64(p.plans)).number("zero_credit_refusals", i64(p.starved));
    reply.real("idle_ms", p.idle_ms, 3).real("present_ms", p.present_ms, 3);
    reply.real("prior_pass_ms", p.pass_ms, 3).real("present_reserve_ms", p.present_cost_ms, 3);
    reply.real("spare_ms", p.slack_ms, 3).real("frame_ms", p.span_ms, 3).real("cost_ms", p.cost_ms, 3);
    reply.real("budget_ms", p.budget_ms, 3).number("wanted", p.candidates).number("planned", p.planned);
    reply.close();
}

static void add_last_failure(DebugReply& reply, const RenderPassAttempt& failure) {
    if (!failure.reason) {
        reply.members("\"last_failure\":null");
        return;
    }
    const RenderPassRequest& r = failure.request;
    reply.object("last_failure").text("reason", failure.reason).number("attempt", i64(failure.number));
    reply.number("plan", i64(failure.plan)).number("guest_cycle", i64(failure.cycle));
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
    add({{"plans", s.plans}, {"planned", s.phases}, {"wanted", s.candidates}, {"refused", s.empty_plans}});
    add({{"passes", s.commits}, {"local_attempts", s.local_attempts}, {"local_views", s.local_views}});
    reply.number("local_status", transaction_status(PASS_LOCAL_VIEW));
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
    reply.real("avg_begin_ms", s.checkpoint_ms, 3).real("avg_guest_ms", s.run_ms, 3);
    reply.real("avg_end_ms", s.end_ms, 3).real("avg_restore_ms", s.restore_ms, 3);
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

// --- Pairs for both eyes ---

enum { MOST_WRITTEN_PAIRS = 100 };

static void add_views(DebugReply& reply, const char* key, const GteRenderView (&views)[2]) {
    reply.array(key);
    for (const GteRenderView& v : views) reply.numbers(nullptr, v.view_offset[0], v.view_offset[1], v.view_offset[2]);
    reply.close();
}

static void tell_pairs(const DebugRequest&, DebugReply& reply) {
    RenderStereoStats s;
    StereoDiag shown;
    render_stereo_get_stats(&s);
    gl_renderer_stereo_diag(&shown);
    reply.number("attempts", i64(s.attempts)).number("pairs", i64(s.pairs)).number("refused", i64(s.refused));
    reply.number("failed", i64(s.failed)).number("shed", i64(s.sheds));
    reply.number("status", render_stereo_status()).number("last_pair_id", i64(s.last_pair));
    reply.number("last_guest_cycle", i64(s.last_cycle));
    reply.numbers("eye_cycles", s.eye_cycles[0], s.eye_cycles[1]).array("eye_hashes");
    for (const u64 hash : s.eye_hashes) {
        char text[20];
        snprintf(text, sizeof text, "%016llx", (unsigned long long)hash);
        reply.text(nullptr, text);
    }
    reply.close();
    add_views(reply, "eye_view", s.eye_views);
    const auto text = [](const char* reason) { return reason ? reason : ""; };
    reply.number("last_eye", s.eye).text("last_failure", text(s.failure));
    reply.number("last_failed_attempt", i64(s.last_failure.attempt));
    reply.number("last_failed_eye", s.last_failure.eye);
    reply.text("last_failed_reason", text(s.last_failure.reason));
    reply.number("retained_pair_id", i64(s.last_failure.last_pair)).number("shedding", s.shedding);
    reply.number("shed_streak", s.streak).number("shed_streak_ms", s.streak_ms);
    reply.number("shed_streak_max", s.longest_streak).number("stale_frames", i64(s.undelivered));
    reply.number("budget_resets", i64(s.budget_resets)).real("budget_ms", s.budget_ms, 3);
    reply.number("budget_source", s.budget_source).number("checkpoint_saves", i64(s.checkpoints));
    reply.number("checkpoint_reuses", i64(s.checkpoints_reused));
    reply.number("checkpoint_ram_bytes", i64(s.checkpoint_bytes));
    reply.number("last_pair_age_ms", i64(s.pair_age_ms)).real("last_pair_ms", s.last_ms, 3);
    reply.real("avg_pair_ms", s.average_ms, 3).object("published").number("valid", shown.valid);
    reply.number("pair_id", i64(shown.serial)).number("guest_cycle", i64(shown.guest_cycle));
    reply.number("width", shown.width).number("height", shown.height).number("staged_mask", shown.staged);
    reply.number("mode", shown.mode).number("presents", i64(shown.presents)).close();

    static StereoCapture s_written[MOST_WRITTEN_PAIRS];
    const int count = gl_renderer_stereo_capture_records(s_written, MOST_WRITTEN_PAIRS);
    reply.array("captures");
    for (const StereoCapture& c : std::span(s_written, size_t(count))) {
        reply.object().number("pair_id", i64(c.serial)).number("guest_cycle", i64(c.guest_cycle));
        reply.number("width", c.width).number("height", c.height);
        add_views(reply, "view_offset", c.views);
        reply.close();
    }
}

static void write_pairs(const DebugRequest& request, DebugReply& reply) {
    char path[400];
    const int count = request.number("count", 1);
    if (!request.text("path", path, sizeof path)) return reply.fail("missing path");
    if (count < 1 || count > MOST_WRITTEN_PAIRS) return reply.fail("count must be 1..100");
    gl_renderer_stereo_dump_arm(path, count);
    reply.number("count", count);
}

// --- For testing ---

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

// --- Single attempts ---

static void add_record(DebugReply& reply, u64 number, const FrameTraceRecord& r) {
    reply.object().number("seq", i64(number + 1)).number("open_ms", i64(r.open_ms));
    reply.number("guest_frame", i64(r.guest_frame)).number("guest_cycle", i64(r.guest_cycle));
    reply.number("attempt", i64(r.attempt)).number("pair_id", i64(r.pair)).number("pair_age_ms", i64(r.pair_age_ms));
    reply.number("source", r.flags & FRAME_TRACE_PUBLISHED).number("eye_failed", r.failed_eye);
    reply.number("shed", r.shed).number("shed_ms", r.shed_ms);
    const auto &left = r.eyes[0], &right = r.eyes[1], &last = right.cycles ? right : left;
    reply.number("prims", last.prims).number("tex_prims", last.tex_prims);
    reply.number("prims_l", left.prims).number("prims_r", right.prims);
    reply.number("tex_prims_l", left.tex_prims).number("tex_prims_r", right.tex_prims);
    reply.number("cycles_l", left.cycles).number("cycles_r", right.cycles).number("vram_leaks", r.vram_leaks);
    reply.zeros({"xr_display_delta_us", "xr_submit_fresh"});
    reply.number("tex_bytes", i64(r.tex_bytes)).number("flags", r.flags);
    reply.text("failure", r.failure).text("note", r.note).object("stages_us");
    for (u32 stage = 0; stage < FRAME_TRACE_STAGES; stage++)
        reply.number(psx_frame_trace_stage_name(stage), r.stages_us[stage]);
    reply.close().close();
}

// Adds an attempt in the format of browsers' trace viewers, which show its stages one after another.
static void add_trace_events(DebugReply& reply, u64 number, const FrameTraceRecord& r) {
    u64 start_us = r.open_ms * 1000;
    for (u32 stage = 0; stage < FRAME_TRACE_STAGES; stage++) {
        const u32 us = r.stages_us[stage];
        if (!us) continue;
        reply.object().text("name", psx_frame_trace_stage_name(stage)).text("ph", "X");
        reply.number("ts", i64(start_us)).number("dur", us).number("pid", 1).number("tid", 1).object("args");
        reply.number("seq", i64(number + 1)).number("attempt", i64(r.attempt)).number("pair_id", i64(r.pair));
        reply.text("flags", psx_frame_trace_flag_names(r.flags).c_str()).close().close();
        start_us += us;
    }
}

static void add_totals(DebugReply& reply) {
    const Ring<FrameTraceRecord>& ring = g_frame_trace;
    reply.number("enabled", ring.armed()).number("capacity", i64(ring.capacity())).number("count", i64(ring.total()));
    reply.number("dropped", i64(ring.oldest())).number("missing", i64(psx_frame_trace_untimed()));
}

static void list_attempts(const DebugRequest& request, DebugReply& reply) {
    char format[16] = "json";
    request.text("format", format, sizeof format);
    const bool events = !strcmp(format, "chrome");
    const int most = std::max(request.number("max", 240), 0), count = most ? most : int(g_frame_trace.capacity());
    add_totals(reply);
    reply.text("format", format).number("max", most).object("trace");
    if (!events) {
        add_totals(reply);
        reply.text("runtime", "").zeros({"target_period_us"}); // only a headset would provide these
    }
    const RingList how = {count, LATEST_ONES, events ? "traceEvents" : "records"};
    add_entries(reply, g_frame_trace, how, EVERY_ENTRY, events ? add_trace_events : add_record);
}

static const DebugCommand s_commands[] = {{"render_pass_stats", tell_passes}, {"render_pass_refuse", refuse_passes},
                                          {"render_pass_dump", write_passes}, {"stereo_stats", tell_pairs},
                                          {"stereo_dump", write_pairs},       {"frame_trace", list_attempts}};
const DebugFamily RENDER_PASS_COMMANDS = s_commands;
