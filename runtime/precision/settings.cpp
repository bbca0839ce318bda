// The settings of precise geometry, how they are chosen at start-up, and its counters and records.
#include "runtime/precision/precision_local.h"

#include "platform/environment.h"
#include "runtime/gpu/precise.h"
#include "runtime/gte/enhancements.h"

#include <cstdlib>

// --- Switches ---

int pgxp_projection_tracking() { return g_notes.projection_tracking; }
void pgxp_set_tolerance(float pixels) { g_notes.tolerance = pixels; }
float pgxp_tolerance() { return g_notes.tolerance; }
int pgxp_set_preserve_projection(int on) { return g_notes.preserve_projection = on != 0; }
int pgxp_preserve_projection() { return g_notes.preserve_projection; }

static bool s_position_fallback = true, s_culling;
int pgxp_set_position_fallback(int on) { return s_position_fallback = on != 0; }
int pgxp_position_fallback() { return s_position_fallback; }
int pgxp_set_culling(int on) { return s_culling = on != 0; }
int pgxp_culling() { return s_culling; }

// --- At start-up ---

static struct { bool on, cpu, cull; } s_mod_request;

void pgxp_mod_request(int on, int cpu, int cull) { s_mod_request = {on != 0, on && cpu, on && cull}; }
int pgxp_mod_requested(int* cpu, int* cull) {
    *cpu = s_mod_request.cpu;
    *cull = s_mod_request.cull;
    return s_mod_request.on;
}
int pgxp_mod_request_take(int* cpu, int* cull) {
    const int on = pgxp_mod_requested(cpu, cull);
    s_mod_request = {};
    return on;
}

// Returns whether the variable is on, or -1 if it isn't set.
static int from_environment(const char* name) { return env_is_set(name) ? env_on(name) : -1; }

void psx_pgxp_session_arm(PGXPSessionResult* result, const PGXPSessionConfig* config, PGXPSessionReport* report) {
    enum { GEOMETRY, PERSPECTIVE, CPU_MODE, CULLING };
    const int said[4] = {from_environment("PSX_GEOMETRY_CORRECTION"), from_environment("PSX_PERSPECTIVE_TEXTURING"),
                         from_environment("PSX_PGXP_CPU_MODE"), from_environment("PSX_PGXP_CULLING")};
    int mod_cpu, mod_cull;
    const int mod = pgxp_mod_request_take(&mod_cpu, &mod_cull);
    const auto decide = [&](int which, int usual) { return said[which] >= 0 ? said[which] : int(usual != 0); };
    const auto set = [&](i32 setting) { return !config->mod_only && setting; };
    PGXPSessionResult r;
    r.geometry_correction = decide(GEOMETRY, set(config->geometry_correction) || mod);
    r.perspective_texturing = decide(PERSPECTIVE, set(config->perspective_texturing) || mod);
    r.cpu_mode = decide(CPU_MODE, set(config->cpu_mode) || (mod && mod_cpu));
    // Culling changes what the guest does, which must be the same for all players of a session.
    r.culling = config->netplay_enabled || !r.geometry_correction ? 0 : decide(CULLING, mod && mod_cull);

    pgxp_set_tolerance(config->tolerance_set ? config->tolerance : 0.5f);
    pgxp_set_position_fallback(config->position_fallback_set ? config->position_fallback : 1);
    pgxp_set_preserve_projection(config->preserve_projection);
    pgxp_set_culling(r.culling);
    gte_geometry_correction_set(r.geometry_correction);
    gpu_texture_correction_set(r.perspective_texturing);
    pgxp_set_cpu_mode(r.cpu_mode);
    *result = r;
    if (!report) return;
    *report = {{config->geometry_correction != 0, config->perspective_texturing != 0, config->cpu_mode != 0},
               {said[0], said[1], said[2], said[3]},
               mod,
               mod_cpu,
               mod_cull,
               config->mod_only != 0,
               config->netplay_enabled != 0};
}

// --- Counters and records ---

template <typename Record, u32 CAPACITY> struct Trace {
    Record* records;
    u64 written;

    void allocate() {
        if (!records) records = static_cast<Record*>(calloc(CAPACITY, sizeof(Record)));
    }
    void add(Record record) {
        if (!records) return;
        record.sequence = written;
        records[written++ % CAPACITY] = record;
    }
    u64 show(const Record** ring, u32* capacity) const {
        *ring = records;
        *capacity = records ? CAPACITY : 0;
        return written;
    }
};
static Trace<PGXPStoreRecord, 262144> s_stores;
static Trace<PGXPTriangleRecord, 65536> s_triangles;
static Trace<PGXPMissRecord, 8192> s_misses;
static u32 (*s_trace_pc)();
static u32 (*s_trace_frame)();

void pgxp_set_trace_sources(u32 (*pc)(), u32 (*frame)()) {
    s_trace_pc = pc;
    s_trace_frame = frame;
    s_stores.allocate();
    s_triangles.allocate();
    s_misses.allocate();
    g_notes.is_recorded = true;
    update_watchers();
}

void note_store(u8 kind, u32 reg, const PGXPValue& before, u32 address, u32 value, const PGXPValue& now) {
    if (!s_stores.records) return;
    const bool was = is_current(before), is = is_current(now);
    s_stores.add({0, s_trace_frame ? s_trace_frame() : 0, s_trace_pc ? s_trace_pc() : 0, address, value, kind, u8(reg), was, 0,
                  before.flags, is ? now.flags : u16(0), now.x16, now.y16});
}

void note_miss(u8 kind, u32 address, u32 live, const PGXPValue& note) {
    s_misses.add({0, address, i32(live), note.value, u8(note.flags), is_current(note), kind, 0});
}

void pgxp_note_triangle_detail(const PGXPTriangleRecord* record) {
    if (!s_triangles.records) return;
    PGXPTriangleRecord r = *record;
    r.in_checkpoint = g_notes.checkpoint_depth > 0;
    s_triangles.add(r);
}

u64 pgxp_store_ring(const PGXPStoreRecord** ring, u32* capacity) { return s_stores.show(ring, capacity); }
u64 pgxp_tri_ring(const PGXPTriangleRecord** ring, u32* capacity) { return s_triangles.show(ring, capacity); }
u64 pgxp_word_miss_ring(const PGXPMissRecord** ring, u32* capacity) { return s_misses.show(ring, capacity); }

void pgxp_get_stats(PGXPStats* out) {
    if (out) *out = g_notes.stats;
}
void pgxp_note_rect_bypass(int whole) { (whole ? g_notes.stats.rect_bypass : g_notes.stats.rect_partial)++; }
void pgxp_note_nclip(int disagree, int corrected) {
    g_notes.stats.nclip_disagree += disagree != 0;
    g_notes.stats.nclip_corrected += corrected != 0;
}
void pgxp_note_triangle(int precise_vertices) {
    PGXPStats& s = g_notes.stats;
    (precise_vertices >= 3 ? s.tri_precise : precise_vertices <= 0 ? s.tri_native : s.tri_mixed)++;
}

int pgxp_debug_shadow(int kind, u32 index, int* current, PGXPValue* out) {
    const u32* number = nullptr;
    if (kind == PGXP_MEMORY && g_pgxp_words) number = pgxp_word(index);
    if (kind == PGXP_GPR && index < 34) number = &g_pgxp_registers[index];
    if (kind == PGXP_GTE && index < 32) number = &g_notes.reg.gte[index];
    if (!number) return 0;
    *out = note(*number);
    *current = is_current(*out);
    return 1;
}
