// Records what the CD-ROM drive does, for reports and debuggers.
#include "common/log.h"
#include "common/text.h"
#include "platform/environment.h"
#include "runtime/core/cycles.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/events.h"
#include "runtime/devices/cdrom/cdrom_local.h"
#include "runtime/memory/memory.h"
#include "runtime/netplay/session.h"

#include <cstdlib>
#include <cstring>
#include <string>

CdStats g_cd_stats;

static CdromDebugRings s_rings;

CdromDebugRings& cdrom_debug_rings() { return s_rings; }

bool cdrom_debug_arm(bool on) {
    if (on)
        return s_rings.trace.arm(65536) && s_rings.commands.arm(8192) && s_rings.sectors.arm(8192) && s_rings.timing.arm(4096);
    s_rings.trace.disarm();
    s_rings.commands.disarm();
    s_rings.sectors.disarm();
    s_rings.timing.disarm();
    return true;
}

u32 cd_frame() { return u32(interrupts_vblank_count()); }

u64 cdrom_get_dataready_fires() { return g_cd_stats.presented; }

// --- State ---

static u32 cycles_until(u64 due) { return due > psx_cycle_count ? u32(due - psx_cycle_count) : 0; }

static void split(i32 lba, u8 (&msf)[3]) {
    const i32 sectors = std::max(lba + LEAD_IN, 0);
    msf[0] = u8(sectors / SECTORS_PER_SECOND / 60);
    msf[1] = u8(sectors / SECTORS_PER_SECOND % 60);
    msf[2] = u8(sectors % SECTORS_PER_SECOND);
}

CdromDebugState cdrom_debug_snapshot() {
    const CdState& cd = g_cd;
    CdromDebugState s = {};
    s.sequence = s_rings.trace.total();
    s.has_disc = cdrom_has_disc();
    s.bank = cd.bank;
    s.status = cd.status;
    s.request = cd.request;
    s.irq_enable = cd.irq_enable;
    s.irq_flag = cd.irq_flag;
    s.mode = cd.mode;
    s.parameter_count = cd.parameters.count;
    s.response_read = cd.answer_read;
    s.response_count = cd.answer.count;
    s.sector_available = cd.fifo.unread();
    s.sector_position = cd.fifo.position;
    s.sector_size = cd.fifo.size;
    s.reading = cd.read.active;
    split(cd.read.lba, s.read_msf);
    split(cd.target, s.seek_msf);
    s.read_command = cd.read.command;
    s.read_delay = cd.read.delay;
    s.irq_delay = cycles_until(cd.irq_due);
    s.filter_file = cd.filter_file;
    s.filter_channel = cd.filter_channel;
    s.muted = cd.muted;
    s.pending_command = cd.second.command;
    s.pending = cd.second.active;
    s.pending_delay = cd.second.active ? cycles_until(cd.second.due) : 0;
    s.queued_command = cd.queued.command;
    s.queued = cd.queued.valid;
    s.queued_parameters = cd.queued.parameters.count;
    s.divisor = cd.divisor;
    s.int1_pended = g_cd_stats.deferred;
    s.int1_lost = g_cd_stats.lost;
    s.int1_pending_now = cd.deferred.waiting;
    s.ring_starved = g_cd_stats.starved;
    s.ring_dropped = g_cd_stats.dropped;
    s.consumer_waits = g_cd_stats.waits;
    s.consumer_wait_cycles = g_cd_stats.wait_cycles;
    s.last_lba = cd.last.lba;
    s.last_size = cd.last.size;
    s.last_frame = cd.last.frame;
    s.last_mode = cd.last.mode;
    s.last_have_raw = cd.last.have_raw;
    s.i_stat = i_stat;
    return s;
}

int cdrom_debug_copy_last_sector(int offset, int length, u8* out) {
    if (offset < 0 || offset >= g_cd.last.size || length <= 0) return 0;
    length = std::min(length, g_cd.last.size - offset);
    memcpy(out, g_cd.last.data + offset, size_t(length));
    return length;
}

// --- Events ---

// Returns whether the guest is only polling the drive: it has made the same access just before, with the same result, and nothing
// has happened since. Such accesses would soon replace everything that led to them.
static bool is_poll(char kind, u32 value, u32 detail) {
    enum : u64 { LONGEST_LOOP = 4 }; // accesses
    Ring<CdTraceEntry>& ring = s_rings.trace;
    const auto is_access = [](char k) { return k == 'R' || k == 'W'; };
    const u64 end = ring.total();
    for (u64 ago = 1; is_access(kind) && ago <= LONGEST_LOOP; ago++) {
        const CdTraceEntry* e = ring.get(end - ago);
        if (!e || !is_access(e->kind)) return false;
        if (e->kind == kind && e->value == value && e->detail == detail && e->state.parameter_count == g_cd.parameters.count &&
            e->state.response_read == g_cd.answer_read && e->state.sector_position == g_cd.fifo.position)
            return true;
    }
    return false;
}

