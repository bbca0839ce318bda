// Debug commands for pictures that are wider than the console's.
#include "runtime/core/events.h"
#include "runtime/debug_server/commands.h"
#include "runtime/gpu/gpu.h"
#include "runtime/gpu/state.h"
#include "runtime/gte/enhancements.h"
#include "runtime/mods/mod_video.h"
#include "runtime/opengl/gl_renderer.h"
#include "runtime/render/wide_rules.h"
#include "runtime/widescreen/backdrops.h"
#include "runtime/widescreen/columns.h"
#include "runtime/widescreen/diagnostics.h"
#include "runtime/widescreen/primitives.h"
#include "runtime/widescreen/widescreen.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

constexpr int NOT_GIVEN = -123456789; // default for values that may be negative

// Reads hexadecimal text, with or without 0x.
static bool read_hex(const DebugRequest& request, const char* key, u32* out) {
    char text[24];
    if (!request.text(key, text, sizeof text)) return false;
    *out = u32(strtoul(text, nullptr, 16));
    return true;
}

// --- How wide ---

static void switch_native_wide(const DebugRequest& request, DebugReply& reply) {
    if (const int on = request.number("on", -1); on >= 0) psx_ws_set_native_wide(on);
    if (const int on = request.number("projection_correction", -1); on >= 0) psx_mod_set_native_wide_projection_correction(on);
    WidescreenDebug state;
    gpu_ws_get_debug(&state);
    u64 corrected;
    const int corrects = gpu_ws_native_wide_projection_correction(&corrected);
    reply.number("native_wide", psx_ws_get_native_wide()).number("mode", state.mode);
    reply.number("nw_extra", state.nw_extra).number("projection_correction", corrects);
    reply.number("projection_vertices", i64(corrected));
    reply.number("nclip_rescues", i64(gpu_ws_native_wide_nclip_rescues()));
    reply.number("oversize_triangles", i64(gl_renderer_wide_triangle_recovery_count()));
}

static void set_geometry_aspect(const DebugRequest& request, DebugReply& reply) {
    const int num = request.number("num", -1), den = request.number("den", -1);
    if (num <= 0 || den <= 0) return reply.fail("need num>0 den>0 (4 3 = squash off)");
    gte_set_display_aspect(num, den);
    reply.number("num", num).number("den", den);
}

static void override_margin(const DebugRequest& request, DebugReply& reply) {
    const int value = request.number("value", -2);
    if (value < -1) return reply.fail("missing value (>=0 to force, -1 to clear)");
    gpu_ws_set_margin_override(value);
    const int margin = psx_ws_x_margin();
    reply.number("override", value).number("x_margin", margin);
    reply.number("activation_margin", psx_ws_activation_margin()).number("active", margin > 0);
}

static void switch_tagged_rects(const DebugRequest& request, DebugReply& reply) {
    const int on = request.number("tag_rects", -1);
    if (on < 0) return reply.fail("missing tag_rects (0|1)");
    reply.number("tag_rects", gpu_ws_set_nw_hud_tag_rects(on));
}

// --- Backdrops ---

template <typename Value> static void store_if_given(const DebugRequest& request, const char* key, Value& out) {
    if (const int value = request.number(key, -1); value >= 0) out = Value(std::min(value, 32767));
}

static void stretch_backdrops(const DebugRequest& request, DebugReply& reply) {
    WideRules& rules = g_wide_rules;
    store_if_given(request, "on", rules.stretch);
    store_if_given(request, "pct", rules.stretch_percent);
    store_if_given(request, "thresh", rules.slack);
    store_if_given(request, "mode", rules.by_phase);
    reply.number("on", rules.stretch).number("pct", rules.stretch_percent);
    reply.number("thresh", rules.slack).number("mode", rules.by_phase);
    reply.object("dbg").number("applied", g_bdg_applied).number("prims", g_bdg_asked);
    reply.number("wide_cur", ws_native_wide_active()).number("base", g_gpu.draw_area_left);
    reply.number("wide_w", ws_nw_present_width()).number("off", ws_nw_offset());
    char text[96];
    snprintf(text, sizeof text, "\"bd_lo\":\"%08x\",\"bd_hi\":\"%08x\",\"src_lo\":\"%08x\",\"src_hi\":\"%08x\"", g_ws_gate.lo,
             g_ws_gate.hi, g_bdg_src_lo, g_bdg_src_hi);
    reply.members(text).close();
}

