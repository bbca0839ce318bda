// Whether the guest is saving. No device is told: all that shows it is when the guest writes on its cards, and that it mostly
// looks at them first.
#include "runtime/core/cycles.h"
#include "runtime/devices/sio/sio_local.h"
#include "runtime/include/console.h"

static constexpr u64 SECOND = CYCLES_A_SECOND;

void CardSeries::go_on() {
    if (!lasts()) begin = psx_cycle_count;
    end = psx_cycle_count;
}
bool CardSeries::lasts() const { return end && psx_cycle_count - end < pause; }
u64 CardSeries::length() const { return psx_cycle_count - begin; }

bool sio_guest_is_saving() {
    constexpr u64 LONGEST_LOOK = 3 * SECOND;  // some games read all the time
    constexpr u64 LONGEST_SAVE = 45 * SECOND; // a whole card, copied frame by frame, with 50 frames a second
    const CardSeries &reads = g_sio.card_reads, &writes = g_sio.card_writes, &at_once = g_sio.card_writes_at_once;
    if (!writes.lasts()) return reads.lasts() && reads.length() < LONGEST_LOOK;
    if (writes.length() < LONGEST_SAVE) return true;
    // It saves all the time. Then the end of one save has to do, if there is any.
    return at_once.lasts() && at_once.length() < LONGEST_SAVE;
}

bool sio_guest_has_just_written() {
    constexpr u64 LONGEST_PAUSE = 3 * SECOND;
    const u64 latest = g_sio.card_writes.end;
    return latest && psx_cycle_count - latest < LONGEST_PAUSE;
}
