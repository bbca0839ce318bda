#include "runtime/menu/disc_tray.h"

#include "runtime/core/cycles.h"
#include "runtime/devices/cdrom/cdrom.h"
#include "runtime/include/plugin_api.h"
#include "runtime/netplay/netplay.h"
#include "runtime/state/rewind.h"
#include "runtime/state/savestate.h"
#include "runtime/state/slot_menu.h"

#include <iterator>

static DiscTrayHook s_hook;
static void* s_hook_context;
static int s_episode_disc; // disc of the last request to psx_disc_tray_auto_poll
static bool s_attempted;
static PsxDiscTrayLogEntry s_log[DISC_TRAY_LOG_ENTRIES];
static u64 s_log_total;

int psx_disc_tray_disc_count() {
    const int count = cdrom_disc_roster_count();
    return count < 2 ? 0 : count;
}
int psx_disc_tray_mounted_disc() { return psx_disc_tray_disc_count() ? cdrom_disc_selected() : 0; }
const char* psx_disc_tray_disc_path(int disc) { return psx_disc_tray_disc_count() ? cdrom_disc_roster_path(disc) : nullptr; }

static const void* s_title_ops;
void psx_menu_set_disc_ops(const void* ops) { s_title_ops = ops; }
const void* psx_menu_disc_ops() { return s_title_ops; }

const char* psx_disc_tray_result_name(int result) {
    static const char* const names[] = {"ok", "no_roster", "out_of_range", "netplay", "open_failed"};
    return result >= 0 && result < int(std::size(names)) ? names[result] : "unknown";
}
const char* psx_disc_tray_origin_name(int origin) {
    static const char* const names[] = {"unknown",    "menu", "hotkey_reinsert", "debug_select", "debug_reinsert",
                                        "debug_menu", "auto"};
    return origin >= 0 && origin < int(std::size(names)) ? names[origin] : "unknown";
}

static int change_disc(int disc, int before, int* discarded) {
    if (!cdrom_disc_select(disc)) return DISC_TRAY_OPEN_FAILED;
    if (disc != before) *discarded = psx_rewind_discard_history();
    psx_savestate_menu_note_slots_changed(); // each disc has its own slots
    if (disc != before && s_hook) s_hook(s_hook_context, disc, cdrom_disc_roster_path(disc), before);
    // Requests may still wait for the memory card. Their slots are those of the other disc.
    if (disc != before) savestate_fail_requests("the disc was changed");
    return DISC_TRAY_OK;
}

static int cycle(int disc, int before, int* discarded) {
    const int count = psx_disc_tray_disc_count();
    if (!count && disc) return DISC_TRAY_NO_ROSTER;
    if (disc < 0 || disc > count) return DISC_TRAY_OUT_OF_RANGE;
    if (psx_netplay_active()) return DISC_TRAY_NETPLAY;
    if (disc) return change_disc(disc, before, discarded);
    debug_force_cd_reinsert();
    return DISC_TRAY_OK;
}

int psx_disc_tray_cycle(int disc, int origin) {
    const int before = psx_disc_tray_mounted_disc();
    int discarded = 0;
    const int result = cycle(disc, before, &discarded);
    s_log[s_log_total % DISC_TRAY_LOG_ENTRIES] = {
        s_log_total, psx_cycle_count, origin, disc, before, psx_disc_tray_mounted_disc(), result, discarded};
    s_log_total++;
    return result;
}

int psx_disc_tray_auto_poll(int disc, bool enabled) {
    if (disc != s_episode_disc) {
        s_episode_disc = disc;
        s_attempted = false;
    }
    const bool is_in = psx_disc_tray_disc_count() && disc == psx_disc_tray_mounted_disc();
    if (disc <= 0 || !enabled || s_attempted || is_in) return DISC_TRAY_NOT_TRIED;
    s_attempted = true;
    return psx_disc_tray_cycle(disc, DISC_TRAY_AUTO);
}

void psx_disc_tray_set_host_hook(DiscTrayHook hook, void* context) {
    s_hook = hook;
    s_hook_context = hook ? context : nullptr;
}

u64 psx_disc_tray_log(const PsxDiscTrayLogEntry** ring) {
    if (ring) *ring = s_log;
    return s_log_total;
}
