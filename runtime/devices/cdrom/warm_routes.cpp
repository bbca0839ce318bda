// Recognizes the loading sequences that the title has registered for the CD-ROM drive.
#include "runtime/devices/cdrom/cdrom_local.h"

#include <cstdio>

namespace {

constexpr int MOST_ROUTES = 16;
constexpr u32 MOST_SEEKS = 64;

struct Route {
    i32 arm_lba;
    i32 lbas[MOST_SEEKS];
    i32 count;
    i32 rate;
};

struct Progress {
    bool armed;         // set if the guest's last seek was to the arm_lba of a route
    i32 armed_lba;      // that arm_lba, or -1
    const Route* route; // route that the guest follows; null if there is none
    i32 next;           // index of the seek that is expected next
    i32 last_lba;
};
constexpr Progress NOWHERE = {false, -1, nullptr, 0, -1};

Route s_routes[MOST_ROUTES];
int s_route_count;
bool s_enabled;
Progress s_progress = NOWHERE;
struct {
    u64 matches, mismatches, sectors, waits, wait_cycles;
} s_stats;

void mismatch() {
    s_stats.mismatches++;
    s_progress = NOWHERE;
}

const Route* find_route(i32 arm_lba, const i32* first) {
    for (int i = 0; i < s_route_count; i++)
        if (s_routes[i].arm_lba == arm_lba && (!first || s_routes[i].lbas[0] == *first)) return &s_routes[i];
    return nullptr;
}

void follow(i32 lba) {
    if (lba == s_progress.last_lba) return;
    const Route& route = *s_progress.route;
    if (s_progress.next == route.count || route.lbas[s_progress.next] != lba) return mismatch();
    s_progress.last_lba = lba;
    s_progress.next++;
}

} // namespace

void cd_warm_init() {
    s_route_count = 0;
    s_enabled = false;
    s_progress = NOWHERE;
    s_stats = {};
}

void cd_warm_reset() { s_progress = NOWHERE; }

void cdrom_register_warm_route(i32 arm_lba, const i32* lbas, u32 count, i32 sectors_per_frame) {
    if (!lbas || count == 0 || count > MOST_SEEKS || arm_lba < 0 || s_route_count == MOST_ROUTES) return;
    Route& route = s_routes[s_route_count++];
    route = {arm_lba, {}, i32(count), std::clamp(sectors_per_frame, 1, 4096)};
    std::copy_n(lbas, count, route.lbas);
    s_enabled = true;
    s_progress = NOWHERE;
}

bool cdrom_warm_route_set_enabled(bool on) {
    s_enabled = on;
    if (!on) s_progress = NOWHERE;
    return on;
}

void cd_warm_seek(i32 lba) {
    if (!s_enabled || !s_route_count) return;
    if (find_route(lba, nullptr)) {
        s_progress = {true, lba, nullptr, 0, lba};
    } else if (s_progress.route) {
        follow(lba);
    } else if (s_progress.armed) {
        const Route* route = find_route(s_progress.armed_lba, &lba);
        if (!route) return mismatch();
        s_progress = {false, -1, route, 1, lba};
        s_stats.matches++;
    }
}

i32 cd_warm_rate() { return s_progress.route ? s_progress.route->rate : 0; }
void cd_warm_count_sector() { s_stats.sectors += s_progress.route != nullptr; }
void cd_warm_count_wait(u32 cycles) {
    if (!s_progress.route) return;
    s_stats.waits++;
    s_stats.wait_cycles += cycles;
}

int cdrom_warm_route_stats_json(char* out, int size) {
    if (!out || size <= 0) return size;
    const Route* shown = s_progress.route ? s_progress.route : s_route_count ? &s_routes[0] : nullptr;
    return snprintf(out, size_t(size),
                    "\"configured\":%d,\"enabled\":%d,\"armed\":%d,\"active\":%d,\"routes\":%d,\"active_route\":%d,"
                    "\"arm_lba\":%d,\"route_entries\":%d,\"rate\":%d,\"next_entry\":%d,\"matches\":%llu,"
                    "\"mismatches\":%llu,\"sectors\":%llu,\"consumer_waits\":%llu,\"consumer_wait_cycles\":%llu",
                    s_route_count != 0, s_enabled, s_progress.armed, s_progress.route != nullptr, s_route_count,
                    s_progress.route ? int(s_progress.route - s_routes) : -1, shown ? shown->arm_lba : -1,
                    shown ? shown->count : 0, shown ? shown->rate : 0, s_progress.next, (unsigned long long)s_stats.matches,
                    (unsigned long long)s_stats.mismatches, (unsigned long long)s_stats.sectors,
                    (unsigned long long)s_stats.waits, (unsigned long long)s_stats.wait_cycles);
}