// Has no effect on the picture, and "ws_backdrop_ring" stays empty: only libraries from other tools ask for the margin.
static void set_backdrop_margin(const DebugRequest& request, DebugReply& reply) {
    if (const int margin = request.number("m", NOT_GIVEN); margin != NOT_GIVEN) g_ws_bd_margin = margin;
    const int m = g_ws_bd_margin;
    reply.number("margin", m);
    reply.text("mode", m == BACKDROP_ADAPTIVE ? "adaptive" : m < 0 ? "whole-row" : m > 0 ? "widen-cols" : "off");
}

// Stretches only one kind of primitive, to find out which primitives are of that kind.
static void stretch_one_kind(const DebugRequest& request, DebugReply& reply) {
    BackdropGate& gate = g_ws_gate;
    if (const int mode = request.number("mode", -1); mode >= 0) {
        gate.mode = mode;
        g_wide_rules.stretch = g_wide_rules.by_phase = true;
    }
    store_if_given(request, "pct", g_wide_rules.stretch_percent);
    if (read_hex(request, "lo", &gate.lo)) gate.lo = physical_address(gate.lo);
    if (read_hex(request, "hi", &gate.hi)) gate.hi = physical_address(gate.hi);
    if (read_hex(request, "clut", &gate.clut)) gate.clut &= 0xFFFF;
    reply.number("mode", gate.mode).number("on", g_wide_rules.stretch);
    reply.number("pct", g_wide_rules.stretch_percent);
    char text[64];
    snprintf(text, sizeof text, "\"lo\":\"%08x\",\"hi\":\"%08x\",\"clut\":\"%04x\"", gate.lo, gate.hi, gate.clut);
    reply.members(text).number("matched", g_dbg_match_n).number("matched_tagged", g_dbg_match_tagged);
    reply.number("applied", g_bdg_applied);
}

template <size_t SIZE, size_t (*WRITE)(char*, size_t)> static void tell_members(const DebugRequest&, DebugReply& reply) {
    char* text = static_cast<char*>(malloc(SIZE));
    if (!text) return reply.fail("alloc failed");
    WRITE(text, SIZE);
    reply.members(text);
    free(text);
}

// --- Distant geometry ---

static void expand_dome(const DebugRequest& request, DebugReply& reply) {
    const int on = request.number("on", 1) != 0, num = request.number("num", 16), den = request.number("den", 9);
    gte_ws_set_dome_expand(on, num, den);
    reply.number("on", on).number("num", num).number("den", den);
}

static void probe_dome(const DebugRequest& request, DebugReply& reply) {
    constexpr int MOST = 48;
    if (const int on = request.number("on", -1); on >= 0) gte_dome_probe(on, request.number("thr", -1));
    u32 sites[MOST], counts[MOST];
    i32 depths[MOST];
    int order[MOST];
    const int count = gte_dome_probe_dump(sites, counts, depths, MOST);
    for (int i = 0; i < count; i++) order[i] = i;
    std::stable_sort(order, order + count, [&](int a, int b) { return counts[a] > counts[b]; });
    reply.number("n", count).array("funcs");
    for (int i = 0; i < count; i++) {
        reply.object().hex("ra", sites[order[i]]).number("n", counts[order[i]]);
        reply.number("max_sz", depths[order[i]]).close();
    }
    reply.close();
}

static void set_far_threshold(const DebugRequest& request, DebugReply& reply) {
    if (const int depth = request.number("t", NOT_GIVEN); depth != NOT_GIVEN) gte_ws_set_far_threshold(depth);
    i32 nearest, farthest, count, far;
    gte_ws_get_sz_stats(&nearest, &farthest, &count, &far);
    reply.number("threshold", gte_ws_get_far_threshold()).number("sz_min", nearest);
    reply.number("sz_max", farthest).number("sz_n", count).number("sz_far", far);
}

// --- Tags on packets, and culling sites ---

