// Draws triangles at their precise positions, with textures in true perspective.
#include "runtime/gpu/precise.h"

#include "runtime/core/cycle_windows.h"
#include "runtime/core/events.h"
#include "runtime/gpu/gpu_local.h"
#include "runtime/gte/enhancements.h"
#include "runtime/netplay/netplay.h"
#include "runtime/precision/precision.h"
#include "runtime/render/software.h"
#include "runtime/widescreen/widescreen.h"

#include <algorithm>

bool g_gpu_precise;

namespace {

bool s_texture_correction_enabled, s_render_projective, s_render_scope;
PGXPProjectiveScope s_render_pgxp_scope;
struct {
    u64 seen, armed, off, no_source, no_depth;
} s_texcorr;

} // namespace

// --- Switches ---

void gpu_pgxp_rederive_enable() {
    const bool positions = gte_geometry_correction_enabled() || gpu_ws_native_wide_projection_correction(nullptr);
    pgxp_set_enabled(s_texture_correction_enabled || positions || gpu_ws_precise_nclip_wanted());
    g_gpu_precise = s_texture_correction_enabled || positions || s_render_projective || gte_fg_source_enabled();
}

void gpu_texture_correction_set(int on) {
    s_texture_correction_enabled = on != 0;
    gpu_pgxp_rederive_enable();
}
int gpu_texture_correction_enabled() { return s_texture_correction_enabled; }
u32 gpu_texture_correction_hits() { return u32(s_texcorr.armed); }

void gpu_texture_correction_stats(u64* seen, u64* armed, u64* off, u64* no_source, u64* no_depth) {
    if (seen) *seen = s_texcorr.seen;
    if (armed) *armed = s_texcorr.armed;
    if (off) *off = s_texcorr.off;
    if (no_source) *no_source = s_texcorr.no_source;
    if (no_depth) *no_depth = s_texcorr.no_depth;
}

void gpu_projection_tracking_update() {
    pgxp_set_projection_tracking(s_render_projective || gpu_ws_native_wide_projection_correction(nullptr));
    gpu_pgxp_rederive_enable();
}

void psx_mod_set_render_projective(int on) {
    s_render_projective = on != 0;
    gpu_projection_tracking_update();
}

int gpu_render_projective_enabled() { return s_render_projective && s_render_scope && g_psx_render_pass_active; }

int gpu_render_projective_begin() {
    if (!s_render_projective || s_render_scope) return 1;
    if (!pgxp_projective_scope_begin(&s_render_pgxp_scope)) return 0;
    s_render_scope = true;
    return 1;
}

void gpu_render_projective_end() {
    if (s_render_scope) pgxp_projective_scope_end(&s_render_pgxp_scope);
    s_render_scope = false;
}

// --- Positions ---

