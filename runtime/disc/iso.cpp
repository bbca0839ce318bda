#include "runtime/disc/iso.h"

#include "common/host_spans.h"
#include "platform/drives.h"
#include "runtime/disc/iso_reader.h"

#include <cstring>
#include <functional>
#include <memory>
#include <utility>

const IsoContent* g_iso_content;

// --- The image. Its drive may not answer, so every read is a DriveQuestion ---

namespace {

struct Sectors {
    static constexpr u32 MOST = 16, NOWHERE = ~0u;
    u32 lba = NOWHERE, count = 0;
    bool raw = false;
    u8 bytes[MOST][RAW_SECTOR_SIZE];

    bool begin_at(u32 sector, bool as_raw) const { return raw == as_raw && sector == lba; }
    bool hold(u32 sector, bool as_raw) const { return raw == as_raw && sector - lba < count; }
    void read(PS1::ISOReader& image, u32 wanted) {
        const auto one = raw ? &PS1::ISOReader::ReadRawSector : &PS1::ISOReader::ReadSector;
        while (count < wanted && (image.*one)(lba + count, bytes[count])) count++;
    }
};

} // namespace

struct MountedDisc {
    std::shared_ptr<Sectors> sectors = std::make_shared<Sectors>();
    // While a request to the drive is open, `image` and `next` belong to the thread that serves it. Other threads may then only
    // use the image's table of contents.
    std::shared_ptr<PS1::ISOReader> image = std::make_shared<PS1::ISOReader>();
    std::shared_ptr<Sectors> next = std::make_shared<Sectors>();
    DriveQuestion question;
    bool should_retry = false, is_opening = false;

    bool read(u32 lba, bool raw, u8* sector);
    std::string reopen();

private:
    std::function<void()> reading(u32 lba, bool raw);
};

std::function<void()> MountedDisc::reading(u32 lba, bool raw) {
    next->lba = lba;
    next->raw = raw;
    next->count = 0;
    // Starting a thread takes longer than reading a sector. So if this needs a thread, it reads several sectors at once.
    const u32 wanted = drives_are_waited_for() ? 1 : Sectors::MOST;
    return [image = image, sectors = next, wanted] { sectors->read(*image, wanted); };
}

// Reads a sector. The sectors after it are read in advance, while the guest is busy with this one.
bool MountedDisc::read(u32 lba, bool raw, u8* sector) {
    should_retry = false;
    if (is_opening) return false; // the image is being reopened, so its table of contents changes
    const bool has_sector = raw ? image->HasRawSector(lba) : lba < image->GetSectorCount();
    if (!has_sector) return false;
    if (!sectors->hold(lba, raw)) {
        should_retry = !question.wait();
        if (!should_retry && !next->begin_at(lba, raw)) should_retry = !question.ask(reading(lba, raw));
        if (should_retry) return false;
        std::swap(sectors, next);
        // Forget the previous sectors. If reading them has failed, the failure would otherwise be reported again without
        // another try.
        next->lba = Sectors::NOWHERE;
        if (!sectors->hold(lba, raw)) return false;
        if (!drives_are_waited_for()) question.begin(reading(lba + sectors->count, raw));
    }
    memcpy(sector, sectors->bytes[lba - sectors->lba], raw ? RAW_SECTOR_SIZE : USER_DATA_SIZE);
    return true;
}

std::string MountedDisc::reopen() {
    if (question.is_open()) return image->GetBinPath();
    if (should_retry) return ""; // the drive has answered by now, so the sector can be read again
    const auto missing = std::make_shared<std::string>();
    is_opening = !question.ask([image = image, missing] { *missing = image->Reopen(); });
    return is_opening ? image->GetBinPath() : *missing;
}

IsoHandle iso_open(const char* path) {
    auto disc = std::make_unique<MountedDisc>();
    bool is_open = false;
    ask_drive(path, is_open, [image = disc->image, name = std::string(path)](bool& opened) { opened = image->Open(name); });
    return is_open ? disc.release() : nullptr;
}

