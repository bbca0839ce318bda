// The tracks of a derived disc. A delta file replaces a single file, the one with the game's data. CD audio either follows the
// data in that file, or is in separate files beside the player's disc. If a file contains both but the delta only covers the
// data, the audio is copied.
#include "platform/files.h"
#include "runtime/disc/cue_sheet.h"
#include "runtime/disc/disc_path.h"
#include "runtime/disc/iso_reader.h"
#include "runtime/mods/mod_runtime_local.h"

#include <fmt/format.h>
#include <fstream>
#include <vector>

namespace PSXTovelV4 {

namespace fs = std::filesystem;

static i32 track_begin(const CueTrack& track) { return track.has_index0 ? track.index0 : track.index1; }

static std::string position(i32 frames) {
    return fmt::format("{:02}:{:02}:{:02}", frames / 4500, frames / 75 % 60, frames % 75);
}

// Returns the number of frames by which the tracks after the data move, because the size of the data has changed. Returns 0
// if the data wouldn't fit.
static i32 frames_moved(const CueSheet& sheet, size_t data_file, const fs::path& image) {
    const i64 bytes = file_size(image.string()) - file_size(sheet.files[data_file].path.string());
    const i64 more = bytes / i64(RAW_SECTOR_SIZE);
    i32 data_begins = -1;
    for (const CueTrack& track : sheet.tracks) {
        if (track.file_index != data_file) continue;
        if (data_begins < 0)
            data_begins = track.index1;
        else // the next track
            return track_begin(track) + more > data_begins ? i32(more) : 0;
    }
    return 0;
}

static std::string track_lines(const CueTrack& track, i32 moved) {
    std::string text = fmt::format("  TRACK {:02} ", track.number);
    if (track.audio)
        text += "AUDIO\n";
    else
        text += track.sector_size ? fmt::format("MODE2/{}\n", track.sector_size) : "MODE2\n";
    if (track.pregap) text += "    PREGAP " + position(track.pregap) + "\n";
    if (track.has_index0) text += "    INDEX 00 " + position(track.index0 + moved) + "\n";
    text += "    INDEX 01 " + position(track.index1 + moved) + "\n";
    if (track.postgap) text += "    POSTGAP " + position(track.postgap) + "\n";
    return text;
}

// Returns the first audio track that follows the data in the same file, if the new image lacks that track. Returns null if the
// image has all tracks. The image's size tells which is the case.
static const CueTrack* track_left_out(const CueSheet& sheet, size_t data_file, const fs::path& image) {
    const i64 whole = file_size(sheet.files[data_file].path.string()), made = file_size(image.string());
    for (const CueTrack& track : sheet.tracks) {
        const i64 begin = track_begin(track) * i64(RAW_SECTOR_SIZE);
        if (track.file_index == data_file && track.audio && begin > 0) return made - begin < whole - made ? &track : nullptr;
    }
    return nullptr;
}

static bool copy_from(const fs::path& file, i64 begin, const fs::path& to, std::string* error) {
    const auto is_copied = [&, size = file_size(file.string()) - begin] { return file_size(to.string()) == size; };
    if (is_copied()) return true;
    std::ifstream source(file, std::ios::binary);
    std::ofstream copy(to, std::ios::binary);
    source.seekg(begin);
    std::vector<char> block(4 << 20);
    bool goes_on = true;
    while (source && copy && goes_on) {
        source.read(block.data(), std::streamsize(block.size()));
        copy.write(block.data(), source.gcount());
        goes_on = preparation_continues(-1, "Copying the disc's music", error);
    }
    copy.close();
    if (is_copied()) return true;
    std::error_code ignored;
    // If the disk was too small for the file, this makes room again.
    fs::remove(to, ignored);
    return goes_on && set_error(error, "cannot copy the disc's music to " + to.string());
}

bool add_stock_tracks(fs::path& image, std::string* error) {
    const DiscPathResolution stock = resolve_disc_path(mods().measured_disc);
    const CueSheet sheet = stock.mounted_via_cue ? parse_cue_sheet(stock.mount_path) : CueSheet();
    if (sheet.tracks.size() < 2) return true;
    const size_t data_file = sheet.data_file_index();
    const CueTrack* left_out = track_left_out(sheet, data_file, image);
    const i32 moved = left_out ? -track_begin(*left_out) : frames_moved(sheet, data_file, image);
    const fs::path music = fs::path(image).replace_extension(".music");
    if (left_out && !copy_from(sheet.files[data_file].path, -moved * i64(RAW_SECTOR_SIZE), music, error)) return false;
    std::string text;
    for (size_t i = 0; i < sheet.files.size(); i++) {
        const fs::path& file = i == data_file ? image : sheet.files[i].path;
        text += "FILE \"" + fs::absolute(file).string() + "\" BINARY\n";
        bool is_behind_data = false;
        for (const CueTrack& track : sheet.tracks) {
            if (track.file_index != i) continue;
            if (&track == left_out) text += "FILE \"" + fs::absolute(music).string() + "\" BINARY\n";
            text += track_lines(track, is_behind_data ? moved : 0);
            is_behind_data |= i == data_file && !track.audio;
        }
    }
    const fs::path own = fs::path(image).replace_extension(".cue");
    std::string why;
    if (!write_file_atomic(own, text.data(), text.size(), &why))
        return set_error(error, "cannot write " + own.string() + ": " + why);
    if (!parse_cue_sheet(own).usable())
        return set_error(error,
                         "This mod can't use the disc's music, because a cue sheet can't hold the folder's name.\nRename " +
                             stock.mount_path.parent_path().string());
    image = own;
    return true;
}

} // namespace PSXTovelV4
