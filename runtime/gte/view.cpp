// Geometry engine: settings of the view, and the perspective transformation that obeys them.
#include "runtime/gte/view.h"

#include "runtime/gpu/precise.h"
#include "runtime/gte/gte.h"
#include "runtime/netplay/netplay.h"
#include "runtime/precision/precision.h"
#include "runtime/widescreen/widescreen.h"

#include "common/log.h"

#include <cmath>
#include <numeric>

GteView g_gte_view;
bool g_gte_view_changed, g_gte_replay;

// --- Settings ---

struct DistantCaller {
    u32 site, count;
    i32 depth;
};
static struct {
    bool on;
    i32 threshold = 4000;
    DistantCaller entries[48];
} s_probe;

static struct {
    i32 min = INT32_MAX, max, count, far;
} s_depths;

void gte_view_update() {
    const GteView& v = g_gte_view;
    const GteRenderPose& pose = v.pose;
    const bool moved = pose.view.view_offset[0] || pose.view.view_offset[1] || pose.view.view_offset[2];
    g_gte_view_changed = v.x_num != v.x_den || v.plane_num != v.plane_den || v.dome || v.rotates || moved || pose.projective ||
                         s_probe.on || g_gte_correction || g_gte_sources || v.is_watched;
}

void gte_set_display_aspect(int num, int den) {
    GteView& v = g_gte_view;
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

void gte_ws_set_suppress(int on) { g_gte_view.suppress = on != 0; }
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
    v.dome = on != 0;
    const bool wide = den > 0 && 4 * den < 3 * num;
    v.dome_num = wide ? 3 * num : 1;
    v.dome_den = wide ? 4 * den : 1;
    gte_view_update();
}

void gte_ws_configure_dome_sites(const u32* sites, int count) {
    GteView& v = g_gte_view;
    v.dome_site_count = std::clamp(count, 0, 32);
    for (int i = 0; i < v.dome_site_count; i++) v.dome_sites[i] = sites[i] & 0x1FFFFFFF;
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
        if (!s_told) log_warn("psxtovel: fov_scale ignored while netplay is active");
        s_told = true;
        return plane;
    }
    return u32(std::clamp<i64>(i64(plane) * v.plane_num / v.plane_den, 1, 0xFFFF));
}

// --- Perspective transformation ---

