// Finds out how far the game lets backdrops reach, which primitives belong to them, and which flat pictures end at the edges of
// the console's screen.
#include "runtime/widescreen/backdrops.h"

#include "common/json.h"
#include "runtime/memory/memory.h"
#include "runtime/render/wide_rules.h"
#include "runtime/widescreen/cull_local.h"
#include "runtime/widescreen/surface.h"
#include "runtime/widescreen/tags.h"
#include "runtime/widescreen/ui_groups.h"

#include <algorithm>
#include <bit>

int g_ws_bd_margin;
BackdropGate g_ws_gate;
u32 g_dbg_match_n, g_dbg_match_tagged;
u32 g_bdg_src_lo = ~0u, g_bdg_src_hi;
u32 g_bdg_asked, g_bdg_applied;

static u32 s_sites[16];
static int s_site_count;
static bool s_flat, s_by_phase, s_textured_edges;

// --- The game's own bounds ---

int psx_ws_set_backdrop_sites(const u32* sites, int count) {
    s_site_count = sites ? std::clamp(count, 0, 16) : 0;
    std::transform(sites, sites + s_site_count, s_sites, physical_address);
    ws_sites_changed();
    return count;
}
int psx_ws_is_backdrop_site(u32 pc) {
    return std::find(s_sites, s_sites + s_site_count, physical_address(pc)) != s_sites + s_site_count;
}
void ws_each_backdrop_site(void (*visit)(u32 address)) { std::for_each_n(s_sites, s_site_count, visit); }

int gpu_ws_set_adaptive_backdrop_preload(int on) { return g_ws_bd_margin = on ? BACKDROP_ADAPTIVE : 0; }

int psx_ws_backdrop_preload(int, int) { return ws_auto_backdrop_on() && ws_native_wide_active(); }

static i32 moved_bound(i32 value, bool is_upper, i32 extent) {
    constexpr i32 LAST = 32767, MOST = 16383;
    if (g_ws_bd_margin >= 0) return is_upper ? value + g_ws_bd_margin : value - g_ws_bd_margin;
    if (g_ws_bd_margin != BACKDROP_ADAPTIVE) return is_upper ? LAST : 0;
    const i64 margin = std::max(psx_ws_x_margin(), 0), width = ws_disp_w();
    const i32 more = i32(std::min<i64>((extent * margin + width - 1) / width, MOST));
    return std::clamp(is_upper ? value + more : value - more, 0, LAST);
}

// Moves a position on the backdrop. With WS_NATIVE_WIDE, it moves away from the middle of the picture. In a squeezed picture,
// it moves toward the middle.
i32 psx_ws_backdrop_x(i32 v) {
    // In a match, ws_disp_x() may be the left edge of the half that only this player sees. All machines must store the same, so
    // positions then begin at each half's own edge.
    const i64 left = std::min(ws_disp_x(), 0);
    const i64 x = i16(v), width = ws_disp_w(), center = left + width / 2, from_center = x - center;
    const i64 side = from_center < 0 ? -1 : 1;
    if (ws_native_wide_active())
        return i32(center + ((width + 2 * ws_nw_configured_offset()) * from_center + side * (width / 2)) / width);
    if (!ws_ratio_active()) return i32(x);
    return i32(center + (g_ws.xnum * from_center + side * (g_ws.xden / 2)) / g_ws.xden);
}

// --- A record of moved bounds ---

namespace {

struct BoundNote {
    u32 frame;
    i32 kind, extent; // `kind` is 1 for a lower bound and 2 for an upper one
    i32 incoming, final;
};
constexpr u32 NOTES = 512;
BoundNote s_bd_ring[NOTES];
u32 s_bd_ring_seq;

} // namespace

i32 psx_ws_backdrop_value(i32 value, int is_upper, i32 extent) {
    if (!psx_ws_backdrop_preload(0, 0)) return value;
    extent = i32(std::min<i64>(std::abs(i64(extent)), 0x7FFFFFFF));
    const i32 moved = moved_bound(value, is_upper != 0, extent);
    s_bd_ring[s_bd_ring_seq++ % NOTES] = {ws_frame(), is_upper ? 2 : 1, extent, value, moved};
    return moved;
}

