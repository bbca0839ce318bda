// Debug commands for the CD-ROM drive: its state, what it did recently, and the disc in it.
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/ring_lists.h"
#include "runtime/devices/cdrom/cdrom.h"
#include "runtime/devices/cdrom/cdrom_debug.h"
#include "runtime/menu/disc_tray.h"

// --- State ---

static void add_time(DebugReply& reply, const char* key, const u8 (&time)[3]) {
    reply.array(key).number(nullptr, time[0]).number(nullptr, time[1]).number(nullptr, time[2]).close();
}

static void add_registers(DebugReply& reply, const CdromDebugState& s) {
    reply.number("index", s.bank).hex("stat", s.status, 2).hex("request", s.request, 2);
    reply.hex("irq_enable", s.irq_enable, 2).hex("irq_flag", s.irq_flag, 2).hex("mode", s.mode, 2);
}

static void tell_state(const DebugRequest&, DebugReply& reply) {
    const CdromDebugState s = cdrom_debug_snapshot();
    reply.number("seq", i64(s.sequence)).number("has_disc", s.has_disc);
    add_registers(reply, s);
    reply.number("param_count", s.parameter_count).number("response_read", s.response_read);
    reply.number("response_count", s.response_count).number("sector_available", s.sector_available);
    reply.number("sector_read_pos", s.sector_position).number("sector_size", s.sector_size);
    reply.number("reading", s.reading).hex("read_cmd", s.read_command, 2).number("read_delay", s.read_delay);
    add_time(reply, "read_msf", s.read_msf);
    add_time(reply, "seek_msf", s.seek_msf);
    reply.object("pending").hex("cmd", s.pending_command, 2).number("active", s.pending);
    reply.number("delay", s.pending_delay).close().object("queued").hex("cmd", s.queued_command, 2);
    reply.number("active", s.queued).close().number("irq_delay", s.irq_delay).number("divisor", s.divisor);
    reply.number("int1_pended", i64(s.int1_pended)).number("int1_lost", i64(s.int1_lost));
    reply.number("int1_pending_now", s.int1_pending_now);
    reply.number("accel_consumer_waits", i64(s.consumer_waits));
    reply.number("accel_consumer_wait_cycles", i64(s.consumer_wait_cycles));
    reply.number("ring_starved", i64(s.ring_starved)).number("ring_dropped", i64(s.ring_dropped));
    reply.number("filter_file", s.filter_file).number("filter_channel", s.filter_channel);
    reply.number("muted", s.muted).object("last_sector").number("lba", s.last_lba);
    reply.number("size", s.last_size).number("frame", s.last_frame).hex("mode", s.last_mode, 2);
    reply.number("have_raw", s.last_have_raw).close().hex("i_stat", s.i_stat);
}

static void dump_sector(const DebugRequest& request, DebugReply& reply) {
    u8 bytes[2340];
    const int offset = std::max(request.number("offset", 0), 0);
    const int length = cdrom_debug_copy_last_sector(offset, request.number("len", 128, 1, sizeof bytes), bytes);
    const CdromDebugState s = cdrom_debug_snapshot();
    reply.object("current").number("available", s.sector_available).number("read_pos", s.sector_position);
    reply.number("size", s.sector_size).close();
    reply.object("last").number("lba", s.last_lba).number("size", s.last_size).number("frame", s.last_frame);
    reply.hex("mode", s.last_mode, 2).number("have_raw", s.last_have_raw).close();
    reply.number("offset", offset).number("len", length).bytes("hex", bytes, size_t(length));
}

// --- What it did ---

static const char* event_name(char kind) {
    switch (kind) {
    case 'A': return "xa_audio";
    case 'C': return "cmd";
    case 'D': return "dma";
    case 'F': return "fire_irq";
    case 'I': return "set_irq";
    case 'M': return "disc_changed";
    case 'N': return "init";
    case 'O': return "overwrite";
    case 'P': return "int1_lost";
    case 'Q': return "cmd_queued";
    case 'R': return "read";
    case 'S': return "sector";
    case 'U': return "data_unread";
    case 'W': return "write";
    case 'X': return "cmd_called_off";
    case 'a': return "xa_skip";
    case 'd': return "cdda_sector";
    case 'f': return "irq_masked";
    case 'o': return "lid_open";
    case 's': return "sector_skip";
    case 'w': return "lid_closed";
    case 'x': return "xa_unsupported";
    default: return "unknown";
    }
}

static void list_trace(const DebugRequest& request, DebugReply& reply) {
    const DebugRange frames = frames_wanted(request);
    list_ring(
        reply, cdrom_debug_rings().trace, ring_list(request, 256, 65536),
        [=](u64, const CdTraceEntry& e) { return frames.holds(e.frame); },
        [](DebugReply& to, u64 n, const CdTraceEntry& e) {
            to.object().number("seq", i64(n)).text("kind", event_name(e.kind)).hex("addr", e.value);
            to.hex("val", e.detail).hex("func", e.function).hex("pc", e.store_pc).number("frame", e.frame);
            to.hex("i_stat", e.i_stat);
            const CdromDebugState& s = e.state;
            add_registers(to, s);
            to.number("param", s.parameter_count).number("resp_read", s.response_read);
            to.number("resp_count", s.response_count).number("sector_avail", s.sector_available);
            to.number("sector_pos", s.sector_position).number("sector_size", s.sector_size);
            to.hex("pending_cmd", s.pending_command, 2).number("pending", s.pending);
            to.number("pending_delay", s.pending_delay).number("reading", s.reading);
            to.hex("read_cmd", s.read_command, 2).number("read_delay", s.read_delay).close();
        });
}

