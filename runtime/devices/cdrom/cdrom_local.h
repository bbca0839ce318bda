// The CD-ROM drive's whole state, and the functions that its files share.
#pragma once

#include "runtime/devices/cdrom/cdrom.h"
#include "runtime/devices/cdrom/cdrom_debug.h"
#include "runtime/include/console.h"

#include <algorithm>
#include <initializer_list>

enum CdIrq : u8 { CD_DATA_READY = 1, CD_COMPLETE, CD_ACKNOWLEDGED, CD_DATA_END, CD_FAILED };

enum CdStatus : u8 {
    STATUS_ERROR = 1 << 0,
    STATUS_MOTOR = 1 << 1,
    STATUS_SEEK_ERROR = 1 << 2,
    STATUS_ID_ERROR = 1 << 3,
    STATUS_LID_OPEN = 1 << 4,
    STATUS_READING = 1 << 5,
    STATUS_SEEKING = 1 << 6,
    STATUS_PLAYING = 1 << 7,
};
enum CdMode : u8 {
    MODE_AUTO_PAUSE = 1 << 1,
    MODE_REPORT = 1 << 2, // reports positions while CD audio plays
    MODE_FILTER = 1 << 3,
    MODE_WHOLE_SECTOR = 1 << 5,
    MODE_XA = 1 << 6,
    MODE_DOUBLE_SPEED = 1 << 7,
};
constexpr u8 REQUEST_DATA = 1 << 7;

constexpr i32 LEAD_IN = 150; // sectors on the disc in front of LBA 0
constexpr i32 SECTORS_PER_SECOND = 75;
constexpr i32 CYCLES_PER_FRAME = CYCLES_PER_SECOND / 60;                  // at 60 Hz
constexpr i32 CYCLES_PER_SECTOR = CYCLES_PER_SECOND / SECTORS_PER_SECOND; // at single speed
constexpr i32 LID_CYCLES = 2 * CYCLES_PER_SECOND;                         // how long the lid is open when the disc is changed
constexpr u32 NEVER = ~0u;

// A list of up to 16 bytes. Further bytes are dropped.
struct CdBytes {
    u8 bytes[16];
    i32 count;
    void add(u8 byte) {
        if (count < i32(sizeof bytes)) bytes[count++] = byte;
    }
};

struct CdSectorBuffer {
    u8 data[2340];
    i32 size, position; // number of bytes in `data`, and how many of them were read
    bool unread() const { return position < size; }
};
constexpr i32 SECTOR_SLOTS = 8;

struct CdVolume {
    u8 left_to_left, left_to_right, right_to_left, right_to_right; // 0x80 leaves the volume unchanged
    bool operator==(const CdVolume&) const = default;
};

// The last sector that the drive has read, even if the guest didn't get it.
struct CdLastSector {
    i32 lba; // -1 if no sector was read yet
    i32 size;
    u8 data[2340];
    u32 frame;
    u8 mode; // mode register when the sector was read
    bool have_raw;
    u8 raw_mode;
    u8 file, channel, submode, coding;
};

// The drive's state. Positions are LBAs, which are negative in the lead-in. Points in time are guest cycles.
struct CdState {
    // --- Registers ---
    u8 bank; // selects what the other three addresses mean
    u8 status, mode, request;
    u8 irq_enable, irq_flag; // irq_flag: a CdIrq, or 0 if there is none
    bool irq_raised;         // set once the flag has reached the interrupt controller
    u64 irq_due;             // earliest cycle at which the flag may reach it
    CdBytes parameters, answer;
    i32 answer_read;

    // --- Commands ---
    struct {
        u8 command;
        bool active;
        u64 due;
    } second; // the second answer of a command
    struct {
        u8 command;
        CdBytes parameters;
        bool valid;
    } queued;   // a command that was written while an interrupt was pending
    i32 target; // target of the last Setloc command
    bool target_known, target_pending, target_far;
    u8 filter_file, filter_channel;
    bool muted;

    // --- Reading ---
    struct {
        bool active;
        u8 command;
        i32 lba;
        i32 delay; // cycles to the next sector
        i32 held;  // cycles for which that sector was held back because the guest is slow
    } read;
    struct {
        bool waiting;
        u8 status;
        i32 slot;
        u64 due;                       // 0 until the guest acknowledges the pending interrupt
    } deferred;                        // a data-ready interrupt that was due while another one was pending
    CdSectorBuffer fifo;               // the sector that the guest or DMA reads
    CdSectorBuffer ring[SECTOR_SLOTS]; // sectors that have arrived from the disc
    i32 ring_read, ring_write;         // slot that was last moved to the FIFO, and slot that was last filled
    CdLastSector last;

    // --- Sound ---
    struct {
        bool active;
        u8 file, channel, coding;
        i32 history[2][2]; // the last two samples of the left and of the right side, newest first
        bool end_pending;
    } xa;
    struct {
        bool playing;
        i32 track, lba, delay;
        bool end_pending;
        u64 sectors;
    } cdda;
    CdVolume volume, volume_pending;

    // --- Lid ---
    struct {
        bool open, latched; // latched: the lid was open, and the guest hasn't been told yet
        bool irq_pending;
        u64 close_due;
    } lid;

    // --- Speed ---
    i32 divisor, game_divisor, instant_rate;
};
extern CdState g_cd;

