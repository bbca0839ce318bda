// The CD-ROM drive, which the guest controls through four byte registers at 0x1F801800. This covers commands and their answers,
// sectors, sound, and the lid.
//
// The drive reports everything by an interrupt. The guest can read the answer at once, but interrupt line 2 rises 5,000 cycles
// later. Nothing new is reported before the guest has acknowledged the interrupt.
#pragma once

#include "common/types.h"

// Puts the drive into its power-on state. The mounted disc stays in the drive unless a path is given. If the path can't be
// mounted, the drive is empty afterwards.
void cdrom_init(const char* disc_path = nullptr);

u32 cdrom_read(u32 address);
void cdrom_write(u32 address, u32 value);

// --- Guest time ---
void cdrom_advance(u32 cycles);
// Returns the cycles until the drive has something to do. Returns ~0 if there is nothing, or if the interrupt mask excludes its
// line.
u32 cdrom_cycles_to_irq(u32 mask);

// --- DMA channel 3 ---
u32 cdrom_dma_run(); // returns how many words can be read before calling this again
u32 cdrom_dma_read();
u32 cdrom_dma_sector_word_count();

// --- Discs of a title: numbered from 1; a change opens the lid for two seconds of guest time ---
bool cdrom_has_disc(); // true if there is a disc and the lid is closed
u32 cdrom_mounted_sector_count();
int cdrom_mounted_track_count();

void cdrom_disc_roster_set(const char* const* paths, int count, int selected); // `selected` is mounted already
int cdrom_disc_roster_count();
const char* cdrom_disc_roster_path(int number); // null if there is no such disc
int cdrom_disc_selected();                      // 0 if the mounted disc isn't one of the title's
bool cdrom_disc_select(int number);             // false if the disc can't be read now; the old one then stays inserted
void debug_force_cd_reinsert();                 // opens the lid and inserts the same disc again

// --- Speed: 1 is the console's, 2 and 4 are that many times as fast, 0 reads a number of sectors each frame ---
// Sound and movies always come at the console's speed.
void cdrom_set_speed(int divisor);
void cdrom_set_game_speed(int divisor); // speed that applies once cdrom_notify_game_started was called
void cdrom_notify_game_started();
void cdrom_set_instant_rate(int sectors_per_frame); // 1 to 4096
int cdrom_get_instant_rate();

// --- Loading sequences that the title lists. They are read at their own rate, but never ahead of the guest ---
// Registers a sequence, which begins when the guest seeks to `arm_lba` and then to the first of `lbas`. Call this after
// cdrom_init.
void cdrom_register_warm_route(i32 arm_lba, const i32* lbas, u32 count, i32 sectors_per_frame);
bool cdrom_warm_route_set_enabled(bool on);

// --- What the drive is doing ---
// Returns true if the drive is reading data, or did so in the last 30 frames. Returns false while it streams sound.
bool cdrom_load_in_progress();
bool cdrom_data_read_active();
bool cdrom_xa_stream_active();
bool cdrom_fmv_stream_pending(); // true if sound or a movie is playing, or may be about to start
i32 cdrom_get_setloc_lba();      // target of the guest's last Setloc command; -1 if there was none
i32 cdrom_get_delivered_lba();   // the last sector that was read; -1 if there was none
bool cdrom_found_damage();       // true if part of the disc's image couldn't be read since the start

// --- A disc image whose file has disappeared, perhaps together with its drive ---
// Called when a read fails because the file is gone. Holds the guest until the file is back or the player gives up. If this is
// null, the guest gets an error from the drive at once.
extern bool (*g_cdrom_wait_for_file)();
const char* cdrom_missing_file(); // path of the file during that wait; otherwise ""
void cdrom_look_for_file();

// --- Savestates. A section that is refused changes nothing; the disc isn't in it ---
u32 cdrom_snapshot_bytes();
void cdrom_snapshot_write(u8* out);
bool cdrom_snapshot_validate(const u8* data, u32 size);
bool cdrom_snapshot_read(const u8* data, u32 size);

// --- After a savestate or rewind load, the drive doesn't make the player wait: for 180 frames its delays are short ---
void cdrom_accelerate_after_savestate();
void cdrom_savestate_boost_vblank(); // call once per vertical blank
bool cdrom_savestate_cd_wait_active();
int cdrom_savestate_boost_vblanks_remaining();
