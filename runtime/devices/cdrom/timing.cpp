// Records when sectors were read, and when the guest was told. Only records while armed (see cdrom_debug.h).
#include "runtime/core/cycles.h"
#include "runtime/devices/cdrom/cdrom_local.h"

#include <cstdio>

static u64 s_next_due;
// Records of the sector whose interrupt is deferred, and of the sector whose interrupt is flagged. Stored as the record's
// number plus 1, or 0 if there is none.
static u64 s_deferred, s_flagged;
static u64 s_first, s_first_cycle; // record and cycle at which the statistics begin

void cd_timing_expect(u64 due) { s_next_due = due; }

static CdTimingRecord* timing_record(u64 number) { return number ? cdrom_debug_rings().timing.get(number - 1) : nullptr; }

void cd_timing_sector(bool delivered, u8 flags) {
    if (!cdrom_debug_rings().timing.armed()) return;
    if (CdTimingRecord* lost = flags & TIMING_DEFERRED && delivered ? timing_record(s_deferred) : nullptr)
        lost->flags |= TIMING_LOST;
    const u64 number = cdrom_debug_rings().timing.total();
    cdrom_debug_rings().timing.push({number, s_next_due ? s_next_due : psx_cycle_count, psx_cycle_count, 0, 0, g_cd.last.lba,
                                     cd_frame(), u8(delivered ? flags | TIMING_DELIVERED : 0)});
    if (delivered) s_deferred = number + 1;
}

void cd_timing_present() {
    s_flagged = s_deferred;
    s_deferred = 0;
    if (CdTimingRecord* record = timing_record(s_flagged)) {
        record->flagged = psx_cycle_count;
        record->flags |= TIMING_FLAGGED;
    }
}

void cd_timing_raised() {
    if (CdTimingRecord* record = g_cd.irq_flag == CD_DATA_READY ? timing_record(s_flagged) : nullptr) {
        record->raised = psx_cycle_count;
        record->flags |= TIMING_RAISED;
    }
    s_flagged = 0;
}

void cdrom_timing_reset() {
    s_next_due = s_deferred = s_flagged = 0;
    s_first = cdrom_debug_rings().timing.total();
    s_first_cycle = psx_cycle_count;
    g_cd_stats.streams = 0;
    g_cd_stats.starts = g_cd_stats.seeks = g_cd_stats.pauses = g_cd_stats.motor_starts = g_cd_stats.stops = {};
}

namespace {

struct Delay {
    u64 count, sum, longest;
    void add(u64 cycles) { count++, sum += cycles, longest = std::max(longest, cycles); }
    u64 average() const { return count ? sum / count : 0; }
};

struct TimingStats {
    u64 records, delivered, exact, early, late_bins[5], deferred, lost, to_dma, slow, first, last;
    Delay late, flagged, raised;

    void add(const CdTimingRecord& r) {
        records++;
        if (!(r.flags & TIMING_DELIVERED)) return;
        if (!delivered++) first = r.read;
        last = r.read;
        exact += r.read == r.due;
        early += r.read < r.due;
        if (r.read > r.due) {
            late.add(r.read - r.due);
            const u64 by = r.read - r.due;
            late_bins[by <= 64 ? 0 : by <= 1024 ? 1 : by <= 5000 ? 2 : 3]++;
        }
        deferred += (r.flags & TIMING_DEFERRED) != 0;
        lost += (r.flags & TIMING_LOST) != 0;
        to_dma += (r.flags & TIMING_TO_DMA) != 0;
        if (r.flags & TIMING_FLAGGED) flagged.add(r.flagged - r.read);
        if (r.flags & TIMING_RAISED) raised.add(r.raised - r.read);
        slow += r.flags & TIMING_RAISED && r.raised - r.read > u64(CYCLES_PER_SECTOR);
    }
};

// Writes JSON members, separated by commas. They are cut off at the end of the buffer.
struct Members {
    char* out;
    size_t size, length = 0;
    void print(const char* format, auto... values) {
        const size_t at = std::min(length, size - 1);
        length += size_t(snprintf(out + at, size - at, format, values...));
    }
    void name(const char* text) { print(length ? ",\"%s\":" : "\"%s\":", text); }
    void add(const char* text, u64 value) {
        name(text);
        print("%llu", (unsigned long long)value);
    }
    void add(const char* text, const u64 (&values)[5]) {
        name(text);
        for (int i = 0; i < 5; i++) print("%c%llu", i ? ',' : '[', (unsigned long long)values[i]);
        print("%c", ']');
    }
    void add(const char* text, const Delay& delay) {
        char full[40];
        snprintf(full, sizeof full, "%s_avg", text);
        add(full, delay.average());
        snprintf(full, sizeof full, "%s_max", text);
        add(full, delay.longest);
    }
    void add(const char* text, const CdDelayStats& stats) {
        char full[40];
        snprintf(full, sizeof full, "%s_count", text);
        add(full, stats.count);
        snprintf(full, sizeof full, "%s_cycles", text);
        add(full, stats.cycles);
    }
};

} // namespace

int cdrom_timing_stats_json(char* out, int size) {
    if (!out || size <= 0) return size;
    TimingStats t = {};
    const u64 first = std::max(s_first, cdrom_debug_rings().timing.oldest());
    for (u64 i = first; i < cdrom_debug_rings().timing.total(); i++) t.add(*cdrom_debug_rings().timing.get(i));
    const CdStats& cd = g_cd_stats;
    Members members = {out, size_t(size)};
    members.add("stream_starts", cd.streams);
    members.add("records", t.records);
    members.add("dropped", cd.dropped);
    members.add("data_sectors", t.delivered);
    members.add("schedule_exact", t.exact);
    members.add("schedule_early", t.early);
    members.add("schedule_late", t.late.count);
    members.add("late_cycles", t.late);
    members.add("late_bins", t.late_bins);
    members.add("irq_armed", t.flagged.count);
    members.add("arm_delay", t.flagged);
    members.add("intc_exposed", t.raised.count);
    members.add("exposure_delay", t.raised);
    members.add("exposure_over_1x_sector", t.slow);
    members.add("pended", t.deferred);
    members.add("lost", t.lost);
    members.add("dma_refills", t.to_dma);
    members.add("data_span_cycles", t.last - t.first);
    members.add("window_cycles", psx_cycle_count - s_first_cycle);
    members.add("read_start", cd.starts);
    members.add("pause", cd.pauses);
    members.add("seek", cd.seeks);
    members.add("motor", cd.motor_starts);
    members.add("stop", cd.stops);
    members.add("latency_upper_cycles",
                cd.starts.cycles + cd.pauses.cycles + cd.seeks.cycles + cd.motor_starts.cycles + cd.stops.cycles);
    return int(members.length);
}
