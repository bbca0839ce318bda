#include "runtime/mods/immediates.h"

#include "common/log.h"
#include "config/game_config.h"
#include "runtime/hooks/sites.h"
#include "runtime/include/console.h"
#include "runtime/mods/mod_runtime_local.h"

#include <algorithm>
#include <tuple>

namespace {

struct Site {
    u32 address; // physical address
    u32 expected;
    u32 group, count;
    u16 values[15];
};

enum : u32 { SITES = 4096 };
Site s_imm_sites[SITES]; // sorted by address, then by expected instruction
u32 s_imm_site_count;
u8 s_selector[IMMEDIATE_GROUPS];
bool s_activating;

} // namespace

// --- The title's sites ---

int psx_mod_immediate_set_sites(const PSXTovelV4::ModImmediateSite* sites, int count) {
    psx_mod_immediate_reset();
    count = sites ? std::max(count, 0) : 0;
    if (count > int(SITES)) {
        log_error("[[mod_immediate.sites]] lists %d sites; keeping the first %d", count, int(SITES));
        count = SITES;
    }
    s_imm_site_count = 0;
    for (const PSXTovelV4::ModImmediateSite* from = sites; from != sites + count; from++) {
        Site site = {physical_address(from->address), from->expected, from->group, u32(from->values.size()), {}};
        if (site.group >= IMMEDIATE_GROUPS || site.count < 1 || site.count > std::size(site.values)) continue;
        std::ranges::copy(from->values, site.values);
        s_imm_sites[s_imm_site_count++] = site;
    }
    std::sort(s_imm_sites, s_imm_sites + s_imm_site_count,
              [](const Site& a, const Site& b) { return std::tie(a.address, a.expected) < std::tie(b.address, b.expected); });
    return int(s_imm_site_count);
}

int psx_mod_immediate_site_count() { return int(s_imm_site_count); }

u32 psx_mod_immediate_patch(u32 address, u32 word) {
    const Site* end = s_imm_sites + s_imm_site_count;
    const Site* site = std::lower_bound<const Site*>(s_imm_sites, end, physical_address(address),
                                                     [](const Site& s, u32 wanted) { return s.address < wanted; });
    while (site != end && site->address == physical_address(address) && site->expected != word) site++;
    if (site == end || site->address != physical_address(address)) return word;
    const u32 selector = s_selector[site->group];
    return selector && selector <= site->count ? (word & 0xFFFF0000) | site->values[selector - 1] : word;
}

// --- The choice ---

static void change_instruction(CPUState*, SiteStep& step, void*) {
    step.instruction = psx_mod_immediate_patch(step.address, step.instruction);
}

// Calls `change` for each instruction whose group has a selected value; all other code is unaffected.
static void for_each_chosen(void (*change)(u32, SiteHook, void*)) {
    u32 done = ~0u;
    for (const Site* site = s_imm_sites; site != s_imm_sites + s_imm_site_count; site++) {
        if (!s_selector[site->group] || site->address == done) continue;
        done = site->address;
        change(done, change_instruction, nullptr);
    }
}

void psx_mod_immediate_reset() {
    for_each_chosen(site_remove);
    std::ranges::fill(s_selector, 0);
    s_activating = false;
}

void psx_mod_immediate_begin_activation() { s_activating = true; }

void psx_mod_immediate_end_activation() {
    if (s_activating) for_each_chosen(site_add);
    s_activating = false;
}

int psx_mod_set_immediate_selector(u32 group, u32 selector) {
    if (!s_activating || group >= IMMEDIATE_GROUPS || selector > std::size(Site().values)) return 0;
    if (selector && PSXTovelV4::mods().own_view) return 0; // the game would diverge from the others'
    s_selector[group] = u8(selector);
    return s_imm_site_count > 0;
}

u32 psx_mod_immediate_select(u32 group) { return psx_mod_immediate_selector(group); }
u32 psx_mod_immediate_selector(u32 group) { return group < IMMEDIATE_GROUPS ? s_selector[group] : 0; }
