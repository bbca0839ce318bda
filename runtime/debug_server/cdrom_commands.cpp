// The CD-ROM drive: as it stands, what it did lately, and the disc in it.
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/ring_lists.h"
#include "runtime/devices/cdrom/cdrom.h"
#include "runtime/devices/cdrom/cdrom_debug.h"
#include "runtime/menu/disc_tray.h"

// --- State ----------------------------------------------------------------------------------------------------------

static void add_time(DebugReply& reply, const char* key, const u8 (&time)[3]) {
    reply.array(key).number(nullptr, time[0]).number(nullptr, time[1]).number(nullptr, time[2]).close();
}

static void add_registers(DebugReply& reply, const CdromDebugState& s) {
    reply.number("index", s.bank).hex("stat", s.status, 2).hex("request", s.request, 2);
    reply.hex("irq_enable", s.irq_enable, 2).hex("irq_flag", s.irq_flag, 2).hex("mode", s.mode, 2);
}

static void add_progress(DebugReply& reply, const CdromDebugState& s) {
    reply.number("param_count", s.parameter_count).number("response_read", s.response_read);
    reply.number("response_count", s.response_count).number("sector_available", s.sector_available);
    reply.number("sector_read_pos", s.sector_position).number("sector_size", s.sector_size);
    reply.number("reading", s.reading).hex("read_cmd", s.read_command, 2).number("read_delay", s.read_delay);
    reply.hex("pending_cmd", s.pending_command, 2)
        .number("pending", s.pending)
        .number("pending_delay", s.pending_delay);
    reply.hex("queued_cmd", s.queued_command, 2).number("queued", s.queued);
}

static void tell_state(const DebugRequest&, DebugReply& reply) {
    const CdromDebugState s = cdrom_debug_snapshot();
    reply.number("seq", i64(s.sequence)).number("has_disc", s.has_disc);
    add_registers(reply, s);
    add_progress(reply, s);
    add_time(reply, "read_msf", s.read_msf);
    add_time(reply, "seek_msf", s.seek_msf);
    reply.number("irq_delay", s.irq_delay).number("divisor", s.divisor);
    reply.number("int1_pended", i64(s.int1_pended)).number("int1_lost", i64(s.int1_lost));
    reply.number("int1_pending_now", s.int1_pending_now)
        .number("accel_consumer_waits", i64(s.consumer_waits));
    reply.number("accel_consumer_wait_cycles", i64(s.consumer_wait_cycles));
    reply.number("ring_starved", i64(s.ring_starved)).number("ring_dropped", i64(s.ring_dropped));
    reply.number("filter_file", s.filter_file)
        .number("filter_channel", s.filter_channel)
        .number("muted", s.muted);
    reply.object("last_sector")
        .number("lba", s.last_lba)
        .number("size", s.last_size)
        .number("frame", s.last_frame);
    reply.hex("mode", s.last_mode, 2).number("have_raw", s.last_have_raw).close().hex("i_stat", s.i_stat);
}

static void dump_sector(const DebugRequest& request, DebugReply& reply) {
    u8 bytes[2340];
    const int offset = std::max(request.number("offset", 0), 0);
    const int length =
        cdrom_debug_copy_last_sector(offset, request.number("len", 128, 1, sizeof bytes), bytes);
    const CdromDebugState s = cdrom_debug_snapshot();
    reply.object("current").number("available", s.sector_available).number("read_pos", s.sector_position);
    reply.number("size", s.sector_size).close();
    reply.object("last").number("lba", s.last_lba).number("size", s.last_size).number("frame", s.last_frame);
    reply.hex("mode", s.last_mode, 2).number("have_raw", s.last_have_raw).close();
    reply.number("offset", offset).number("len", length).bytes("hex", bytes, size_t(length));
}

