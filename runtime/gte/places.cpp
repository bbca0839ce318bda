// Geometry engine: what it notes by place on the screen. Precise positions, and where things stand in the guest's world.
#include "runtime/gte/view.h"

#include "runtime/frame/frame.h"
#include "runtime/gpu/precise.h"
#include "runtime/precision/precision.h"

#include <cstdlib>
#include <cstring>
#include <new>
#include <vector>

u32 g_gte_generation = 1, g_gte_speculative;
bool g_gte_correction, g_gte_sources;

namespace {

constexpr u32 SIDE = 2048, PLACES = SIDE * SIDE; // -1024..1023 each way

// The place of a screen position, or PLACES when it lies outside.
u32 place_of(u32 sxy) {
    const u32 x = u32(i16(sxy) + 1024), y = u32(i16(sxy >> 16) + 1024);
    return x < SIDE && y < SIDE ? y * SIDE + x : PLACES;
}

template <typename T> T* allocate(u32 count) { return static_cast<T*>(calloc(count, sizeof(T))); }

} // namespace

// --- Precise positions ---

namespace {

struct Position {
    i32 x, y; // 16.16
    u32 generation, ambiguous;
};
Position* s_positions;
struct {
    u32 lookups, hits, stale, ambiguous;
} s_counts;

struct Checkpoint {
    struct Undo {
        u32 place;
        Position before;
    };
    std::vector<bool> kept;
    std::vector<Undo> log;
    int depth;
    Position* positions;
    u32 generation, speculative;
    bool invalidated, lossy;
} s_checkpoint;
bool s_invalidated; // while speculating

void next_generation() {
    gte_forget_facing();
    if (++g_gte_generation) return;
    if (s_positions) memset(s_positions, 0, PLACES * sizeof(Position));
    if (s_checkpoint.depth) s_checkpoint.lossy = true;
    g_gte_generation = 1;
}

void keep_for_rollback(u32 place) {
    Checkpoint& c = s_checkpoint;
    if (!c.depth || c.lossy) return;
    if (c.positions != s_positions) {
        c.lossy = true;
        return;
    }
    if (c.kept[place]) return;
    try {
        c.log.push_back({place, s_positions[place]});
        c.kept[place] = true;
    } catch (const std::bad_alloc&) {
        c.lossy = true;
    }
}

const Position* look_up(u32 sxy, bool counts) {
    const u32 place = place_of(sxy);
    if (g_gte_speculative || !g_gte_correction || place == PLACES) return nullptr;
    const Position& p = s_positions[place];
    s_counts.lookups += counts;
    const bool stale = p.generation != g_gte_generation;
    if (!stale && !p.ambiguous) {
        s_counts.hits += counts;
        return &p;
    }
    (stale ? s_counts.stale : s_counts.ambiguous) += counts;
    return nullptr;
}

int answer(const Position* p, i32* x, i32* y) {
    if (!p) return 0;
    *x = p->x;
    *y = p->y;
    return 1;
}

} // namespace

void gte_geometry_correction_set(int on) {
    if (on && !s_positions) s_positions = allocate<Position>(PLACES);
    g_gte_correction = on && s_positions;
    s_counts = {};
    next_generation();
    gte_view_update();
    gpu_pgxp_rederive_enable();
}
int gte_geometry_correction_enabled() { return g_gte_correction; }
u32 gte_geometry_correction_hits() { return s_counts.hits; }

void gte_geometry_correction_stats(u32* lookups, u32* hits, u32* generation_misses, u32* ambiguous_misses) {
    if (lookups) *lookups = s_counts.lookups;
    if (hits) *hits = s_counts.hits;
    if (generation_misses) *generation_misses = s_counts.stale;
    if (ambiguous_misses) *ambiguous_misses = s_counts.ambiguous;
}

int gte_geometry_correction_lookup(u32 sxy, i32* x, i32* y) { return answer(look_up(sxy, true), x, y); }
int gte_geometry_correction_lookup_probe(u32 sxy, i32* x, i32* y) { return answer(look_up(sxy, false), x, y); }

void gte_note_position(u32 sxy, i32 x, i32 y) {
    const u32 place = place_of(sxy);
    keep_for_rollback(place);
    Position& p = s_positions[place];
    if (p.generation != g_gte_generation)
        p = {x, y, g_gte_generation, 0};
    else if (p.x != x || p.y != y)
        p.ambiguous = 1;
}

// --- The past changes ---

void gte_precision_timeline_invalidate() {
    pgxp_invalidate_all();
    if (g_gte_speculative)
        s_invalidated = true;
    else
        next_generation();
}

void gte_precision_speculative_begin() {
    if (!g_gte_speculative++) s_invalidated = false;
    pgxp_suppress_begin();
}

void gte_precision_speculative_end() {
    if (!g_gte_speculative) return;
    pgxp_suppress_end();
    if (--g_gte_speculative || !s_invalidated) return;
    s_invalidated = false;
    next_generation();
}

int gte_precision_checkpoint_begin() {
    pgxp_checkpoint_begin();
    Checkpoint& c = s_checkpoint;
    if (c.depth++) return c.depth - 1;
    if (s_positions) c.kept.resize(PLACES);
    c.positions = s_positions;
    c.log.clear();
    c.generation = g_gte_generation;
    c.speculative = g_gte_speculative;
    c.invalidated = s_invalidated;
    return 0;
}

