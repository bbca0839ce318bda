#include "runtime/disc/cue_sheet.h"
#include "common/text.h"
#include "platform/files.h"

#include <algorithm>
#include <charconv>
#include <fstream>
#include <optional>

namespace fs = std::filesystem;

namespace PSXTovelV4 {
namespace {

constexpr size_t MAX_SHEET_BYTES = 1 << 20; // a disc has at most 99 tracks, so a sheet takes a few KB
constexpr size_t MAX_FILES = 99;            // limits the search for files; a sheet with more can't be mounted
constexpr const char* BLANKS = " \t\v\f";

// Removes the first word from the text and returns it.
std::string next_word(std::string& text) {
    const size_t begin = text.find_first_not_of(BLANKS);
    if (begin == std::string::npos) {
        text.clear();
        return std::string();
    }
    const size_t end = std::min(text.find_first_of(BLANKS, begin), text.size());
    std::string word = text.substr(begin, end - begin);
    text.erase(0, end);
    return word;
}

// Returns the number at the beginning of a word, or nothing if there is none. Returns -1 if the number is out of range.
std::optional<i32> number(const std::string& word) {
    i32 value = 0;
    const auto result = std::from_chars(word.data(), word.data() + word.size(), value);
    if (result.ec == std::errc::result_out_of_range) return -1;
    if (result.ec != std::errc()) return std::nullopt;
    return value;
}

// Converts "mm:ss:ff" to frames. Returns nothing if the word isn't a position, and -1 if the position can't be on a disc.
std::optional<i32> position(const std::string& word) {
    const size_t first = word.find(':');
    const size_t second = word.find(':', first + 1);
    if (first == std::string::npos || second == std::string::npos) return std::nullopt;
    const auto minutes = number(word.substr(0, first));
    const auto seconds = number(word.substr(first + 1, second - first - 1));
    const auto frames = number(word.substr(second + 1));
    if (!minutes || !seconds || !frames) return std::nullopt;
    constexpr i32 most = 100000;
    for (const i32 part : {*minutes, *seconds, *frames})
        if (part < 0 || part > most) return -1;
    const i64 sum = i64(*minutes) * 4500 + i64(*seconds) * 75 + *frames;
    return sum > INT32_MAX ? -1 : static_cast<i32>(sum);
}

i32 sector_size(const std::string& mode) {
    if (mode.find("AUDIO") != std::string::npos) return 2352;
    const size_t slash = mode.find('/');
    if (slash == std::string::npos) return 0;
    const i32 size = number(mode.substr(slash + 1)).value_or(0);
    return size == 2048 || size == 2336 || size == 2352 ? size : 0;
}

// Finds a file, ignoring upper and lower case. Returns an empty path if there is none.
fs::path find_in_any_case(const fs::path& wanted) {
    std::error_code error;
    if (fs::exists(wanted, error)) return wanted;
    return find_in_folder(wanted.has_parent_path() ? wanted.parent_path() : fs::path("."), [&](const fs::path& entry) {
        return same_in_any_case(entry.filename().string(), wanted.filename().string());
    });
}

// Finds files that were renamed. People often rename a game's files, but not the names inside the sheet. The new names then
// begin like the sheet's own name, and end as before.
void find_renamed(std::vector<CueFileRef>& files, const fs::path& cue) {
    if (files.empty()) return;
    const std::string title = cue.stem().string(), first = files[0].path.stem().string();
    // Length of the prefix that all names share. The loop finds it.
    size_t old_title = first.size();
    for (const CueFileRef& file : files) {
        const std::string name = file.path.stem().string();
        old_title =
            size_t(std::mismatch(first.begin(), first.begin() + old_title, name.begin(), name.end()).first - first.begin());
    }
    for (CueFileRef& file : files) {
        if (file.exists) continue;
        const std::string name = file.path.filename().string();
        // The first file may have exactly the sheet's name.
        const size_t replaced = &file == &files[0] ? first.size() : old_title;
        const fs::path renamed = find_in_folder(cue.parent_path(), [&](const fs::path& entry) {
            const std::string found = entry.filename().string();
            const size_t end = found.size() - std::min(found.size(), title.size());
            return end <= name.size() && end + replaced >= name.size() &&
                   same_in_any_case(found, title + name.substr(name.size() - end));
        });
        if (::file_size(renamed) > 0) file.path = renamed, file.exists = true;
    }
}

struct Parser {
    fs::path folder;
    CueSheet sheet;
    // The track whose INDEX 01 hasn't been read yet. Its number is 0 if there is no such track.
    CueTrack track{};
    i32 completed = 0;

