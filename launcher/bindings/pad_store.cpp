#include "launcher/bindings/pad_store.h"

#include "common/log.h"
#include "launcher/bindings/bindings.h"
#include "platform/files.h"
#include "runtime/input/ini_lines.h"

#include <SDL3/SDL.h>
#include <fmt/core.h>
#include <list>

constexpr size_t MOST_PROFILES = 16;

// --- Names ------------------------------------------------------------------------------------------------------------

bool is_usable_pad_name(const std::string& name) { return !name.empty() && name != "Gamepad"; }

std::string pad_fallback_name(const std::string& guid) {
    if (guid.empty()) return "Controller";
    return guid.size() < 8 ? "Controller " + guid : "Controller …" + guid.substr(guid.size() - 8);
}

std::string sibling_path(const std::string& path, const char* name) {
    return path.substr(0, path.find_last_of("/\\") + 1) + name;
}

// --- Profiles ---------------------------------------------------------------------------------------------------------

static std::vector<std::string> usual_sources(const TuiPadBindsSpec& spec) {
    std::vector<std::string> sources;
    for (const auto& row : spec.rows) sources.push_back(row.source);
    return sources;
}

const TuiPadProfile* tui_pad_binds_find(const TuiPadBindsStore& store, const std::string& guid) {
    for (const TuiPadProfile& profile : store.profiles)
        if (profile.guid == guid) return &profile;
    return nullptr;
}

static TuiPadProfile& add_profile(TuiPadBindsStore& store, const std::string& guid) {
    TuiPadProfile profile;
    profile.guid = guid;
    profile.deadzone = store.spec->deadzone;
    profile.sources = usual_sources(*store.spec);
    for (size_t row = 0; row < profile.sources.size(); row++)
        if (!store.sources[row].empty()) profile.sources[row] = store.sources[row];
    return store.profiles.emplace_back(std::move(profile));
}

// A file may hold more profiles than are made here: none of them is lost.
static TuiPadProfile* find_or_add(TuiPadBindsStore& store, const std::string& guid,
                                  size_t most = MOST_PROFILES) {
    if (guid.empty()) return nullptr;
    if (const TuiPadProfile* known = tui_pad_binds_find(store, guid))
        return const_cast<TuiPadProfile*>(known);
    return store.profiles.size() < most ? &add_profile(store, guid) : nullptr;
}

// --- Reading ----------------------------------------------------------------------------------------------------------

static int read_percent(const std::string& text) { return std::clamp(atoi(text.c_str()), 0, 100); }

static void read_source(const TuiPadBindsSpec& spec, std::vector<std::string>& sources,
                        const std::string& key, const std::string& value) {
    const std::string source = lowered(trimmed(value.substr(0, value.find(','))));
    for (size_t row = 0; row < spec.rows.size(); row++)
        if (key == spec.rows[row].key) sources[row] = source == "none" || source == "disabled" ? "" : source;
}

static void read_profile_line(const TuiPadBindsSpec& spec, TuiPadProfile& profile, const std::string& key,
                              const std::string& value) {
    if (key == "deadzone")
        profile.deadzone = read_percent(value);
    else if (key == "name_custom")
        profile.name_is_custom = atoi(value.c_str()) != 0;
    else if (key == "name" && profile.name.empty())
        profile.name = value;
    else
        read_source(spec, profile.sources, key, value);
}

static constexpr char MAPPING[] = "mapping", GAMEPADS[] = "gamepads", OWN_MAPPING[] = "mapping.";

static void read_store(TuiPadBindsStore& store, const std::string& text) {
    constexpr size_t ALL = SIZE_MAX;
    std::string section, guid;                              // the profile may move while others are added
    std::vector<std::pair<std::string, std::string>> names; // wait until the general layout is known
    const auto enter_section = [&](const std::string& name) {
        section = name;
        guid = name.starts_with(OWN_MAPPING) ? name.substr(strlen(OWN_MAPPING)) : "";
        find_or_add(store, guid, ALL);
    };
    const auto set_value = [&](const std::string& key, const std::string& value) {
        if (section == MAPPING) return read_source(*store.spec, store.sources, key, value);
        if (section == GAMEPADS) {
            names.emplace_back(key, value);
        } else if (TuiPadProfile* profile = find_or_add(store, guid, ALL)) {
            read_profile_line(*store.spec, *profile, key, value);
        }
    };
    read_ini(text, IniComments::whole_lines, enter_section, set_value);
    for (const auto& [owner, name] : names)
        if (TuiPadProfile* profile = find_or_add(store, owner, ALL)) profile->name = name;
}

