#include "config/values.h"

#include "common/text.h"
#include "config/config_local.h"
#include "config/host_paths.h"
#include "config/names.h"
#include "platform/drives.h"

#include <cctype>
#include <cerrno>
#include <cstdlib>

namespace fs = std::filesystem;

namespace PSXTovelV4 {

u32 parse_hex(const std::string& text, const std::string& label) {
    const char* start = text.c_str();
    char* end;
    errno = 0;
    u64 value = strtoull(start, &end, 16);
    const bool is_number = end != start && errno == 0;
    while (isspace(u8(*start))) start++;
    const bool negative = *start == '-';
    if (negative) value = 0 - value;
    if (!is_number || value > 0xFFFFFFFF) fail("config field '{}': expected hex string, got '{}' (stoul)", label, text);
    return negative ? 0 - u32(value) : u32(value);
}

// Parses one side of an aspect ratio. Returns false unless the whole text is a number from 1 to 99.
static bool parse_side(const std::string& text, int* side) {
    char* end;
    const long value = strtol(text.c_str(), &end, 10);
    *side = int(value);
    return !text.empty() && end == text.c_str() + text.size() && value >= 1 && value <= 99;
}

bool parse_aspect_ratio(const std::string& text, int* width, int* height) {
    const size_t colon = text.find(':');
    int w, h;
    if (colon == std::string::npos || !parse_side(text.substr(0, colon), &w) || !parse_side(text.substr(colon + 1), &h))
        return false;
    if (w * 3 < h * 4 || w * 9 > h * 32) return false;
    *width = w;
    *height = h;
    return true;
}

int pad_mode_from_settings_string(const std::string& text, int fallback) {
    const std::string word = lowered(text);
    return word == "digital" ? PLAYER_DIGITAL : word == "analog" || word == "hybrid" ? PLAYER_ANALOG : fallback;
}

int pad_mode_from_string(const std::string& text, int fallback) {
    if (lowered(text) == "hybrid")
        fail("[controller] pad mode \"hybrid\" is not selectable. Hybrid is a game-owned mod policy, not a "
             "game.toml value. Use \"analog\" or \"digital\" here.");
    return pad_mode_from_settings_string(text, fallback);
}

const char* pad_mode_to_string(int mode) { return mode == PLAYER_DIGITAL ? "digital" : "analog"; }

bool is_any_gamepad(const std::string& device) {
    const std::string word = lowered(trimmed(device));
    return word == "auto" || word == "gamepad" || word == "controller";
}

bool is_player_device(const std::string& device) {
    constexpr size_t GUID_DIGITS = 32;
    const std::string word = lowered(trimmed(device));
    const bool is_guid = word.size() == GUID_DIGITS && word.find_first_not_of("0123456789abcdef") == std::string::npos;
    return word.empty() || word == "none" || word == "keyboard" || is_any_gamepad(word) || is_guid;
}

fs::path find_project_root(const fs::path& config_path) {
    std::error_code ignored;
    const auto holds = [&](const fs::path& folder, const char* name) { return fs::exists(folder / name, ignored); };
    const fs::path own = host_absolute(config_path, ignored).lexically_normal().parent_path();
    if (holds(own, "licenses/psxtovel-LICENSE")) return own;
    constexpr int FOLDERS_UP = 8;
    fs::path folder = own;
    for (int i = 0; i < FOLDERS_UP; i++) {
        for (const char* marker : {".gitignore", ".git", "CMakeLists.txt"})
            if (holds(folder, marker)) return folder;
        if (folder.parent_path() == folder) break;
        folder = folder.parent_path();
    }
    return own;
}

fs::path find_named_file(const fs::path& config_path, const std::string& name) {
    const fs::path root = find_project_root(config_path), own = config_path.parent_path();
    const fs::path named = host_resolve(root, name), beside = host_resolve(own, name);
    std::error_code ignored;
    // If both paths lead to the same file, there is no need to access the drive.
    if (named == beside || fs::equivalent(root, own, ignored)) return named;
    return !can_be_reached(named) && can_be_reached(beside) ? beside : named;
}

std::string derive_out_stem(const std::string& name) {
    if (name.size() < 4) return name;
    const std::string stem = name.substr(0, name.size() - 4), suffix = lowered(name.substr(stem.size()));
    return suffix == ".bin" || suffix == ".exe" ? stem : name;
}

} // namespace PSXTovelV4
