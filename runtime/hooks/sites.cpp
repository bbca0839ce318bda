#include "runtime/hooks/sites.h"

#include "runtime/core/translated_code.h"
#include "runtime/core/traps.h"
#include "runtime/include/console.h"
#include "runtime/interpreter/interpreter.h"

namespace {

enum : u32 { MAX_SITES = 8192, LISTS = 1024 };

struct Site {
    u32 physical;
    SiteHook hook; // null if the entry is free
    void* user;
    u16 next; // index of the next entry in the same list, or 0
};
Site s_sites[MAX_SITES + 1];
u16 s_lists[LISTS]; // index of the first entry for each hash of an address
u32 s_count;

u16& list_of(u32 physical) { return s_lists[physical * 0x9E3779B1u >> 22]; }

// Discards code that is already decoded or looked up, because it was prepared for the previous set of sites.
void forget_code() {
    g_sites_armed = s_count != 0;
    translated_code_forbid_all();
    interpreter_forget_decoded_code();
}

} // namespace

bool g_sites_armed;

void site_add(u32 address, SiteHook hook, void* user) {
    u16 n = 1;
    while (n <= MAX_SITES && s_sites[n].hook) n++;
    if (n > MAX_SITES) psx_fatal_halt("too many hooked guest instructions", HALT_UNSUPPORTED);
    s_sites[n] = {physical_address(address), hook, user, 0};
    u16* last = &list_of(physical_address(address));
    while (*last) last = &s_sites[*last].next;
    *last = n;
    s_count++;
    forget_code();
}

void site_remove(u32 address, SiteHook hook, void* user) {
    for (u16* at = &list_of(physical_address(address)); *at; at = &s_sites[*at].next) {
        Site& site = s_sites[*at];
        if (site.physical != physical_address(address) || site.hook != hook || site.user != user) continue;
        *at = site.next;
        site.hook = nullptr; // `next` stays valid, because this site's hook may be running
        s_count--;
        return forget_code();
    }
}

bool site_is_at(u32 address) {
    if (!s_count) return false;
    for (u16 n = list_of(physical_address(address)); n; n = s_sites[n].next)
        if (s_sites[n].physical == physical_address(address)) return true;
    return false;
}

bool sites_in_range(u32 start, u32 size) {
    if (!s_count) return false;
    for (u32 offset = 0; offset < size; offset += 4)
        if (site_is_at(start + offset)) return true;
    return false;
}

void sites_run(CPUState* cpu, SiteStep& step) {
    u32 p = physical_address(step.address);
    for (u16 n = list_of(p); n && !step.done; n = s_sites[n].next) {
        const Site& site = s_sites[n];
        if (site.physical == p && site.hook) site.hook(cpu, step, site.user);
    }
}