// Up bound to what is still down's: left over from files that had these crossed.
static bool heal_cardinals(const TuiPadBindsSpec& spec, std::vector<std::string>& sources) {
    const u32 first = spec.first_cardinal, end = first + 4;
    bool healed = false;
    for (u32 row = first; row < end; row++) {
        const std::string own = spec.rows[row].source;
        for (u32 other = first; other < end && !sources[row].empty() && sources[row] != own; other++) {
            if (other == row || sources[row] != spec.rows[other].source ||
                sources[other] != spec.rows[other].source)
                continue;
            sources[row] = own;
            healed = true;
        }
    }
    return healed;
}

static bool is_old_file(const TuiPadBindsSpec& spec, const std::string& text) {
    bool found = spec.legacy_probes.empty();
    for_each_piece(text, '\n', [&](const std::string& line) {
        for (const char* probe : spec.legacy_probes) found |= line.starts_with(probe);
    });
    return !found;
}

// --- Writing ----------------------------------------------------------------------------------------------------------

constexpr u64 LARGEST_FILE = 1 << 20;

static bool is_ours(const std::string& section) {
    return section == GAMEPADS || section == MAPPING || section.starts_with(OWN_MAPPING);
}

static std::string foreign_lines(const std::string& text) {
    std::string kept;
    bool ours = false;
    for_each_piece(text, '\n', [&](const std::string& line) {
        if (line.starts_with('[')) ours = is_ours(lowered(trimmed(line.substr(1, line.find(']') - 1))));
        if (!ours && !line.empty()) kept += line + "\n";
    });
    return kept;
}

static std::string mapping_lines(const TuiPadBindsSpec& spec, const std::vector<std::string>& sources) {
    std::string text;
    for (size_t row = 0; row < spec.rows.size(); row++)
        text += fmt::format("{:<{}} = {}\n", spec.rows[row].key, spec.key_width,
                            sources[row].empty() ? "none" : sources[row]);
    return text + "\n";
}

// Gamepads name themselves.
static std::string on_one_line(std::string name) {
    for (char& c : name)
        if ((unsigned char)c < ' ') c = ' ';
    return name;
}

static void write_store(const TuiPadBindsStore& store) {
    const TuiPadBindsSpec& spec = *store.spec;
    std::string before, error;
    if (read_text_file(store.path, before, LARGEST_FILE, &error) == FileRead::failed)
        return log_warn("gamepads' layouts aren't kept: %s", error.c_str());
    std::string text = foreign_lines(before);
    if (text.empty()) text = spec.seed;
    std::string names;
    for (const TuiPadProfile& profile : store.profiles)
        if (!profile.name.empty()) names += fmt::format("{} = {}\n", profile.guid, on_one_line(profile.name));
    if (!names.empty()) text += "[gamepads]\n" + names + "\n";
    text += "[mapping]\n" + mapping_lines(spec, store.sources);
    for (const TuiPadProfile& profile : store.profiles)
        text += fmt::format("[mapping.{0}]\n{1:<{4}} = {2}\n{5:<{4}} = {3}\n", profile.guid, "deadzone",
                            profile.deadzone, int(profile.name_is_custom), spec.key_width, "name_custom") +
                mapping_lines(spec, profile.sources);
    if (!write_file_atomic(store.path, text.data(), text.size(), &error))
        log_warn("gamepads' layouts aren't kept: %s", error.c_str());
}

// --- One store for each console ---------------------------------------------------------------------------------------

static void load(TuiPadBindsStore& store) {
    store.sources = usual_sources(*store.spec);
    store.profiles.clear();
    std::string text;
    const FileRead found = read_text_file(store.path, text, LARGEST_FILE);
    read_store(store, text);
    bool changed = heal_cardinals(*store.spec, store.sources);
    for (TuiPadProfile& profile : store.profiles) changed |= heal_cardinals(*store.spec, profile.sources);
    if (found != FileRead::failed && (changed || is_old_file(*store.spec, text))) write_store(store);
}

