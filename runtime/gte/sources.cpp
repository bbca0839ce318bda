// Geometry engine: records where the objects on the screen are in the guest's world, for pictures generated between two frames.
#include "runtime/gte/view.h"

#include "runtime/gpu/gpu.h"

#include <cstdlib>

bool g_gte_sources;

namespace {

constexpr u32 SIDE = 2048, PLACES = SIDE * SIDE; // x and y range from -1024 to 1023

// Returns the index of a screen position, or PLACES if it is outside.
u32 place_of(u32 sxy) {
    const u32 x = u32(i16(sxy) + 1024), y = u32(i16(sxy >> 16) + 1024);
    return x < SIDE && y < SIDE ? y * SIDE + x : PLACES;
}

struct SourcePlace {
    u32 met[GTE_SOURCES_AT_PLACE]; // ids of the records at this place
    u32 stamp;                     // twice the number of the frame; bit 0 is set if there were more records than these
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

bool are_close_together(const GteSourceRecord& a, const GteSourceRecord& b) {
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
        s_source_places = static_cast<SourcePlace*>(calloc(PLACES, sizeof(SourcePlace)));
        s_source_records = static_cast<GteSourceRecord*>(calloc(SOURCE_RECORDS, sizeof(GteSourceRecord)));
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
    const u32 key = physical_address(cpu->gpr[31]);
    i32 seen[3];
    for (int r = 0; r < 3; r++)
        seen[r] = i32((i64(i32(cpu->gte_ctrl[TRANSLATION + r])) * 4096 + m[3 * r] * vertex[0] + m[3 * r + 1] * vertex[1] +
                       m[3 * r + 2] * vertex[2]) >>
                      12);
    if (!++s_last_source) s_last_source = 1;
    GteSourceRecord& r = s_source_records[s_last_source % SOURCE_RECORDS];
    r = {s_last_source,
         hash_source(key, vertex),
         key,
         seen[0],
         seen[1],
         seen[2],
         i32(gte_seen_plane(u16(cpu->gte_ctrl[PLANE])))};

    SourcePlace& place = s_source_places[at];
    if (place.stamp >> 1 != frame_stamp()) place = {{}, frame_stamp() << 1};
    for (u32& id : place.met) {
        const GteSourceRecord* known = source_record(id);
        if (known && !are_close_together(*known, r)) continue;
        if (!known || r.hash < known->hash) id = r.id;
        return;
    }
    place.stamp |= 1;
}

int gte_fg_source_lookup(u32 sxy, GteSourceRecord (&out)[GTE_SOURCES_AT_PLACE]) {
    const u32 at = place_of(sxy);
    if (!g_gte_sources || at == PLACES) return 0;
    const SourcePlace& place = s_source_places[at];
    if (!place.stamp || (place.stamp & 1)) return 0;
    if (((frame_stamp() - (place.stamp >> 1)) & 0x7FFFFFFF) > FRESH_FRAMES) return 0;
    int found = 0;
    for (u32 id : place.met)
        if (const GteSourceRecord* r = source_record(id)) out[found++] = *r;
    return found;
}