// --- What it did ----------------------------------------------------------------------------------------------------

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
    case 'W': return "write";
    case 'X': return "cmd_called_off";
    case 'a': return "xa_skip";
    case 'd': return "cdda_sector";
    case 'o': return "lid_open";
    case 's': return "sector_skip";
    case 'w': return "lid_closed";
    case 'x': return "xa_unsupported";
    default: return "unknown";
    }
}

static void list_trace(const DebugRequest& request, DebugReply& reply) {
    const DebugRange frames = frames_wanted(request);
    Ring<CdTraceEntry>& ring = cdrom_debug_rings().trace;
    list_latest(reply, ring, request.number("count", 256, 1, 65536), [&](u64 n, const CdTraceEntry& e) {
        if (!frames.holds(e.frame)) return false;
        reply.object()
            .number("seq", i64(n))
            .text("kind", event_name(e.kind))
            .hex("addr", e.value)
            .hex("val", e.detail);
        reply.hex("func", e.function).hex("pc", e.store_pc).number("frame", e.frame).hex("i_stat", e.i_stat);
        add_registers(reply, e.state);
        add_progress(reply, e.state);
        reply.close();
        return true;
    });
}

static void add_bytes(DebugReply& reply, const char* key, const u8 (&bytes)[16], u8 count) {
    reply.array(key);
    for (u8 i = 0; i < std::min<u8>(count, 16); i++) reply.hex(nullptr, bytes[i], 2);
    reply.close();
}

static void list_commands(const DebugRequest& request, DebugReply& reply) {
    const DebugRange frames = frames_wanted(request);
    Ring<CdCommandEntry>& ring = cdrom_debug_rings().commands;
    list_backwards(reply, ring, request.number("count", 128, 1, 8192), [&](u64 n, const CdCommandEntry& e) {
        if (!frames.holds(e.frame)) return false;
        reply.object().number("seq", i64(n)).number("cycle", i64(e.cycle)).number("frame", e.frame);
        reply.text("kind", e.kind == 'C' ? "exec" : "queued").hex("cmd", e.command, 2);
        add_bytes(reply, "params", e.parameters, e.parameter_count);
        add_bytes(reply, "response", e.response, e.response_count);
        add_registers(reply, e.state);
        add_time(reply, "seek_msf", e.state.seek_msf);
        add_time(reply, "read_msf", e.state.read_msf);
        reply.hex("func", e.function).hex("pc", e.store_pc).hex("i_stat", e.i_stat).close();
        return true;
    });
}

static void list_sectors(const DebugRequest& request, DebugReply& reply) {
    u32 lba;
    const bool any = !request.word("lba", &lba);
    Ring<CdSectorEntry>& ring = cdrom_debug_rings().sectors;
    list_backwards(reply, ring, request.number("count", 64, 1, 8192), [&](u64 n, const CdSectorEntry& e) {
        if (!any && u32(e.lba) != lba) return false;
        reply.object()
            .number("seq", i64(n))
            .number("lba", e.lba)
            .number("size", e.size)
            .number("frame", e.frame);
        reply.hex("mode", e.mode, 2).number("have_raw", e.have_raw).hex("raw_mode", e.raw_mode, 2);
        reply.number("xa_file", e.file).number("xa_channel", e.channel).hex("xa_submode", e.submode, 2);
        reply.hex("xa_coding", e.coding, 2).number("data_delivered", e.delivered);
        reply.number("xa_audio_delivered", e.for_speakers).bytes("hex", e.data, sizeof e.data).close();
        return true;
    });
}

static void clear_trace(const DebugRequest&, DebugReply&) { empty_ring(cdrom_debug_rings().trace); }
static void clear_commands(const DebugRequest&, DebugReply&) { empty_ring(cdrom_debug_rings().commands); }
static void clear_sectors(const DebugRequest&, DebugReply&) { empty_ring(cdrom_debug_rings().sectors); }

