// Geometry engine: determines which way a triangle faces (NCLIP).
//
// Screen positions are whole pixels and clamped. Thin triangles, and those that a wider view pushes outside, can therefore seem
// to face away. Precise positions correct that.
#include "runtime/gte/view.h"

#include "runtime/gpu/gpu.h"
#include "runtime/gpu/precise.h"
#include "runtime/include/guest_memory.h"
#include "runtime/precision/precision.h"
#include "runtime/widescreen/widescreen.h"

#include <cstdlib>

namespace {

int sign(i64 value) { return (value > 0) - (value < 0); }

struct Facing {
    i32 native;
    int precise; // sign of the area, computed from the precise positions
    bool is_known, is_beyond_edge, is_exact_zero;
    u32 generation;
};
Facing s_last, s_previous;
bool s_exact_enabled = true;
u64 s_hits, s_fallbacks, s_disagreements;

struct Table {
    GteNclipCount entries[256];
    u32 dropped;

    GteNclipCount* at(u32 key) {
        const u32 first = key * 0x9E3779B1u >> 24;
        for (u32 i = 0; i < 256; i++) {
            GteNclipCount& entry = entries[(first + i) & 255];
            if (entry.key && entry.key != key) continue;
            entry.key = key;
            return &entry;
        }
        dropped++;
        return nullptr;
    }
    void count(u32 key, bool second, bool third) {
        GteNclipCount* entry = at(key);
        if (!entry) return;
        entry->total++;
        entry->second += second;
        entry->third += third;
        entry->frame = u32(g_frame_count);
    }
    int copy(GteNclipCount* out, int max) const {
        int n = 0;
        for (const GteNclipCount& entry : entries)
            if (entry.key && n < max) out[n++] = entry;
        return n;
    }
};
Table s_functions, s_sites;

bool is_quiet() { return g_gte_speculative || g_gte_replay; }

// Returns the console's result, corrected if the precise area of the triangle has another sign.
i32 correct_side(const u32* sxy, i32 native) {
    i64 area;
    if (!g_gte_correction || is_quiet()) return native;
    if (!pgxp_gte_nclip_precise(sxy, &area) || !area || sign(area) == sign(native)) return native;
    pgxp_note_nclip(1, pgxp_culling());
    if (!pgxp_culling()) return native;
    const i64 whole = std::clamp<i64>((std::abs(area) + 0x80000000) >> 32, 1, INT32_MAX);
    return i32(sign(area) * whole);
}

void look_closely(const u32* data, u32 plane, i32 native) {
    i32 at[3][2];
    for (u32 i = 0; i < 3; i++) {
        if (pgxp_get_gte_sxy_checked(i, data[SXY0 + i], 1, &at[i][0], &at[i][1])) continue;
        s_fallbacks++;
        return;
    }
    s_hits++;
    const i64 area = i64(at[1][0] - at[0][0]) * (at[2][1] - at[0][1]) - i64(at[2][0] - at[0][0]) * (at[1][1] - at[0][1]);
    bool exact = true, beyond = false, zero_safe = true, touches_edge = false;
    for (int i = 0; i < 3; i++) {
        const i32 x = at[i][0] >> 16, y = at[i][1] >> 16, sx = i16(data[SXY0 + i]), sy = i16(data[SXY0 + i] >> 16);
        const u32 depth = data[SZ1 + i];
        const bool x_at_edge = sx == -1024 || sx == 1023, y_at_edge = sy == -1024 || sy == 1023;
        const bool is_outside = (sx == 1023 && x >= 1024) || (sx == -1024 && x < -1024);
        beyond |= is_outside;
        exact &= y == sy && x >= -4095 && x <= 4095 && depth && depth >= plane / 2 && (is_outside || x == sx);
        zero_safe &= !x_at_edge && !y_at_edge && plane < 2 * depth;
        touches_edge |= x_at_edge || y_at_edge;
    }
    s_last.precise = sign(area);
    s_last.is_known = true;
    s_last.generation = g_gte_generation;
    s_last.is_beyond_edge = exact && beyond;
    s_last.is_exact_zero = native == 0 && exact && zero_safe && !beyond;
    const bool disagrees = (area > 0 && native <= 0) || (area < 0 && native >= 0);
    s_disagreements += disagrees;
    s_functions.count(g_debug_last_store_pc ? g_debug_last_store_pc : 1, disagrees, touches_edge);
}

// While a mod draws the scene in its own projection, that projection decides which way triangles face.
i32 side_in_projection(const u32* sxy, i32 native) {
    if (!g_gte_view.pose.projective || !gpu_render_projective_enabled()) return native;
    float p[3][4];
    for (u32 i = 0; i < 3; i++)
        if (!pgxp_get_gte_projection(i, sxy[i], p[i])) return native;
    const double det = p[0][0] * (double(p[1][1]) * p[2][2] - double(p[1][2]) * p[2][1]) -
                       p[0][1] * (double(p[1][0]) * p[2][2] - double(p[1][2]) * p[2][0]) +
                       p[0][2] * (double(p[1][0]) * p[2][1] - double(p[1][1]) * p[2][0]);
    const int side = (det > 0) - (det < 0);
    return side && side != sign(native) ? side : native;
}

int answer(const Facing& f, i32 native, i32* out) {
    if (!f.is_known || !f.is_beyond_edge || native != f.native || f.generation != g_gte_generation || is_quiet()) return 0;
    *out = f.precise;
    return 1;
}

} // namespace