    void line(const std::string& text) {
        std::string rest = text;
        std::string keyword = uppered(next_word(rest));
        // There may be no blank between the keyword and the quoted name.
        if (keyword.starts_with("FILE\"")) {
            rest = text.substr(text.find('"'));
            keyword = "FILE";
        }
        if (keyword == "FILE") return file(rest);
        rest = uppered(rest);
        if (keyword == "TRACK") return begin_track(rest);
        if (keyword == "INDEX") return index(rest);
        if (keyword != "PREGAP" && keyword != "POSTGAP") return;
        const auto length = position(next_word(rest));
        if (!length) return;
        if (keyword == "PREGAP")
            track.pregap = *length;
        else if (completed > 0)
            sheet.tracks.back().postgap = *length;
    }

    void file(std::string& rest) {
        track.index0 = 0; // a pregap at the end of the previous file belongs to that file's last track
        track.has_index0 = false;
        completed = 0;
        std::string name;
        const size_t quote = rest.find('"');
        if (quote == std::string::npos) {
            name = next_word(rest);
        } else {
            const size_t end = rest.find('"', quote + 1);
            if (end == std::string::npos) return;
            name = rest.substr(quote + 1, end - quote - 1);
            rest.erase(0, end + 1);
        }
        if (name.empty()) return;
        const fs::path path = resolve_cue_relative_file(folder, name);
        const bool binary = same_in_any_case(next_word(rest), "BINARY");
        sheet.files.push_back({std::move(name), path, binary, ::file_size(path) > 0});
    }

    void begin_track(std::string& rest) {
        const auto track_number = number(next_word(rest));
        const std::string mode = next_word(rest);
        if (!track_number || mode.empty()) return;
        track = {};
        track.number = *track_number;
        track.audio = mode.find("AUDIO") != std::string::npos;
        track.sector_size = sector_size(mode);
        completed = 0;
    }

    void index(std::string& rest) {
        const auto which = number(next_word(rest));
        const auto place = position(next_word(rest));
        if (!which || !place || track.number <= 0 || sheet.files.empty()) return;
        if (*which == 0) {
            track.index0 = *place;
            track.has_index0 = true;
        } else if (*which == 1) {
            track.index1 = *place;
            track.file_index = sheet.files.size() - 1;
            sheet.tracks.push_back(track);
            completed = track.number;
            track = {};
        }
    }
};

} // namespace

bool CueSheet::usable() const {
    return opened && !files.empty() &&
           std::all_of(files.begin(), files.end(), [](const CueFileRef& f) { return f.binary && f.exists; });
}

bool CueSheet::has_non_binary_file() const {
    return std::any_of(files.begin(), files.end(), [](const CueFileRef& f) { return !f.binary; });
}

size_t CueSheet::data_file_index() const {
    for (const CueTrack& track : tracks)
        if (!track.audio && track.file_index < files.size()) return track.file_index;
    return 0;
}

CueSheet parse_cue_sheet(const fs::path& cue) {
    Parser parser;
    parser.folder = cue.parent_path();
    std::error_code error;
    const auto size = fs::file_size(cue, error); // fails for pipes: opening one would wait for its writer
    std::ifstream stream;
    if (!error) stream.open(cue, std::ios::binary);
    if (error || !stream) return {};
    std::string text(std::min<size_t>(size, MAX_SHEET_BYTES), '\0');
    stream.read(text.data(), static_cast<std::streamsize>(text.size()));
    text.resize(static_cast<size_t>(stream.gcount()));
    if (text.starts_with("\xEF\xBB\xBF")) text.erase(0, 3);

    parser.sheet.opened = true;
    for (size_t begin = 0; begin < text.size() && parser.sheet.files.size() <= MAX_FILES;) {
        const size_t end = std::min(text.find_first_of("\r\n", begin), text.size());
        parser.line(text.substr(begin, end - begin));
        begin = end + 1;
    }
    find_renamed(parser.sheet.files, cue);
    return std::move(parser.sheet);
}

fs::path resolve_cue_relative_file(const fs::path& folder, const std::string& name) {
    std::string slashes = name;
    std::replace(slashes.begin(), slashes.end(), '\\', '/');
    // A sheet from another machine may name the folder that its files had there.
    for (const fs::path& written : {fs::path(slashes), fs::path(as_utf8(slashes))})
        for (const fs::path& way : {written, written.filename()}) // an absolute name replaces the folder
            if (const fs::path found = find_in_any_case(folder / way); !found.empty()) return found;
    return folder / slashes;
}

fs::path find_in_folder(const fs::path& folder, const std::function<bool(const fs::path&)>& wanted) {
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
        if (wanted(entry->path())) return entry->path();
    return {};
}

bool path_has_extension_ci(const fs::path& path, const char* extension) {
    const std::string own = path.extension().string();
    return !own.empty() && same_in_any_case(own, extension);
}

} // namespace PSXTovelV4
