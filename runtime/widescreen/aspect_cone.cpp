// Supports games that leave out everything outside a cone around the camera's direction. The cone is widened to fit the
// picture.
#include "runtime/widescreen/cull_local.h"

#include "runtime/memory/memory.h"

#include <cmath>

AspectConeTotals g_ws_cones;

namespace {

struct WidescreenConeSiteEntry {
    u32 pc, word;
    i32 cosine; // cosine of half the cone's angle, in units of 1/1024
    u8 object_reg, x_reg, z_reg, y_reg;
    bool queue_guard;
    AspectConeCounts counts;
};
SiteRows<WidescreenConeSiteEntry> s_sites;
AspectConeRules s_rules;

// An object that was judged recently. An object that was kept stays a little longer, or it would flicker at the edge.
struct WidescreenConeTrack {
    u32 pc, object, stamp;
    bool kept;
};
enum : u32 { TRACKS = 512, PROBES = 8, LONGEST = 120 };
WidescreenConeTrack s_tracks[TRACKS];
bool s_has_tracks;

WidescreenConeSiteEntry* find_site(u32 pc) {
    auto* site = std::find_if(s_sites.begin(), s_sites.end(), [&](auto& s) { return s.pc == physical_address(pc); });
    return site == s_sites.end() ? nullptr : site;
}

WidescreenConeTrack& track(u32 pc, u32 object) {
    const u32 now = ws_frame(), home = ((object >> 2) * 0x9E3779B1u) ^ ((pc >> 2) * 0x85EBCA77u);
    WidescreenConeTrack* oldest = &s_tracks[home % TRACKS];
    for (u32 i = 0; i < PROBES; i++) {
        WidescreenConeTrack& t = s_tracks[(home + i) % TRACKS];
        if (t.pc == pc && t.object == object && object) {
            t.stamp = now;
            return t;
        }
        if (!t.object || now - t.stamp > LONGEST) {
            oldest = &t;
            break;
        }
        if (t.stamp < oldest->stamp) oldest = &t;
    }
    *oldest = {pc, object, now, false};
    return *oldest;
}

// Counts the result of one evaluation, for its site and in total.
struct Verdict {
    WidescreenConeSiteEntry& site;
    WidescreenConeTrack& object;

    int keep(u64 AspectConeCounts::*count) { return settle(count, true); }
    int reject(u64 AspectConeCounts::*count) { return settle(count, false); }

private:
    int settle(u64 AspectConeCounts::*count, bool kept) {
        g_ws_cones.counts.*count += 1;
        site.counts.*count += 1;
        object.kept = kept;
        return !kept;
    }
};

bool has_room(u32 object) {
    if (!object) return false;
    const u32 type = psx_guest_read_byte(object + u32(s_rules.object_type_offset));
    if (type >= 32) return true;
    for (int i = 0; i < 3; i++) {
        if (!(s_rules.queue_type_masks[i] >> type & 1)) continue;
        const u32 capacity = s_rules.queue_capacities[i], reserve = s_rules.queue_reserve;
        if (!capacity || !s_rules.queue_count_addrs[i]) return true;
        return reserve < capacity && psx_guest_read_half(s_rules.queue_count_addrs[i]) < capacity - reserve;
    }
    return true;
}

int keep_if_room(Verdict verdict, u64 AspectConeCounts::*count) {
    if (verdict.site.queue_guard && !has_room(verdict.object.object)) return verdict.reject(&AspectConeCounts::queue_reject);
    return verdict.keep(count);
}

void note_queues() {
    for (int i = 0; i < 3; i++)
        if (const u32 address = s_rules.queue_count_addrs[i])
            g_ws_cones.queue_highwater[i] = std::max(g_ws_cones.queue_highwater[i], psx_guest_read_half(address));
}

} // namespace

