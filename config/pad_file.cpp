#include "config/pad_file.h"

#include "common/ini_lines.h"

#include <cstdlib>
#include <cstring>

static constexpr char GENERAL[] = "mapping", NAMES[] = "gamepads", CONTROLLER[] = "controller", ONE_PAD[] = "mapping.";

std::vector<std::string> pad_source_names(const std::string& sources) {
    std::vector<std::string> names;
    for_each_piece(lowered(sources), ',', [&](const std::string& name) {
        if (!name.empty() && name != "none" && name != "disabled") names.push_back(name);
    });
    return names;
}

// --- Reading ---

const PadProfile* PadFile::find(const std::string& guid) const {
    const auto found = std::ranges::find(profiles, guid, &PadProfile::guid);
    return found == profiles.end() ? nullptr : &*found;
}

// Returns the gamepad's profile, or null if there are too many. A new profile starts as a copy of the part of the general
// layout that has been read so far.
static PadProfile* find_or_add(PadFile& file, const std::string& guid) {
    // Nobody has more gamepads than this. Further profiles stay in the text.
    constexpr size_t MOST = 500;
    if (guid.empty()) return nullptr;
    if (const PadProfile* known = file.find(guid)) return const_cast<PadProfile*>(known);
    if (file.profiles.size() >= MOST) return nullptr;
    return &file.profiles.emplace_back(PadProfile{guid, "", false, file.default_deadzone_percent, file.sources});
}

static bool read_switch(const std::string& text, bool old) {
    for (const char* on : {"1", "true", "yes", "on"})
        if (text == on) return true;
    for (const char* off : {"0", "false", "no", "off"})
        if (text == off) return false;
    return old;
}

static void read_row(PadFile& file, PadSources& sources, const std::string& key, const std::string& value) {
    for (size_t row = 0; row < file.rows.size(); row++)
        if (key == file.rows[row].name) {
            sources[row] = value;
            return;
        }
    file.unknown.push_back(key);
}

static void read_profile_line(PadFile& file, PadProfile& profile, const std::string& key, const std::string& whole_value) {
    const std::string value(without_comment(whole_value, IniComments::anywhere));
    if (key == "deadzone")
        profile.deadzone = std::clamp(atoi(value.c_str()), 0, 100);
    else if (key == "name_custom")
        profile.name_is_custom = atoi(value.c_str()) != 0;
    else if (key == "name" && profile.name.empty())
        profile.name = whole_value;
    else
        read_row(file, profile.sources, key, value);
}

PadFile read_pad_file(std::span<const PadRow> rows, std::string text, int default_deadzone_percent) {
    PadFile file;
    file.rows = rows;
    file.default_deadzone_percent = default_deadzone_percent;
    file.text = std::move(text);
    for (const PadRow& row : rows) file.sources.push_back(row.source);

    // `guid` names the profile, because pointers become invalid when others are added.
    std::string section, guid;
    // Names are applied at the end, once the general layout is known.
    std::vector<std::pair<std::string, std::string>> names;
    const auto enter_section = [&](const std::string& name) {
        section = name;
        guid = name.starts_with(ONE_PAD) ? name.substr(strlen(ONE_PAD)) : "";
        find_or_add(file, guid);
    };
    const auto set_value = [&](const std::string& key, const std::string& whole_value) {
        if (section == NAMES) names.emplace_back(key, whole_value);
        if (PadProfile* profile = find_or_add(file, guid)) return read_profile_line(file, *profile, key, whole_value);
        const std::string value(without_comment(whole_value, IniComments::anywhere));
        if (section == GENERAL) read_row(file, file.sources, key, value);
        if (section != CONTROLLER) return;
        if (key == "enabled") file.enabled = read_switch(lowered(value), file.enabled);
        if (key == "deadzone") file.deadzone = std::clamp(atoi(value.c_str()), 0, 32767);
    };
    read_ini(file.text, IniComments::whole_lines, enter_section, set_value);
    for (const auto& [owner, name] : names)
        if (PadProfile* profile = find_or_add(file, owner)) profile->name = name;
    return file;
}

// --- Changing ---

static void set_line(PadFile& file, const std::string& section, const std::string& key, const std::string& value) {
    size_t width = 9;
    for (const PadRow& row : file.rows) width = std::max(width, strlen(row.name));
    set_ini_value(file.text, section == NAMES ? IniComments::whole_lines : IniComments::anywhere, section, key, value,
                  section == NAMES ? 0 : width);
}

static const char* written(const std::string& sources) { return sources.empty() ? "none" : sources.c_str(); }

// Changes a line in the gamepad's own section. The first change writes the gamepad's whole layout to the file.
static void set_own_line(PadFile& file, const std::string& guid, const std::string& key, const std::string& value) {
    const std::string section = ONE_PAD + guid;
    if (!has_ini_section(file.text, section)) {
        const PadProfile* profile = file.find(guid);
        const PadSources& sources = profile ? profile->sources : file.sources;
        set_line(file, section, "deadzone", std::to_string(file.default_deadzone_percent));
        set_line(file, section, "name_custom", "0");
        for (size_t row = 0; row < file.rows.size(); row++) set_line(file, section, file.rows[row].name, written(sources[row]));
    }
    set_line(file, section, key, value);
}

static void read_again(PadFile& file) { file = read_pad_file(file.rows, std::move(file.text), file.default_deadzone_percent); }

void set_pad_sources(PadFile& file, const std::string& guid, u32 row, const std::string& sources) {
    if (guid.empty())
        set_line(file, GENERAL, file.rows[row].name, written(sources));
    else
        set_own_line(file, guid, file.rows[row].name, written(sources));
    read_again(file);
}

void set_pad_deadzone(PadFile& file, const std::string& guid, int percent) {
    set_own_line(file, guid, "deadzone", std::to_string(std::clamp(percent, 0, 100)));
    read_again(file);
}

void set_pad_name(PadFile& file, const std::string& guid, std::string name, bool is_custom) {
    std::ranges::replace_if(
        name, [](char c) { return (unsigned char)c < ' '; }, ' '); // the name may come from the device
    const PadProfile* known = file.find(guid);
    const bool was_custom = known && known->name_is_custom;
    if (!name.empty() && (!known || known->name != trimmed(name))) set_line(file, NAMES, guid, name);
    if (is_custom != was_custom) set_own_line(file, guid, "name_custom", std::to_string(int(is_custom)));
    read_again(file);
}

void forget_pad(PadFile& file, const std::string& guid) {
    erase_ini_value(file.text, NAMES, guid);
    erase_ini_section(file.text, ONE_PAD + guid);
    read_again(file);
}
