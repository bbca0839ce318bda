// Finds out whether the game is loading. Sectors that are read within half a second of each other belong to the same burst.
#include "platform/clock.h"
#include "runtime/devices/cdrom/cdrom_local.h"

enum : u32 { BURSTS = 128, BURST_PAUSE = 30 };
static CdReadBurst s_bursts[BURSTS];
static u32 s_burst_count;

static bool burst_goes_on() {
    return s_burst_count && s_bursts[(s_burst_count - 1) % BURSTS].last_frame + BURST_PAUSE >= cd_frame();
}

void cd_note_burst() {
    const u64 now = monotonic_ns() / 1000000;
    if (!burst_goes_on()) s_bursts[s_burst_count++ % BURSTS] = {cd_frame(), 0, now, 0, 0, 0, 0};
    CdReadBurst& burst = s_bursts[(s_burst_count - 1) % BURSTS];
    burst.last_frame = cd_frame();
    burst.last_ms = now;
    burst.sectors++;
    const i32 warm = cd_warm_rate();
    burst.rate = u32(warm ? warm : g_cd.instant_rate);
    burst.divisor = u32(warm ? 0 : g_cd.divisor);
}

bool cdrom_load_in_progress() { return !g_cd.xa.active && (g_cd.read.active || burst_goes_on()); }

void cd_bursts_init() { s_burst_count = 0; }

u32 cdrom_get_burst_total() { return s_burst_count; }
int cdrom_get_bursts(CdReadBurst* out, int count) {
    count = std::clamp(count, 0, int(std::min<u32>(s_burst_count, BURSTS)));
    for (int i = 0; i < count; i++) out[i] = s_bursts[(s_burst_count - 1 - u32(i)) % BURSTS];
    return count;
}
