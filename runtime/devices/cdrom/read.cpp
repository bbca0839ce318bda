// Moves sectors from the disc to the guest.
//
// Sectors arrive in a ring of eight. A data-ready interrupt tells the guest about a sector, unless a running DMA transfer gets
// it directly. When the guest asks for data, the announced sector moves into the FIFO, from which the guest or DMA reads it.
#include "runtime/core/cycles.h"
#include "runtime/devices/cdrom/cdrom_local.h"
#include "runtime/devices/dma/dma.h"
#include "runtime/devices/spu/spu.h"
#include "runtime/diagnostics/event_ring.h"

#include <cstring>

namespace {

enum : i32 { SHORTEST_DELAY = 500, MOST_INSTANT = 4096 };

i32 sector_period() { return g_cd.mode & MODE_DOUBLE_SPEED ? CYCLES_PER_SECTOR / 2 : CYCLES_PER_SECTOR; }

i32 cycles_at_rate(i32 sectors_a_frame) { return std::max(CYCLES_PER_FRAME / sectors_a_frame, i32(SHORTEST_DELAY)); }

// Returns the cycles until the next sector. `cycles` is how long that would take at the console's speed. Sound always comes at
// that speed.
i32 until_sector(i32 cycles) {
    if (g_cd.xa.active || g_cd.mode & (MODE_XA | MODE_FILTER)) return cycles;
    if (const i32 rate = cd_warm_rate()) return cycles_at_rate(rate);
    return cd_at_speed(cycles);
}

// Returns the cycles that the drive still has to wait for a guest that hasn't taken the last sector yet.
//
// Only a drive that is faster than the console's waits. It doesn't wait longer than the console's drive would have needed for
// the next sector. In the title's loading sequences, it waits for as long as necessary.
u32 cycles_held_back() {
    const bool guest_is_busy = g_cd.deferred.waiting || (g_cd.irq_flag && !dma_cdrom_transfer_active());
    if (!guest_is_busy) return 0;
    if (cd_warm_rate()) return NEVER;
    if (g_cd.divisor == 1 || cdrom_fmv_stream_pending()) return 0;
    return u32(std::max(sector_period() - g_cd.read.held, 0));
}

// --- One sector ---

bool s_unreadable;

struct Sector {
    u8 bytes[2352]; // as on the disc
    bool raw;       // false if everything around the user data was generated
    bool has_subheader() const { return bytes[15] == 2; }
    const u8* user_data() const { return bytes + (bytes[15] == 1 ? 16 : 24); }
};

bool try_to_fetch(i32 lba, Sector& sector) {
    sector.raw = cd_disc_read_raw(lba, sector.bytes);
    if (sector.raw) return true;
    if (cd_disc_should_retry()) return false;
    memset(sector.bytes, 0, sizeof sector.bytes);
    const CdTime time = cd_disc_time(lba);
    const u8 header[4] = {time.minute, time.second, time.sector, 2};
    memcpy(sector.bytes + 12, header, sizeof header);
    if (cd_disc_read_user(lba, sector.bytes + 24)) return true;
    memset(sector.bytes + 24, 0, 2048);
    return false;
}

// Sectors outside the disc read as zeros: reading ahead at the end of the last file soon runs past the end of the disc.
bool fetch(i32 lba, Sector& sector) {
    const bool is_there = cd_disc_retry([&] { return try_to_fetch(lba, sector) || !cd_disc_has(lba); });
    s_unreadable |= !is_there;
    return is_there;
}

// Stops reading and reports an error. Until the guest has acknowledged earlier interrupts, this does nothing, and the drive
// tries again.
void give_up() {
    enum { SEEK_FAILED = 0x04 };
    if (g_cd.irq_flag || g_cd.deferred.waiting) return;
    cd_stop();
    g_cd.status &= ~STATUS_READING;
    cd_interrupt(CD_FAILED, {u8(g_cd.status | STATUS_ERROR | STATUS_SEEK_ERROR), SEEK_FAILED});
}

void note_last_sector(i32 lba, const Sector& sector) {
    CdLastSector& last = g_cd.last;
    last.lba = lba;
    last.frame = cd_frame();
    last.mode = g_cd.mode;
    last.have_raw = sector.raw;
    last.raw_mode = sector.bytes[15];
    u8 subheader[4] = {};
    if (sector.has_subheader()) memcpy(subheader, sector.bytes + 16, sizeof subheader);
    last.file = subheader[0];
    last.channel = subheader[1];
    last.submode = subheader[2];
    last.coding = subheader[3];
}

void store(CdSectorBuffer& slot, const Sector& sector) {
    slot = {};
    if (g_cd.mode & MODE_WHOLE_SECTOR) {
        slot.size = sector.raw ? 2340 : 2060;
        memcpy(slot.data, sector.bytes + 12, size_t(slot.size));
    } else {
        slot.size = 2048;
        memcpy(slot.data, sector.user_data(), 2048);
    }
}

void deliver(const Sector& sector) {
    const i32 slot = (g_cd.ring_write + 1) % SECTOR_SLOTS;
    if (g_cd.ring[slot].unread()) g_cd_stats.dropped++;
    store(g_cd.ring[slot], sector);
    g_cd.ring_write = slot;
    cd_note_burst();
    cd_warm_count_sector();
}

// Passes on the sector that was just read. Returns whether the guest gets it. The guest doesn't get sound that the drive plays.
// If the filter is on, it doesn't get sound of other streams either. The last sector of a sound also ends the sound.
bool pass_on(const Sector& sector) {
    enum { AUDIO = 1 << 2, REAL_TIME = 1 << 6, END_OF_FILE = 1 << 7 };
    note_last_sector(g_cd.read.lba++, sector);

    const CdLastSector& last = g_cd.last;
    const auto is = [&](int submode) { return (last.submode & submode) == submode; };
    const bool filter = g_cd.mode & MODE_FILTER;
    const bool match = last.file == g_cd.filter_file && last.channel == g_cd.filter_channel;
    const bool for_speakers = sector.raw && cd_xa_take(sector.bytes);
    const bool delivered = !for_speakers && !(filter && is(AUDIO | REAL_TIME));
    if (is(AUDIO | END_OF_FILE) && (match || !filter)) {
        g_cd.xa.end_pending = true;
        if (g_cd.mode & MODE_AUTO_PAUSE) cd_read_stop();
    }
    if (delivered) deliver(sector);
    const u8* data = delivered ? g_cd.ring[g_cd.ring_write].data : sector.user_data();
    g_cd.last.size = delivered ? g_cd.ring[g_cd.ring_write].size : 2048;
    memcpy(g_cd.last.data, data, size_t(g_cd.last.size));
    cd_trace_sector(delivered, for_speakers, data);
    return delivered;
}

void defer_interrupt() {
    if (g_cd.deferred.waiting) {
        g_cd_stats.lost++;
        cd_trace('P', u32(g_cd.last.lba), 0);
    }
    g_cd_stats.deferred++;
    g_cd.deferred.waiting = true;
    g_cd.deferred.status = g_cd.status;
    g_cd.deferred.slot = g_cd.ring_write;
}

void sector_is_due() {
    static Sector sector;
    const bool is_there = fetch(g_cd.read.lba, sector);
    if (!g_cd.read.active) return; // the player has changed the disc meanwhile
    if (!is_there) return give_up();
    const bool to_dma = g_cd.irq_flag && dma_cdrom_transfer_active();
    const bool delivered = pass_on(sector);
    cd_timing_sector(delivered, to_dma ? TIMING_TO_DMA : g_cd.irq_flag ? TIMING_DEFERRED : 0);
    if (!delivered) return;
    if (to_dma) {
        g_cd.ring_read = g_cd.ring_write;
        cd_fifo_load();
    } else if (g_cd.irq_flag) {
        defer_interrupt();
    } else if (!g_cd.xa.end_pending) { // if the sound has just ended, that is reported instead of the sector
        if (g_cd.fifo.unread()) cd_trace('U', u32(g_cd.fifo.position), u32(g_cd.fifo.size));
        cd_present_sector(g_cd.status, g_cd.ring_write);
    }
}

} // namespace