static void add_bytes(DebugReply& reply, const char* key, const u8 (&bytes)[16], u8 count) {
    reply.array(key);
    for (u8 i = 0; i < std::min<u8>(count, 16); i++) reply.hex(nullptr, bytes[i], 2);
    reply.close();
}

static void list_commands(const DebugRequest& request, DebugReply& reply) {
    const DebugRange frames = frames_wanted(request);
    list_ring(
        reply, cdrom_debug_rings().commands, ring_list(request, 128, 8192, NEWEST_FIRST),
        [=](u64, const CdCommandEntry& e) { return frames.holds(e.frame); },
        [](DebugReply& to, u64 n, const CdCommandEntry& e) {
            to.object().number("seq", i64(n)).number("cycle", i64(e.cycle)).number("frame", e.frame);
            to.text("kind", e.kind == 'C' ? "exec" : "queued").hex("cmd", e.command, 2);
            to.number("param_count", e.parameter_count);
            add_bytes(to, "params", e.parameters, e.parameter_count);
            add_bytes(to, "response", e.response, e.response_count);
            add_registers(to, e.state);
            add_time(to, "seek_msf", e.state.seek_msf);
            add_time(to, "read_msf", e.state.read_msf);
            to.hex("read_cmd", e.state.read_command, 2).number("reading", e.state.reading);
            to.hex("pending_cmd", e.state.pending_command, 2).number("pending", e.state.pending);
            to.hex("queued_cmd", e.state.queued_command, 2).number("queued", e.state.queued);
            to.hex("func", e.function).hex("pc", e.store_pc).hex("i_stat", e.i_stat).close();
        });
}

static void list_sectors(const DebugRequest& request, DebugReply& reply) {
    u32 lba;
    const bool any = !request.word("lba", &lba);
    list_ring(
        reply, cdrom_debug_rings().sectors, ring_list(request, 64, 8192, NEWEST_FIRST),
        [&](u64, const CdSectorEntry& e) { return any || u32(e.lba) == lba; },
        [](DebugReply& to, u64 n, const CdSectorEntry& e) {
            to.object().number("seq", i64(n)).number("lba", e.lba).number("size", e.size);
            to.number("frame", e.frame).hex("mode", e.mode, 2).number("have_raw", e.have_raw);
            to.hex("raw_mode", e.raw_mode, 2).number("xa_file", e.file).number("xa_channel", e.channel);
            to.hex("xa_submode", e.submode, 2).hex("xa_coding", e.coding, 2);
            to.number("data_delivered", e.delivered).number("xa_audio_delivered", e.for_speakers);
            to.number("bytes_len", sizeof e.data).bytes("hex", e.data, sizeof e.data).close();
        });
}

static void clear_trace(const DebugRequest&, DebugReply&) { empty_ring(cdrom_debug_rings().trace); }
static void clear_commands(const DebugRequest&, DebugReply&) { empty_ring(cdrom_debug_rings().commands); }
static void clear_sectors(const DebugRequest&, DebugReply&) { empty_ring(cdrom_debug_rings().sectors); }

// Reports interrupts that the drive flagged before the guest had acknowledged the previous one. Each of them is a fault in the
// drive, which should have waited.
static void tell_overwrites(const DebugRequest&, DebugReply& reply) {
    Ring<CdTraceEntry>& ring = cdrom_debug_rings().trace;
    CdTraceEntry first = {}, last = {};
    int count = 0;
    for (u64 n = ring.oldest(); n < ring.total(); n++) {
        const CdTraceEntry& entry = *ring.get(n);
        if (entry.kind != 'O') continue;
        if (!count++) first = entry;
        last = entry;
    }
    reply.number("overwrites", count);
    for (const auto& [key, entry] : {std::pair("first", &first), std::pair("last", &last)}) {
        reply.object(key).number("prev_int", entry->value).number("new_int", entry->detail);
        reply.number("frame", entry->frame).close();
    }
}

// --- Timing ---

static void tell_timing(const DebugRequest& request, DebugReply& reply) {
    char members[2048];
    if (request.flag("reset") == 1) cdrom_timing_reset();
    cdrom_timing_stats_json(members, sizeof members);
    reply.members(members);
}

