#include "launcher/bindings/pad_store.h"

#include "common/log.h"
#include "launcher/bindings/bindings.h"
#include "platform/files.h"

#include <SDL3/SDL.h>
#include <algorithm>
#include <list>

// --- Names ---

bool is_usable_pad_name(const std::string& name) { return !name.empty() && name != "Gamepad"; }

std::string pad_fallback_name(const std::string& guid) {
    if (guid.empty()) return "Controller";
    return guid.size() < 8 ? "Controller " + guid : "Controller …" + guid.substr(guid.size() - 8);
}

std::string sibling_path(const std::string& path, const char* name) {
    return path.substr(0, path.find_last_of("/\\") + 1) + name;
}

// --- The file ---

// Applies an edit and saves the file. Reads the file again first, because the player may have edited it. Returns false if the
// change couldn't be saved.
template <typename Edit> static bool change(TuiPadBindsStore& store, const Edit& edit) {
    constexpr u64 LARGEST_FILE = 1 << 20;
    const TuiPadBindsSpec& spec = *store.spec;
    std::string text, error;
    const FileRead found = read_text_file(store.path, text, LARGEST_FILE, &error);
    if (found != FileRead::failed && !store.is_unwritten)
        store.file = read_pad_file(spec.rows, text.empty() ? spec.first_text : text, spec.deadzone);
    edit(store.file);
    if (found == FileRead::ok && store.file.text == text) return true;
    if (found != FileRead::failed) {
        const std::string& changed = store.file.text;
        store.is_unwritten = !write_file_atomic(store.path, changed.data(), changed.size(), &error);
        if (!store.is_unwritten) return true;
    }
    log_warn("gamepad mappings not saved: %s", error.c_str());
    return false;
}

// Resets each direction that shares the default control of another direction, because old files had directions mixed up.
static void heal_cardinals(const TuiPadBindsSpec& spec, PadFile& file, const std::string& guid) {
    const auto is_pressed_by = [&](u32 row, u32 owner) {
        const PadSources& sources = guid.empty() ? file.sources : file.find(guid)->sources;
        return pad_source_names(sources[row]) == std::vector<std::string>{spec.rows[owner].source};
    };
    const u32 first = spec.first_cardinal, end = first + 4;
    for (u32 row = first; row < end; row++)
        for (u32 other = first; other < end; other++)
            if (other != row && is_pressed_by(row, other) && is_pressed_by(other, other))
                set_pad_sources(file, guid, row, spec.rows[row].source);
}

void tui_pad_binds_init(TuiPadBindsStore& store) {
    store.file = read_pad_file(store.spec->rows, "", store.spec->deadzone);
    store.is_unwritten = false;
    change(store, [&](PadFile& file) {
        heal_cardinals(*store.spec, file, "");
        for (size_t i = 0; i < file.profiles.size(); i++) heal_cardinals(*store.spec, file, std::string(file.profiles[i].guid));
    });
}

// --- One store for each console ---

TuiPadBindsStore& tui_pad_binds(const TuiPadBindsSpec& spec, const std::string& path) {
    static std::list<TuiPadBindsStore> s_stores; // a list, because references to its elements have to stay valid
    const auto known =
        std::find_if(s_stores.begin(), s_stores.end(), [&](const TuiPadBindsStore& store) { return store.spec == &spec; });
    TuiPadBindsStore& store = known == s_stores.end() ? s_stores.emplace_back() : *known;
    if (store.spec == &spec && store.path == path) return store;
    store.spec = &spec;
    store.path = path;
    tui_pad_binds_init(store);
    return store;
}

// --- Queries ---

std::string tui_pad_binds_label(const TuiPadBindsStore& store, const std::string& guid, u32 row) {
    if (row >= store.spec->rows.size()) return "(unbound)";
    const PadProfile* profile = store.file.find(guid);
    std::string label;
    for (const std::string& name : pad_source_names((profile ? profile->sources : store.file.sources)[row]))
        label += (label.empty() ? "" : ", ") + name;
    return label.empty() ? "(unbound)" : label;
}

