// The commands of the CD-ROM drive, and their answers.
#include "runtime/core/cycles.h"
#include "runtime/devices/cdrom/cdrom_local.h"
#include "runtime/devices/spu/spu.h"
#include "runtime/diagnostics/event_ring.h"

#include <cstdlib>
#include <iterator>

namespace {

enum : i32 {
    MOTOR_DELAY = 30000,
    ID_DELAY = CYCLES_PER_SECOND / 1000,
    RESET_DELAY = 131072,
    TOC_DELAY = 30000000,
    NEAR_SEEK_DELAY = 2048,
    FAR_SEEK_DELAY = 1806336,
    NEAR_SECTORS = 16,
};
enum Error : u8 { BAD_PARAMETER = 0x10, CANNOT_NOW = 0x20, NOT_READY = 0x80 };

void answer() { cd_interrupt(CD_ACKNOWLEDGED); }
void answer(std::initializer_list<u8> bytes) { cd_interrupt(CD_ACKNOWLEDGED, bytes); }
void complete() { cd_interrupt(CD_COMPLETE); }

// Reports a failure. The error bits only appear in this answer, and not in later ones.
void fail(u8 bits = STATUS_ERROR) { cd_interrupt(CD_FAILED, {u8(g_cd.status | bits)}); }
void fail(u8 bits, Error error) { cd_interrupt(CD_FAILED, {u8(g_cd.status | bits), error}); }

void complete_after(u8 command, i32 cycles) { g_cd.second = {command, true, psx_cycle_count + u32(cycles)}; }

// --- Status and disc ---

void get_status(const CdBytes&) {
    if (!cd_disc_mounted() || g_cd.lid.open) g_cd.status |= STATUS_LID_OPEN;
    answer();
    if (g_cd.lid.open || !g_cd.lid.latched) return;
    g_cd.lid.latched = false;
    g_cd.status &= ~STATUS_LID_OPEN;
}

void get_parameters(const CdBytes&) { answer({g_cd.status, g_cd.mode, 0, g_cd.filter_file, g_cd.filter_channel}); }

void test(const CdBytes& p) {
    enum { GET_VERSION = 0x20 };
    if (p.count && p.bytes[0] == GET_VERSION)
        answer({0x94, 0x09, 0x19, 0xC0});
    else
        answer();
}

void get_id(const CdBytes&) {
    answer();
    complete_after(0x1A, ID_DELAY);
}
void finish_get_id() {
    if (!cdrom_has_disc()) return fail(STATUS_ID_ERROR, NOT_READY);
    const char* region = cd_disc_region();
    cd_interrupt(CD_COMPLETE, {g_cd.status, 0x00, 0x20, 0x00, u8(region[0]), u8(region[1]), u8(region[2]), u8(region[3])});
}

void read_contents(const CdBytes&) {
    answer();
    complete_after(0x1E, TOC_DELAY);
}

void get_last_track(const CdBytes&) { answer({g_cd.status, 0x01, to_bcd(cd_track_count())}); }

void get_track_start(const CdBytes& p) {
    enum { LEAD_OUT = 0xAA };
    if (!cdrom_has_disc()) return fail(STATUS_ERROR, NOT_READY);
    const int track = p.count && p.bytes[0] != LEAD_OUT ? from_bcd(p.bytes[0]) : 0;
    if (track > cd_track_count()) return fail(STATUS_ERROR, BAD_PARAMETER);
    const CdTime start = cd_disc_time(track ? cd_track_start(track) : cd_disc_end());
    answer({g_cd.status, start.minute, start.second});
}

// --- Motor ---

// The motor's status changes right after the first answer, because a program that keeps asking for the status cancels the
// second answer.

void motor_on(const CdBytes&) {
    if (g_cd.status & STATUS_MOTOR) return fail(STATUS_ERROR, CANNOT_NOW);
    answer();
    g_cd.status |= STATUS_MOTOR;
    const i32 delay = g_cd.xa.active ? i32(MOTOR_DELAY) : cd_at_speed(MOTOR_DELAY);
    g_cd_stats.motor_starts.add(u32(delay));
    complete_after(0x07, delay);
}

void stop(const CdBytes&) {
    cd_stop();
    g_cd.status &= 0x1F;
    answer();
    g_cd.status &= ~STATUS_MOTOR;
    const i32 delay = cd_at_speed(MOTOR_DELAY);
    g_cd_stats.stops.add(u32(delay));
    complete_after(0x08, delay);
}

void reset(const CdBytes&) {
    cd_stop();
    g_cd.status = cdrom_has_disc() ? STATUS_MOTOR : STATUS_LID_OPEN;
    answer();
    complete_after(0x0A, RESET_DELAY);
}

// Returns how long it takes to pause. The farther out the head is, the longer the disc takes to settle.
i32 pause_delay() {
    enum { IDLE = 5000, INNERMOST = 1124584, A_MINUTE_FURTHER = 42596, SECTORS_PER_MINUTE = 4500 };
    if (!g_cd.read.active && !(g_cd.status & (STATUS_READING | STATUS_PLAYING))) return IDLE;
    const i64 lba = std::max(g_cd.read.active ? g_cd.read.lba : g_cd.last.lba, 0);
    const i32 delay = i32(INNERMOST + lba * A_MINUTE_FURTHER / SECTORS_PER_MINUTE);
    return g_cd.mode & MODE_DOUBLE_SPEED ? delay : 2 * delay;
}
void pause(const CdBytes&) {
    const i32 delay = pause_delay();
    cd_stop();
    g_cd.status &= 0x5F;
    answer();
    g_cd_stats.pauses.add(u32(delay));
    complete_after(0x09, delay);
}
void finish_pause() {
    g_cd.status &= 0xDF;
    complete();
}

// --- Positions ---

void set_location(const CdBytes& p) {
    if (p.count < 3) return answer();
    const u8 minute = p.bytes[0], second = p.bytes[1], sector = p.bytes[2];
    const bool digits = (minute & 15) < 10 && (second & 15) < 10 && (sector & 15) < 10;
    if (!digits || minute > 0x99 || second > 0x59 || sector > 0x74) return fail(STATUS_ERROR, BAD_PARAMETER);
    const i32 previous = g_cd.last.lba >= 0 ? g_cd.last.lba : g_cd.target;
    g_cd.target = (from_bcd(minute) * 60 + from_bcd(second)) * SECTORS_PER_SECOND + from_bcd(sector) - LEAD_IN;
    g_cd.target_known = g_cd.target_pending = true;
    g_cd.target_far = std::abs(g_cd.target - previous) > NEAR_SECTORS;
    cd_warm_seek(g_cd.target);
    answer();
}

void seek(u8 command) {
    if (!cdrom_has_disc()) return fail(STATUS_ERROR | STATUS_SEEK_ERROR);
    cd_stop();
    g_cd.read.lba = g_cd.target;
    g_cd.status = (g_cd.status & ~(STATUS_PLAYING | STATUS_READING)) | STATUS_MOTOR | STATUS_SEEKING;
    answer();
    const i32 delay = cd_at_speed(g_cd.target_far ? FAR_SEEK_DELAY : NEAR_SEEK_DELAY);
    g_cd_stats.seeks.add(u32(delay));
    complete_after(command, delay);
}
void seek_data(const CdBytes&) { seek(0x15); }
void seek_audio(const CdBytes&) { seek(0x16); }
void finish_seek() {
    g_cd.target_far = g_cd.target_pending = false;
    g_cd.status &= ~STATUS_SEEKING;
    complete();
}

// Answers with the header of the last sector.
void get_data_location(const CdBytes&) {
    const CdLastSector& last = g_cd.last;
    const CdTime time = cd_disc_time(last.lba >= 0 ? last.lba : g_cd.read.lba);
    answer({time.minute, time.second, time.sector, last.lba >= 0 ? last.raw_mode : u8(2), last.file, last.channel, last.submode,
            last.coding});
}

int track_at(i32 lba) {
    int track = 0;
    while (track < cd_track_count() && cd_track_pregap(track + 1) <= lba) track++;
    return track;
}

// Answers with the position in the subchannel. In the pause before a track, the index is 0, and time counts down to the track.
void get_track_location(const CdBytes&) {
    const i32 lba = g_cd.cdda.playing ? g_cd.cdda.lba : g_cd.read.lba;
    const int track = std::max(track_at(lba), 1);
    const i32 in_track = std::max(lba, 0) - cd_track_start(track);
    const CdTime relative = cd_time(std::abs(in_track)), on_disc = cd_disc_time(lba);
    answer({to_bcd(track), u8(in_track >= 0), relative.minute, relative.second, relative.sector, on_disc.minute, on_disc.second,
            on_disc.sector});
}

// --- Reading and playing ---

void read(u8 command) {
    if (!cdrom_has_disc()) return fail();
    if (g_cd.read.active && (!g_cd.target_pending || g_cd.read.lba == g_cd.target))
        g_cd.target_pending = false; // the drive is already reading there, and continues
    else
        cd_read_start(command);
    answer();
}
void read_with_retry(const CdBytes&) { read(0x06); }
void read_without_retry(const CdBytes&) { read(0x1B); }

void play(const CdBytes& p) {
    if (!cdrom_has_disc()) return fail();
    int track = p.count ? from_bcd(p.bytes[0]) : 0;
    i32 start;
    if (track) {
        if (track > cd_track_count() || !cd_track_is_audio(track)) return fail(STATUS_ERROR, BAD_PARAMETER);
        start = cd_track_start(track);
    } else {
        // After a pause, playing resumes at the head's position.
        const i32 head = g_cd.cdda.playing ? g_cd.cdda.lba : g_cd.read.lba;
        start = std::max(g_cd.target_pending ? g_cd.target : head, 0);
        g_cd.target_pending = false;
        track = track_at(start);
    }
    cd_read_stop();
    g_cd.cdda.end_pending = false;
    if (cd_track_is_audio(track)) cd_play_start(start, track);
    g_cd.status = (g_cd.status & 0x1D) | STATUS_MOTOR | STATUS_PLAYING;
    answer();
}

void mute(const CdBytes&) {
    g_cd.muted = true;
    answer();
}
void unmute(const CdBytes&) {
    g_cd.muted = false;
    answer();
}

void set_filter(const CdBytes& p) {
    if (p.count >= 2) {
        g_cd.filter_file = p.bytes[0];
        g_cd.filter_channel = p.bytes[1];
        cd_xa_reset();
    }
    answer();
}

void set_mode(const CdBytes& p) {
    if (p.count) {
        g_cd.mode = p.bytes[0];
        if (!(g_cd.mode & MODE_XA)) {
            cd_xa_reset();
            spu_cd_audio_reset();
        }
    }
    answer();
}

// --- Table ---

struct Command {
    void (*run)(const CdBytes& parameters);
    void (*finish)(); // gives the second answer; null if the command has none
};
const Command COMMANDS[] = {
    /* 00 */ {},
    /* 01 */ {get_status, nullptr},
    /* 02 */ {set_location, nullptr},
    /* 03 */ {play, nullptr},
    /* 04 */ {},
    /* 05 */ {},
    /* 06 */ {read_with_retry, nullptr},
    /* 07 */ {motor_on, complete},
    /* 08 */ {stop, complete},
    /* 09 */ {pause, finish_pause},
    /* 0A */ {reset, complete},
    /* 0B */ {mute, nullptr},
    /* 0C */ {unmute, nullptr},
    /* 0D */ {set_filter, nullptr},
    /* 0E */ {set_mode, nullptr},
    /* 0F */ {get_parameters, nullptr},
    /* 10 */ {get_data_location, nullptr},
    /* 11 */ {get_track_location, nullptr},
    /* 12 */ {},
    /* 13 */ {get_last_track, nullptr},
    /* 14 */ {get_track_start, nullptr},
    /* 15 */ {seek_data, finish_seek},
    /* 16 */ {seek_audio, finish_seek},
    /* 17 */ {},
    /* 18 */ {},
    /* 19 */ {test, nullptr},
    /* 1A */ {get_id, finish_get_id},
    /* 1B */ {read_without_retry, nullptr},
    /* 1C */ {},
    /* 1D */ {},
    /* 1E */ {read_contents, complete},
};

Command find_command(u8 code) { return code < std::size(COMMANDS) ? COMMANDS[code] : Command{}; }

} // namespace

void cd_execute(u8 code) {
    cd_trace('C', code, 0);
    event_ring_record_aux(EVENT_ENQ, EVENT_CD_COMMAND, code);
    if (g_cd.second.active) cd_trace('X', g_cd.second.command, 0);
    g_cd.second.active = false;
    g_cd.status &= ~STATUS_SEEKING; // any new command cancels a seek
    const CdBytes parameters = g_cd.parameters;
    g_cd.parameters.count = 0;
    const Command command = find_command(code);
    if (command.run)
        command.run(parameters);
    else
        fail();
    cd_trace_command('C', code, parameters);
    cd_log_command("ISSUE", code, parameters);
}

void cd_finish_command() {
    g_cd.second.active = false;
    if (const Command command = find_command(g_cd.second.command); command.finish) command.finish();
    cd_log_command("DONE", g_cd.second.command, {});
}
