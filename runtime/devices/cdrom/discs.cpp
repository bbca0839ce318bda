// The disc in the CD-ROM drive, the title's other discs, and the lid.
#include "runtime/core/cycles.h"
#include "runtime/devices/cdrom/cdrom_local.h"
#include "runtime/disc/disc_identity.h"
#include "runtime/disc/iso.h"
#include "runtime/state/savestate.h"

#include <cstring>
#include <utility>

namespace {

constexpr int MOST_DISCS = 8;

struct Mounted {
    IsoHandle image;
    char region[5]; // the four letters that the wobble of a real disc's groove encodes
} s_disc;
std::string s_missing_file;

struct Roster {
    char paths[MOST_DISCS][1024];
    int count, selected;
} s_roster;

// Opens a disc. Returns no image if the disc can't be read, or if its drive stops answering meanwhile.
Mounted open_disc(const char* path) {
    Mounted disc = {iso_open(path), ""};
    if (!disc.image) return disc;
    const PSXTovelV4::DiscIdentity identity = PSXTovelV4::identify_disc(path);
    if (!identity.opened) {
        iso_close(disc.image);
        return Mounted();
    }
    strcpy(disc.region, identity.region == "PAL" ? "SCEE" : identity.region == "NTSC-J" ? "SCEI" : "SCEA");
    return disc;
}

void put_in(const Mounted& disc) {
    iso_close(s_disc.image);
    s_disc = disc;
    s_missing_file.clear();
}

void open_lid() {
    cd_stop();
    g_cd.status = STATUS_LID_OPEN | STATUS_ERROR;
    g_cd.lid = {true, true, true, psx_cycle_count + LID_CYCLES};
    if (!g_cd.irq_flag) cd_report_lid_open();
    cd_trace('o', u32(LID_CYCLES), 0);
}

} // namespace

// --- Lid ---

void cd_report_lid_open() {
    g_cd.lid.irq_pending = false;
    cd_interrupt(CD_FAILED, {STATUS_LID_OPEN | STATUS_ERROR, 0x08});
}

void cd_lid_advance() {
    if (!g_cd.lid.open || psx_cycle_count < g_cd.lid.close_due) return;
    g_cd.lid.open = false;
    g_cd.lid.close_due = 0;
    g_cd.status =
        cd_disc_mounted() ? (g_cd.status & 0x0C) | STATUS_LID_OPEN | STATUS_MOTOR : (g_cd.status & 0x0E) | STATUS_LID_OPEN;
    cd_trace('w', g_cd.status, 0);
}

void debug_force_cd_reinsert() { open_lid(); }

// --- The disc in the drive ---

bool (*g_cdrom_wait_for_file)();
const char* cdrom_missing_file() { return s_missing_file.c_str(); }
void cdrom_look_for_file() { s_missing_file = iso_reopen(s_disc.image); }

bool cd_disc_should_retry() { return iso_should_retry(s_disc.image); }

CdSearch cd_disc_search() {
    const bool is_slow = cd_disc_should_retry();
    cdrom_look_for_file();
    if (s_missing_file.empty()) return is_slow ? DISC_ANSWERS : DISC_PRESENT;
    if (g_cdrom_wait_for_file) g_cdrom_wait_for_file();
    if (!std::exchange(s_missing_file, "").empty()) return DISC_GONE; // the file is still missing
    return is_slow ? DISC_ANSWERS : DISC_BACK;
}

void cd_disc_init(const char* path) {
    if (path) put_in(open_disc(path));
}

bool cd_disc_mounted() { return s_disc.image != nullptr; }
bool cdrom_has_disc() { return s_disc.image && !g_cd.lid.open; }
const char* cd_disc_region() { return s_disc.region; }

bool cd_disc_read_raw(i32 lba, u8* sector) { return iso_read_raw_sector(s_disc.image, lba, sector, 2352); }
bool cd_disc_read_user(i32 lba, u8* data) { return iso_read_sector(s_disc.image, lba, data, 2048); }
bool cd_disc_read_audio(i32 lba, u8* sector) { return iso_read_cdda_sector(s_disc.image, lba, sector, 2352); }

int cd_track_count() { return std::max(iso_cdda_track_count(s_disc.image), 1); }
bool cd_track_is_audio(int track) { return iso_cdda_track_is_audio(s_disc.image, track); }
i32 cd_track_start(int track) { return i32(iso_cdda_track_start_lba(s_disc.image, track)); }
i32 cd_track_pregap(int track) { return i32(iso_cdda_track_pregap_lba(s_disc.image, track)); }
i32 cd_disc_end() { return i32(iso_cdda_sector_count(s_disc.image)); }
bool cd_disc_has(i32 lba) { return lba >= 0 && u32(lba) < iso_sector_count(s_disc.image) + iso_missing_sectors(s_disc.image); }

u32 cdrom_mounted_sector_count() { return iso_sector_count(s_disc.image); }
int cdrom_mounted_track_count() { return s_disc.image ? iso_track_count(s_disc.image) : 0; }

// --- The title's discs ---

void cdrom_disc_roster_set(const char* const* paths, int count, int selected) {
    s_roster.count = s_roster.selected = 0;
    if (!paths) return;
    for (int i = 0; i < std::min(count, MOST_DISCS); i++) {
        const size_t length = paths[i] ? strlen(paths[i]) : sizeof s_roster.paths[0];
        if (length >= sizeof s_roster.paths[0]) continue;
        memcpy(s_roster.paths[s_roster.count++], paths[i], length + 1);
        // Discs that are left out must not shift the selection.
        if (i + 1 == selected) s_roster.selected = s_roster.count;
    }
}

int cdrom_disc_roster_count() { return s_roster.count; }
int cdrom_disc_selected() { return s_roster.selected; }
const char* cdrom_disc_roster_path(int number) {
    return number >= 1 && number <= s_roster.count ? s_roster.paths[number - 1] : nullptr;
}

bool cdrom_disc_select(int number) {
    const char* path = cdrom_disc_roster_path(number);
    const Mounted disc = path && *path ? open_disc(path) : Mounted();
    if (!disc.image) return false;
    open_lid();
    put_in(disc);
    const int previous = std::exchange(s_roster.selected, number);
    cd_read_drop_sectors();
    g_cd.last.lba = -1;
    g_cd.last.size = 0;
    g_cd.target_known = false;
    cd_warm_reset();
    savestate_set_disc_scope(s_roster.count > 1 ? number : 0);
    cd_trace('M', u32(number), u32(previous));
    return true;
}