std::string tui_pad_binds_name(const TuiPadBindsStore& store, const std::string& guid) {
    const PadProfile* profile = store.file.find(guid);
    return profile && is_usable_pad_name(profile->name) ? profile->name : pad_fallback_name(guid);
}

int tui_pad_binds_deadzone(const TuiPadBindsStore& store, const std::string& guid) {
    const PadProfile* profile = store.file.find(guid);
    return profile ? profile->deadzone : store.spec->deadzone;
}

// --- Changing ---

static std::string source_name(int kind, int index, int sign) {
    if (kind == PAD_BINDING_BUTTON) {
        const char* name = SDL_GetGamepadStringForButton(static_cast<SDL_GamepadButton>(index));
        return name ? name : "";
    }
    if (kind != PAD_BINDING_AXIS) return "";
    const char* name = SDL_GetGamepadStringForAxis(static_cast<SDL_GamepadAxis>(index));
    return name ? std::string(name) + (sign < 0 ? '-' : '+') : "";
}

// Creates the gamepad's profile if it has none, then calls `edit`.
template <typename Edit> static bool change_profile(TuiPadBindsStore& store, const std::string& guid, const Edit& edit) {
    constexpr size_t MOST_PROFILES = 16; // a file that already has more profiles keeps them
    if (guid.empty()) return false;
    bool has_room = true;
    const bool is_kept = change(store, [&](PadFile& file) {
        const bool is_known = file.find(guid);
        has_room = is_known || file.profiles.size() < MOST_PROFILES;
        if (!has_room) return;
        if (!is_known) set_pad_deadzone(file, guid, store.spec->deadzone);
        edit(file, PadProfile(*file.find(guid))); // a copy: each change rebuilds the profiles
    });
    return is_kept && has_room;
}

bool tui_pad_binds_set(TuiPadBindsStore& store, const std::string& guid, u32 row, int kind, int index, int sign) {
    return row < store.spec->rows.size() && change_profile(store, guid, [&](PadFile& file, const PadProfile&) {
               set_pad_sources(file, guid, row, source_name(kind, index, sign));
           });
}

bool tui_pad_binds_reset(TuiPadBindsStore& store, const std::string& guid) {
    return change_profile(store, guid, [&](PadFile& file, const PadProfile&) {
        for (u32 row = 0; row < file.rows.size(); row++) {
            const char* usual = file.rows[row].source;
            if (pad_source_names(file.find(guid)->sources[row]) != std::vector<std::string>{usual})
                set_pad_sources(file, guid, row, usual);
        }
    });
}

void tui_pad_binds_remember(TuiPadBindsStore& store, const std::string& guid, const std::string& name, int deadzone) {
    change_profile(store, guid, [&](PadFile& file, const PadProfile& profile) {
        const bool is_custom = profile.name_is_custom;
        const bool is_better = is_usable_pad_name(name) && (!is_custom || profile.name.empty());
        if (deadzone >= 0 && deadzone != profile.deadzone) set_pad_deadzone(file, guid, deadzone);
        if (is_better) set_pad_name(file, guid, name, is_custom);
    });
}

bool tui_pad_binds_save_profile(TuiPadBindsStore& store, const std::string& guid, const std::string& name, bool name_is_custom,
                                int deadzone) {
    const int wanted = std::clamp(deadzone < 0 ? store.spec->deadzone : deadzone, 0, 100);
    return change_profile(store, guid, [&](PadFile& file, const PadProfile& profile) {
        if (wanted != profile.deadzone) set_pad_deadzone(file, guid, wanted);
        set_pad_name(file, guid, name, name_is_custom);
    });
}

void tui_pad_binds_rename(TuiPadBindsStore& store, const std::string& guid, const std::string& name) {
    if (name.empty()) return;
    change_profile(store, guid, [&](PadFile& file, const PadProfile&) { set_pad_name(file, guid, name, true); });
}

void tui_pad_binds_delete(TuiPadBindsStore& store, const std::string& guid) {
    if (store.file.find(guid)) change(store, [&](PadFile& file) { forget_pad(file, guid); });
}
