#include "runtime/disc/iso_reader.h"

#include "platform/drives.h"
#include "platform/files.h"
#include "runtime/disc/cd_sector.h"
#include "runtime/disc/chd_disc.h"
#include "runtime/disc/cue_sheet.h"

#include <algorithm>
#include <cstring>
#include <filesystem>

using PSXTovelV4::CueSheet;
using PSXTovelV4::CueTrack;
using PSXTovelV4::path_has_extension_ci;
namespace fs = std::filesystem;

namespace PS1 {
namespace {

constexpr size_t MAX_TRACKS = 99;

struct TrackFile {
    std::ifstream stream;
    u64 size = 0;
    bool raw = false;
};

// Opens a track file and finds out how its sectors are stored. The tracks in the cue sheet tell that. Otherwise, the file's
// sync pattern or its size does.
bool open_track_file(const fs::path& path, const CueSheet& cue, size_t index, TrackFile& file) {
    if (!is_file_or_drive(path)) return false;
    file.stream.open(path, std::ios::binary);
    file.stream.seekg(0, std::ios::end);
    const std::streamoff size = file.stream.tellg();
    if (!file.stream || size < 1) return false;
    file.size = static_cast<u64>(size);

    i32 sector_size = 0;
    for (const CueTrack& track : cue.tracks) {
        if (track.file_index != index || track.sector_size == 0) continue;
        if (sector_size != 0 && sector_size != track.sector_size) return false;
        sector_size = track.sector_size;
    }
    if (sector_size == 2336) return false;
    file.raw = sector_size == static_cast<i32>(RAW_SECTOR_SIZE);
    if (sector_size != 0) return true;

    char start[sizeof CD_SYNC];
    file.stream.seekg(0);
    file.stream.read(start, sizeof start);
    file.raw = file.stream.gcount() == sizeof start ? std::memcmp(start, CD_SYNC, sizeof start) == 0
                                                    : file.size % RAW_SECTOR_SIZE == 0;
    file.stream.clear();
    return true;
}

bool on_disc(i32 sectors) { return sectors >= 0 && sectors <= static_cast<i32>(MAX_DISC_SECTORS); }

// Returns whether the sheet describes a disc. It may only have files of sectors and no more tracks than a disc can have, and
// every position has to be on the disc.
bool mountable(const CueSheet& cue) {
    return cue.opened && !cue.files.empty() && cue.files.size() <= MAX_TRACKS && !cue.has_non_binary_file() &&
           cue.tracks.size() <= MAX_TRACKS && std::all_of(cue.tracks.begin(), cue.tracks.end(), [](const CueTrack& t) {
               return on_disc(t.index0) && on_disc(t.index1) && on_disc(t.pregap) && on_disc(t.postgap);
           });
}

// Returns the cue sheet at `path`. A single image file is treated like a sheet with one file and no tracks.
CueSheet sheet_for(const std::string& path) {
    if (path_has_extension_ci(path, ".cue")) return PSXTovelV4::parse_cue_sheet(path);
    CueSheet sheet;
    sheet.opened = true;
    sheet.files.push_back({path, path, true, true});
    return sheet;
}

u32 track_begin(const CueTrack& track) { return static_cast<u32>(track.has_index0 ? track.index0 : track.index1); }

} // namespace

ISOReader::ISOReader() = default;
ISOReader::~ISOReader() = default;

bool ISOReader::Open(const std::string& path) {
    Close();
    if (!drive_answers(path)) return false;
    open_ = path_has_extension_ci(path, ".chd") ? OpenCHD(path) : OpenFiles(sheet_for(path));
    if (!open_) {
        Close();
        return false;
    }
    ParseVolumeDescriptor();
    return true;
}

void ISOReader::Close() {
    open_ = false;
    volume_id_.clear();
    path_.clear();
    root_ = {};
    tracks_.clear();
    segments_.clear();
    spans_.clear();
    total_sectors_ = volume_sectors_ = 0;
    chd_.reset();
}

bool ISOReader::OpenCHD(const std::string& path) {
    chd_ = open_chd(path, tracks_);
    path_ = path;
    if (chd_) total_sectors_ = chd_->total_frames;
    return chd_ != nullptr;
}

bool ISOReader::OpenFiles(const CueSheet& cue) {
    if (!mountable(cue)) return false;
    for (size_t i = 0; i < cue.files.size(); i++) {
        TrackFile file;
        if (!open_track_file(cue.files[i].path, cue, i, file)) return false;
        const u64 count = file.size / (file.raw ? RAW_SECTOR_SIZE : USER_DATA_SIZE);
        if (count > MAX_DISC_SECTORS) return false;
        segments_.push_back({cue.files[i].path.string(), std::move(file.stream), static_cast<i64>(file.size), 0,
                             static_cast<u32>(count), file.raw});
    }
    path_ = segments_.front().path;
    return BuildMap(cue);
}

std::string ISOReader::Reopen() {
    if (chd_) {
        std::vector<CDTrack> tracks;
        auto chd = file_size_on_drive(path_) == chd_->file_size ? open_chd(path_, tracks) : nullptr;
        if (!chd || chd->total_frames != chd_->total_frames) return path_;
        chd_ = std::move(chd);
    }
    for (BinSegment& segment : segments_) {
        if (file_size_on_drive(segment.path) != segment.size) return segment.path;
        segment.stream = std::ifstream(segment.path, std::ios::binary);
    }
    return {};
}

// Lays out the files one after the other, with a gap wherever the sheet asks for silence that is in no file. So a track's
// position on the disc can differ from its position in the file.
//
// Addresses begin at index 1 of the first track. The track's pregap comes before them, whether it is in a file or not.
bool ISOReader::BuildMap(const CueSheet& cue) {
    u32 lba = 0;
    const auto add = [&](u32 count, i32 segment, u32 file_sector) {
        if (count > 0) spans_.push_back({lba, count, segment, file_sector});
        lba += count;
    };
    for (size_t s = 0; s < segments_.size(); s++) {
        BinSegment& segment = segments_[s];
        const i32 id = static_cast<i32>(s);
        segment.start_lba = lba;
        u32 position = 0; // position in the file; everything before it has been laid out
        for (size_t t = 0; t < cue.tracks.size(); t++) {
            const CueTrack& track = cue.tracks[t];
            if (track.file_index != s) continue;
            const bool is_first = lba == 0 && tracks_.empty();
            if (is_first) position = std::min(u32(track.index1), segment.sector_count);
            const u32 begin = std::clamp(track_begin(track), position, segment.sector_count);
            add(begin - position, id, position); // adds the rest of the previous track
            position = begin;

            const u32 pregap_lba = lba;
            if (!is_first) add(static_cast<u32>(track.pregap), -1, 0);
            const u32 index1 = static_cast<u32>(track.index1);
            tracks_.push_back({track.number, track.audio, lba + (index1 > begin ? index1 - begin : 0), pregap_lba});

            if (track.postgap > 0) {
                const bool last = t + 1 == cue.tracks.size() || cue.tracks[t + 1].file_index != s;
                const u32 end =
                    last ? segment.sector_count : std::clamp(track_begin(cue.tracks[t + 1]), begin, segment.sector_count);
                add(end - begin, id, begin);
                add(static_cast<u32>(track.postgap), -1, 0);
                position = end;
            }
            if (lba > MAX_DISC_SECTORS) return false;
        }
        add(segment.sector_count - position, id, position);
        if (lba > MAX_DISC_SECTORS) return false;
    }
    if (tracks_.empty()) tracks_.push_back({1, false, 0, 0});
    total_sectors_ = lba;
    return true;
}

const ISOReader::BinSpan* ISOReader::SpanForLBA(u32 lba) const {
    for (const BinSpan& span : spans_)
        if (lba >= span.start_lba && lba - span.start_lba < span.count) return &span;
    return nullptr;
}

// Reads `length` bytes of a sector, beginning at `offset`.
bool ISOReader::ReadFromFile(const BinSpan& span, u32 lba, u32 offset, u32 length, u8* buffer) {
    BinSegment& segment = segments_[static_cast<size_t>(span.segment)];
    const u64 sector = span.file_sector + (lba - span.start_lba);
    const u64 size = segment.raw ? RAW_SECTOR_SIZE : USER_DATA_SIZE;
    segment.stream.clear();
    segment.stream.seekg(static_cast<std::streamoff>(sector * size + offset));
    segment.stream.read(reinterpret_cast<char*>(buffer), length);
    return segment.stream.gcount() == length;
}

bool ISOReader::ReadSector(u32 lba, u8* buffer) {
    if (!open_ || !buffer) return false;
    if (chd_) return read_chd_user(*chd_, lba, buffer);
    const BinSpan* span = SpanForLBA(lba);
    if (!span) return false;
    if (span->segment < 0) {
        std::memset(buffer, 0, USER_DATA_SIZE);
        return true;
    }
    // The console's discs have sectors in mode 2, whatever the sheet says. So the user data follows the subheader.
    const u32 offset = segments_[static_cast<size_t>(span->segment)].raw ? 24 : 0;
    return ReadFromFile(*span, lba, offset, USER_DATA_SIZE, buffer);
}

bool ISOReader::ReadRawSector(u32 lba, u8* buffer) {
    if (!open_ || !buffer) return false;
    if (chd_) return read_chd_raw(*chd_, lba, buffer);
    if (!HasRawSector(lba)) return false;
    const BinSpan* span = SpanForLBA(lba);
    if (span->segment < 0) {
        std::memset(buffer, 0, RAW_SECTOR_SIZE);
        return true;
    }
    return ReadFromFile(*span, lba, 0, RAW_SECTOR_SIZE, buffer);
}

bool ISOReader::HasRawSector(u32 lba) const {
    if (chd_) return chd_has_raw(*chd_, lba);
    const BinSpan* span = SpanForLBA(lba);
    return span && (span->segment < 0 || segments_[static_cast<size_t>(span->segment)].raw);
}

u32 ISOReader::GetSectorCount() const { return total_sectors_; }

u32 ISOReader::MissingSectors() const {
    constexpr u32 GAP = 150; // number of sectors after a data track that images may lack
    const u32 there = GetSectorCount();
    // Where the last track begins according to the sheet. The image may end before that.
    const u32 last_track = tracks_.empty() ? 0 : tracks_.back().start_lba;
    if (there > 0 && last_track >= there) return last_track + 1 - there;
    const bool is_cut = volume_sectors_ > there + GAP && volume_sectors_ <= MAX_DISC_SECTORS;
    return is_cut ? volume_sectors_ - there : 0;
}

const CDTrack* ISOReader::FindTrack(int number) const {
    for (const CDTrack& track : tracks_)
        if (track.number == number) return &track;
    return nullptr;
}

u32 ISOReader::TrackStartLBA(int track) const {
    const CDTrack* found = FindTrack(track);
    return found ? found->start_lba : 0;
}

u32 ISOReader::TrackPregapLBA(int track) const {
    const CDTrack* found = FindTrack(track);
    return found ? found->pregap_lba : 0;
}

bool ISOReader::TrackIsAudio(int track) const {
    const CDTrack* found = FindTrack(track);
    return found && found->audio;
}

bool ISOReader::FirstFileIsRaw(const std::string& path, bool* raw) {
    if (!raw) return false;
    const CueSheet cue = sheet_for(path);
    TrackFile file;
    if (!cue.opened || cue.files.empty() || !open_track_file(cue.files[0].path, cue, 0, file)) return false;
    *raw = file.raw;
    return true;
}

} // namespace PS1