size_t psx_ws_backdrop_ring_json(char* text, size_t size) {
    constexpr size_t LONGEST = 200;
    const u32 count = std::min(s_bd_ring_seq, NOTES);
    JsonText json(text, size);
    json.format("\"seq\":%u,\"n\":%u,\"ents\":[", s_bd_ring_seq, count);
    for (u32 i = 0; i < count && json.length() + LONGEST < size; i++) {
        const BoundNote& n = s_bd_ring[(s_bd_ring_seq - count + i) % NOTES];
        json.format("%s{\"f\":%u,\"k\":%d,\"wc\":%d,\"o\":%d,\"fin\":%d}", i ? "," : "", n.frame, n.kind, n.extent,
                    i16(n.incoming), i16(n.final));
    }
    json.raw("]");
    return json.length();
}

// --- Which primitives belong to a backdrop ---

void gpu_ws_set_nw_flat_backdrop(int on) { s_flat = on != 0; }
void gpu_ws_set_nw_phase_backdrop(int on) { s_by_phase = on != 0; }
void gpu_ws_set_nw_textured_edges(int on, int percent) {
    s_textured_edges = on != 0;
    g_wide_rules.edge_percent = i16(percent);
}
int gpu_ws_nw_flat_backdrop_enabled() { return s_flat; }

static std::vector<u32> s_keeps;
void gpu_ws_set_nw_backdrop_keeps(const u32* addresses, int count) { s_keeps.assign(addresses, addresses + count); }
void ws_find_kept_shapes() {
    for (const u32 address : s_keeps) gpu_ws_tag_world_primitive(psx_guest_read_word(address), 1);
}

int gpu_ws_background_requires_full_composite() {
    return g_ws.is_native_wide() && (g_ws_tags.background_used || s_by_phase || s_flat);
}
int gpu_ws_background_stretch_active() {
    return g_ws_tags.background_used && ws_native_wide_active() && ws_stamp_is_valid(g_ws_tags.background_frame);
}

namespace {

u32 s_source_frame = ~0u;
u32 s_match_n, s_match_tagged, s_asked, s_applied; // counts for the frame that is being drawn

bool is_textured_polygon() { return gpu_opcode() >> 5 == 1 && (gpu_opcode() & 4); }

bool is_tagged_background() {
    if (!g_ws_tags.background_used || !gpu_ws_background_stretch_active()) return false;
    const u32 source = g_gpu.gp0_cmd_source_addr, key = physical_address(source);
    if (source & 0x1FE00003) return false;
    const PlainTag* tag = g_ws_tags.backgrounds.find(key);
    if (!tag) return false;
    WidescreenTagStats& stats = g_ws_tags.background_stats;
    const bool alive = ws_stamp_is_valid(tag->tag.stamp), fits = alive && tag->tag.fits_packet();
    (fits ? stats.hits : alive ? stats.mismatched : stats.stale)++;
    if (fits) stats.last_hit_frame = ws_frame();
    return fits;
}

void note_source() {
    const u32 source = g_gpu.gp0_cmd_source_addr;
    if (s_source_frame != ws_frame()) {
        s_source_frame = ws_frame();
        g_bdg_src_lo = g_bdg_src_hi = source;
    }
    g_bdg_src_lo = std::min(g_bdg_src_lo, source);
    g_bdg_src_hi = std::max(g_bdg_src_hi, source);
}

bool gate_matches(bool tagged) {
    const BackdropGate& gate = g_ws_gate;
    const u32* words = g_gpu.gp0_cmd_buf;
    const u32 address = physical_address(g_gpu.gp0_cmd_source_addr);
    const bool textured = is_textured_polygon() || (gpu_opcode() & ~3u) == 0x64;
    switch (gate.mode) {
    case 1: return gate.lo < gate.hi && address >= gate.lo && address <= gate.hi;
    case 2: return textured && words[2] >> 16 == gate.clut;
    case 3: return textured && ((words[4] >> 16 ^ gate.clut) & 0x1FF) == 0;
    case 4: return tagged;
    case 5: return textured && !tagged;
    case 6: return textured;
    case 7: return true;
    case 8: return !textured;
    }
    return false;
}

int count_gate_match() {
    const bool tagged = psx_ws_prim_is_tagged() && ws_has_source();
    if (!gate_matches(tagged)) return 0;
    s_match_n++;
    s_match_tagged += tagged;
    return 1;
}

// Some skies consist of two shaded triangles that reach from edge to edge.
bool is_shaded_sky() {
    const i32 width = ws_disp_w(), slack = width / 64;
    return !(gpu_opcode() & 4) && !ws_polygon_is_projected() && ws_shape_of(g_gpu.gp0_cmd_buf).width >= width - slack;
}

} // namespace

bool ws_needs_projected_places() { return s_by_phase || g_ws.gte_game_mode_cfg; }