i32 gte_facing(const CPUState* cpu, i32 area) {
    const u32* sxy = cpu->gte_data + SXY0;
    if (g_pgxp_active) area = correct_side(sxy, area);
    s_previous = s_last;
    s_previous.is_known &= !is_quiet();
    s_last = {area, 0, false, false, false, 0};
    if (gpu_ws_precise_nclip_enabled() && !is_quiet())
        look_closely(cpu->gte_data, gte_seen_plane(u16(cpu->gte_ctrl[PLANE])), area);
    return side_in_projection(sxy, area);
}

void gte_forget_zero_area() { s_last.is_exact_zero = false; }
void gte_forget_facing() { s_last.is_known = s_last.is_exact_zero = s_previous.is_known = false; }

int gte_nclip_native_wide_sign(i32 native, i32* out_sign) { return answer(s_last, native, out_sign); }
int gte_nclip_native_wide_previous_sign(i32 native, i32* out_sign) { return answer(s_previous, native, out_sign); }

int gte_nclip_zero_positive(i32 native, u32 site) {
    const bool known = native == 0 && s_last.native == 0 && s_exact_enabled && gpu_ws_precise_nclip_enabled() &&
                       s_last.is_known && s_last.is_exact_zero && s_last.generation == g_gte_generation;
    if (is_quiet()) return 0;
    const bool positive = known && s_last.precise > 0;
    s_sites.count(site, positive, !known);
    return positive;
}

int gte_nclip_exact_sign(i32 native, u32 site) {
    const bool known = s_exact_enabled && s_last.is_known && native == s_last.native;
    const int result = known ? s_last.precise : sign(native);
    if (!is_quiet()) s_sites.count(site, known && result != sign(native), !known);
    return result;
}

void gte_nclip_exact_set_enabled(int on) { s_exact_enabled = on != 0; }
int gte_nclip_exact_enabled() { return s_exact_enabled; }

void gte_nclip_precise_stats(u64* hits, u64* fallbacks, u64* disagreements) {
    if (hits) *hits = s_hits;
    if (fallbacks) *fallbacks = s_fallbacks;
    if (disagreements) *disagreements = s_disagreements;
}
int gte_nclip_func_stats(GteNclipCount* out, int max) { return s_functions.copy(out, max); }
int gte_nclip_site_stats(GteNclipCount* out, int max) { return s_sites.copy(out, max); }
void gte_nclip_stats_reset() {
    s_functions = {};
    s_sites = {};
}
