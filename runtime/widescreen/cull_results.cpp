// Computes the results of the guest's comparisons for a wider screen. Each function reads the margin when it runs. In scenes
// that are shown as 4:3, the margin is 0 with WS_RATIO, but not with WS_NATIVE_WIDE. There, the extra objects are clipped, and
// help to recognize 3D scenes.
#include "runtime/widescreen/cull_local.h"

#include "runtime/gte/enhancements.h"
#include "runtime/include/guest_instruction.h"

#include <climits>
#include <cmath>

static i32 low_half(u32 v) { return i16(v); }
static i32 margin_or_none() { return std::max(psx_ws_x_margin(), 0); }

// --- Edges of the screen ---

int psx_ws_cull_bltz(i32 v) { return v < -psx_ws_x_margin(); }
int psx_ws_cull_bgez(i32 v) { return v >= -margin_or_none(); }
int psx_ws_cull_bltz_hi(i32 v) { return v < -margin_or_none() * 65536; }
int psx_ws_cull_slti(i32 v, i32 immediate) { return v < immediate + psx_ws_x_margin(); }
int psx_ws_cull_slti_lower(i32 v, u32 word) { return v < low_half(word) - psx_ws_x_margin(); }
int psx_ws_cull_sltiu(u32 v, u32 immediate) {
    const u32 margin = u32(psx_ws_x_margin());
    return u32(low_half(v)) + margin < immediate + 2 * margin;
}
int psx_ws_cull_vxrange(u32 v, u32 immediate) {
    const u32 margin = u32(psx_ws_x_margin());
    return ((v + margin) & 0xFFFF) < u32(low_half(immediate)) + 2 * margin;
}
int psx_ws_cull_sltu_band(u32 a, u32 b) {
    const i32 margin = psx_ws_x_margin(), s = low_half(a);
    return margin > 0 ? -4 * margin <= s && s < i32(b) : a < b;
}
u32 psx_ws_cull_lui_hi(u32 immediate, u32) {
    const i32 margin = margin_or_none(), s = low_half(immediate);
    return u32(s > 0 ? s + margin : s < 0 ? s - margin : 0) << 16;
}
u32 psx_ws_cull_sxy_and(u32 a, u32 b) {
    const i32 margin = psx_ws_x_margin();
    const u32 both = a & b;
    return margin > 0 && (both & 0x8000) && low_half(b) >= -margin ? both & ~0x8000u : both;
}
i32 psx_ws_screen_x_bound(i32 v) {
    const i32 margin = psx_ws_x_margin();
    return v < 0 ? v - margin : v > 0 ? v + margin : 0;
}
i32 psx_ws_player_x_bound(i32 v) {
    const i32 margin = psx_ws_x_margin();
    return margin > 0 ? i32(i64(v) * (320 + 2 * margin) / 320) : v;
}
i32 psx_ws_xclip_bound(i32 v) { return psx_ws_x_margin() > 0 ? INT_MAX : v; }
i32 psx_ws_clip_edge_x(i32 v, i32 width) {
    const i32 margin = psx_ws_x_margin();
    if (margin <= 0) return v;
    return v == 0 ? -margin : v == width ? width + margin : v;
}

// --- Flags, extents, distances and planes ---

int psx_ws_cull_keep_result(int vanilla, int keep) { return psx_ws_x_margin() > 0 ? keep != 0 : vanilla; }
int psx_ws_masked_reject(u32 v, u32 mask) { return (psx_ws_x_margin() > 0 ? v & mask : v) != 0; }

i32 psx_ws_cull_scale(i32 v, i32 half_extent) {
    const i32 margin = psx_ws_x_margin();
    if (margin <= 0 || half_extent <= 0) return v;
    return i32(std::clamp<i64>(i64(u32(margin + half_extent)) * v / half_extent, INT_MIN, INT_MAX));
}

i32 psx_ws_depth_bound(i32 v) {
    const WidescreenModel& w = g_ws;
    return psx_ws_x_margin() > 0 ? i32(ws_divide(i64(w.cfg_num) * v * 3, i64(w.cfg_den) * 4)) : v;
}

i32 psx_ws_plane_nx(i32 v) {
    const WidescreenModel& w = g_ws;
    if (psx_ws_x_margin() <= 0) return v;
    if (LocalViewport half; ws_local_viewport_layout(&half)) return i32(ws_divide(i64(v) * half.half, half.width));
    return i32(ws_divide(i64(v) * 4 * w.cfg_den, 3 * i64(w.cfg_num)));
}