void ws_note_phase() {
    auto& phase = g_ws_seen.phase;
    if (phase.frame != ws_frame()) phase = {ws_frame(), false};
    // In games without shaded polygons, the scene begins with the first projected polygon.
    if (!phase.is_over && s_by_phase) phase.is_over = gpu_opcode() >> 5 == 1 && ws_polygon_is_projected();
    if (gpu_opcode() >> 4 != 3 || (s_by_phase && !phase.is_over && is_shaded_sky())) return;
    phase.is_over = true;
    g_ws_seen.last_3d_stamp = i32(ws_frame());
}

int psx_ws_prim_in_backdrop() {
    if (ws_has_source()) {
        if (is_tagged_background()) return 1;
        note_source();
    }
    if (g_ws_gate.mode) return count_gate_match();
    if (const WidescreenPrimRole* role = ws_role(); role && role->world) return 0;
    if (s_textured_edges && is_textured_polygon()) return 2;
    const WidescreenUiItem* item = ws_auto_ui_item();
    if (item) return item->part == WS_UI_PAINTED;
    auto& phase = g_ws_seen.phase;
    if (phase.frame != ws_frame()) phase = {ws_frame(), false};
    if (phase.is_over) return 0;
    return s_by_phase || (ws_has_source() && psx_ws_prim_is_tagged());
}

void ws_count_backdrop(bool is_backdrop) {
    s_asked++;
    s_applied += is_backdrop;
}

int psx_ws_dbg_gate_frame_snapshot() {
    g_dbg_match_n = s_match_n;
    g_dbg_match_tagged = s_match_tagged;
    g_bdg_asked = s_asked;
    g_bdg_applied = s_applied;
    s_match_n = s_match_tagged = s_asked = s_applied = 0;
    return int(g_dbg_match_tagged);
}

// --- Flat pictures: sprites that cover the console's screen and end at its edges. Such scenes aren't widened ---

constexpr int CELL = BackdropColumns::CELL, MARGIN = BackdropColumns::MARGIN;

// Adds a sprite of this frame. Only cells that the sprite covers completely are counted.
void ws_note_backdrop_columns(i32 x, i32 y, i32 w, i32 h) {
    BackdropColumns& c = g_ws_seen.columns;
    if (c.frame != ws_frame()) {
        ws_bdx_evaluate();
        c = {ws_frame(), {}};
    }
    const i32 left = x - ws_disp_x() + MARGIN * CELL;
    y -= ws_disp_y();
    const i32 first = std::max((left + CELL - 1) / CELL, 0), end = std::min((left + w) / CELL, BackdropColumns::COUNT);
    const i32 top = std::max((y + CELL - 1) / CELL, 0), bottom = std::min((y + h) / CELL, 64);
    if (top >= bottom) return;
    const u64 rows = (bottom - top == 64 ? ~0ull : (1ull << (bottom - top)) - 1) << top;
    for (i32 i = first; i < end; i++) c.rows[i] |= rows;
}

void ws_bdx_evaluate() {
    constexpr int ENOUGH = 90; // percent
    BackdropHistory& b = g_ws_seen.backdrop;
    const BackdropColumns& c = g_ws_seen.columns;
    GpuDisplayInfo d;
    gpu_get_display_info(&d);
    const int columns = std::min(ws_disp_w(), 640) / CELL, rows = std::min(d.height, 512) / CELL;
    if (c.frame == ~0u || columns <= 0 || rows <= 0) return;
    const u64 all = rows == 64 ? ~0ull : (1ull << rows) - 1;
    const auto covered = [&](int first, int count) {
        int set = 0;
        for (int i = first; i < first + count; i++) set += std::popcount(c.rows[i] & all);
        return set * 100 / (count * rows);
    };
    b.evaluations++;
    b.coverage = covered(MARGIN, columns);
    b.frame = c.frame;
    b.left_coverage = covered(0, MARGIN);
    b.right_coverage = covered(MARGIN + columns, MARGIN);
    b.margin_coverage = std::max(b.left_coverage, b.right_coverage);
    if (b.coverage < ENOUGH) b.coverage = 0;
    if (!b.coverage || b.margin_coverage >= ENOUGH) return;
    // A single frame of this kind may be a flash or a curtain, so a second one has to follow soon.
    const bool again = b.matches && c.frame - b.match_frame < 7;
    b.matches++;
    b.match_frame = c.frame;
    if (again) b.phase_frame = c.frame;
    b.is_phase = again;
}

bool ws_backdrop_ends_at_edges() {
    const BackdropHistory& b = g_ws_seen.backdrop;
    return b.is_phase && ws_frame() - b.phase_frame <= 6;
}
