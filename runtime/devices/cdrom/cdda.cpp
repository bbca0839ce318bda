// Plays the audio tracks of the disc in the CD-ROM drive.
#include "common/bytes.h"
#include "runtime/devices/cdrom/cdrom_local.h"
#include "runtime/devices/spu/spu.h"

#include <cstdlib>
#include <cstring>

namespace {

constexpr i32 SECTOR_FRAMES = 588;

// Reports the position to the guest every ten sectors, alternating between disc time and track time.
void report_position(const i16* frames) {
    const auto& cdda = g_cd.cdda;
    const i32 sector = std::max(cdda.lba + LEAD_IN, 0) % SECTORS_PER_SECOND;
    if (!(g_cd.mode & MODE_REPORT) || g_cd.irq_flag || sector % 10) return;
    const i32 in_track = cdda.lba - cd_track_start(cdda.track);
    const bool relative = sector / 10 & 1;
    const CdTime time = relative ? cd_time(std::abs(in_track)) : cd_disc_time(cdda.lba);
    i32 peak = 0;
    for (i32 i = 0; i < SECTOR_FRAMES; i++) peak = std::max(peak, std::abs(i32{frames[2 * i]}));
    peak = std::min(peak, 0x7FFF);
    cd_interrupt(CD_DATA_READY, {g_cd.status, to_bcd(cdda.track), u8(in_track >= 0), time.minute,
                                 u8(time.second | (relative ? 0x80 : 0)), time.sector, u8(peak), u8(peak >> 8)});
}

void play_sector() {
    u8 sector[2352];
    i16 frames[2 * SECTOR_FRAMES];
    if (!cd_disc_retry([&] { return cd_disc_read_audio(g_cd.cdda.lba, sector); })) memset(sector, 0, sizeof sector);
    if (!g_cd.cdda.playing) return; // the player has changed the disc meanwhile
    for (i32 i = 0; i < 2 * SECTOR_FRAMES; i++) frames[i] = i16(load_le16(sector + 2 * i));
    report_position(frames);
    if (g_cd.muted) memset(frames, 0, sizeof frames);
    cd_apply_volume(frames, SECTOR_FRAMES);
    spu_cd_audio_push(frames, SECTOR_FRAMES);
    g_cd.cdda.sectors++;
    cd_trace('d', u32(g_cd.cdda.lba), u32(g_cd.cdda.track));
}

void enter_next_track() {
    auto& cdda = g_cd.cdda;
    const bool is_last = cdda.track < 1 || cdda.track >= cd_track_count();
    if (cdda.lba < (is_last ? cd_disc_end() : cd_track_pregap(cdda.track + 1))) return;
    if (!is_last && cd_track_is_audio(cdda.track + 1) && !(g_cd.mode & MODE_AUTO_PAUSE)) {
        cdda.track++;
        return;
    }
    cd_play_stop();
    g_cd.status &= ~STATUS_PLAYING;
    cdda.end_pending = true;
}

} // namespace

void cd_play_start(i32 lba, i32 track) {
    spu_cd_audio_reset();
    auto& cdda = g_cd.cdda;
    cdda.playing = true;
    cdda.track = track;
    cdda.lba = lba;
    cdda.delay = CYCLES_PER_SECTOR;
}

void cd_play_stop() {
    auto& cdda = g_cd.cdda;
    if (cdda.playing) g_cd.read.lba = cdda.lba; // the head stays where playing stopped
    cdda.playing = cdda.end_pending = false;
    cdda.track = cdda.delay = 0;
}

void cd_play_advance(u32 cycles) {
    auto& cdda = g_cd.cdda;
    if (!cdda.playing) return;
    cdda.delay -= i32(cycles);
    if (cdda.delay > 0) return;
    play_sector();
    if (!cdda.playing) return;
    cdda.lba++;
    cdda.delay += CYCLES_PER_SECTOR;
    // After a long step of time, the drive continues at its normal pace instead of catching up.
    if (cdda.delay <= 0) cdda.delay = CYCLES_PER_SECTOR;
    enter_next_track();
}
