#include "runtime/disc/chd_disc.h"

#include "platform/files.h"
#include "runtime/disc/cd_sector.h"
#include "runtime/disc/chd_format.h"

#include <charconv>
#include <cstring>
#include <optional>
#include <string_view>

namespace PS1 {
namespace {

constexpr u32 MAX_TRACKS = 99;
constexpr u32 TRACK_ALIGNMENT = 4; // tracks are stored at multiples of 4 frames

// How each type of track stores its sectors. The stored bytes always begin at byte 0 of the frame.
struct ModeLayout {
    const char* name;
    u32 stored; // number of stored bytes
    u32 user;   // offset of the user data within them
};
constexpr ModeLayout LAYOUTS[] = {
    {"MODE1", 2048, 0},       {"MODE1_RAW", 2352, 16},     {"MODE2", 2336, 8},      {"MODE2_FORM1", 2048, 0},
    {"MODE2_FORM2", 2324, 0}, {"MODE2_FORM_MIX", 2336, 8}, {"MODE2_RAW", 2352, 24}, {"AUDIO", 2352, 24},
};

const ModeLayout& layout(CHDTrackMode mode) { return LAYOUTS[static_cast<int>(mode)]; }

// Returns the offset of the user data in a frame. Many cue sheets call the console's discs mode 1, and so do images that were
// made from such sheets. The sector's own header has the right mode.
u32 user_offset(CHDTrackMode mode, const u8* frame) {
    const bool misnamed = mode == CHDTrackMode::MODE1_RAW && frame[15] == 2;
    return layout(misnamed ? CHDTrackMode::MODE2_RAW : mode).user;
}

struct TrackEntry {
    CHDTrackMode mode{};
    u32 number = 0, frames = 0, pregap = 0, postgap = 0;
    bool pregap_stored = false;
};

// Returns the value after "NAME:" in a list of fields that are separated by blanks.
std::optional<std::string_view> field(std::string_view text, std::string_view name) {
    for (size_t at = 0; at < text.size();) {
        const size_t end = std::min(text.find(' ', at), text.size());
        const std::string_view word = text.substr(at, end - at);
        if (word.size() > name.size() && word.starts_with(name) && word[name.size()] == ':')
            return word.substr(name.size() + 1);
        at = end + 1;
    }
    return std::nullopt;
}

bool number_field(std::string_view text, std::string_view name, u32& value) {
    const auto word = field(text, name);
    return word && std::from_chars(word->data(), word->data() + word->size(), value).ec == std::errc() &&
           value <= MAX_DISC_SECTORS;
}

bool parse_track(std::string_view text, bool with_gaps, TrackEntry& track) {
    const auto type = field(text, "TYPE");
    if (!type || !field(text, "SUBTYPE") || !number_field(text, "TRACK", track.number) ||
        !number_field(text, "FRAMES", track.frames) || track.frames == 0)
        return false;
    if (with_gaps) {
        const auto gap_type = field(text, "PGTYPE");
        if (!gap_type || !field(text, "PGSUB") || !number_field(text, "PREGAP", track.pregap) ||
            !number_field(text, "POSTGAP", track.postgap))
            return false;
        track.pregap_stored = gap_type->starts_with('V') || gap_type->starts_with('v');
    }
    for (size_t mode = 0; mode < std::size(LAYOUTS); mode++) {
        if (*type != LAYOUTS[mode].name) continue;
        track.mode = static_cast<CHDTrackMode>(mode);
        return true;
    }
    return false;
}

enum class Found { TRACK, END, DAMAGE };

Found read_track(chd_file* file, u32 index, TrackEntry& track) {
    char text[256] = {};
    const auto get = [&](u32 tag) {
        u32 length, found_tag;
        u8 flags;
        return chd_get_metadata(file, tag, index, text, sizeof text - 1, &length, &found_tag, &flags);
    };
    chd_error error = get(CDROM_TRACK_METADATA2_TAG);
    const bool with_gaps = error == CHDERR_NONE;
    if (!with_gaps) error = get(CDROM_TRACK_METADATA_TAG);
    if (error == CHDERR_METADATA_NOT_FOUND) return Found::END;
    if (error != CHDERR_NONE || !parse_track(text, with_gaps, track)) return Found::DAMAGE;
    return track.number == index + 1 ? Found::TRACK : Found::DAMAGE;
}

// Swaps the bytes of the samples, which are big-endian in the image, and little-endian in a raw dump.
void swap_samples(u8* bytes, u32 size) {
    for (u32 i = 0; i < size; i += 2) std::swap(bytes[i], bytes[i + 1]);
}

// The frame that holds a sector, and the span it belongs to. A gap has no frame.
struct Frame {
    const CHDSpan* span = nullptr; // null if the sector is outside the disc, or unreadable
    const u8* data = nullptr;
};

const CHDSpan* find_span(const CHDState& chd, u32 lba) {
    for (const CHDSpan& span : chd.spans)
        if (lba >= span.start_lba && lba - span.start_lba < span.count) return &span;
    return nullptr;
}

Frame find_frame(CHDState& chd, u32 lba) {
    const CHDSpan* span = find_span(chd, lba);
    if (!span || !span->has_data) return {span, nullptr};
    const u64 frame = span->chd_frame + (lba - span->start_lba);
    const i64 hunk = static_cast<i64>(frame / chd.frames_per_hunk);
    if (hunk != chd.cached_hunk) {
        const bool read = chd_read(chd.file, static_cast<u32>(hunk), chd.hunk.data()) == CHDERR_NONE;
        chd.cached_hunk = read ? hunk : -1;
        if (!read) return {};
    }
    return {span, &chd.hunk[frame % chd.frames_per_hunk * CHD_FRAME_SIZE]};
}

constexpr u32 SMALLEST_RAW = 2336; // size of a sector without its header, which can be generated

} // namespace

CHDState::~CHDState() {
    if (file) chd_close(file);
}

std::unique_ptr<CHDState> open_chd(const std::string& path, std::vector<CDTrack>& tracks) {
    auto chd = std::make_unique<CHDState>();
    if (chd_open(path.c_str(), CHD_OPEN_READ, nullptr, &chd->file) != CHDERR_NONE) return nullptr;
    chd->file_size = file_size(path);
    const chd_header& header = *chd_get_header(chd->file);
    if (header.hunkbytes == 0 || header.hunkbytes % CHD_FRAME_SIZE || header.hunkbytes > CHD_MAX_HUNK_SIZE) return nullptr;
    chd->frames_per_hunk = header.hunkbytes / CHD_FRAME_SIZE;
    chd->hunk.resize(header.hunkbytes);
    const u64 stored_frames = header.logicalbytes / CHD_FRAME_SIZE;

    u32 lba = 0;
    u64 frame = 0;
    const auto add = [&](u32 count, CHDTrackMode mode, bool has_data) {
        if (count > 0) chd->spans.push_back({lba, count, has_data ? frame : 0, mode, has_data});
        lba += count;
    };
    for (u32 index = 0; index < MAX_TRACKS; index++) {
        TrackEntry track;
        const Found found = read_track(chd->file, index, track);
        if (found == Found::END) break;
        if (found == Found::DAMAGE || frame + track.frames > stored_frames) return nullptr;

        // Addresses begin after the first track's pregap.
        const bool is_first = tracks.empty();
        const u32 pregap_lba = lba, stored_pregap = track.pregap_stored ? std::min(track.pregap, track.frames) : 0;
        const u32 skipped = is_first ? stored_pregap : 0;
        if (!track.pregap_stored && !is_first) add(track.pregap, track.mode, false);
        tracks.push_back(
            {static_cast<i32>(track.number), track.mode == CHDTrackMode::AUDIO, lba + stored_pregap - skipped, pregap_lba});
        const u64 next = frame + (track.frames + TRACK_ALIGNMENT - 1) / TRACK_ALIGNMENT * TRACK_ALIGNMENT;
        frame += skipped;
        add(track.frames - skipped, track.mode, true);
        add(track.postgap, track.mode, false);
        frame = next;
        if (lba > MAX_DISC_SECTORS) return nullptr;
    }
    if (tracks.empty()) return nullptr;
    chd->total_frames = lba;
    return chd;
}

bool chd_has_raw(const CHDState& chd, u32 lba) {
    const CHDSpan* span = find_span(chd, lba);
    return span && (!span->has_data || layout(span->mode).stored >= SMALLEST_RAW);
}

bool read_chd_raw(CHDState& chd, u32 lba, u8* buffer) {
    if (!chd_has_raw(chd, lba)) return false;
    const Frame frame = find_frame(chd, lba);
    if (!frame.span) return false;
    if (!frame.data) {
        std::memset(buffer, 0, RAW_SECTOR_SIZE);
        return true;
    }
    const u32 stored = layout(frame.span->mode).stored;
    if (stored == SMALLEST_RAW) cd_write_header(buffer, lba, 2);
    std::memcpy(buffer + RAW_SECTOR_SIZE - stored, frame.data, stored);
    if (frame.span->mode == CHDTrackMode::AUDIO) swap_samples(buffer, RAW_SECTOR_SIZE);
    return true;
}

bool read_chd_user(CHDState& chd, u32 lba, u8* buffer) {
    const Frame frame = find_frame(chd, lba);
    if (!frame.span) return false;
    if (!frame.data) {
        std::memset(buffer, 0, USER_DATA_SIZE);
        return true;
    }
    std::memcpy(buffer, frame.data + user_offset(frame.span->mode, frame.data), USER_DATA_SIZE);
    if (frame.span->mode == CHDTrackMode::AUDIO) swap_samples(buffer, USER_DATA_SIZE);
    return true;
}

} // namespace PS1
