// Shortens the CD-ROM drive's delays after a savestate was loaded, because the state may have been saved in the middle of a
// long seek.
#include "common/log.h"
#include "platform/environment.h"
#include "runtime/core/cycles.h"
#include "runtime/devices/cdrom/cdrom_local.h"

enum : i32 { LONGEST_DELAY = 4096, BOOST_VBLANKS = 180 };
static int s_boost_vblanks;

// Returns whether the drive is seeking data, so that the next sector takes longer than the usual time between two sectors.
// Shorter delays are left alone, because movies and music are streams, too.
static bool seeks_data() {
    return cdrom_data_read_active() &&
           g_cd.read.delay > (g_cd.mode & MODE_DOUBLE_SPEED ? CYCLES_PER_SECTOR / 2 : CYCLES_PER_SECTOR);
}

static void shorten_delays(bool log) {
    const u64 latest = psx_cycle_count + LONGEST_DELAY;
    if (g_cd.second.active && g_cd.second.due > latest) {
        if (log)
            log_plain_error("cdrom: savestate clamped pending cmd=0x%02X delay %lld -> %d", g_cd.second.command,
                            (long long)(g_cd.second.due - psx_cycle_count), LONGEST_DELAY);
        g_cd.second.due = latest;
    }
    if (seeks_data()) {
        if (log) log_plain_error("cdrom: savestate clamped read_delay %d -> %d", g_cd.read.delay, LONGEST_DELAY);
        g_cd.read.delay = LONGEST_DELAY;
        cd_timing_expect(latest);
    }
    g_cd.irq_due = std::min(g_cd.irq_due, latest);
}

void cdrom_accelerate_after_savestate() {
    const bool log = env_is_1("PSX_POST_LOAD_PROBE");
    s_boost_vblanks = BOOST_VBLANKS;
    shorten_delays(log);
    if (log) log_plain_error("cdrom: savestate boost armed for %d vblanks (delay cap %d)", BOOST_VBLANKS, LONGEST_DELAY);
}

void cdrom_savestate_boost_vblank() {
    if (!s_boost_vblanks) return;
    shorten_delays(false);
    s_boost_vblanks--;
}

bool cdrom_savestate_cd_wait_active() {
    return s_boost_vblanks && ((g_cd.second.active && g_cd.second.due > psx_cycle_count) || cdrom_data_read_active());
}
int cdrom_savestate_boost_vblanks_remaining() { return s_boost_vblanks; }