static void add_tag_stats(DebugReply& reply, const char* key, const WidescreenTagStats& s) {
    reply.object(key).number("tag_calls", i64(s.tag_calls)).number("tag_rejected", i64(s.rejected));
    reply.number("hit", i64(s.hits)).number("stale", i64(s.stale));
    reply.number("guard_mismatch", i64(s.mismatched)).number("last_tag_frame", s.last_tag_frame);
    reply.number("last_hit_frame", s.last_hit_frame).close();
}

static void tell_tag_stats(const DebugRequest&, DebugReply& reply) {
    WidescreenTagStats hud, background, hud_roles, world_roles;
    gpu_ws_get_tag_stats(&hud, &background);
    gpu_ws_get_role_stats(&hud_roles, &world_roles);
    reply.number("frame", i64(interrupts_vblank_count()));
    add_tag_stats(reply, "hud", hud);
    add_tag_stats(reply, "background", background);
    add_tag_stats(reply, "hud_roles", hud_roles);
    add_tag_stats(reply, "world_roles", world_roles);
}

static void tell_cone_site(const DebugRequest& request, DebugReply& reply) {
    u32 address;
    WidescreenConeSiteDebug site;
    if (!read_hex(request, "address", &address)) return reply.fail("missing address");
    if (!gpu_ws_get_aspect_cone_site_debug(address, &site)) return reply.fail("aspect-cone site not configured");
    const AspectConeCounts& c = site.counts;
    reply.hex("address", site.address).number("calls", i64(c.calls));
    reply.number("identity_43", i64(c.identity_43)).number("vanilla_keep", i64(c.vanilla_keep));
    reply.number("visible_keep", i64(c.visible_keep)).number("guard_keep", i64(c.guard_keep));
    reply.number("hysteresis_keep", i64(c.hysteresis_keep)).number("outside_reject", i64(c.outside_reject));
    reply.number("queue_reject", i64(c.queue_reject));
}

// --- Every primitive of some frames, as a table ---

static void take_census(const DebugRequest& request, DebugReply& reply) {
    char action[16] = "", path[1024] = "psx_census.csv";
    request.text("action", action, sizeof action);
    const bool on = !strcmp(action, "on");
    if (on || !strcmp(action, "off")) {
        reply.number("on", gpu_ws_census_set(on)).number("seq", i64(gpu_ws_census_seq()));
        return;
    }
    const int first = request.number("start", -1), last = request.number("end", -1);
    if (first < 0 || last < 0) return reply.fail("missing start/end (or action on|off)");
    request.text("out", path, sizeof path);
    const int rows = gpu_ws_census_dump(u32(first), u32(last), path);
    if (rows < 0) return reply.fail("census dump: cannot open file");
    reply.number("rows", rows).text("path", path).number("seq", i64(gpu_ws_census_seq()));
}

static void refill_columns(const DebugRequest& request, DebugReply& reply) {
    if (const int on = request.number("on", -1); on >= 0) gpu_ws_qorv_set_freshfix(on);
    i32 total = 0, wrong = -1;
    if (request.number("validate", 0) > 0) total = gpu_ws_qorv_validate(&wrong);
    reply.number("freshfix", gpu_ws_qorv_freshfix_get());
    reply.number("last_refill_cols", gpu_ws_qorv_refill_cols()).number("validate_total", total);
    reply.number("validate_bad", wrong);
}

static const DebugCommand s_commands[] = {
    {"ws_nw", switch_native_wide},
    {"ws_aspect", set_geometry_aspect},
    {"ws_margin", override_margin},
    {"ws_hud_mode", switch_tagged_rects},
    {"ws_backdrop_stretch", stretch_backdrops},
    {"ws_backdrop_margin", set_backdrop_margin},
    {"ws_dbg_stretch", stretch_one_kind},
    {"ws_dome", expand_dome},
    {"ws_dome_probe", probe_dome},
    {"ws_far_threshold", set_far_threshold},
    {"ws_tag_stats", tell_tag_stats},
    {"ws_aspect_cone_site", tell_cone_site},
    {"ws_census", take_census},
    {"ws_backdrop_ring", tell_members<64 << 10, psx_ws_backdrop_ring_json>},
    {"ws_ui_groups", tell_members<512 << 10, psx_ws_ui_groups_json>},
    {"qorv_freshfix", refill_columns},
};
const DebugFamily WIDESCREEN_COMMANDS = s_commands;
