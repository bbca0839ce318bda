#include "runtime/hooks/draw_distance.h"

#include "common/log.h"
#include "runtime/hooks/sites.h"

#include <algorithm>

enum : i32 { MAX_SITES = 256 };
static DrawDistanceSite s_sites[MAX_SITES];
static i32 s_count;
static bool s_wanted;

static void clamp(CPUState* ctx, SiteStep& step, void* user) {
    const DrawDistanceSite& site = *(const DrawDistanceSite*)user;
    u32& value = ctx->gpr[site.reg];
    if (step.instruction == site.instruction) value = (u32)std::min((i32)value, site.limit);
}

// Adds or removes the sites. They are only registered while the clamp is on, so it costs nothing while it is off.
static void arm(bool on) {
    for (i32 i = 0; i < s_count; i++) (on ? site_add : site_remove)(s_sites[i].address, clamp, &s_sites[i]);
}

int psx_draw_distance_set_clamp_sites(const DrawDistanceSite* sites, i32 count) {
    if (s_wanted) arm(false);
    if (count > MAX_SITES) log_warn("[[draw_distance.clamp]] lists %d sites; keeping the first %d", count, MAX_SITES);
    s_count = sites ? std::clamp<i32>(count, 0, MAX_SITES) : 0;
    std::copy_n(sites, s_count, s_sites);
    for (i32 i = 0; i < s_count; i++) s_sites[i].reg &= 31;
    if (s_wanted) arm(true);
    return s_count;
}

bool psx_draw_distance_enable_clamp(bool on) {
    if (on != s_wanted) arm(on);
    s_wanted = on;
    return s_count > 0;
}
int psx_mod_draw_distance_clamp_enabled() { return s_wanted; }
