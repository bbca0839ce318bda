// Debug commands for the geometry engine and for precise geometry.
#include "runtime/core/events.h"
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/ring_lists.h"
#include "runtime/gpu/gpu.h"
#include "runtime/gpu/precise.h"
#include "runtime/gte/enhancements.h"
#include "runtime/gte/gte.h"
#include "runtime/include/guest_memory.h"
#include "runtime/opengl/gl_renderer.h"
#include "runtime/precision/precision.h"
#include "runtime/widescreen/widescreen.h"

#include <cstdlib>
#include <cstring>

// --- Switches and counts ---

static void add_switches(DebugReply& reply) {
    reply.number("enabled", pgxp_enabled()).number("cpu_mode", pgxp_cpu_mode());
    reply.real("tolerance", pgxp_tolerance(), 3).number("position_fallback", pgxp_position_fallback());
    reply.number("preserve_projection", pgxp_preserve_projection()).number("culling", pgxp_culling());
}

// Reads the tolerance, which the request may contain as a number or as text.
static void read_tolerance(const DebugRequest& request) {
    const char* at = strstr(request.line, "\"tolerance\"");
    if (!at) return;
    at += strlen("\"tolerance\"");
    at += strspn(at, " \":");
    if (*at && strchr("0123456789-.", *at)) pgxp_set_tolerance(float(atof(at)));
}

// Changes the settings of precise geometry, and starts its records.
static void switch_precision(const DebugRequest& request, DebugReply& reply) {
    pgxp_set_trace_sources([] { return g_debug_last_store_pc; }, [] { return u32(interrupts_vblank_count()); });
    const int geometry = request.number("geometry", -1), texture = request.number("texture", -1);
    if (geometry >= 0) gte_geometry_correction_set(geometry);
    if (texture >= 0) gpu_texture_correction_set(texture);
    const struct {
        const char* key;
        int (*set)(int);
    } switches[] = {{"cpu_mode", pgxp_set_cpu_mode},
                    {"position_fallback", pgxp_set_position_fallback},
                    {"preserve_projection", pgxp_set_preserve_projection},
                    {"culling", pgxp_set_culling}};
    for (const auto& s : switches)
        if (const int on = request.number(s.key, -1); on >= 0) s.set(on);
    read_tolerance(request);

    u64 triangles, clears, seams, reasons[5];
    gl_renderer_pgxp_render_stats(&triangles, &clears, &seams);
    gl_renderer_pgxp_depth_clear_reasons(reasons);
    add_switches(reply);
    reply.number("suppress", pgxp_enabled() && !pgxp_active()).number("active", pgxp_active());
    reply.number("depth_buffer", gl_renderer_get_pgxp_depth());
    reply.number("depth_tris", i64(triangles)).number("depth_clears", i64(clears));
    reply.number("seam_tris", i64(seams)).object("depth_clear_reasons");
    const char* const names[] = {"config", "area", "fill", "threshold", "present"};
    for (int i = 0; i < 5; i++) reply.number(names[i], i64(reasons[i]));
    reply.close();
}