void gte_precision_checkpoint_rollback() {
    Checkpoint& c = s_checkpoint;
    if (c.depth && --c.depth == 0) {
        for (size_t i = c.log.size(); i-- > 0;) {
            c.positions[c.log[i].place] = c.log[i].before;
            c.kept[c.log[i].place] = false;
        }
        c.log.clear();
        g_gte_speculative = c.speculative;
        s_invalidated = c.invalidated;
        if (c.lossy || c.positions != s_positions || g_gte_generation < c.generation)
            next_generation();
        else
            g_gte_generation = c.generation;
        c.lossy = false;
    }
    pgxp_checkpoint_rollback();
}

int gte_replay_side_effects_begin() {
    if (g_gte_replay) return 0;
    g_gte_replay = true;
    pgxp_suppress_begin();
    return 1;
}

u32 gte_replay_side_effects_end() {
    if (!g_gte_replay) return 0;
    pgxp_suppress_end();
    g_gte_replay = false;
    return 0;
}

extern "C" void gte_precision_store_word(u32 address, u32 reg) {
    if (reg >= SXY0 && reg <= SXYP && !g_gte_replay) pgxp_store_gte_reg(address, reg);
}

int gte_precision_load_word(u32 address, u32 value, i32* x, i32* y, u16* depth) {
    return g_gte_speculative ? 0 : pgxp_load_precise_word(address, value, x, y, depth);
}

// --- Where things stand in the world ---

namespace {

struct SourcePlace {
    u32 first, second, stamp; // record ids; frame and whether more than two met here
};
constexpr u32 SOURCE_RECORDS = 131072, FRESH_FRAMES = 4;
SourcePlace* s_source_places;
GteSourceRecord* s_source_records;
u32 s_last_source;

u32 frame_stamp() { return (u32(g_frame_count) + 1) & 0x7FFFFFFF; }

const GteSourceRecord* source_record(u32 id) {
    const GteSourceRecord& r = s_source_records[id % SOURCE_RECORDS];
    return id && r.id == id ? &r : nullptr;
}

bool stand_together(const GteSourceRecord& a, const GteSourceRecord& b) {
    const auto near = [](i32 p, i32 q) { return std::abs(i64(p) - q) <= 2; };
    return near(a.x, b.x) && near(a.y, b.y) && near(a.z, b.z);
}

u32 hash_source(u32 key, const GteHalf* vertex) {
    const u32 words[4] = {key, u16(vertex[0]), u16(vertex[1]), u16(vertex[2])};
    u32 hash = 0x811C9DC5;
    for (u32 word : words)
        for (int shift = 0; shift < 32; shift += 8) hash = (hash ^ (word >> shift & 0xFF)) * 0x01000193;
    return hash ? hash : 1;
}

} // namespace

void gte_fg_source_set(int on) {
    if (on && !g_gte_sources) {
        s_source_places = allocate<SourcePlace>(PLACES);
        s_source_records = allocate<GteSourceRecord>(SOURCE_RECORDS);
    }
    g_gte_sources = on && s_source_places && s_source_records;
    if (!g_gte_sources) {
        free(s_source_places);
        free(s_source_records);
        s_source_places = nullptr;
        s_source_records = nullptr;
    }
    gte_view_update();
}
int gte_fg_source_enabled() { return g_gte_sources; }

void gte_note_source(CPUState* cpu, u32 sxy, u32 vector) {
    const u32 at = place_of(sxy);
    if (at == PLACES) return;
    const GteHalf* vertex = gte_halves(cpu->gte_data + VXY0 + 2 * vector);
    const GteHalf* m = gte_halves(cpu->gte_ctrl + ROTATION);
    const u32 key = cpu->gpr[31] & 0x1FFFFFFF;
    i32 seen[3];
    for (int r = 0; r < 3; r++)
        seen[r] = i32((i64(i32(cpu->gte_ctrl[TRANSLATION + r])) * 4096 + m[3 * r] * vertex[0] + m[3 * r + 1] * vertex[1] +
                       m[3 * r + 2] * vertex[2]) >>
                      12);
    if (!++s_last_source) s_last_source = 1;
    GteSourceRecord& r = s_source_records[s_last_source % SOURCE_RECORDS];
    r = {s_last_source, hash_source(key, vertex), key, seen[0], seen[1], seen[2], i32(gte_seen_plane(u16(cpu->gte_ctrl[PLANE])))};

    SourcePlace& place = s_source_places[at];
    const GteSourceRecord *first = source_record(place.first), *second = source_record(place.second);
    if (place.stamp >> 1 != frame_stamp()) {
        place = {r.id, 0, frame_stamp() << 1};
    } else if (first && stand_together(*first, r)) {
        if (r.hash < first->hash) place.first = r.id;
    } else if (!place.second) {
        place.second = r.id;
    } else if (!second || !stand_together(*second, r)) {
        place.stamp |= 1;
    } else if (r.hash < second->hash) {
        place.second = r.id;
    }
}

int gte_fg_source_lookup(u32 sxy, GteSourceRecord out[2]) {
    const u32 at = place_of(sxy);
    if (!g_gte_sources || at == PLACES) return 0;
    const SourcePlace& place = s_source_places[at];
    if (!place.stamp || (place.stamp & 1)) return 0;
    if (((frame_stamp() - (place.stamp >> 1)) & 0x7FFFFFFF) > FRESH_FRAMES) return 0;
    int found = 0;
    for (u32 id : {place.first, place.second})
        if (const GteSourceRecord* r = source_record(id)) out[found++] = *r;
    return found;
}