void iso_close(IsoHandle disc) { delete disc; }
std::string iso_reopen(IsoHandle disc) { return disc ? disc->reopen() : ""; }
bool iso_should_retry(IsoHandle disc) { return disc && disc->should_retry; }

// --- Sectors ---

static int read(IsoHandle disc, int lba, bool raw, void* buffer, int length) {
    const u32 size = raw ? RAW_SECTOR_SIZE : USER_DATA_SIZE;
    if (!disc || !buffer || length < int(size)) return 0;
    u8* sector = static_cast<u8*>(buffer);
    const u64 start = host_span_begin();
    const bool done = (g_iso_content && g_iso_content->read_extent(u32(lba), raw, sector)) || disc->read(u32(lba), raw, sector);
    if (done && g_iso_content) g_iso_content->patch(u32(lba), raw, sector);
    host_span_end(SPAN_DISC_READ, start, u32(lba));
    return done;
}

int iso_read_sector(IsoHandle disc, int lba, void* buffer, int length) { return read(disc, lba, false, buffer, length); }

int iso_read_raw_sector(IsoHandle disc, int lba, void* buffer, int length) { return read(disc, lba, true, buffer, length); }

static u32 mods_track_count() { return g_iso_content ? g_iso_content->track_count() : 0; }

int iso_read_cdda_sector(IsoHandle disc, int lba, void* buffer, int length) {
    if (!mods_track_count()) return iso_read_raw_sector(disc, lba, buffer, length);
    if (!disc || !buffer || length < int(RAW_SECTOR_SIZE)) return 0;
    u8* sector = static_cast<u8*>(buffer);
    u32 image_lba;
    const IsoAudio audio = g_iso_content->read_audio(u32(lba), sector, &image_lba);
    return audio == IsoAudio::read || (audio == IsoAudio::from_image && disc->read(image_lba, true, sector));
}

// --- The table of contents ---

static u32 extent_start() { return g_iso_content ? g_iso_content->extent_start() : 0; }
static bool is_extent(IsoHandle disc, int track) { return extent_start() && track == disc->image->TrackCount() + 1; }

u32 iso_sector_count(IsoHandle disc) {
    if (!disc) return 0;
    const u32 count = disc->image->GetSectorCount();
    return g_iso_content ? g_iso_content->sector_count(count) : count;
}
u32 iso_missing_sectors(IsoHandle disc) { return disc ? disc->image->MissingSectors() : 0; }
int iso_track_count(IsoHandle disc) { return disc ? disc->image->TrackCount() + (extent_start() != 0) : 1; }
u32 iso_track_start_lba(IsoHandle disc, int track) {
    if (!disc) return 0;
    return is_extent(disc, track) ? extent_start() : disc->image->TrackStartLBA(track);
}
u32 iso_track_pregap_lba(IsoHandle disc, int track) {
    if (!disc) return 0;
    return is_extent(disc, track) ? extent_start() : disc->image->TrackPregapLBA(track);
}
int iso_track_is_audio(IsoHandle disc, int track) { return disc && disc->image->TrackIsAudio(track); }

u32 iso_cdda_sector_count(IsoHandle disc) {
    return mods_track_count() ? g_iso_content->audio_track_start(0) : iso_sector_count(disc);
}
int iso_cdda_track_count(IsoHandle disc) {
    const u32 tracks = mods_track_count();
    return tracks ? int(tracks) : iso_track_count(disc);
}
u32 iso_cdda_track_start_lba(IsoHandle disc, int track) {
    return mods_track_count() ? g_iso_content->audio_track_start(track) : iso_track_start_lba(disc, track);
}
u32 iso_cdda_track_pregap_lba(IsoHandle disc, int track) {
    return mods_track_count() ? g_iso_content->audio_track_start(track) : iso_track_pregap_lba(disc, track);
}
int iso_cdda_track_is_audio(IsoHandle disc, int track) {
    const u32 tracks = mods_track_count();
    return tracks ? track >= 2 && track <= int(tracks) : iso_track_is_audio(disc, track);
}
