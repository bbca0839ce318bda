// Guesses whether the guest is saving. Nothing announces a save. The only signs are that the guest writes to its cards, and
// that it mostly reads them first.
#include "runtime/core/cycles.h"
#include "runtime/devices/sio/sio_local.h"

void CardSeries::extend() {
    if (!is_open()) begin = psx_cycle_count;
    end = psx_cycle_count;
}
bool CardSeries::is_open() const { return end && psx_cycle_count - end < longest_pause; }
u64 CardSeries::length() const { return psx_cycle_count - begin; }

bool sio_guest_is_saving() {
    constexpr u64 SECOND = CYCLES_PER_SECOND;
    // Reading may be the beginning of a save, but only for this long, because some games read all the time.
    constexpr u64 LONGEST_LOOK = 3 * SECOND;
    // Long enough for copying a whole card, one card frame at a time, with 50 video frames per second.
    constexpr u64 LONGEST_SAVE = 45 * SECOND;
    const CardSeries &reads = g_sio.card_reads, &writes = g_sio.card_writes, &at_once = g_sio.card_writes_at_once;
    if (!writes.is_open()) return reads.is_open() && reads.length() < LONGEST_LOOK;
    // A game that writes for longer than LONGEST_SAVE saves again and again. In that case it is enough to wait for the end of a
    // single save, if there is one.
    return writes.length() < LONGEST_SAVE || (at_once.is_open() && at_once.length() < LONGEST_SAVE);
}