static void list_timing(const DebugRequest& request, DebugReply& reply) {
    const DebugRange lbas = {request.number("lba_lo", -1), request.number("lba_hi", -1)};
    list_ring(
        reply, cdrom_debug_rings().timing, {request.number("tail", 1024, 1, 4096)},
        [=](u64, const CdTimingRecord& r) { return lbas.holds(r.lba); },
        [](DebugReply& to, u64 n, const CdTimingRecord& r) {
            const auto flag = [&](const char* key, u8 bit) { to.number(key, (r.flags & bit) != 0); };
            to.object().number("seq", i64(n)).number("lba", r.lba).number("frame", r.frame);
            to.number("due", i64(r.due)).number("buffer", i64(r.read)).number("irq_arm", i64(r.flagged));
            to.number("intc", i64(r.raised));
            flag("data", TIMING_DELIVERED);
            flag("dma", TIMING_TO_DMA);
            flag("pended", TIMING_DEFERRED);
            flag("lost", TIMING_LOST);
            flag("irq_armed", TIMING_FLAGGED);
            flag("intc_seen", TIMING_RAISED);
            to.close();
        });
}

static void list_bursts(const DebugRequest& request, DebugReply& reply) {
    CdReadBurst bursts[128];
    const int count = cdrom_get_bursts(bursts, request.number("count", 32, 1, 128));
    reply.number("total", cdrom_get_burst_total()).number("instant_max_per_frame", cdrom_get_instant_rate());
    reply.array("bursts");
    for (const CdReadBurst& burst : std::span(bursts, size_t(count))) {
        reply.object().number("start_frame", burst.start_frame).number("end_frame", burst.last_frame);
        reply.number("frames", burst.last_frame - burst.start_frame + 1);
        reply.number("ms", i64(burst.last_ms - burst.start_ms)).number("sectors", burst.sectors);
        reply.number("rate", burst.rate).number("divisor", burst.divisor).close();
    }
}

static void set_instant_rate(const DebugRequest& request, DebugReply& reply) {
    if (const int rate = request.number("n", 0); rate > 0) cdrom_set_instant_rate(rate);
    reply.number("instant_max_per_frame", cdrom_get_instant_rate());
}

static void set_warm_routes(const DebugRequest& request, DebugReply& reply) {
    char members[512];
    if (const int on = request.flag("enable"); on >= 0) cdrom_warm_route_set_enabled(on);
    cdrom_warm_route_stats_json(members, sizeof members);
    reply.members(members);
}

// --- Discs ---

static void reinsert(const DebugRequest&, DebugReply& reply) {
    reply.set_ok(psx_disc_tray_cycle(0, DISC_TRAY_DEBUG_REINSERT) == DISC_TRAY_OK);
    reply.flag("has_disc", cdrom_has_disc());
}

static void select_disc(const DebugRequest& request, DebugReply& reply) {
    const int number = request.number("n", 0), count = cdrom_disc_roster_count();
    if (!count) return reply.fail("no multi-disc roster registered");
    if (number) reply.set_ok(psx_disc_tray_cycle(number, DISC_TRAY_DEBUG_SELECT) == DISC_TRAY_OK);
    reply.number("count", count).number("selected", cdrom_disc_selected()).array("discs");
    for (int i = 1; i <= count; i++) reply.text(nullptr, cdrom_disc_roster_path(i));
    reply.close().flag("has_disc", cdrom_has_disc()).number("sectors", cdrom_mounted_sector_count());
    reply.number("tracks", cdrom_mounted_track_count());
}

static void list_tray(const DebugRequest&, DebugReply& reply) {
    const PsxDiscTrayLogEntry* log;
    const u64 total = psx_disc_tray_log(&log);
    const RingView tray = {total, DISC_TRAY_LOG_ENTRIES, [&](u64 n) { return &log[n % DISC_TRAY_LOG_ENTRIES]; }};
    list_ring(reply, tray, {DISC_TRAY_LOG_ENTRIES, LATEST_ONES, "events"}, EVERY_ENTRY,
              [](DebugReply& to, u64, const PsxDiscTrayLogEntry& e) {
                  to.object().number("seq", i64(e.sequence)).number("cycle", i64(e.cycles));
                  to.text("origin", psx_disc_tray_origin_name(e.origin)).number("requested", e.requested);
                  to.number("from", e.before).number("to", e.after);
                  to.text("result", psx_disc_tray_result_name(e.result));
                  to.number("rewind_dropped", e.discarded).close();
              });
}

static const DebugCommand s_commands[] = {
    {"cd_overwrite", tell_overwrites},
    {"disc_tray_log", list_tray},
    {"cdrom_state", tell_state},
    {"cdrom_sector_dump", dump_sector},
    {"cdrom_trace_dump", list_trace},
    {"cdrom_trace_clear", clear_trace},
    {"cdrom_command_history", list_commands},
    {"cdrom_command_history_clear", clear_commands},
    {"cdrom_sector_history", list_sectors},
    {"cdrom_sector_history_clear", clear_sectors},
    {"cdrom_timing", tell_timing},
    {"cdrom_timing_dump", list_timing},
    {"cdrom_bursts", list_bursts},
    {"cdrom_instant_rate", set_instant_rate},
    {"warm_cd_route", set_warm_routes},
    {"cd_reinsert", reinsert},
    {"disc_select", select_disc},
};
const DebugFamily CDROM_COMMANDS = s_commands;