namespace {

struct Corner {
    u32 word, address; // the vertex as the guest wrote it, and its address
    Vertex decoded;
    float depth; // depth of the vertex; 0 if unknown
};

Corner corner_of(u32 word_index) {
    const u32 source = g_gpu.gp0_cmd_source_addr, word = g_gpu.gp0_cmd_buf[word_index];
    return {word, source == NO_SOURCE ? NO_SOURCE : source + 4 * word_index, parse_vertex(word), 0};
}

float whole_depth(const Corner& c, u16 depth) {
    if (depth != 0xFFFF) return depth;
    const float beyond = pgxp_get_unclamped_depth(c.address, c.word);
    return beyond > 0 ? beyond : depth;
}

// Finds the precise position of a corner that is beyond the edge. The guest's positions are clamped to 11 bits, but a wider
// picture also shows what is beyond them.
bool place_beyond_edge(const Corner& c, i32* x16) {
    const bool at_edge = c.decoded.x == -1024 || c.decoded.x == 1023;
    i32 x, y;
    u16 depth;
    if (!at_edge || c.address == NO_SOURCE || !gte_precision_load_word(c.address, c.word, &x, &y, &depth)) return false;
    if (y >> 16 != c.decoded.y || x <= -4096 * 65536 || x >= 4096 * 65536) return false;
    if (c.decoded.x < 0 ? x >= -1024 * 65536 : x < 1024 * 65536) return false;
    *x16 = x;
    gpu_ws_note_projection_corrected();
    return true;
}

// Adds the corners' positions in the guest's world, for generated pictures. Several objects may be projected to the same place
// on the screen. The right ones are found by the code that projected them, which is the same for all corners of a triangle.
void add_sources(const Corner corners[3], GpuShape& triangle) {
    GteSourceRecord found[3][GTE_SOURCES_AT_PLACE];
    int counts[3];
    for (int i = 0; i < 3; i++) {
        counts[i] = gte_fg_source_lookup(corners[i].word, found[i]);
        if (!counts[i]) return;
    }
    const GteSourceRecord* chosen[3] = {found[0], found[1], found[2]};
    for (int first = 0; first < counts[0]; first++) {
        const u32 key = found[0][first].key;
        const auto by_same = [&](int i) {
            return std::find_if(found[i], found[i] + counts[i], [key](auto& r) { return r.key == key; });
        };
        const GteSourceRecord *second = by_same(1), *third = by_same(2);
        if (second == found[1] + counts[1] || third == found[2] + counts[2]) continue;
        chosen[0] = &found[0][first], chosen[1] = second, chosen[2] = third;
        break;
    }
    triangle.seen = true;
    for (int i = 0; i < 3; i++) {
        const GteSourceRecord& r = *chosen[i];
        GpuCorner& c = triangle.corner[i];
        c.id = r.hash;
        c.seen_x = r.x, c.seen_y = r.y, c.seen_z = r.z;
        c.plane = r.plane;
    }
}

} // namespace

bool precise_triangle_fits(const u32 (&word_indices)[3]) {
    if (!gpu_ws_native_wide_projection_correction(nullptr) || ws_nw_offset() <= 0 || !gr_extras()) return false;
    for (const u32 index : word_indices) {
        const Corner c = corner_of(index);
        i32 x, y;
        u16 depth;
        if (c.address == NO_SOURCE || !gte_precision_load_word(c.address, c.word, &x, &y, &depth)) return false;
        const bool at_edge = c.decoded.y == -1024 || c.decoded.y == 1023;
        if (y >> 16 != c.decoded.y || at_edge || x <= -4096 * 65536 || x >= 4096 * 65536) return false;
        const bool agrees =
            x >> 16 == c.decoded.x || (c.decoded.x == 1023 && x >= 1023 * 65536) || (c.decoded.x == -1024 && x < -1023 * 65536);
        if (!agrees) return false;
    }
    return true;
}

// All four corners have to be known, because a single chance match would distort parts of the on-screen display.
bool precise_quad_needs_triangles(const u32 (&word_indices)[4]) {
    if (s_render_projective || gte_fg_source_enabled()) return true; // these need positions in the guest's world
    int known = 0;
    for (const u32 index : word_indices) {
        const Corner c = corner_of(index);
        if (c.address != NO_SOURCE) known += pgxp_probe_precise_vertex(c.address, c.word, c.decoded.x, c.decoded.y) != 0;
    }
    if (known) pgxp_note_rect_bypass(known == 4);
    return known == 4;
}

// The renderer's settings are only read once per frame, because they are in memory that the render thread writes to all the
// time.
static bool s_draws_larger, s_shows_parts_of_pixels;
static void read_renderer_settings() {
    static u64 s_frame = ~u64{0};
    if (s_frame == interrupts_vblank_count()) return;
    s_frame = interrupts_vblank_count();
    s_draws_larger = gr_scale() > 1;
    // The software renderer rounds corners to VRAM's pixels; only its larger and wider pictures are finer.
    s_shows_parts_of_pixels = gr_backend() != GR_SOFTWARE || s_draws_larger || sw_wide_width();
}
bool squeezes_between_pixels() {
    read_renderer_settings();
    return s_draws_larger && !psx_netplay_active();
}
static bool shows_parts_of_pixels() {
    read_renderer_settings();
    return s_shows_parts_of_pixels;
}