// New data that took the place of some that the guest hadn't read to its end.
static void tell_overruns(const DebugRequest&, DebugReply& reply) {
    Ring<CdTraceEntry>& ring = cdrom_debug_rings().trace;
    const CdTraceEntry *first = nullptr, *last = nullptr;
    int count = 0;
    for (u64 n = ring.oldest(); n < ring.total(); n++) {
        const CdTraceEntry* entry = ring.get(n);
        if (entry->kind != 'O') continue;
        if (!first) first = entry;
        last = entry;
        count++;
    }
    reply.number("overwrites", count);
    if (!count) return;
    for (const auto& [key, entry] : {std::pair("first", first), std::pair("last", last)})
        reply.object(key).number("read_pos", entry->value).number("size", entry->detail).number("frame", entry->frame).close();
}

// --- Timing ---------------------------------------------------------------------------------------------------------

static void tell_timing(const DebugRequest& request, DebugReply& reply) {
    char members[2048];
    if (request.flag("reset") == 1) cdrom_timing_reset();
    cdrom_timing_stats_json(members, sizeof members);
    reply.members(members);
}

static void list_timing(const DebugRequest& request, DebugReply& reply) {
    const DebugRange lbas = {request.number("lba_lo", -1), request.number("lba_hi", -1)};
    Ring<CdTimingRecord>& ring = cdrom_debug_rings().timing;
    list_latest(reply, ring, request.number("tail", 1024, 1, 4096), [&](u64 n, const CdTimingRecord& r) {
        if (!lbas.holds(r.lba)) return false;
        const auto flag = [&](const char* key, u8 bit) { reply.number(key, (r.flags & bit) != 0); };
        reply.object()
            .number("seq", i64(n))
            .number("lba", r.lba)
            .number("frame", r.frame)
            .number("due", i64(r.due));
        reply.number("buffer", i64(r.read)).number("irq_arm", i64(r.flagged)).number("intc", i64(r.raised));
        flag("data", TIMING_DELIVERED);
        flag("dma", TIMING_TO_DMA);
        flag("pended", TIMING_DEFERRED);
        flag("lost", TIMING_LOST);
        flag("irq_armed", TIMING_FLAGGED);
        flag("intc_seen", TIMING_RAISED);
        reply.close();
        return true;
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

// --- Discs ------------------------------------------------------------------------------------------------------------

static void reinsert(const DebugRequest&, DebugReply& reply) {
    debug_force_cd_reinsert();
    reply.flag("has_disc", cdrom_has_disc());
}

static void select_disc(const DebugRequest& request, DebugReply& reply) {
    const int number = request.number("n", 0), count = cdrom_disc_roster_count();
    if (!count) return reply.fail("no multi-disc roster registered");
    if (number) reply.set_ok(cdrom_disc_select(number));
    reply.number("count", count).number("selected", cdrom_disc_selected()).array("discs");
    for (int i = 1; i <= count; i++) reply.text(nullptr, cdrom_disc_roster_path(i));
    reply.close().flag("has_disc", cdrom_has_disc()).number("sectors", cdrom_mounted_sector_count());
    reply.number("tracks", cdrom_mounted_track_count());
}

static void list_tray(const DebugRequest&, DebugReply& reply) {
    const PsxDiscTrayLogEntry* ring;
    const u64 total = psx_disc_tray_log(&ring);
    reply.number("total", i64(total)).array("events");
    for (u64 n = total - std::min<u64>(total, DISC_TRAY_LOG_ENTRIES); n < total; n++) {
        const PsxDiscTrayLogEntry& e = ring[n % DISC_TRAY_LOG_ENTRIES];
        reply.object().number("seq", i64(e.sequence)).number("cycle", i64(e.cycles));
        reply.text("origin", psx_disc_tray_origin_name(e.origin)).number("requested", e.requested);
        reply.number("from", e.before).number("to", e.after).text("result", psx_disc_tray_result_name(e.result));
        reply.number("rewind_dropped", e.discarded).close();
    }
}

static const DebugCommand s_commands[] = {
    {"cd_overwrite", tell_overruns},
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
