// Geometry engine: settings of the view, and the perspective transformation that applies them.
#include "runtime/gte/view.h"

#include "runtime/gpu/precise.h"
#include "runtime/gte/gte.h"
#include "runtime/include/console.h"
#include "runtime/netplay/netplay.h"
#include "runtime/precision/precision.h"
#include "runtime/widescreen/widescreen.h"

#include "common/log.h"

#include <cmath>
#include <numeric>

GteView g_gte_view;
bool g_gte_view_changed, g_gte_replay;

// --- Settings ---

static int screen_side(int size) { return std::clamp(size, 0, 0x7FFF); } // no screen is larger, and the products can't overflow

struct DistantCaller {
    u32 site, count;
    i32 depth;
};
static struct {
    bool on;
    i32 threshold = 4000;
    DistantCaller entries[48];
} s_probe;

static struct { i32 min = INT32_MAX, max, count, far; } s_depths;

void gte_view_update() {
    const GteView& v = g_gte_view;
    const GteRenderPose& pose = v.pose;
    const bool moved = pose.view.view_offset[0] || pose.view.view_offset[1] || pose.view.view_offset[2];
    g_gte_view_changed = v.x_num != v.x_den || v.plane_num != v.plane_den || v.dome || v.rotates || moved || pose.projective ||
                         s_probe.on || g_gte_sources || v.is_watched;
}

void gte_set_display_aspect(int num, int den) {
    GteView& v = g_gte_view;
    num = screen_side(num), den = screen_side(den);
    v.x_num = v.x_den = 1;
    if (num > 0 && den > 0) {
        const i32 divisor = std::gcd(4 * den, 3 * num);
        v.x_num = 4 * den / divisor;
        v.x_den = 3 * num / divisor;
    }
    gte_view_update();
}

void gte_set_fov_scale(int num, int den) {
    const bool valid = num > 0 && den > 0;
    g_gte_view.plane_num = valid ? num : 1;
    g_gte_view.plane_den = valid ? den : 1;
    gte_view_update();
}

void gte_watch_scenes(int on) {
    g_gte_view.is_watched = on != 0;
    gte_view_update();
}

void gte_suppress_widening(bool on) { g_gte_view.suppress = on; }
void gte_ws_set_far_threshold(int depth) { g_gte_view.far_threshold = depth; }
int gte_ws_get_far_threshold() { return g_gte_view.far_threshold; }

void gte_ws_get_sz_stats(i32* min, i32* max, i32* count, i32* far) {
    *min = s_depths.count ? s_depths.min : 0;
    *max = s_depths.max;
    *count = s_depths.count;
    *far = s_depths.far;
    s_depths = {};
}

void gte_ws_set_dome_expand(int on, int num, int den) {
    GteView& v = g_gte_view;
    num = screen_side(num), den = screen_side(den);
    v.dome = on != 0;
    const bool wide = den > 0 && 4 * den < 3 * num;
    v.dome_num = wide ? 3 * num : 1;
    v.dome_den = wide ? 4 * den : 1;
    gte_view_update();
}

void gte_ws_configure_dome_sites(const u32* sites, int count) {
    GteView& v = g_gte_view;
    v.dome_site_count = std::clamp(count, 0, 32);
    for (int i = 0; i < v.dome_site_count; i++) v.dome_sites[i] = physical_address(sites[i]);
}

void gte_dome_probe(int on, int threshold) {
    s_probe.on = on != 0;
    if (threshold > 0) s_probe.threshold = threshold;
    if (on) std::fill_n(s_probe.entries, 48, DistantCaller{});
    gte_view_update();
}

int gte_dome_probe_dump(u32* sites, u32* counts, i32* depths, int max) {
    int n = 0;
    for (const DistantCaller& entry : s_probe.entries) {
        if (!entry.count || n >= max) continue;
        sites[n] = entry.site;
        counts[n] = entry.count;
        depths[n++] = entry.depth;
    }
    return n;
}

void gte_render_pose_set(const GteRenderPose* pose) {
    GteView& v = g_gte_view;
    v.pose = *pose;
    v.rotates = false;
    for (int i = 0; i < 9; i++) v.rotates |= pose->size && pose->rotation[i] != (i % 4 ? 0 : 4096);
    gte_view_update();
}
void gte_render_pose_get(GteRenderPose* out) { *out = g_gte_view.pose; }
void gte_render_view_set(const GteRenderView* view) {
    g_gte_view.pose.view = *view;
    gte_view_update();
}
void gte_render_view_get(GteRenderView* out) { *out = g_gte_view.pose.view; }

u32 gte_seen_plane(u32 plane) {
    const GteView& v = g_gte_view;
    if (v.plane_num == v.plane_den || plane == 0) return plane;
    if (psx_netplay_active()) { // players of one session must see the same world
        static bool s_told;
        if (!s_told) log_warn("fov_scale ignored while netplay is active");
        s_told = true;
        return plane;
    }
    return u32(std::clamp<i64>(i64(plane) * v.plane_num / v.plane_den, 1, 0xFFFF));
}

// --- Perspective transformation ---