void gpu_ws_set_aspect_cone(const AspectConeSites& given, const AspectConeRules& rules) {
    s_sites.reset(given.sites && given.words ? given.count : 0);
    for (int i = 0; i < s_sites.count; i++) {
        const auto reg = [&](const u32* list) { return u8(list ? list[i] & 31 : 0); };
        s_sites.rows[i] = {physical_address(given.sites[i]),
                           given.words[i],
                           given.cosines ? i32(given.cosines[i]) : 0,
                           reg(given.object_regs),
                           reg(given.x_regs),
                           reg(given.z_regs),
                           reg(given.y_regs),
                           !given.queue_guards || given.queue_guards[i],
                           {}};
    }
    s_rules = rules;
    std::fill_n(s_tracks, TRACKS, WidescreenConeTrack{});
    s_has_tracks = false;
    g_ws_cones = {};
    ws_sites_changed();
}

int psx_ws_aspect_cone_site(CPUState* cpu, u32 pc, u32 word, int vanilla, int* out) {
    const auto* site = std::find_if(s_sites.begin(), s_sites.end(),
                                    [&](const auto& s) { return s.pc == physical_address(pc) && (!word || s.word == word); });
    if (site == s_sites.end()) return 0;
    const auto position = [&](u8 reg) { return i32(i16(cpu->gpr[reg])); };
    if (out)
        *out = psx_ws_aspect_cone_result(pc, vanilla, cpu->gpr[site->object_reg], position(site->x_reg), position(site->z_reg),
                                         position(site->y_reg));
    return 1;
}

int psx_ws_aspect_cone_result(u32 pc, int vanilla, u32 object, i32 x, i32 z, i32 y) {
    WidescreenConeSiteEntry* site = find_site(pc);
    if (!site) return vanilla;
    g_ws_cones.counts.calls++;
    site->counts.calls++;
    const i32 margin = psx_ws_x_margin();
    if (margin <= 0) {
        g_ws_cones.counts.identity_43++;
        site->counts.identity_43++;
        if (s_has_tracks) std::fill_n(s_tracks, TRACKS, WidescreenConeTrack{});
        s_has_tracks = false;
        return vanilla;
    }
    s_has_tracks = true;
    note_queues();
    WidescreenConeTrack& seen = track(site->pc, object);
    Verdict verdict = {*site, seen};
    if (!vanilla) return verdict.keep(&AspectConeCounts::vanilla_keep);

    i32 forward[3];
    for (int i = 0; i < 3; i++) forward[i] = i16(psx_guest_read_half(s_rules.forward_addr + u32(s_rules.forward_offsets[i])));
    const auto contains = [&](i32 pixels) {
        return psx_ws_aspect_cone_contains(x, z, y, forward[0], forward[1], forward[2], site->cosine, pixels) != 0;
    };
    if (contains(std::max(margin - g_ws.cull_guard_pixels, 0))) return verdict.keep(&AspectConeCounts::visible_keep);
    if (contains(margin)) return keep_if_room(verdict, &AspectConeCounts::guard_keep);
    if (seen.kept && contains(margin + s_rules.hysteresis_pixels))
        return keep_if_room(verdict, &AspectConeCounts::hysteresis_keep);
    return verdict.reject(&AspectConeCounts::outside_reject);
}

int psx_ws_aspect_cone_contains(i32 x, i32 z, i32 y, i32 forward_x, i32 forward_z, i32 forward_y, i32 cosine, i32 margin) {
    constexpr double ONE = 4096, HALF_WIDTH = 160;
    if (cosine < 1 || cosine > 1023 || margin < 0) return 0;
    const double fx = forward_x, fz = forward_z, fy = forward_y, across = hypot(fx, fz);
    if (across < 1) return 0;
    const double depth = (fx * x + fz * z + fy * y) / ONE;
    if (depth <= 0) return 0;
    const double c = cosine / 1024., reach = sqrt((1 - c * c) / (c * c)) * depth;
    const double up = (fx * fy * x - across * across * y + fy * fz * z) / (ONE * across);
    const double aside = (fz * x - fx * z) / across;
    return fabs(up) <= reach && (margin + HALF_WIDTH) / HALF_WIDTH * reach >= fabs(aside);
}

int gpu_ws_get_aspect_cone_site_debug(u32 pc, WidescreenConeSiteDebug* out) {
    const WidescreenConeSiteEntry* site = find_site(pc);
    if (!site || !out) return 0;
    *out = {site->pc | 0x80000000, site->counts};
    return 1;
}

void ws_each_cone_site(void (*visit)(u32 address)) {
    for (const auto& site : s_sites) visit(site.pc);
}