bool cdrom_found_damage() { return s_unreadable; }

i32 cd_at_speed(i32 cycles) {
    if (g_cd.divisor == 1) return cycles;
    if (g_cd.divisor == 0) return cycles_at_rate(g_cd.instant_rate);
    return std::max(cycles / g_cd.divisor, i32(SHORTEST_DELAY));
}

// --- The stream ---

void cd_read_drop_sectors() {
    g_cd.fifo = {};
    g_cd.request &= ~REQUEST_DATA;
    for (CdSectorBuffer& slot : g_cd.ring) slot.size = slot.position = 0;
    g_cd.ring_read = g_cd.ring_write = 0;
}

void cd_read_start(u8 command) {
    cd_play_stop();
    g_cd.status &= ~STATUS_PLAYING;
    cd_read_drop_sectors();
    g_cd.deferred = {};
    if (g_cd.mode & MODE_XA) {
        cd_xa_reset();
        spu_cd_audio_reset();
    }
    if (g_cd.target_pending) g_cd.read.lba = g_cd.target;
    g_cd.target_pending = false;
    g_cd.read.active = true;
    g_cd.read.command = command;
    g_cd.read.delay = until_sector(2 * sector_period());
    g_cd.read.held = 0;
    g_cd.status |= STATUS_MOTOR | STATUS_READING;
    g_cd_stats.streams++;
    g_cd_stats.starts.add(u32(g_cd.read.delay));
    cd_timing_expect(psx_cycle_count + u32(g_cd.read.delay));
    event_ring_record_aux(EVENT_ENQ, EVENT_CD_READ, u32(g_cd.read.delay));
    cd_log_read_start();
}