static void place_corners(Corner corners[3], GpuShape& triangle, bool corrected, bool wide) {
    i32 x[3], y[3];
    int precise = 0;
    PGXPTriangleRecord record;
    for (int i = 0; i < 3; i++) {
        Corner& c = corners[i];
        i32 px = c.decoded.x * 65536, py = c.decoded.y * 65536;
        u16 z = 0;
        int from = corrected ? pgxp_get_precise_vertex(c.address, c.word, c.decoded.x, c.decoded.y, &px, &py, &z) : 0;
        c.depth = whole_depth(c, z);
        if (wide && place_beyond_edge(c, &px)) from = 2;
        precise += from != 0;
        x[i] = px + (triangle.corner[i].x - c.decoded.x) * 65536;
        y[i] = py + (triangle.corner[i].y - c.decoded.y) * 65536;
        record.vertex[i] = {c.word, px, py, z, u16(from)};
    }
    pgxp_note_triangle(precise);
    if (g_pgxp_watchers & PGXP_SEES_ALL) {
        record.frame = u32(interrupts_vblank_count());
        record.source = g_gpu.gp0_cmd_source_addr;
        record.opcode = u8(gpu_opcode());
        record.precise = u8(precise);
        record.reserved = 0;
        std::ranges::fill(record.unused, 0);
        pgxp_note_triangle_detail(&record);
    }
    if (!precise || triangle.exact || !shows_parts_of_pixels()) return;
    triangle.exact = true;
    for (int i = 0; i < 3; i++) triangle.corner[i].exact_x = x[i], triangle.corner[i].exact_y = y[i];
}

// Computes the weights for textures in perspective. Returns false if the depth of a corner isn't known.
typedef float Weights __attribute__((vector_size(16)));
static bool find_weights(const Corner corners[3], Weights& weight) {
    Weights depths = {1, 1, 1, 1};
    for (int i = 0; i < 3; i++) {
        const Corner& c = corners[i];
        float depth = c.depth;
        if (depth <= 0) {
            i32 x, y;
            u16 z;
            if (!gte_precision_load_word(c.address, c.word, &x, &y, &z)) return false;
            depth = whole_depth(c, z);
        }
        depths[i] = depth;
    }
    weight = 1 / depths;
    weight /= std::max(std::max(weight[0], weight[1]), weight[2]);
    return true;
}

static void set_perspective(const Corner corners[3], GpuShape& triangle) {
    Weights weight = {};
    u64& outcome = !s_texture_correction_enabled     ? s_texcorr.off
                   : corners[0].address == NO_SOURCE ? s_texcorr.no_source
                   : find_weights(corners, weight)   ? s_texcorr.armed
                                                     : s_texcorr.no_depth;
    s_texcorr.seen++;
    outcome++;
    triangle.perspective = &outcome == &s_texcorr.armed;
    for (int i = 0; i < 3; i++) triangle.corner[i].weight = weight[i];
}

void prepare_precise_triangle(GpuShape& triangle, const u32 (&word_indices)[3]) {
    const GpuBackendExtras* const extras = gr_extras();
    Corner corners[3];
    for (int i = 0; i < 3; i++) corners[i] = corner_of(word_indices[i]);
    const bool wide = gpu_ws_native_wide_projection_correction(nullptr) && ws_nw_offset() > 0;
    if (extras) {
        const auto [x0, x1] = std::minmax({corners[0].decoded.x, corners[1].decoded.x, corners[2].decoded.x});
        const auto [y0, y1] = std::minmax({corners[0].decoded.y, corners[1].decoded.y, corners[2].decoded.y});
        extras->note_wide_triangle_recovery(wide && (x1 - x0 > MAX_PRIMITIVE_WIDTH || y1 - y0 > MAX_PRIMITIVE_HEIGHT));
    }
    if (gte_fg_source_enabled()) add_sources(corners, triangle);
    const bool corrected = gte_geometry_correction_enabled();
    if (corrected || wide) place_corners(corners, triangle, corrected, wide);
    if (extras && extras->wants_depth()) {
        triangle.has_depth = corners[0].depth > 0 && corners[1].depth > 0 && corners[2].depth > 0;
        for (int i = 0; i < 3; i++) triangle.corner[i].depth = corners[i].depth;
    }
    if (triangle.textured) set_perspective(corners, triangle);
}