// --- Interrupts (cdrom.cpp) ---
void cd_interrupt(CdIrq kind, const u8* answer, i32 count);
inline void cd_interrupt(CdIrq kind, std::initializer_list<u8> answer) {
    cd_interrupt(kind, answer.begin(), i32(answer.size()));
}
inline void cd_interrupt(CdIrq kind) { cd_interrupt(kind, {g_cd.status}); }
void cd_stop(); // stops reading and all sound

// --- Commands (commands.cpp) ---
void cd_execute(u8 command); // runs a command with the parameters in the registers
void cd_finish_command();    // sends the pending second answer

// --- Reading (read.cpp) ---
void cd_read_start(u8 command);
void cd_read_stop();
void cd_read_advance(u32 cycles);
u32 cd_read_cycles_to_event();
void cd_read_drop_sectors(); // drops all sectors that have arrived
// Moves the next sector into the FIFO, if the guest wants data and has read the last sector.
void cd_fifo_load();
void cd_fifo_empty();
bool cd_fifo_ready(); // true if the guest wants data and there is some
void cd_present_sector(u8 status, i32 slot);
i32 cd_at_speed(i32 cycles); // returns how long a delay takes at the chosen speed

// --- Loading (bursts.cpp) ---
void cd_bursts_init();
void cd_note_burst(); // call when a sector was read for the guest

// --- Sound (xa.cpp, cdda.cpp) ---
// Plays the sound in a sector. Returns false if the sector contains none that is to be heard. `sector` has to be a whole sector
// of 2352 bytes.
bool cd_xa_take(const u8* sector);
void cd_xa_reset();
void cd_apply_volume(i16* frames, i32 count); // the frames are stereo
void cd_play_start(i32 lba, i32 track);
void cd_play_stop();
void cd_play_advance(u32 cycles);

// --- Disc and lid (discs.cpp) ---
bool cd_disc_mounted();
// DISC_ANSWERS means that the host's drive answered late, so the sector has to be read again.
enum CdSearch { DISC_PRESENT, DISC_BACK, DISC_GONE, DISC_ANSWERS };
// Reopens the disc's image. If its files are gone, waits for them.
CdSearch cd_disc_search();
// Calls `read` until it succeeds, or the disc turns out to be gone or damaged. The player may change the disc meanwhile.
template <typename Read> bool cd_disc_retry(Read read) {
    for (CdSearch before = DISC_BACK; !read();) {
        const CdSearch found = cd_disc_search();
        if (found == DISC_GONE || (found == DISC_PRESENT && before == DISC_PRESENT)) return false;
        if (found != DISC_ANSWERS) before = found;
    }
    return true;
}
bool cd_disc_should_retry(); // true if the host's drive hasn't answered the last read yet
bool cd_disc_read_raw(i32 lba, u8* sector);
bool cd_disc_read_user(i32 lba, u8* data);
bool cd_disc_read_audio(i32 lba, u8* sector);
const char* cd_disc_region(); // four letters, such as "SCEA"
int cd_track_count();
bool cd_track_is_audio(int track);
i32 cd_track_start(int track);
i32 cd_track_pregap(int track);
i32 cd_disc_end();
bool cd_disc_has(i32 lba); // true if the disc has this sector, even if the image is cut off before it
void cd_disc_init(const char* path);
void cd_lid_advance();
void cd_report_lid_open();

// --- Loading sequences (warm_routes.cpp) ---
void cd_warm_init();
void cd_warm_reset(); // call when the disc was changed; ends the current sequence
void cd_warm_seek(i32 lba);
i32 cd_warm_rate(); // sectors per frame; 0 when no sequence is under way
void cd_warm_count_sector();
void cd_warm_count_wait(u32 cycles);

// --- Records (trace.cpp) ---
struct CdStats {
    u64 dropped;  // sectors that were overwritten before the guest had read them
    u64 starved;  // how often the guest found no data while a newer sector was waiting to be requested
    u64 deferred; // data-ready interrupts that were due while another one was pending
    u64 lost;     // deferred interrupts that were replaced by the next one
    u64 presented;
    u64 waits, wait_cycles; // how often and how long sectors were held back for a slow guest
    u64 streams;
    CdDelayStats starts, seeks, pauses, motor_starts, stops;
};
extern CdStats g_cd_stats;
u32 cd_frame(); // guest frames so far
void cd_debug_init();
void cd_trace(char kind, u32 value, u32 detail);
void cd_trace_command(char kind, u8 command, const CdBytes& parameters);
void cd_trace_sector(bool delivered, bool for_speakers, const u8* data);
void cd_trace_dma_word(u32 word);
void cd_log_command(const char* step, u8 command, const CdBytes& parameters); // only logs while a netplay session asks for it
void cd_log_read_start();
// These functions record the times of a sector on its way from the disc to the guest's interrupt.
void cd_timing_expect(u64 due);
void cd_timing_sector(bool delivered, u8 flags); // call when the sector has been read
void cd_timing_present();                        // call when its interrupt has been flagged
void cd_timing_raised();

// --- Times in the guest's format ---
inline u8 to_bcd(i32 value) { return u8(value / 10 << 4 | value % 10); }
inline i32 from_bcd(u8 value) { return (value >> 4) * 10 + (value & 15); }
struct CdTime {
    u8 minute, second, sector; // BCD
};
inline CdTime cd_time(i32 sectors) {
    return {to_bcd(sectors / SECTORS_PER_SECOND / 60), to_bcd(sectors / SECTORS_PER_SECOND % 60),
            to_bcd(sectors % SECTORS_PER_SECOND)};
}
inline CdTime cd_disc_time(i32 lba) { return cd_time(std::max(lba + LEAD_IN, 0)); }