namespace {

struct Ratio {
    i64 num, den;
};

bool is_far(u32 depth) {
    const bool far = i32(depth) >= g_gte_view.far_threshold;
    if (!g_gte_replay) {
        s_depths.min = std::min(s_depths.min, i32(depth));
        s_depths.max = std::max(s_depths.max, i32(depth));
        s_depths.count++;
        s_depths.far += far;
    }
    return far;
}

Ratio dome_ratio(u32 depth, bool far_known) {
    const GteView& v = g_gte_view;
    const bool spreads = v.dome && v.dome_num != v.dome_den && !gpu_ws_present_native_43();
    if (spreads && (far_known || is_far(depth))) return {v.dome_num, v.dome_den};
    return {1, 1};
}

Ratio horizontal_ratio(u32 depth, u32 caller) {
    const GteView& v = g_gte_view;
    if (v.x_num == v.x_den) return dome_ratio(depth, false);
    const u32 site = physical_address(caller - 8);
    const bool is_dome = std::find(v.dome_sites, v.dome_sites + v.dome_site_count, site) != v.dome_sites + v.dome_site_count;
    if (is_dome || gpu_ws_present_native_43()) return dome_ratio(depth, false);
    if (v.suppress && is_far(depth)) return dome_ratio(depth, true);
    return {v.x_num, v.x_den};
}

void probe_caller(u32 depth, u32 caller) {
    for (DistantCaller& entry : s_probe.entries) {
        if (entry.count && entry.site != caller) continue;
        entry.site = caller;
        entry.count++;
        entry.depth = std::max(entry.depth, i32(depth));
        return;
    }
}

GteSums transform(GteOp& op, const GteHalf* vertex, const GteView& v, bool by_matrix) {
    const GteHalf* m = gte_halves(op.ctrl + ROTATION);
    const GteRenderPose& pose = v.pose;
    GteSums s;
    for (int r = 0; r < 3; r++) {
        i64 t = i32(op.ctrl[TRANSLATION + r]);
        if (!by_matrix && !v.rotates) t += pose.view.view_offset[r];
        const i64 sum = gte_wrap44(op, gte_wrap44(op, t * 4096 + m[3 * r] * vertex[0], r) + m[3 * r + 1] * vertex[1], r);
        s.row[r] = sum + m[3 * r + 2] * vertex[2];
    }
    const GteSums before = s;
    for (int r = 0; r < 3; r++) {
        if (by_matrix) {
            const double* row = pose.matrix + 3 * r;
            s.row[r] = llround(row[0] * double(before.row[0]) + row[1] * double(before.row[1]) +
                               row[2] * double(before.row[2]) + 4096 * pose.translation[r]);
        } else if (v.rotates) {
            const i32* row = pose.rotation + 3 * r;
            s.row[r] = ((row[0] * before.row[0] + row[1] * before.row[1] + row[2] * before.row[2]) >> 12) +
                       i64(pose.view.view_offset[r]) * 4096;
        }
        s.row[r] = gte_wrap44(op, s.row[r], r);
    }
    return s;
}

// Values that are the same for all vertices of a command.
struct Command {
    const GteRenderPose& pose;
    bool projective;   // set if a mod draws the scene in its own projection
    bool is_unclamped; // set if `shift` is 12 and IR1..IR3 may be negative, as usual
    u32 plane;
    i32 ofx, ofy;
    double scale; // the projection distance, as a multiple of the pose's h_reference
};

// A position on the screen, in 16.16 pixels.
struct ScreenPlace {
    i64 x, y;
    Ratio ratio;
    bool posed;
};

ScreenPlace place(const Command& c, const GteSums& s, const GteSeen& seen, Ratio ratio) {
    const GteRenderPose& pose = c.pose;
    const bool posed = pose.projective && seen.depth;
    if (c.projective && c.is_unclamped && s.row[2] > 4095) {
        const double inverse = c.scale / double(s.row[2]);
        return {llround(pose.focal_x * double(s.row[0]) * inverse) + c.ofx + pose.center_x,
                llround(pose.focal_y * double(s.row[1]) * inverse) + c.ofy + pose.center_y, ratio, posed};
    }
    if (posed) {
        const auto offset = [&](i32 focal, i32 at) {
            const i64 whole = i64(focal) * at / i32(seen.depth);
            return pose.h_reference ? whole * c.plane / pose.h_reference : whole;
        };
        return {offset(pose.focal_x, seen.ir[0]) + c.ofx + pose.center_x,
                offset(pose.focal_y, seen.ir[1]) + c.ofy + pose.center_y, ratio, posed};
    }
    return {i64(seen.quotient) * seen.ir[0] * ratio.num / ratio.den + c.ofx, i64(seen.quotient) * seen.ir[1] + c.ofy, ratio,
            posed};
}

float as_float(double value) { return float(value); }

// Reports a vertex's position before the perspective division to precise geometry.
void report_projection(const Command& c, const GteSums& s, const GteSeen& seen, const ScreenPlace& at) {
    const GteRenderPose& pose = c.pose;
    if (!at.posed) {
        const double f = double(at.ratio.num) / double(at.ratio.den), d = seen.z;
        const float record[4] = {as_float(c.ofx / 65536.0 * d + seen.mac[0] * double(c.plane) * f),
                                 as_float(c.ofy / 65536.0 * d + seen.mac[1] * double(c.plane)), as_float(d),
                                 as_float(c.plane / 2.0)};
        pgxp_gte_set_projection(record);
    }
    if (c.projective) {
        const double d = double(s.row[2]) / 4096;
        const auto term = [&](i32 center, i32 offset, i32 focal, i64 across) {
            return as_float((i64(center) + offset) / 65536.0 * d + c.scale * focal / 65536.0 * double(across) / 4096);
        };
        const float record[4] = {term(pose.center_x, c.ofx, pose.focal_x, s.row[0]),
                                 term(pose.center_y, c.ofy, pose.focal_y, s.row[1]), as_float(d), 1};
        pgxp_gte_set_projection(record);
    }
}

// Reports to precise geometry where the vertex that is projected to the screen position `xy` really is.
void report_position(const GteOp& op, const Command& c, const GteSums& s, const GteSeen& seen, const ScreenPlace& at, u32 xy) {
    const i32 exact_x = gte_near_position(at.x), exact_y = gte_near_position(at.y);
    i32 x = exact_x, y = exact_y, kind = 0;
    if (!at.posed && pgxp_preserve_projection())
        kind = pgxp_project_precise(s.row[0], s.row[1], s.row[2], op.shift, seen.ir[0], seen.ir[1], i32(seen.depth), c.plane,
                                    c.ofx, c.ofy, at.ratio.num, at.ratio.den, &x, &y);
    if (kind == 0 || (kind == 1 && !pgxp_ppp_accept(x, y, xy))) x = exact_x, y = exact_y;
    pgxp_gte_push_sxy(x, y, u16(seen.depth), xy);
    if (kind == 2) pgxp_gte_mark_unclamped(u32(seen.z));
    if (pgxp_projection_tracking() && c.is_unclamped) report_projection(c, s, seen, at);
}

} // namespace