TuiPadBindsStore& tui_pad_binds(const TuiPadBindsSpec& spec, const std::string& path) {
    static std::list<TuiPadBindsStore> s_stores; // references to them stay valid
    const auto known = std::find_if(s_stores.begin(), s_stores.end(),
                                    [&](const TuiPadBindsStore& store) { return store.spec == &spec; });
    TuiPadBindsStore& store = known == s_stores.end() ? s_stores.emplace_back() : *known;
    if (store.spec == &spec && store.path == path) return store;
    store.spec = &spec;
    store.path = path;
    load(store);
    return store;
}

void tui_pad_binds_init(const TuiPadBindsSpec& spec, const std::string& path) {
    load(tui_pad_binds(spec, path));
}

// --- Asking -----------------------------------------------------------------------------------------------------------

std::string tui_pad_binds_label(const TuiPadBindsStore& store, const std::string& guid, u32 row) {
    if (row >= store.spec->rows.size()) return "(unbound)";
    const TuiPadProfile* profile = tui_pad_binds_find(store, guid);
    if (profile && !profile->sources[row].empty()) return profile->sources[row];
    return store.sources[row].empty() ? store.spec->rows[row].source : store.sources[row];
}

std::string tui_pad_binds_name(const TuiPadBindsStore& store, const std::string& guid) {
    const TuiPadProfile* profile = tui_pad_binds_find(store, guid);
    return profile && is_usable_pad_name(profile->name) ? profile->name : pad_fallback_name(guid);
}

int tui_pad_binds_deadzone(const TuiPadBindsStore& store, const std::string& guid) {
    const TuiPadProfile* profile = tui_pad_binds_find(store, guid);
    return profile ? profile->deadzone : store.spec->deadzone;
}

// --- Changing ---------------------------------------------------------------------------------------------------------

static std::string source_name(int kind, int index, int sign) {
    if (kind == PAD_BINDING_BUTTON) {
        const char* name = SDL_GetGamepadStringForButton(static_cast<SDL_GamepadButton>(index));
        return name ? name : "";
    }
    if (kind != PAD_BINDING_AXIS) return "";
    const char* name = SDL_GetGamepadStringForAxis(static_cast<SDL_GamepadAxis>(index));
    return name ? std::string(name) + (sign < 0 ? '-' : '+') : "";
}

void tui_pad_binds_set(TuiPadBindsStore& store, const std::string& guid, u32 row, int kind, int index,
                       int sign) {
    if (row >= store.spec->rows.size()) return;
    TuiPadProfile* profile = find_or_add(store, guid);
    if (!profile) return;
    profile->sources[row] = source_name(kind, index, sign);
    write_store(store);
}

void tui_pad_binds_reset(TuiPadBindsStore& store, const std::string& guid) {
    TuiPadProfile* profile = find_or_add(store, guid);
    if (!profile) return;
    profile->sources = usual_sources(*store.spec);
    write_store(store);
}

void tui_pad_binds_remember(TuiPadBindsStore& store, const std::string& guid, const std::string& name,
                            int deadzone) {
    TuiPadProfile* profile = find_or_add(store, guid);
    if (!profile) return;
    if (is_usable_pad_name(name) && (!profile->name_is_custom || profile->name.empty())) profile->name = name;
    if (deadzone >= 0) profile->deadzone = std::min(deadzone, 100);
    write_store(store);
}

void tui_pad_binds_save_profile(TuiPadBindsStore& store, const std::string& guid, const std::string& name,
                                bool name_is_custom, int deadzone) {
    TuiPadProfile* profile = find_or_add(store, guid);
    if (!profile) return;
    if (!name.empty()) profile->name = name;
    profile->name_is_custom = name_is_custom;
    profile->deadzone = std::clamp(deadzone < 0 ? store.spec->deadzone : deadzone, 0, 100);
    write_store(store);
}

void tui_pad_binds_rename(TuiPadBindsStore& store, const std::string& guid, const std::string& name) {
    TuiPadProfile* profile = name.empty() ? nullptr : find_or_add(store, guid);
    if (!profile) return;
    profile->name = name;
    profile->name_is_custom = true;
    write_store(store);
}

void tui_pad_binds_delete(TuiPadBindsStore& store, const std::string& guid) {
    if (std::erase_if(store.profiles, [&](const TuiPadProfile& profile) { return profile.guid == guid; }))
        write_store(store);
}
