// Applies the plan's changes to sectors of the disc when the drive reads them.
#include "common/log.h"
#include "runtime/disc/iso.h"
#include "runtime/include/console.h"
#include "runtime/mods/mod_runtime_local.h"

#include <algorithm>
#include <cstring>

namespace PSXTovelV4 {

using Write = ModResolution::Write;
using Overlay = ModResolution::Overlay;

enum : u32 { EXTENT_SECTOR = 2336 };

// --- Which changes affect a sector ---

void index_disc_content() {
    DiscContent& disc = mods().disc;
    const ModResolution& plan = mods().plan;
    for (size_t i = 0; i < plan.writes.size(); i++) {
        const Write& write = plan.writes[i];
        if (write.target == ModPatchTarget::disc_raw) disc.raw_writes[u32(write.address / RAW_SECTOR_SIZE)].push_back(i);
        if (write.target == ModPatchTarget::disc_user) disc.user_writes[u32(write.address / USER_DATA_SIZE)].push_back(i);
    }
    for (size_t i = 0; i < plan.overlays.size(); i++) {
        const Overlay& overlay = plan.overlays[i];
        const bool is_raw = overlay.target == ModPatchTarget::disc_raw;
        const u32 size = is_raw ? RAW_SECTOR_SIZE : USER_DATA_SIZE;
        auto& index = is_raw ? disc.raw_overlays : disc.user_overlays;
        const u64 end = overlay.offset + overlay.bytes->size();
        for (u64 sector = overlay.offset / size; sector * size < end; sector++) index[u32(sector)].push_back(i);
    }
}

static const std::vector<size_t>& touching(const DiscContent::Index& index, u32 sector) {
    static const std::vector<size_t> none;
    const auto found = index.find(sector);
    return found == index.end() ? none : found->second;
}

// Returns the plan's changes to the disc in the drive. There are none if another of the title's discs is in the drive.
static const DiscContent& in_drive() {
    static const DiscContent nothing;
    return psx_mod_mounted_disc() == mods().disc.number ? mods().disc : nothing;
}

// --- Changing a sector ---

static void reject(u32 sector, size_t at) {
    log_error("disc mod plan %s rejected at LBA %u+%zu (expected-byte guard failed; disc overlay disabled)",
              mods().plan.fingerprint.c_str(), sector, at);
    mods().disc.rejected = true;
}

// Applies all writes to the sector. If any of the expected bytes differ, applies none of them and returns false.
static bool apply_writes(const std::vector<size_t>& indexes, u32 sector, u8* data, u32 size) {
    const u64 begin = u64(sector) * size;
    const auto writes = [&](const auto& take) {
        for (const size_t i : indexes) {
            const Write& write = mods().plan.writes[i];
            const u64 at = write.address - begin;
            if (at + write.expected.size() <= size && !take(write, data + at)) return false;
        }
        return true;
    };
    return writes([&](const Write& write, const u8* at) {
               const auto wrong = std::mismatch(write.expected.begin(), write.expected.end(), at);
               if (wrong.first != write.expected.end()) reject(sector, size_t(wrong.second - data));
               return wrong.first == write.expected.end();
           }) &&
           writes([](const Write& write, u8* at) {
               std::ranges::copy(write.replace, at);
               for (const Write::Field& field : write.fields) std::ranges::copy(field.bytes, at + field.offset);
               return true;
           });
}

static void apply_overlays(const std::vector<size_t>& overlays, u8* data, u64 begin, u32 size) {
    for (const size_t i : overlays) {
        const Overlay& overlay = mods().plan.overlays[i];
        const u64 from = std::max(begin, overlay.offset);
        const u64 to = std::min(begin + size, overlay.offset + overlay.bytes->size());
        if (from < to) memcpy(data + (from - begin), overlay.bytes->data() + (from - overlay.offset), to - from);
    }
}

void patch_user_data(u32 sector, u8* data) {
    const DiscContent& disc = in_drive();
    if (disc.rejected || (disc.user_writes.empty() && disc.user_overlays.empty())) return;
    if (apply_writes(touching(disc.user_writes, sector), sector, data, USER_DATA_SIZE))
        apply_overlays(touching(disc.user_overlays, sector), data, u64(sector) * USER_DATA_SIZE, USER_DATA_SIZE);
}

// Changes a raw sector. If it is a mode 2, form 1 sector, this includes the changes that are given as offsets in the user data.
// The sector's error codes aren't updated.
void patch_raw_sector(u32 sector, u8* data) {
    const DiscContent& disc = in_drive();
    if (disc.rejected) return;
    const bool has_user_data = data[15] == 2 && !(data[18] & 0x20);
    if (!apply_writes(touching(disc.raw_writes, sector), sector, data, RAW_SECTOR_SIZE)) return;
    apply_overlays(touching(disc.raw_overlays, sector), data, u64(sector) * RAW_SECTOR_SIZE, RAW_SECTOR_SIZE);
    if (has_user_data) patch_user_data(sector, data + 24);
}

// --- What the drive sees ---

static void patch(u32 sector, bool raw, u8* data) { (raw ? patch_raw_sector : patch_user_data)(sector, data); }

static const DiscContent::Extent* extent_at(u32 sector) {
    for (const DiscContent::Extent& extent : in_drive().extents)
        if (sector - extent.start < extent.count) return &extent;
    return nullptr;
}

static bool read_extent(u32 sector, bool raw, u8* data) {
    const DiscContent::Extent* extent = extent_at(sector);
    if (!extent) return false;
    const u8* from = extent->data + u64(sector - extent->start) * EXTENT_SECTOR;
    if (!raw) {
        memcpy(data, from + 8, USER_DATA_SIZE);
        return true;
    }
    constexpr u8 sync[12] = {0, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 0};
    const auto bcd = [](u32 value) { return u8(value / 10 << 4 | value % 10); };
    const u32 time = sector + 150;
    memcpy(data, sync, sizeof sync);
    data[12] = bcd(time / 4500);
    data[13] = bcd(time / 75 % 60);
    data[14] = bcd(time % 75);
    data[15] = 2;
    memcpy(data + 16, from, EXTENT_SECTOR);
    return true;
}

static u32 extent_start() { return in_drive().extents.empty() ? 0 : in_drive().extents[0].start; }

static u32 sector_count(u32 image_sectors) {
    const auto& extents = in_drive().extents;
    return extents.empty() ? image_sectors : std::max(image_sectors, extents.back().start + extents.back().count);
}

// Returns the number of tracks, including the data track, or 0 if no plugin has added audio tracks.
static u32 track_count() { return in_drive().tracks.empty() ? 0 : u32(in_drive().tracks.size()) + 1; }

// Returns the first sector of an audio track, or 0 if there is none. Track 1 is the data track. With 0 as `number`, returns
// the end of the last track.
static u32 audio_track_start(int number) {
    const auto& tracks = in_drive().tracks;
    if (tracks.empty() || number < 0 || number == 1 || number > int(tracks.size()) + 1) return 0;
    return number ? tracks[size_t(number) - 2].start : tracks.back().start + tracks.back().count;
}

static IsoAudio read_audio(u32 sector, u8* data, u32* image_sector) {
    for (const DiscContent::Track& track : in_drive().tracks) {
        const u32 at = sector - track.start;
        if (at >= track.count) continue;
        *image_sector = track.image_sector + at;
        if (!track.data) return IsoAudio::from_image;
        memcpy(data, track.data + u64(at) * RAW_SECTOR_SIZE, RAW_SECTOR_SIZE);
        return IsoAudio::read;
    }
    return IsoAudio::missing;
}

void mod_runtime_enable_disc_patches() {
    static constexpr IsoContent content = {patch,       read_extent,       extent_start, sector_count,
                                           track_count, audio_track_start, read_audio};
    DiscContent& disc = mods().disc;
    disc.number = psx_mod_mounted_disc();
    const bool any = has_plan() && !(disc.extents.empty() && disc.tracks.empty() && disc.raw_writes.empty() &&
                                     disc.user_writes.empty() && disc.raw_overlays.empty() && disc.user_overlays.empty());
    g_iso_content = any ? &content : nullptr;
}

} // namespace PSXTovelV4