void cd_read_stop() {
    g_cd.read.active = false;
    g_cd.read.command = 0;
    g_cd.read.delay = 0;
    g_cd.deferred = {};
}

void cd_read_advance(u32 cycles) {
    if (!g_cd.read.active) return;
    if (const u32 held = std::min(cycles_held_back(), cycles)) {
        g_cd.read.held = std::min(g_cd.read.held + i32(held), CYCLES_PER_SECTOR);
        g_cd_stats.waits++;
        g_cd_stats.wait_cycles += held;
        cd_warm_count_wait(held);
        cycles -= held;
        if (!cycles) return;
    }
    g_cd.read.delay -= i32(cycles);
    if (g_cd.read.delay > 0) return;
    sector_is_due();
    g_cd.read.held = 0;
    if (!g_cd.read.active) return;
    const i32 next = until_sector(sector_period());
    g_cd.read.delay += next;
    // After a long step of time, the drive continues at its normal pace instead of catching up.
    if (g_cd.read.delay <= 0) g_cd.read.delay = next;
    cd_timing_expect(psx_cycle_count + u32(g_cd.read.delay));
}

u32 cd_read_cycles_to_event() {
    if (!g_cd.read.active) return NEVER;
    const u32 held = cycles_held_back();
    return held == NEVER ? NEVER : held + u32(std::max(g_cd.read.delay, 0));
}

// --- To the guest ---

void cd_fifo_load() {
    CdSectorBuffer& slot = g_cd.ring[g_cd.ring_read];
    if (!(g_cd.request & REQUEST_DATA) || g_cd.fifo.unread() || !slot.unread()) return;
    g_cd.fifo = slot;
    g_cd.fifo.position = 0;
    slot.position = slot.size;
}

// Empties the FIFO. Some software does this before each sector, although the drive has just filled the FIFO because data was
// still requested. So if nothing of a sector has been read yet, the sector can be requested again.
void cd_fifo_empty() {
    if (g_cd.fifo.unread() && g_cd.fifo.position == 0) g_cd.ring[g_cd.ring_read].position = 0;
    g_cd.fifo.size = g_cd.fifo.position = 0;
}

bool cd_fifo_ready() {
    if (!(g_cd.request & REQUEST_DATA)) return false;
    if (!g_cd.fifo.unread() && g_cd.ring_read != g_cd.ring_write) g_cd_stats.starved++;
    return g_cd.fifo.unread();
}

void cd_present_sector(u8 status, i32 slot) {
    g_cd.ring_read = slot;
    cd_fifo_load();
    cd_interrupt(CD_DATA_READY, {status});
    g_cd_stats.presented++;
    cd_timing_present();
}

u32 cdrom_dma_run() {
    if (dma_cdrom_transfer_active()) cd_fifo_load();
    return cd_fifo_ready() ? u32(g_cd.fifo.size - g_cd.fifo.position) / 4 : 0;
}

u32 cdrom_dma_read() {
    if (!(g_cd.request & REQUEST_DATA) || g_cd.fifo.position + 4 > g_cd.fifo.size) return 0;
    u32 word;
    memcpy(&word, g_cd.fifo.data + g_cd.fifo.position, 4);
    g_cd.fifo.position += 4;
    cd_trace_dma_word(word);
    return word;
}

u32 cdrom_dma_sector_word_count() {
    if (g_cd.fifo.size) return u32(g_cd.fifo.size + 3) / 4;
    return g_cd.mode & MODE_WHOLE_SECTOR ? 585 : 512;
}

// --- Speed and state for others ---

void cdrom_set_speed(int divisor) { g_cd.divisor = std::max(divisor, 0); }
void cdrom_set_game_speed(int divisor) { g_cd.game_divisor = std::max(divisor, 0); }
void cdrom_notify_game_started() { g_cd.divisor = g_cd.game_divisor; }
void cdrom_set_instant_rate(int rate) { g_cd.instant_rate = std::clamp(rate, 1, int(MOST_INSTANT)); }
int cdrom_get_instant_rate() { return g_cd.instant_rate; }

bool cdrom_xa_stream_active() { return g_cd.xa.active; }
bool cdrom_data_read_active() { return g_cd.read.active && !g_cd.xa.active; }
bool cdrom_fmv_stream_pending() {
    return g_cd.xa.active || (g_cd.read.active && g_cd.mode & (MODE_XA | MODE_FILTER | MODE_WHOLE_SECTOR));
}
i32 cdrom_get_setloc_lba() { return g_cd.target_known ? g_cd.target : -1; }
i32 cdrom_get_delivered_lba() { return g_cd.last.lba; }
