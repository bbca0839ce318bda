#include "runtime/widescreen/diagnostics.h"

#include "common/ring.h"
#include "platform/files.h"
#include "runtime/widescreen/cull_local.h"
#include "runtime/widescreen/primitives.h"
#include "runtime/widescreen/surface.h"
#include "runtime/widescreen/ui_groups.h"
#include "runtime/widescreen/views_local.h"

#include <cstdio>

void gpu_ws_get_debug(WidescreenDebug* out) {
    if (!out) return;
    const WidescreenModel& w = g_ws;
    const WidescreenSeen& seen = g_ws_seen;
    const AspectConeTotals& cones = g_ws_cones;
    const BackdropHistory& b = g_ws_seen.backdrop;
    *out = {
        .ratio_active = w.is_squeezed(),
        .active = ws_ratio_active(),
        .game_mode = ws_shows_signs_of_3d(),
        .present_native_43 = u32(gpu_ws_present_native_43()),
        .x_margin = psx_ws_x_margin(),
        .activation_margin = psx_ws_activation_margin(),
        .xnum = w.xnum,
        .xden = w.xden,
        .mode = w.mode,
        .nw_extra = ws_nw_extra(),
        .view_enabled = ws_view_enabled(),
        .view = ws_view_current(),
        .cur_frame = ws_frame(),
        .host_generation = g_ws_seen.host_generation,
        .last_tag_frame = seen.last_tag_stamp,
        .last_3d_frame = seen.last_3d_stamp,
        .gte_verts = seen.gte_prev_verts,
        .sust_world3d_frame = seen.sust_world3d_stamp,
        .ovh_prims = seen.prev_ovh_count,
        .sust_ovh_frame = seen.sust_ovh_stamp,
        .auto_ui_squash = g_ws_ui.squash,
        .auto_ui_in_place = g_ws_ui.in_place,
        .auto_ui_dense = g_ws_ui.is_dense,
        .hud_rank = g_ws_ui.hud_rank == 0xFFFF ? -1 : g_ws_ui.hud_rank,
        .auto_ui_hits = g_ws_ui.hits,
        .auto_ui_transforms = g_ws_ui_transforms,
        .cone = cones.counts,
        .queue_highwater = {cones.queue_highwater[0], cones.queue_highwater[1], cones.queue_highwater[2]},
        .angle_calls = g_ws_angles.calls,
        .angle_identity_43 = g_ws_angles.identity_43,
        .angle_max_widened = g_ws_angles.max_widened,
        .angle_max_vanilla = g_ws_angles.max_vanilla,
        .backdrop_phase_match = ws_backdrop_ends_at_edges(),
        .backdrop_evaluations = b.evaluations,
        .backdrop_matches = b.matches,
        .backdrop_frame = b.frame,
        .backdrop_coverage = b.coverage,
        .backdrop_margin_coverage = b.margin_coverage,
        .backdrop_left_coverage = b.left_coverage,
        .backdrop_right_coverage = b.right_coverage,
    };
}

// --- The census ---

namespace {

struct CensusRecord {
    u32 frame, source;
    i16 camera_x, camera_y;
    i16 x, y, x_min, x_max; // position of the first corner; left and right edge
    i16 base_x;             // left edge of the drawing area
    u8 opcode, tagged;
};
constexpr u32 MOST_RECORDS = 2097152;
Ring<CensusRecord> s_census;

} // namespace
bool g_ws_census_on;

int gpu_ws_census_set(int on) {
    if (on && !s_census.armed()) s_census.arm(MOST_RECORDS);
    return g_ws_census_on = on && s_census.armed();
}
u64 gpu_ws_census_seq() { return s_census.total(); }

void ws_census_note() {
    const GpuState& g = g_gpu;
    const u32* words = g.gp0_cmd_buf;
    const u32 opcode = words[0] >> 24;
    const auto x_of = [](u32 word) { return i16(i32(word << 21) >> 21); };
    const int stride = opcode >> 5 == 1 ? 1 + int(opcode >> 2 & 1) + int(opcode >> 4 & 1) : 1 + int(opcode >> 4 & 1);
    const int corners = opcode >> 5 == 1 ? (opcode & 8 ? 4 : 3) : opcode >> 5 == 2 ? 2 : 1;
    const Bg2dLayer camera = ws_bg2d_read_layer(0);
    CensusRecord r = {ws_frame(),
                      g.gp0_cmd_source_addr,
                      i16(camera.x),
                      i16(camera.y),
                      x_of(words[1]),
                      x_of(words[1] >> 16),
                      x_of(words[1]),
                      x_of(words[1]),
                      i16(g.draw_area_left),
                      u8(opcode),
                      u8(psx_ws_prim_is_tagged())};
    for (int i = 1; i < corners; i++) {
        r.x_min = std::min(r.x_min, x_of(words[1 + i * stride]));
        r.x_max = std::max(r.x_max, x_of(words[1 + i * stride]));
    }
    s_census.push(r);
}

int gpu_ws_census_dump(u32 first, u32 last, const char* path) {
    if (!s_census.capacity()) return 0;
    PrintedReport file;
    fputs("frame,src_addr,cam_x,cam_y,x,y,xmin,xmax,base_x,opcode,tagged\n", file);
    int rows = 0;
    const u64 total = s_census.total();
    for (u64 n = s_census.oldest(); n < total; n++) {
        const CensusRecord* r = s_census.get(n);
        if (r->frame < first || r->frame > last) continue;
        fprintf(file, "%u,0x%08X,%d,%d,%d,%d,%d,%d,%d,0x%02X,%u\n", r->frame, r->source, r->camera_x, r->camera_y, r->x, r->y,
                r->x_min, r->x_max, r->base_x, r->opcode, r->tagged);
        rows++;
    }
    return file.write(path) ? rows : -1;
}