// --- Half the field of view; 4096 is a full turn. Its tangent grows with the picture's width ---

constexpr i32 HALF_WIDTH = 160, STEEPEST = 1023;

i32 psx_ws_widen_angle_q12(i32 angle, i32 margin) {
    if (margin <= 0 || angle == 0) return angle;
    if (u32(angle) > STEEPEST) return STEEPEST;
    constexpr double UNIT = 2 * M_PI / 4096;
    const double wide = atan(double(margin + HALF_WIDTH) / HALF_WIDTH * tan(angle * UNIT)) / UNIT;
    return std::clamp(i32(lround(wide)), 1, STEEPEST);
}

i32 psx_ws_angle_widen(i32 angle) {
    const i32 margin = psx_ws_x_margin();
    g_ws_angles.calls++;
    if (margin <= 0) {
        g_ws_angles.identity_43++;
        return angle;
    }
    const i32 wide = psx_ws_widen_angle_q12(angle, margin);
    g_ws_angles.max_vanilla = std::max(g_ws_angles.max_vanilla, u32(angle));
    g_ws_angles.max_widened = std::max(g_ws_angles.max_widened, u32(wide));
    return wide;
}

// --- By their site ---

int psx_ws_angle_site(u32 pc, u32 word, u32* out) {
    if (!ws_find_site(WS_SITE_ANGLE, pc, word)) return 0;
    if (out) *out = u32(psx_ws_angle_widen(low_half(word)));
    return 1;
}

int psx_ws_masked_reject_site(u32 pc, u32 word, u32 tested, int taken) {
    if (psx_ws_x_margin() <= 0) return taken;
    const WidescreenSite* site = ws_find_site(WS_SITE_MASKED_REJECT, pc, word);
    return site ? psx_ws_masked_reject(tested, site->a) : taken;
}

// Used for games that keep x and y in one word, and check both with one comparison.
int psx_ws_cull_packed_x_site(u32 pc, u32 word, u32 a, u32 b, i32* out) {
    constexpr u32 MOST_WIDTH = 0x0400FFFF;
    if (!ws_find_site(WS_SITE_PACKED_X, pc, word)) return 0;
    if (!out) return 1;
    const i64 margin = psx_ws_x_margin();
    *out = a < b;
    if (margin > 0 && !(a & 0xFFFF) && !(b & 0xFFFF) && b <= MOST_WIDTH)
        *out = b && u64(i16(a >> 16) + margin) < u64(b >> 16) + u64(2 * margin);
    return 1;
}

int psx_ws_cull_keep_site(u32 pc, u32 word, i32 vanilla, i32* out) {
    const WidescreenSite* site = ws_find_site(WS_SITE_KEEP, pc, word);
    if (site && out) *out = psx_ws_cull_keep_result(vanilla, site->a != 0);
    return site != nullptr;
}

int psx_ws_cull_scale_site(u32 pc, u32 word, u32 rs, u32 rt, i32* out) {
    const WidescreenSite* site = ws_find_site(WS_SITE_SCALE, pc, word);
    if (!site) return 0;
    u32& scaled = site->a ? rt : rs;
    scaled = u32(psx_ws_cull_scale(i32(scaled), i32(site->b)));
    if (out) *out = Instruction{word}.function() == FN_SLT ? i32(rs) < i32(rt) : rs < rt;
    return 1;
}

// --- Faces that seem to look away because their corners were clamped to the screen's limits ---

static bool branches(Instruction in, i32 sign) {
    switch (in.opcode()) {
    case OP_BLEZ: return sign <= 0;
    case OP_BGTZ: return sign > 0;
    }
    return in.rt() & RT_BGEZ ? sign >= 0 : sign < 0;
}

int psx_ws_nclip_branch(u32 pc, u32 word, i32 tested, int taken) {
    if (!gpu_ws_precise_nclip_enabled()) return taken;
    if (ws_find_site(WS_SITE_NCLIP_ZERO, pc, word)) {
        if (tested || !gte_nclip_zero_positive(tested, pc)) return taken;
        g_ws_nclip_rescues++;
        return 0;
    }
    const WidescreenSite* site = ws_find_site(WS_SITE_NCLIP, pc, word);
    i32 sign;
    if (!site || !(site->a ? gte_nclip_native_wide_previous_sign : gte_nclip_native_wide_sign)(tested, &sign)) return taken;
    const int right = branches({word}, sign);
    g_ws_nclip_rescues += right != taken;
    return right;
}