void cd_trace(char kind, u32 value, u32 detail) {
    if (!s_rings.trace.armed() || is_poll(kind, value, detail)) return;
    s_rings.trace.push({s_rings.trace.total(), kind, value, detail, cd_frame(), g_guest_place.function, g_debug_last_store_pc,
                        i_stat, cdrom_debug_snapshot()});
}

void cd_trace_command(char kind, u8 command, const CdBytes& parameters) {
    if (!s_rings.commands.armed()) return;
    CdCommandEntry entry = {};
    entry.sequence = s_rings.commands.total();
    entry.cycle = psx_cycle_count;
    entry.frame = cd_frame();
    entry.function = g_guest_place.function;
    entry.store_pc = g_debug_last_store_pc;
    entry.i_stat = i_stat;
    entry.kind = kind;
    entry.command = command;
    entry.parameter_count = u8(parameters.count);
    memcpy(entry.parameters, parameters.bytes, sizeof entry.parameters);
    entry.response_count = u8(g_cd.answer.count);
    memcpy(entry.response, g_cd.answer.bytes, sizeof entry.response);
    entry.state = cdrom_debug_snapshot();
    s_rings.commands.push(entry);
}

void cd_trace_sector(bool delivered, bool for_speakers, const u8* data) {
    const CdLastSector& last = g_cd.last;
    cd_trace('S', u32(last.lba), u32(last.size));
    if (!delivered) cd_trace('s', u32(last.file << 8 | last.channel), u32(last.submode << 8 | last.coding));
    if (!s_rings.sectors.armed()) return;
    CdSectorEntry entry = {s_rings.sectors.total(),
                           last.lba,
                           last.size,
                           last.frame,
                           last.mode,
                           last.have_raw,
                           last.raw_mode,
                           last.file,
                           last.channel,
                           last.submode,
                           last.coding,
                           delivered,
                           for_speakers,
                           {}};
    memcpy(entry.data, data, sizeof entry.data);
    s_rings.sectors.push(entry);
}

static bool s_trace_dma_words, s_log_read_starts;

void cd_trace_dma_word(u32 word) {
    if (s_trace_dma_words) cd_trace('D', word, u32(g_cd.fifo.position));
}

static std::string hex_of(const CdBytes& bytes) { return bytes.count ? hex_text({bytes.bytes, size_t(bytes.count)}) : "-"; }

void cd_log_command(const char* step, u8 command, const CdBytes& parameters) {
    if (!psx_netplay_cd_bisect_active()) return;
    const CdState& cd = g_cd;
    u8 target[3], at[3];
    split(cd.target, target);
    split(cd.read.lba, at);
    log_info("rb cd-cmd %s sim=%u cyc=%llu csv=%u cmd=%02x n=%d params=%s stat=%02x rn=%d resp=%s irq_f=%02x "
             "mode=%02x reading=%d pend=%d/%d pend_cmd=%02x seek=%02d:%02d:%02d lba=%d rMSF=%02d:%02d:%02d "
             "tracks=%d td_lba=%d resim=%d",
             step, psx_netplay_sim_tick(), (unsigned long long)psx_cycle_count, interrupts_get_cycles_since_vblank(), command,
             int(parameters.count), hex_of(parameters).c_str(), cd.status, int(cd.answer.count), hex_of(cd.answer).c_str(),
             cd.irq_flag, cd.mode, cd.read.active, cd.second.active, cd.queued.valid, cd.second.command, target[0], target[1],
             target[2], cdrom_get_setloc_lba(), at[0], at[1], at[2], cd_track_count(), cd_track_count() ? cd_track_start(1) : 0,
             psx_netplay_is_resimulating());
}

void cd_log_read_start() {
    if (!s_log_read_starts) return;
    u8 target[3];
    split(g_cd.target, target);
    log_info("rb cd-bisect ReadN-arm cyc=%llu csv=%u rd0=%d mode=%02x div=%d cmd=%02x lba=%d seek=%02d:%02d:%02d "
             "irq_f=%02x present_d=%d",
             (unsigned long long)psx_cycle_count, interrupts_get_cycles_since_vblank(), g_cd.read.delay, g_cd.mode,
             g_cd.divisor, g_cd.read.command, cdrom_get_setloc_lba(), target[0], target[1], target[2], g_cd.irq_flag,
             i32(cycles_until(g_cd.irq_due)));
}

void cd_debug_init() {
    g_cd_stats = {};
    s_trace_dma_words = env_on("PSX_CD_DMA_TRACE");
    s_log_read_starts = env_on("PSX_RB_CD_BISECT");
    if (s_rings.trace.armed()) cdrom_debug_arm(true);
    cdrom_timing_reset();
}