namespace {

struct Ratio {
    i64 num, den;
    bool squeezed; // by the wide screen's factor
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
    if (spreads && (far_known || is_far(depth))) return {v.dome_num, v.dome_den, false};
    return {1, 1, false};
}

Ratio horizontal_ratio(u32 depth, u32 caller) {
    const GteView& v = g_gte_view;
    if (v.x_num == v.x_den) return dome_ratio(depth, false);
    const u32 site = (caller - 8) & 0x1FFFFFFF;
    const bool is_dome = std::find(v.dome_sites, v.dome_sites + v.dome_site_count, site) != v.dome_sites + v.dome_site_count;
    if (is_dome || gpu_ws_present_native_43()) return dome_ratio(depth, false);
    if (v.suppress && is_far(depth)) return dome_ratio(depth, true);
    return {v.x_num, v.x_den, true};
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

struct Sums {
    i64 row[3];
};

Sums transform(GteOp& op, const GteHalf* vertex, const GteView& v, bool by_matrix) {
    const GteHalf* m = gte_halves(op.ctrl + ROTATION);
    const GteRenderPose& pose = v.pose;
    Sums s;
    for (int r = 0; r < 3; r++) {
        i64 t = i32(op.ctrl[TRANSLATION + r]);
        if (!by_matrix && !v.rotates) t += pose.view.view_offset[r];
        const i64 sum = gte_wrap44(op, gte_wrap44(op, t * 4096 + m[3 * r] * vertex[0], r) + m[3 * r + 1] * vertex[1], r);
        s.row[r] = sum + m[3 * r + 2] * vertex[2];
    }
    const Sums before = s;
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

float as_float(double value) { return float(value); }

} // namespace

void gte_project_changed(CPUState* cpu, GteOp& op, int vertices) {
    const GteView& v = g_gte_view;
    const GteRenderPose& pose = v.pose;
    const bool projective = pose.projective && gpu_render_projective_enabled();
    const u32 plane = gte_seen_plane(u16(op.ctrl[PLANE])), caller = cpu->gpr[31];
    const i32 ofx = i32(op.ctrl[OFX]), ofy = i32(op.ctrl[OFY]);
    const double scale = pose.h_reference ? double(plane) / pose.h_reference : 1;
    if (v.is_watched && !g_gte_replay) psx_ws_note_gte_project(vertices);
    u32* data = op.data;
    u32 quotient = 0;
    for (int i = 0; i < vertices; i++) {
        const Sums s = transform(op, gte_halves(data + VXY0 + 2 * i), v, projective && pose.use_matrix);
        i32 mac[3], ir[3];
        for (int r = 0; r < 3; r++) mac[r] = i32(s.row[r] >> op.shift);
        ir[0] = gte_clamp(op, mac[0], op.ir_floor, 0x7FFF, FLAG_IR1);
        ir[1] = gte_clamp(op, mac[1], op.ir_floor, 0x7FFF, FLAG_IR1 >> 1);
        ir[2] = std::clamp(mac[2], op.ir_floor, 0x7FFF);
        const i32 z = i32(s.row[2] >> 12);
        gte_clamp(op, z, -0x8000, 0x7FFF, FLAG_IR1 >> 2);
        const u32 depth = u32(gte_clamp(op, z, 0, 0xFFFF, FLAG_DEPTH));
        quotient = gte_divide(op, plane, depth);

        const Ratio ratio = horizontal_ratio(depth, caller);
        if (s_probe.on && !g_gte_replay && i32(depth) >= s_probe.threshold) probe_caller(depth, caller);
        i64 x = i64(quotient) * ir[0] * ratio.num / ratio.den + ofx, y = i64(quotient) * ir[1] + ofy;
        const bool posed = pose.projective && depth;
        if (posed) {
            const auto place = [&](i32 focal, i32 at) {
                const i64 offset = i64(focal) * at / i32(depth);
                return pose.h_reference ? offset * plane / pose.h_reference : offset;
            };
            x = place(pose.focal_x, ir[0]) + ofx + pose.center_x;
            y = place(pose.focal_y, ir[1]) + ofy + pose.center_y;
        }
        const bool whole = op.shift == 12 && op.ir_floor < 0; // IR hold what MAC hold
        if (s.row[2] > 4095 && projective && whole) {
            const double inverse = scale / double(s.row[2]);
            x = llround(pose.focal_x * double(s.row[0]) * inverse) + ofx + pose.center_x;
            y = llround(pose.focal_y * double(s.row[1]) * inverse) + ofy + pose.center_y;
        }
        gte_check_mac0(op, x);
        gte_check_mac0(op, y);
        const i32 sx = i32(gte_clamp(op, i32(std::clamp<i64>(x >> 16, INT32_MIN, INT32_MAX)), -0x400, 0x3FF, FLAG_SX));
        const i32 sy = i32(gte_clamp(op, i32(std::clamp<i64>(y >> 16, INT32_MIN, INT32_MAX)), -0x400, 0x3FF, FLAG_SY));
        const u32 xy = u32(sy) << 16 | (u32(sx) & 0xFFFF);
        gte_push_screen(data, xy);
        data[SZ0] = data[SZ1];
        data[SZ1] = data[SZ2];
        data[SZ2] = data[SZ3];
        data[SZ3] = depth;
        for (int r = 0; r < 3; r++) {
            data[MAC1 + r] = u32(mac[r]);
            data[IR1 + r] = u32(ir[r]);
        }
        if (g_gte_replay) continue;

        // What others want to know of it.
        const i32 exact_x = i32(std::clamp<i64>(x, -0x10000000, 0x0FFFFFFF));
        const i32 exact_y = i32(std::clamp<i64>(y, -0x10000000, 0x0FFFFFFF));
        if (g_pgxp_active) {
            i32 px = exact_x, py = exact_y, kind = 0;
            if (!posed && pgxp_preserve_projection())
                kind = pgxp_project_precise(s.row[0], s.row[1], s.row[2], op.shift, ir[0], ir[1], i32(depth), plane, ofx, ofy,
                                            ratio.num, ratio.den, &px, &py);
            if (kind == 0 || (kind == 1 && !pgxp_ppp_accept(px, py, xy))) px = exact_x, py = exact_y;
            pgxp_gte_push_sxy(px, py, u16(depth), xy);
            if (kind == 2) pgxp_gte_mark_unclamped(u32(z));
            if (pgxp_projection_tracking() && whole) {
                if (!posed) {
                    const double f = double(ratio.num) / double(ratio.den), d = z;
                    const float record[4] = {as_float(ofx / 65536.0 * d + mac[0] * double(plane) * f),
                                             as_float(ofy / 65536.0 * d + mac[1] * double(plane)), as_float(d),
                                             as_float(plane / 2.0)};
                    pgxp_gte_set_projection(record);
                }
                if (projective) {
                    const double d = double(s.row[2]) / 4096;
                    const auto place = [&](i32 center, i32 offset, i32 focal, i64 at) {
                        return as_float((i64(center) + offset) / 65536.0 * d + scale * focal / 65536.0 * double(at) / 4096);
                    };
                    const float record[4] = {place(pose.center_x, ofx, pose.focal_x, s.row[0]),
                                             place(pose.center_y, ofy, pose.focal_y, s.row[1]), as_float(d), 1};
                    pgxp_gte_set_projection(record);
                }
            }
        }
        const bool inside = sx >= -1023 && sx <= 1022 && sy >= -1023 && sy <= 1022;
        if (g_gte_correction && !g_gte_speculative && inside && pgxp_position_fallback()) gte_note_position(xy, i32(x), i32(y));
    }
    const i64 cue = i64(i32(op.ctrl[DQA])) * quotient + i32(op.ctrl[DQB]);
    gte_check_mac0(op, cue);
    data[MAC0] = u32(cue);
    data[IR0] = u32(gte_clamp(op, i32(std::clamp<i64>(cue, INT32_MIN, INT32_MAX) >> 12), 0, 0x1000, FLAG_IR0));
    if (!g_gte_sources || g_gte_replay) return;
    for (int i = 0; i < vertices; i++) gte_note_source(cpu, data[vertices == 3 ? SXY0 + i : SXY2], u32(i));
}
