// The CD-ROM drive's section of a savestate. Points in time are stored as cycles from now, and positions as minutes, seconds
// and sectors.
#include "common/bytes.h"
#include "runtime/core/cycles.h"
#include "runtime/devices/cdrom/cdrom_local.h"

namespace {

// Sizes of the section. Two older layouts are shorter: the first lacks the ring of sectors, and the second lacks the last byte
// and its mark.
enum : u32 { WITHOUT_RING = 4935, WITHOUT_SEEK_MARK = 23739, WHOLE = 23744 };
constexpr u32 RING_MARK = 0x32464443, SEEK_MARK = 0x33464443; // "CDF2", "CDF3"
constexpr u16 EXTRAS_MARK = 0x5856; // set if the values around it are in use; old files have zeros there
enum Lid : u8 { OPEN = 1, LATCHED = 2, IRQ_PENDING = 4 };

// Values that the section holds in a different form than CdState.
struct Stored {
    i32 irq_cycles, second_cycles;
    i32 deferred_cycles; // cycles until the deferred interrupt, plus 1; 0 if none is scheduled
    bool fifo_unread;
    u8 target[3]; // minute, second, sector
    i32 target_lba;
    i32 read[3];
    CdVolume volume, volume_pending;
    u16 extras_mark;
    u8 lid, unused;
    // Cycles for which a sector was held back. If the lid is open, nothing is read, and these are the cycles until it closes.
    i32 held_or_lid;
};

// Write and read a boolean that takes four bytes.
void word(ByteWriter& out, bool flag) { out.put_u32(flag); }
void word(ByteReader& in, bool& flag) { flag = in.get_u32() != 0; }

template <typename Io, typename Slot> void slot_fields(Io& io, Slot& slot) {
    io.value(slot.data);
    io.value(slot.position);
    io.value(slot.size);
}

template <typename Io, typename Volume> void volume_fields(Io& io, Volume& volume) {
    io.value(volume.left_to_left);
    io.value(volume.left_to_right);
    io.value(volume.right_to_left);
    io.value(volume.right_to_right);
}

template <typename Io, typename State, typename Values> void base_fields(Io& io, State& cd, Values& s) {
    const auto each = [&](auto&... field) { (io.value(field), ...); };
    u32 unused[2] = {}, none = 0;
    each(cd.bank, cd.status, cd.request, cd.irq_enable, cd.irq_flag);
    word(io, cd.irq_raised);
    each(unused, s.irq_cycles, cd.parameters.bytes, cd.parameters.count, cd.answer.bytes, cd.answer_read, cd.answer.count,
         cd.fifo.data, cd.fifo.position);
    word(io, s.fifo_unread);
    each(cd.fifo.size, cd.last.data, cd.last.lba, cd.last.size);

    volume_fields(io, s.volume);
    volume_fields(io, s.volume_pending);
    each(s.extras_mark, s.lid, s.unused, s.held_or_lid);

    each(cd.last.frame, cd.last.mode, cd.last.have_raw, cd.last.raw_mode, cd.last.file, cd.last.channel, cd.last.submode,
         cd.last.coding, s.target, s.target_lba);
    word(io, cd.target_far);
    word(io, cd.read.active);
    each(s.read, cd.mode, cd.read.command, cd.read.delay, cd.filter_file, cd.filter_channel, cd.muted);
    word(io, cd.cdda.playing);
    each(cd.cdda.track, cd.cdda.lba, cd.cdda.delay);
    word(io, cd.cdda.end_pending);
    word(io, cd.xa.end_pending);
    each(cd.cdda.sectors, cd.xa.history, cd.xa.file, cd.xa.channel, cd.xa.coding);
    word(io, cd.xa.active);
    each(cd.divisor, cd.game_divisor, cd.instant_rate, cd.second.command);
    word(io, cd.second.active);
    each(s.second_cycles, none, cd.queued.command, cd.queued.parameters.bytes, cd.queued.parameters.count);
    word(io, cd.queued.valid);
    each(cd.deferred.waiting, cd.deferred.status);
}

template <typename Io, typename State, typename Values> void ring_fields(Io& io, State& cd, Values& s) {
    io.value(cd.ring_read);
    io.value(cd.ring_write);
    io.value(cd.deferred.slot);
    io.value(s.deferred_cycles);
    for (auto& slot : cd.ring) slot_fields(io, slot);
}

// --- Writing ---

i32 cycles_from_now(u64 moment) {
    return moment > psx_cycle_count ? i32(std::min<u64>(moment - psx_cycle_count, 0x7FFFFFFF)) : 0;
}

void split(i32 lba, auto(&time)[3]) {
    const i32 sectors = std::max(lba + LEAD_IN, 0);
    time[0] = std::remove_reference_t<decltype(time[0])>(sectors / SECTORS_PER_SECOND / 60);
    time[1] = sectors / SECTORS_PER_SECOND % 60;
    time[2] = sectors % SECTORS_PER_SECOND;
}

Stored to_stored(const CdState& cd) {
    Stored s{};
    s.irq_cycles = cycles_from_now(cd.irq_due);
    s.second_cycles = cd.second.active ? cycles_from_now(cd.second.due) : 0;
    s.deferred_cycles = cd.deferred.due ? cycles_from_now(cd.deferred.due) + 1 : 0;
    s.fifo_unread = cd.fifo.unread();
    split(cd.target, s.target);
    s.target_lba = cdrom_get_setloc_lba();
    split(cd.read.lba, s.read);
    s.volume = cd.volume;
    s.volume_pending = cd.volume_pending;
    s.extras_mark = EXTRAS_MARK;
    s.lid = u8((cd.lid.open ? OPEN : 0) | (cd.lid.latched ? LATCHED : 0) | (cd.lid.irq_pending ? IRQ_PENDING : 0));
    s.held_or_lid = cd.lid.open ? cycles_from_now(cd.lid.close_due) : cd.read.held;
    return s;
}

u32 write_section(u8* out, u32 capacity) {
    ByteWriter writer(out, capacity);
    const Stored stored = to_stored(g_cd);
    base_fields(writer, g_cd, stored);
    writer.put_u32(RING_MARK);
    ring_fields(writer, g_cd, stored);
    writer.put_u32(SEEK_MARK);
    writer.value(g_cd.target_pending);
    return u32(writer.size());
}

// --- Reading ---

i32 join(const auto(&time)[3]) { return (time[0] * 60 + time[1]) * SECTORS_PER_SECOND + time[2] - LEAD_IN; }
bool is_time(const auto(&time)[3]) {
    constexpr int MOST_MINUTES = 4000; // far past the end of any disc
    return time[0] >= 0 && time[0] < MOST_MINUTES && time[1] >= 0 && time[1] < 60 && time[2] >= 0 &&
           time[2] < SECTORS_PER_SECOND;
}

bool is_within(i64 value, i64 low, i64 high) { return value >= low && value <= high; }
bool is_valid(const CdBytes& bytes) { return is_within(bytes.count, 0, sizeof bytes.bytes); }
bool is_valid(const CdSectorBuffer& slot) {
    return is_within(slot.size, 0, sizeof slot.data) && is_within(slot.position, 0, slot.size);
}

bool is_valid(const CdState& cd, const Stored& s) {
    constexpr i32 MOST_SECTORS = 1 << 24, LONGEST = 1 << 30, LATEST_DEFERRED = 501, MOST_TRACKS = 99;
    for (const CdSectorBuffer& slot : cd.ring)
        if (!is_valid(slot)) return false;
    for (i32 slot : {cd.ring_read, cd.ring_write, cd.deferred.slot})
        if (!is_within(slot, 0, SECTOR_SLOTS - 1)) return false;
    for (i32 cycles : {s.irq_cycles, s.second_cycles, s.held_or_lid})
        if (cycles < 0) return false;
    for (i32 delay : {cd.read.delay, cd.cdda.delay})
        if (!is_within(delay, -LONGEST, LONGEST)) return false;
    for (i32 lba : {cd.last.lba, cd.cdda.lba, s.target_lba})
        if (!is_within(lba, -LEAD_IN, MOST_SECTORS)) return false;
    return cd.bank < 4 && is_valid(cd.parameters) && is_valid(cd.queued.parameters) && is_valid(cd.answer) &&
           is_within(cd.answer_read, 0, cd.answer.count) && is_valid(cd.fifo) &&
           is_within(cd.last.size, 0, sizeof cd.last.data) && is_time(s.target) && is_time(s.read) &&
           is_within(cd.cdda.track, 0, MOST_TRACKS) && is_within(s.deferred_cycles, 0, LATEST_DEFERRED) && cd.divisor >= 0 &&
           cd.game_divisor >= 0 && is_within(cd.instant_rate, 1, 4096);
}

// Sets up the ring for the first layout, which only contains the sector that the guest was reading.
void make_ring(CdState& cd) { cd.ring[0] = cd.fifo; }

bool parse(const u8* data, u32 size, CdState& cd, Stored& stored) {
    if (size != WITHOUT_RING && size != WITHOUT_SEEK_MARK && size != WHOLE) return false;
    ByteReader in(data, size);
    cd = {};
    stored = {};
    base_fields(in, cd, stored);
    if (!is_within(cd.fifo.size, 0, sizeof cd.fifo.data)) cd.fifo.size = 0;
    if (!is_within(cd.fifo.position, 0, cd.fifo.size)) cd.fifo.position = 0;
    if (size == WITHOUT_RING) {
        make_ring(cd);
    } else {
        if (in.get_u32() != RING_MARK) return false;
        ring_fields(in, cd, stored);
    }
    if (size == WHOLE) {
        if (in.get_u32() != SEEK_MARK) return false;
        const u8 pending = in.get_u8();
        if (pending > 1) return false;
        cd.target_pending = pending;
    }
    return in.finished() && is_valid(cd, stored);
}

// Guesses the values that old files lack from the drive's status. If the lid was open with a disc inside, it opens again.
void guess_extras(const CdState& cd, Stored& s) {
    const bool lid_open = cd.status & STATUS_LID_OPEN;
    const bool changing = cd_disc_mounted() && lid_open && cd.status & STATUS_ERROR;
    s.volume = g_cd.volume;
    s.volume_pending = g_cd.volume_pending;
    s.lid = u8((changing ? OPEN : 0) | (lid_open ? LATCHED : 0));
    s.held_or_lid = changing ? LID_CYCLES : 0;
}

void from_stored(CdState& cd, Stored& s) {
    if (s.extras_mark != EXTRAS_MARK) guess_extras(cd, s);
    const auto moment = [](i32 cycles) { return psx_cycle_count + u32(cycles); };
    cd.irq_due = s.irq_cycles ? moment(s.irq_cycles) : 0;
    cd.second.due = cd.second.active ? moment(s.second_cycles) : 0;
    cd.deferred.due = s.deferred_cycles ? moment(s.deferred_cycles - 1) : 0;
    cd.target = join(s.target);
    cd.target_known = s.target_lba == cd.target;
    cd.read.lba = join(s.read);
    cd.volume = s.volume;
    cd.volume_pending = s.volume_pending;
    const bool open = s.lid & OPEN;
    cd.lid = {open, (s.lid & LATCHED) != 0, (s.lid & IRQ_PENDING) != 0, open ? moment(s.held_or_lid) : 0};
    cd.read.held = open ? 0 : std::min(s.held_or_lid, CYCLES_PER_SECTOR);
}

} // namespace

u32 cdrom_snapshot_bytes() { return write_section(nullptr, 0); }
void cdrom_snapshot_write(u8* out) { write_section(out, ~0u); }

bool cdrom_snapshot_validate(const u8* data, u32 size) {
    static CdState scratch;
    Stored stored;
    return parse(data, size, scratch, stored);
}

bool cdrom_snapshot_read(const u8* data, u32 size) {
    static CdState loaded;
    Stored stored;
    if (!parse(data, size, loaded, stored)) return false;
    from_stored(loaded, stored);
    g_cd = loaded;
    cd_warm_reset();
    if (g_cd.read.active && g_cd.read.delay > 0) cd_timing_expect(psx_cycle_count + u32(g_cd.read.delay));
    return true;
}
