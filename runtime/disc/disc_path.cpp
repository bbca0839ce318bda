#include "runtime/disc/disc_path.h"

#include "common/text.h"
#include "platform/drives.h"
#include "platform/files.h"
#include "runtime/disc/cue_sheet.h"

#include <algorithm>
#include <cctype>

namespace fs = std::filesystem;

namespace PSXTovelV4 {
namespace {

constexpr const char* IMAGE_EXTENSIONS[] = {".bin", ".img", ".iso", ".car"};

bool is_image(const fs::path& path) {
    return std::any_of(std::begin(IMAGE_EXTENSIONS), std::end(IMAGE_EXTENSIONS),
                       [&](const char* extension) { return path_has_extension_ci(path, extension); });
}

std::string quoted(const fs::path& path) {
    const std::u8string name = path.filename().u8string();
    return '"' + std::string(name.begin(), name.end()) + '"';
}

fs::path absolute_or_self(const fs::path& path) {
    if (path.empty() || path.is_absolute()) return path;
    std::error_code error;
    const fs::path absolute = fs::absolute(path, error);
    return error ? path : absolute;
}

bool same_file_path(const fs::path& a, const fs::path& b) {
    std::error_code error;
    return (fs::equivalent(a, b, error) && !error) || a.lexically_normal() == b.lexically_normal();
}

bool names(const CueSheet& sheet, const fs::path& track) {
    return std::any_of(sheet.files.begin(), sheet.files.end(),
                       [&](const CueFileRef& f) { return same_file_path(f.path, track); });
}

// Returns whether the sheet may refer to the track. This is a quick check, because resolving the files of every sheet in a
// large collection would take long. If a sheet was renamed together with its files, it shares their name.
bool may_name(const fs::path& cue, const fs::path& track) {
    constexpr u64 LONGEST = 1 << 20;
    const std::string name = lowered(track.filename().string());
    std::string text;
    if (name.starts_with(lowered(cue.stem().string()))) return true;
    if (read_text_file(cue, text, LONGEST) != FileRead::ok) return false;
    text = lowered(text);
    return text.find(name) != text.npos || as_utf8(text).find(name) != text.npos;
}

// Returns the cue sheet that the track belongs to. Prefers the sheet with the track's own name to others in the folder. If a
// sheet names the track but can't be mounted, stores it in `broken` instead.
fs::path find_owning_cue(const fs::path& track, fs::path& broken) {
    const auto owns = [&](const fs::path& cue) {
        const CueSheet sheet = parse_cue_sheet(cue);
        const bool is_named = names(sheet, track);
        if (is_named && !sheet.usable() && broken.empty()) broken = cue;
        return is_named && sheet.usable();
    };
    const fs::path namesake = fs::path(track).replace_extension(".cue");
    if (owns(namesake)) return namesake;
    return find_in_folder(track.parent_path(), [&](const fs::path& entry) {
        return path_has_extension_ci(entry, ".cue") && !same_file_path(entry, namesake) && may_name(entry, track) &&
               owns(entry);
    });
}

fs::path find_sibling_image(const fs::path& cue) {
    for (const char* extension : IMAGE_EXTENSIONS) {
        const fs::path candidate = fs::path(cue).replace_extension(extension);
        if (file_exists(candidate)) return candidate;
    }
    return find_in_folder(cue.parent_path(), [&](const fs::path& entry) {
        return entry.stem() == cue.stem() && is_image(entry) && file_exists(entry);
    });
}

// Returns an image that can be used instead of a broken cue sheet: the sheet's data track, any other track, or an image with
// the sheet's name.
fs::path find_fallback(const CueSheet& sheet, const fs::path& cue) {
    const auto there = [](const CueFileRef& f) { return f.binary && f.exists; };
    const size_t data = sheet.data_file_index();
    if (data < sheet.files.size() && there(sheet.files[data])) return sheet.files[data].path;
    const auto any = std::find_if(sheet.files.begin(), sheet.files.end(), there);
    return any != sheet.files.end() ? any->path : find_sibling_image(cue);
}

std::string why_unusable(const CueSheet& sheet, const fs::path& cue) {
    const std::string begin = "The cue sheet " + quoted(cue);
    if (!sheet.opened) return begin + " could not be read.";
    if (sheet.has_non_binary_file())
        return begin + " references a non-BINARY track payload (WAVE/MP3), which has no fixed sector geometry and "
                       "cannot be mounted.";
    if (sheet.files.empty()) return begin + " names no FILE.";
    std::string missing;
    for (const CueFileRef& file : sheet.files)
        if (!file.exists)
            missing += (missing.empty() ? "\"" : ", \"") + file.name + (file_exists(file.path) ? "\" (empty)" : "\"");
    return begin + " references files that are not next to it: " + missing + ".";
}

void resolve_cue(DiscPathResolution& r) {
    const CueSheet sheet = parse_cue_sheet(r.requested);
    if (sheet.usable()) {
        r.mounted_via_cue = true;
        r.data_path = sheet.files[sheet.data_file_index()].path;
        return;
    }
    r.cue_problem = why_unusable(sheet, r.requested);
    const fs::path fallback = find_fallback(sheet, r.requested);
    if (fallback.empty()) {
        r.note = r.cue_problem;
        return;
    }
    r.mount_path = r.data_path = absolute_or_self(fallback);
    r.cue_fallback = true;
    r.note = "The cue sheet " + quoted(r.requested) + " does not resolve to a usable BINARY payload; falling back to " +
             quoted(r.mount_path) + ". CD audio tracks described by the cue will not be available.";
}

void resolve_image(DiscPathResolution& r) {
    fs::path broken;
    const fs::path cue = find_owning_cue(r.requested, broken);
    if (cue.empty()) {
        if (!broken.empty()) r.cue_problem = why_unusable(parse_cue_sheet(broken), broken);
        return;
    }
    const CueSheet sheet = parse_cue_sheet(cue);
    r.mount_path = absolute_or_self(cue);
    if (!sheet.files.empty()) r.data_path = sheet.files[sheet.data_file_index()].path;
    r.mounted_via_cue = r.cue_auto_selected = true;
    if (sheet.tracks.size() > 1)
        r.note = "Mounting " + quoted(r.mount_path) + " instead of " + quoted(r.requested) + " so the disc's " +
                 std::to_string(sheet.tracks.size()) + " tracks (including CD audio) are available.";
}

// --- Games of several discs ---

constexpr const char* DISC_WORDS[] = {"disc ", "disc", "cd ", "cd"};

// Replaces "Disc 1" with "Disc 2" throughout the path, including its folders. Returns "" if "Disc 1" doesn't occur.
std::string renumbered(const std::string& path, const std::string& word, int from, int to) {
    const std::string number = std::to_string(from);
    std::string result;
    bool found = false;
    for (size_t at = 0; at < path.size();) {
        const size_t after = at + word.size() + number.size();
        const bool matches = after <= path.size() && same_in_any_case(path.substr(at, word.size()), word) &&
                             !path.compare(at + word.size(), number.size(), number) && !isdigit(u8(path[after]));
        if (!matches) {
            result += path[at++];
            continue;
        }
        result += path.substr(at, word.size()) + std::to_string(to);
        at = after;
        found = true;
    }
    return found ? result : "";
}

} // namespace

DiscPathResolution resolve_disc_path(const fs::path& chosen) {
    DiscPathResolution r;
    r.requested = r.mount_path = r.data_path = absolute_or_self(chosen);
    const bool is_cue = path_has_extension_ci(r.requested, ".cue");
    const auto resolve = is_cue ? resolve_cue : is_image(r.requested) ? resolve_image : [](DiscPathResolution&) {};
    if (!ask_drive(r.requested, r, resolve)) r.note = DRIVE_IS_SILENT;
    return r;
}

int disc_number_in_name(const fs::path& image) {
    constexpr int MOST = 9;
    for (int number = 1; number <= MOST; number++)
        for (const char* word : DISC_WORDS)
            if (!renumbered(image.stem(), word, number, number).empty()) return number;
    return 0;
}

fs::path find_other_disc(const fs::path& image, int number, int other) {
    for (const char* word : DISC_WORDS)
        if (const fs::path found = renumbered(image, word, number, other); can_be_reached(found)) return found;
    return {};
}

} // namespace PSXTovelV4