static void tell_corrections(const DebugRequest&, DebugReply& reply) {
    u64 seen, armed, off, no_source, no_depth;
    gpu_texture_correction_stats(&seen, &armed, &off, &no_source, &no_depth);
    reply.number("geometry_correction", gte_geometry_correction_enabled());
    reply.number("texture_correction", gpu_texture_correction_enabled());
    reply.number("geometry_vertex_hits", gte_geometry_correction_hits());
    reply.number("perspective_triangles", gpu_texture_correction_hits()).object("texcorr");
    reply.number("attempts", i64(seen)).number("armed", i64(armed)).number("no_correction", i64(off));
    reply.number("no_source", i64(no_source)).number("no_depth", i64(no_depth)).close();
    u32 lookups, hits, stale, ambiguous;
    gte_geometry_correction_stats(&lookups, &hits, &stale, &ambiguous);
    reply.number("lookups", lookups).number("miss_unrecorded", stale).number("miss_ambiguous", ambiguous);
    PGXPStats stats;
    pgxp_get_stats(&stats);
    reply.object("pgxp");
    add_switches(reply);
    // Counters named word_... go into an object of their own.
    bool in_words = false;
#define TELL(name)                                                                                                             \
    if (!in_words && !strncmp(#name, "word_", 5)) reply.object("word"), in_words = true;                                       \
    reply.number(&#name[in_words ? 5 : 0], i64(stats.name));
    PGXP_COUNTERS(TELL)
#undef TELL
    reply.close().close();
}

// --- Notes ---

static void list_shadows(const DebugRequest& request, DebugReply& reply) {
    char space[16] = "";
    u32 address = 0;
    request.text("space", space, sizeof space);
    request.word("addr", &address);
    const int kind = !strcmp(space, "gpr") ? PGXP_GPR : !strcmp(space, "gte") ? PGXP_GTE : PGXP_MEMORY;
    const u32 first = kind == PGXP_MEMORY ? address : u32(request.number("index", 0)), step = kind == PGXP_MEMORY ? 4 : 1;
    const int count = request.number("count", 1, 1, 256);
    reply.array("slots");
    for (u32 i = 0; i < u32(count); i++) {
        int live;
        PGXPValue v;
        if (!pgxp_debug_shadow(kind, first + i * step, &live, &v)) break;
        reply.object().hex("key", first + i * step).number("live", live).hex("value", v.value);
        reply.hex("flags", v.flags, 2).number("x16", v.x16).number("y16", v.y16).number("z", v.z).close();
    }
    reply.close();
}

template <typename Record> static auto records_of(u64 (*ring)(const Record**, u32*)) {
    const Record* records;
    u32 capacity;
    const u64 total = ring(&records, &capacity);
    return RingView{total, capacity, [=](u64 n) { return records ? &records[n % capacity] : nullptr; }};
}

static void list_stores(const DebugRequest& request, DebugReply& reply) {
    const PGXPStoreRecord* records;
    u32 capacity;
    pgxp_store_ring(&records, &capacity);
    if (!records) return reply.fail("pgxp store ring not allocated (engine never armed)");
    u32 low = 0, high = 0xFFFFFFFF, pc = 0;
    request.word("addr_lo", &low);
    request.word("addr_hi", &high);
    const bool by_pc = request.word("pc", &pc);
    const int frame = request.number("frame", -1);
    const auto wanted = [&](u64, const PGXPStoreRecord& r) {
        return r.address >= low && r.address < high && (!by_pc || r.pc == pc) && (frame < 0 || r.frame == u32(frame));
    };
    list_ring(reply, records_of(pgxp_store_ring), {request.number("count", 1024, 1, 65536), LATEST_ONES, "stores", "count"},
              wanted, [](DebugReply& to, u64, const PGXPStoreRecord& r) {
                  to.object().number("seq", i64(r.sequence)).number("f", r.frame).hex("pc", r.pc);
                  to.hex("a", r.address).hex("v", r.value).hex("op", r.kind, 2).number("reg", r.reg);
                  to.number("src_live", r.was_current).number("src_flags", r.old_flags);
                  to.number("dst_flags", r.new_flags).number("x16", r.new_x16).number("y16", r.new_y16);
                  to.close();
              });
}

static void list_triangles(const DebugRequest& request, DebugReply& reply) {
    const int frame = request.number("frame", -1), pass = request.number("pass", -1);
    const int x0 = request.number("x0", -2048), y0 = request.number("y0", -2048), x1 = request.number("x1", 2047),
              y1 = request.number("y1", 2047);
    const bool by_place = strstr(request.line, "\"x0\"") != nullptr;
    const auto wanted = [&](u64, const PGXPTriangleRecord& r) {
        if ((frame >= 0 && r.frame != u32(frame)) || (pass >= 0 && r.in_checkpoint != u8(pass))) return false;
        bool inside = !by_place;
        for (const auto& v : r.vertex)
            inside |= v.x16 >> 16 >= x0 && v.x16 >> 16 <= x1 && v.y16 >> 16 >= y0 && v.y16 >> 16 <= y1;
        return inside;
    };
    list_ring(reply, records_of(pgxp_tri_ring), {request.number("count", 4096, 1, 16384), LATEST_ONES, "tris", "count"}, wanted,
              [](DebugReply& to, u64, const PGXPTriangleRecord& r) {
                  to.object().number("seq", i64(r.sequence)).number("f", r.frame).hex("a", r.source);
                  to.hex("op", r.opcode, 2).number("pass", r.in_checkpoint).array("v");
                  for (const auto& v : r.vertex) {
                      to.array().hex(nullptr, v.word).number(nullptr, v.x16).number(nullptr, v.y16);
                      to.number(nullptr, v.depth).number(nullptr, v.from).close();
                  }
                  to.close().close();
              });
}

static void list_misses(const DebugRequest& request, DebugReply& reply) {
    const int most = std::max(request.number("count", 256), 0);
    list_ring(reply, records_of(pgxp_word_miss_ring), {most}, EVERY_ENTRY, [](DebugReply& to, u64, const PGXPMissRecord& r) {
        const char* const reasons[] = {"?", "untracked", "mismatch", "partial", "no_z"};
        to.object().number("seq", i64(r.sequence)).hex("addr", r.address);
        to.hex("packet", u32(r.live)).hex("shadow", r.noted).hex("flags", r.flags, 2);
        to.number("live", r.was_current).text("reason", reasons[r.kind < 5 ? r.kind : 0]).close();
    });
}

// --- The engine ---

static void add_counts(DebugReply& reply, const char* key, int (*copy)(GteNclipCount*, int)) {
    GteNclipCount counts[256];
    const int n = copy(counts, 256);
    reply.array(key);
    for (int i = 0; i < n; i++) {
        const GteNclipCount& c = counts[i];
        reply.array().hex(nullptr, c.key).number(nullptr, c.total).number(nullptr, c.second);
        reply.number(nullptr, c.third).number(nullptr, c.frame).close();
    }
    reply.close();
}

static void tell_facing(const DebugRequest& request, DebugReply& reply) {
    u64 hits, fallbacks, disagreements;
    gte_nclip_precise_stats(&hits, &fallbacks, &disagreements);
    reply.number("enabled", gpu_ws_precise_nclip_enabled()).number("exact", gte_nclip_exact_enabled());
    reply.number("hits", i64(hits)).number("fallbacks", i64(fallbacks));
    reply.number("disagreements", i64(disagreements));
    add_counts(reply, "funcs", gte_nclip_func_stats);
    add_counts(reply, "sites", gte_nclip_site_stats);
    if (request.number("reset", 0)) gte_nclip_stats_reset();
    if (const int exact = request.number("exact", -1); exact >= 0) gte_nclip_exact_set_enabled(exact);
}

static void tell_registers(const DebugRequest& request, DebugReply& reply) {
    reply.number("gte_exec", i64(g_gte_commands)).array("gte_ctrl");
    for (u32 word : request.cpu->gte_ctrl) reply.hex(nullptr, word);
    reply.close().array("gte_data");
    for (u32 word : request.cpu->gte_data) reply.hex(nullptr, word);
    reply.close();
}

static const DebugCommand s_commands[] = {
    {"pgxp", switch_precision},       {"geom_correction", tell_corrections}, {"pgxp_shadow", list_shadows},
    {"pgxp_store_ring", list_stores}, {"pgxp_tri_ring", list_triangles},     {"pgxp_miss_ring", list_misses},
    {"nclip_stats", tell_facing},     {"gte_state", tell_registers},
};
const DebugFamily GEOMETRY_COMMANDS = s_commands;
