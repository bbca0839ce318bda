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
bool CardSeries::lasts() const { return end && psx_cycle_count - end < SECOND; }
u64 CardSeries::length() const { return psx_cycle_count - begin; }

bool sio_guest_is_saving() {
    constexpr u64 LONGEST_LOOK = 3 * SECOND;  // some games read all the time
    constexpr u64 LONGEST_SAVE = 40 * SECOND; // a whole card, copied frame by frame
    constexpr u64 A_FRAME = SECOND / 40;      // of video, and some more
    const CardSeries &reads = g_sio.card_reads, &writes = g_sio.card_writes;
    if (!writes.lasts()) return reads.lasts() && reads.length() < LONGEST_LOOK;
    if (writes.length() < LONGEST_SAVE) return true;
    // It saves all the time. Then the end of one save has to do, if there is any.
    return writes.length() < LONGEST_SAVE + 10 * SECOND && psx_cycle_count - writes.end < A_FRAME;
}
