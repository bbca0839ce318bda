// Debug commands for the GPU: its current state, and the latest commands from the guest.
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/ring_lists.h"
#include "runtime/gpu/state.h"
#include "runtime/gpu/timeline.h"
#include "runtime/widescreen/diagnostics.h"
#include "runtime/widescreen/widescreen.h"

#include <climits>

// --- Current state ---

static void add_widescreen(DebugReply& reply) {
    WidescreenDebug w;
    gpu_ws_get_debug(&w);
    reply.object("ws").number("configured", w.ratio_active).number("active", w.active);
    reply.number("game_mode", w.game_mode).number("present_native_43", w.present_native_43);
    reply.number("x_margin", w.x_margin).number("activation_margin", w.activation_margin);
    reply.numbers("squash", w.xnum, w.xden).number("mode", w.mode).number("nw_extra", w.nw_extra);
    reply.number("view_anchor", w.view_enabled).number("view_left", w.view.left);
    reply.number("view_right", w.view.right).number("view_shift", w.view.shift);
    reply.numbers("view_padding", w.view.pad_left, w.view.pad_right);
    reply.number("bg2d_generations", w.host_generation).number("cur_frame", i64(w.cur_frame));
    reply.number("last_tag_frame", w.last_tag_frame).number("last_3d_frame", w.last_3d_frame);
    reply.number("gte_verts", w.gte_verts).number("last_world3d_frame", w.sust_world3d_frame);
    reply.number("ovh_prims", w.ovh_prims).number("last_ovh_frame", w.sust_ovh_frame).object("auto_ui");
    reply.number("configured", w.auto_ui_squash).number("in_place", w.auto_ui_in_place);
    reply.number("dense", w.auto_ui_dense).number("ot_rank", w.hud_rank);
    reply.number("candidates", i64(w.auto_ui_hits)).number("transforms", i64(w.auto_ui_transforms)).close();
    const AspectConeCounts& c = w.cone;
    reply.object("aspect_cone").number("calls", i64(c.calls)).number("identity_43", i64(c.identity_43));
    reply.number("vanilla_keep", i64(c.vanilla_keep)).number("visible_keep", i64(c.visible_keep));
    reply.number("guard_keep", i64(c.guard_keep)).number("hysteresis_keep", i64(c.hysteresis_keep));
    reply.number("outside_reject", i64(c.outside_reject)).number("queue_reject", i64(c.queue_reject));
    reply.numbers("queue_highwater", w.queue_highwater[0], w.queue_highwater[1], w.queue_highwater[2]);
    reply.close().object("terrain_angle").number("calls", i64(w.angle_calls));
    reply.number("identity_43", i64(w.angle_identity_43)).number("max_vanilla", w.angle_max_vanilla);
    reply.number("max_widened", w.angle_max_widened).close().object("backdrop");
    reply.number("veto", w.backdrop_phase_match).number("canon_pct", w.backdrop_coverage);
    reply.number("eval_frame", w.backdrop_frame).number("left_pct", w.backdrop_left_coverage);
    reply.number("right_pct", w.backdrop_right_coverage);
    reply.number("margin_pct", w.backdrop_margin_coverage).number("evaluations", w.backdrop_evaluations);
    reply.number("matches", w.backdrop_matches).close().close();
}

static void tell_state(const DebugRequest&, DebugReply& reply) {
    GpuDisplayInfo d;
    gpu_get_display_info(&d);
    reply.number("display_x", d.x).number("display_y", d.y).number("width", d.width);
    reply.number("height", d.height).number("screen_offset_y", d.center_offset);
    reply.number("depth", d.is_24bit).number("depth24", d.is_24bit);
    reply.number("disabled", d.disabled);
    const GpuState& g = g_gpu;
    reply.numbers("h_display", g.h_display_x1, g.h_display_x2);
    reply.numbers("v_display", g.v_display_y1, g.v_display_y2).number("hres1", g.hres1);
    reply.number("hres2", g.hres2).hex("gpustat", gpu_status());
    const GpuCommandCounts& n = g_gpu_counts;
    reply.number("gp0_writes", i64(n.words)).number("gp0_nop", i64(n.nops)).number("gp0_fill", i64(n.fills));
    reply.number("gp0_draw", i64(n.draws)).number("gp0_env", i64(n.environment));
    reply.number("gp0_copy", i64(n.copies));
    reply.numbers("draw_area", g.draw_area_left, g.draw_area_top, g.draw_area_right, g.draw_area_bottom);
    reply.numbers("draw_offset", g.draw_offset_x, g.draw_offset_y);
    int split, left_age, right_age;
    gpu_vertical_split_debug(&split, &left_age, &right_age);
    reply.object("vertical_split").number("active", split).number("left_age", left_age);
    reply.number("right_age", right_age).close();
    add_widescreen(reply);
}

static void count_commands(const DebugRequest&, DebugReply& reply) {
    reply.object("opcodes");
    for (int opcode = 0; opcode < 256; opcode++) {
        char key[8];
        snprintf(key, sizeof key, "0x%02X", opcode);
        if (const u32 count = g_gpu_counts.by_opcode[opcode]) reply.number(key, count);
    }
}

// --- Commands of the last frames ---

static void tell_command_ring(const DebugRequest&, DebugReply& reply) {
    Ring<GpuCommandRecord>& ring = g_gpu_commands;
    reply.number("total", i64(ring.total())).number("capacity", i64(ring.capacity()));
    reply.number("max_words", std::size(GpuCommandRecord().words));
    if (!ring.total()) return;
    reply.number("oldest_frame", ring.get(ring.oldest())->frame);
    reply.number("newest_frame", ring.get(ring.total() - 1)->frame);
}