void gte_project_changed(CPUState* cpu, GteOp& op, int vertices) {
    const GteView& v = g_gte_view;
    const u32 plane = gte_seen_plane(u16(op.ctrl[PLANE])), caller = cpu->gpr[31];
    const Command c = {v.pose,
                       v.pose.projective && gpu_render_projective_enabled(),
                       op.shift == 12 && op.ir_floor < 0,
                       plane,
                       i32(op.ctrl[OFX]),
                       i32(op.ctrl[OFY]),
                       v.pose.h_reference ? double(plane) / v.pose.h_reference : 1};
    if (v.is_watched && !g_gte_replay) psx_ws_note_gte_project(vertices);
    u32* data = op.data;
    u32 quotient = 0;
    for (int i = 0; i < vertices; i++) {
        const GteSums sums = transform(op, gte_halves(data + VXY0 + 2 * i), v, c.projective && v.pose.use_matrix);
        const GteSeen seen = gte_see(op, sums, plane);
        quotient = seen.quotient;
        if (s_probe.on && !g_gte_replay && i32(seen.depth) >= s_probe.threshold) probe_caller(seen.depth, caller);
        const ScreenPlace at = place(c, sums, seen, horizontal_ratio(seen.depth, caller));
        gte_check_mac0(op, at.x);
        gte_check_mac0(op, at.y);
        const i32 sx = gte_clamp(op, i32(std::clamp<i64>(at.x >> 16, INT32_MIN, INT32_MAX)), -0x400, 0x3FF, FLAG_SX);
        const i32 sy = gte_clamp(op, i32(std::clamp<i64>(at.y >> 16, INT32_MIN, INT32_MAX)), -0x400, 0x3FF, FLAG_SY);
        const u32 xy = u32(sy) << 16 | (u32(sx) & 0xFFFF);
        gte_push_screen(data, xy);
        data[SZ0] = data[SZ1];
        data[SZ1] = data[SZ2];
        data[SZ2] = data[SZ3];
        data[SZ3] = seen.depth;
        for (int r = 0; r < 3; r++) {
            data[MAC1 + r] = u32(seen.mac[r]);
            data[IR1 + r] = u32(seen.ir[r]);
        }
        if (g_gte_replay) continue;
        if (g_pgxp_active) report_position(op, c, sums, seen, at, xy);
        gte_note_position(xy, i32(at.x), i32(at.y));
    }
    const i64 cue = i64(i32(op.ctrl[DQA])) * quotient + i32(op.ctrl[DQB]);
    gte_check_mac0(op, cue);
    data[MAC0] = u32(cue);
    data[IR0] = u32(gte_clamp(op, i32(std::clamp<i64>(cue, INT32_MIN, INT32_MAX) >> 12), 0, 0x1000, FLAG_IR0));
    if (g_gte_replay) return;
    const u32* places = data + (vertices == 3 ? SXY0 : SXY2);
    if (v.is_watched) ws_note_projected(places, vertices);
    if (!g_gte_sources) return;
    for (int i = 0; i < vertices; i++) gte_note_source(cpu, places[i], u32(i));
}