static void list_commands(const DebugRequest& request, DebugReply& reply) {
    const int frame = request.number("frame", -1);
    if (frame < 0) return reply.fail("missing frame");
    RingList how = ring_list(request, 8192, GPU_COMMAND_RECORDS, FIRST_ONES);
    how.count = "count";
    reply.number("frame", frame).number("max_words", std::size(GpuCommandRecord().words));
    list_ring(
        reply, g_gpu_commands, how, [=](u64, const GpuCommandRecord& r) { return r.frame == u32(frame); },
        [](DebugReply& to, u64 n, const GpuCommandRecord& r) {
            to.object().number("seq", i64(n)).hex("op", r.words[0] >> 24, 2).number("n", r.count);
            to.hex("src", r.source).hex("pc", r.pc).hex("func", r.function).hex("ra", r.ra).array("w");
            for (u32 i = 0; i < r.count; i++) to.hex(nullptr, r.words[i]);
            to.close().close();
        });
}

static void list_control_writes(const DebugRequest& request, DebugReply& reply) {
    const DebugRange frames = frames_wanted(request);
    list_ring(
        reply, g_gpu_control_writes, ring_list(request, 4096, GPU_CONTROL_RECORDS, FIRST_ONES),
        [=](u64, const GpuControlRecord& r) { return frames.holds(r.frame); },
        [](DebugReply& to, u64 n, const GpuControlRecord& r) {
            to.object().number("seq", i64(n)).hex("val", r.word).hex("func", r.function).hex("pc", r.pc);
            to.hex("cpu_pc", r.cpu_pc).hex("ra", r.ra).hex("sp", r.sp).hex("a0", r.a0).hex("a1", r.a1);
            to.hex("sr", r.status).hex("epc", r.epc).number("frame", r.frame).close();
        });
}

static void list_display_events(const DebugRequest& request, DebugReply& reply) {
    constexpr int MOST = 4096;
    GpuTimelineEvent held;
    const RingView timeline = {gpu_timeline_total(), GPU_TIMELINE_EVENTS,
                               [&](u64 n) { return gpu_timeline_get(n, &held) ? &held : nullptr; }};
    const u64 total = timeline.total();
    const u32 oldest = total && timeline.get(timeline.oldest()) ? held.frame : 0;
    const u32 newest = total && timeline.get(total - 1) ? held.frame : 0;
    const int last = request.number("to", int(newest), 0, INT_MAX), first = std::max(request.number("from", last - 7), 0);
    if (last < first) return reply.fail("to < from");
    reply.numbers("frames", oldest, newest);
    const int shown = list_ring(
        reply, timeline, {MOST, FIRST_ONES, "events"},
        [=](u64, const GpuTimelineEvent& e) { return e.frame >= u32(first) && e.frame <= u32(last); },
        [](DebugReply& to, u64 n, const GpuTimelineEvent& e) {
            to.array().number(nullptr, i64(n)).number(nullptr, i64(e.cycle)).number(nullptr, e.frame);
            to.text(nullptr, gpu_timeline_kind_name(e.kind)).number(nullptr, e.a).number(nullptr, e.b);
            to.close();
        });
    reply.flag("truncated", shown == MOST);
}

// --- Transfers and quads ---

static void add_transfers(DebugReply& reply, const char* key, const char* moved, u32 count,
                          const GpuTransferRecord* (*get)(u32)) {
    reply.number("count", count).array(key);
    for (u32 i = 0; i < count; i++) {
        const GpuTransferRecord& r = *get(i);
        reply.object().number("i", i).number("frame", r.frame).number("x", r.x).number("y", r.y);
        reply.number("w", r.w).number("h", r.h).hex("func", r.function).hex("fw0", r.first_words[0]);
        reply.hex("fw1", r.first_words[1]).number(moved, r.words).hex("sp", r.sp).hex("ra", r.ra);
        reply.hex("s1", r.s1).hex("s2", r.s2).hex("a0", r.a0).hex("a1", r.a1).array("stk");
        for (const u32 word : r.stack) reply.hex(nullptr, word);
        reply.close().close();
    }
    reply.close();
}

static void list_uploads(const DebugRequest&, DebugReply& reply) {
    add_transfers(reply, "uploads", "words", gpu_get_a0_count(), gpu_get_a0_history);
}
static void list_downloads(const DebugRequest&, DebugReply& reply) {
    reply.number("total", i64(gpu_get_c0_total()));
    add_transfers(reply, "reads", "reads", gpu_get_c0_count(), gpu_get_c0_history);
}

static void capture_quads(const DebugRequest&, DebugReply&) { gpu_arm_shaded_quad_capture(); }
static void get_quads(const DebugRequest&, DebugReply& reply) {
    const GpuShadedQuad* quads;
    const u32 count = gpu_get_shaded_quad_capture(&quads);
    reply.number("count", count).array("quads");
    for (const GpuShadedQuad& q : std::span(quads, count)) {
        reply.object().numbers("v", q.x[0], q.y[0], q.x[1], q.y[1], q.x[2], q.y[2], q.x[3], q.y[3]);
        reply.array("c");
        for (const u32 color : q.colors) reply.hex(nullptr, color, 6);
        reply.close().close();
    }
}

static const DebugCommand s_commands[] = {
    {"gpu_state", tell_state},         {"gpu_opcodes", count_commands},   {"gpu_ring_stats", tell_command_ring},
    {"gpu_frame_dump", list_commands}, {"gp1_dump", list_control_writes}, {"gpu_timeline", list_display_events},
    {"a0_history", list_uploads},      {"c0_history", list_downloads},    {"capture_quads", capture_quads},
    {"get_quads", get_quads}};
const DebugFamily GPU_COMMANDS = s_commands;
