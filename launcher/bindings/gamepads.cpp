// Assigns gamepads to players. A gamepad is identified by its SDL GUID, and stays assigned while it is unplugged.
#include "launcher/bindings/bindings.h"

#include "launcher/bindings/bindings_local.h"
#include "launcher/model/input.h"
#include "launcher/shell/shell.h"

#include <algorithm>
#include <span>

using Pads = std::span<const LauncherGamepadInfo>;

static bool plays_with_gamepad(const LauncherModel* model, int index) {
    return model->settings.source[index] == SOURCE_GAMEPAD;
}

// Returns whether another of the first `players` players has a gamepad with this GUID. is_held checks for one particular
// gamepad instead.
static bool is_taken(const LauncherModel* model, const std::string& guid, int by_other_than, int players) {
    for (int i = 0; i < players; i++)
        if (i != by_other_than && plays_with_gamepad(model, i) && !guid.empty() && guid == model->settings.guid[i]) return true;
    return false;
}

static bool is_held(const LauncherModel* model, const LauncherGamepadInfo& pad, int by_other_than, int players) {
    for (int i = 0; i < players; i++)
        if (i != by_other_than && plays_with_gamepad(model, i) && int(pad.id) == model->settings.pad_id[i]) return true;
    return false;
}

// Finds the player's gamepad. All gamepads of one model have the same GUID. Among these, prefers one that no other player has,
// and then the one that this player had.
static const LauncherGamepadInfo* find_pad(const LauncherModel* model, int index, Pads pads) {
    const LauncherGamepadInfo* found = nullptr;
    int best = -1;
    for (const LauncherGamepadInfo& pad : pads) {
        const int fits = 2 * !is_held(model, pad, index, LAUNCHER_PLAYERS) + (int(pad.id) == model->settings.pad_id[index]);
        if (strcmp(pad.guid, model->settings.guid[index]) || fits <= best) continue;
        found = &pad;
        best = fits;
    }
    return found;
}

// Chooses a gamepad for a player without one. Prefers a model that no other player has, and then any free gamepad. If there is
// neither, takes the first gamepad.
static const LauncherGamepadInfo* choose_pad(const LauncherModel* model, int index, Pads pads, int players) {
    for (const LauncherGamepadInfo& pad : pads)
        if (has_text(pad.guid) && !is_taken(model, pad.guid, index, players)) return &pad;
    for (const LauncherGamepadInfo& pad : pads)
        if (!is_held(model, pad, index, players)) return &pad;
    return pads.empty() ? nullptr : &pads[0];
}

static void give_pad(LauncherModel* model, int index, int id, const char* name, const char* guid) {
    launcher_model_set_source(model, index, SOURCE_GAMEPAD, id, name, guid);
    model->settings.any_pad[index] = true;
}

static void give_pad(LauncherModel* model, int index, const LauncherGamepadInfo& pad) {
    give_pad(model, index, int(pad.id), pad.name, pad.guid);
}

// --- Every frame ---

static void assign_pad(LauncherModel* model, int index, Pads pads) {
    if (const LauncherGamepadInfo* pad = choose_pad(model, index, pads, LAUNCHER_PLAYERS)) return give_pad(model, index, *pad);
    for (const PadProfile& known : psx_pad_binds().file.profiles) {
        if (is_taken(model, known.guid, index, LAUNCHER_PLAYERS)) continue;
        const std::string name = tui_pad_binds_name(psx_pad_binds(), known.guid);
        return give_pad(model, index, 0, name.c_str(), known.guid.c_str());
    }
}

static void follow_pad(LauncherModel* model, int index, Pads pads) {
    TovelLauncherCSettings& s = model->settings;
    TuiPadBindsStore& store = psx_pad_binds();
    const PadProfile* profile = store.file.find(s.guid[index]);
    const LauncherGamepadInfo* pad = find_pad(model, index, pads);
    s.pad_id[index] = pad ? int(pad->id) : 0;
    if (!pad) {
        const bool has_own = profile && is_usable_pad_name(profile->name);
        if (has_own || !is_usable_pad_name(s.pad_name[index]))
            copy_text(s.pad_name[index], tui_pad_binds_name(store, s.guid[index]).c_str());
    } else if (profile && profile->name_is_custom) {
        if (!profile->name.empty()) copy_text(s.pad_name[index], profile->name.c_str());
    } else if (is_usable_pad_name(pad->name) && strcmp(s.pad_name[index], pad->name)) {
        copy_text(s.pad_name[index], pad->name);
        tui_pad_binds_remember(store, s.guid[index], pad->name, -1);
    }
}

// Notes which gamepads are connected, for consoles on which players only get the gamepads that they choose.
static void find_chosen_pads(LauncherModel* model, Pads pads) {
    for (int index = 0; index < LAUNCHER_PLAYERS; index++) {
        if (!plays_with_gamepad(model, index) || !has_text(model->settings.guid[index])) continue;
        const LauncherGamepadInfo* pad = find_pad(model, index, pads);
        model->settings.pad_id[index] = pad ? int(pad->id) : 0;
    }
}

void launcher_binds_sync_psx_pad_sources(LauncherModel* model, const LauncherGamepadInfo* pads, int count) {
    const Pads connected = {pads, size_t(count)};
    if (!model->profile->is_playstation()) return find_chosen_pads(model, connected);
    for (int index = 0; index < launcher_model_visible_player_count(model); index++) {
        // Player 2 only switches to a gamepad, or to another one, if there are two.
        const bool may_change = model->settings.any_pad[index] && count > index;
        if (!plays_with_gamepad(model, index) && !may_change) continue;
        const bool can_change = may_change && !find_pad(model, index, connected);
        if (!has_text(model->settings.guid[index]) || can_change) {
            assign_pad(model, index, connected);
            if (has_text(model->settings.guid[index])) reload_player_display(model, index + 1);
        } else {
            follow_pad(model, index, connected);
        }
    }
}

// --- Saved layouts ---

int launcher_binds_psx_known_count() { return int(psx_pad_binds().file.profiles.size()); }

bool launcher_binds_psx_known_at(int index, char* guid, int guid_size, char* name, int name_size) {
    if (index < 0 || index >= launcher_binds_psx_known_count()) return false;
    const std::string& found = psx_pad_binds().file.profiles[size_t(index)].guid;
    if (guid && guid_size > 0) copy_text(guid, size_t(guid_size), found.c_str());
    if (name && name_size > 0) copy_text(name, size_t(name_size), tui_pad_binds_name(psx_pad_binds(), found).c_str());
    return true;
}

bool launcher_binds_psx_name_is_custom(const char* guid) {
    const PadProfile* profile = psx_pad_binds().file.find(text_or(guid, ""));
    return profile && profile->name_is_custom;
}

void launcher_binds_hydrate_psx_pad_names(LauncherModel* model) {
    if (!model->profile->is_playstation()) return;
    for (int i = 0; i < LAUNCHER_PLAYERS; i++) {
        char(&name)[64] = model->settings.pad_name[i];
        if (plays_with_gamepad(model, i) && has_text(model->settings.guid[i]) && !is_usable_pad_name(name))
            copy_text(name, tui_pad_binds_name(psx_pad_binds(), model->settings.guid[i]).c_str());
    }
}

void launcher_binds_apply_psx_pad_profile(LauncherModel* model, int index) {
    TovelLauncherCSettings& s = model->settings;
    index = std::clamp(index, 0, LAUNCHER_PLAYERS - 1);
    if (!model->profile->is_playstation() || !plays_with_gamepad(model, index) || !has_text(s.guid[index])) return;
    const PadProfile* profile = psx_pad_binds().file.find(s.guid[index]);
    if (profile && is_usable_pad_name(profile->name)) copy_text(s.pad_name[index], profile->name.c_str());
    s.deadzone[index] = tui_pad_binds_deadzone(psx_pad_binds(), s.guid[index]);
    reload_player_display(model, index + 1);
}

// Returns the GUID of the player's gamepad, or "" if the player has no known gamepad.
static const char* guid_of(const LauncherModel* model, int player) {
    const bool has_one = model->profile->is_playstation() && is_player_number(player) && plays_with_gamepad(model, player - 1);
    return has_one ? model->settings.guid[player - 1] : "";
}

bool launcher_binds_save_psx_gamepad(LauncherModel* model, int player) {
    const char* guid = guid_of(model, player);
    if (!has_text(guid)) return false;
    char(&name)[64] = model->settings.pad_name[player - 1];
    if (!is_usable_pad_name(name)) copy_text(name, pad_fallback_name(guid).c_str());
    const bool is_kept = tui_pad_binds_save_profile(psx_pad_binds(), guid, name, launcher_binds_psx_name_is_custom(guid),
                                                    std::clamp(model->settings.deadzone[player - 1], 0, 100));
    reload_player_display(model, player);
    return is_kept;
}

void launcher_binds_rename_psx_gamepad(LauncherModel* model, int player, const char* name) {
    const char* guid = guid_of(model, player);
    if (!has_text(guid) || !has_text(name)) return;
    tui_pad_binds_rename(psx_pad_binds(), guid, name);
    copy_text(model->settings.pad_name[player - 1], name);
}

void launcher_binds_delete_psx_gamepad(LauncherModel* model, int player) {
    const std::string guid = guid_of(model, player);
    if (guid.empty()) return;
    tui_pad_binds_delete(psx_pad_binds(), guid);
    for (int i = 0; i < LAUNCHER_PLAYERS; i++)
        if (plays_with_gamepad(model, i) && guid == model->settings.guid[i])
            launcher_model_set_source(model, i, SOURCE_KEYBOARD, 0, nullptr, nullptr);
    launcher_binds_refresh(model);
}

// --- Before the game starts, which finds each player's layout by the GUID ---

void launcher_binds_prepare_psx_launch(LauncherModel* model, const LauncherGamepadInfo* pads, int count) {
    if (!model->profile->is_playstation()) return;
    const Pads connected = {pads, size_t(count)};
    TovelLauncherCSettings& s = model->settings;
    for (int i = 0; i < LAUNCHER_PLAYERS; i++) {
        if (!plays_with_gamepad(model, i)) continue;
        if (!has_text(s.guid[i]) && count > 0) give_pad(model, i, *choose_pad(model, i, connected, i));
        if (!has_text(s.guid[i])) continue;
        const bool is_custom = launcher_binds_psx_name_is_custom(s.guid[i]);
        const LauncherGamepadInfo* pad = find_pad(model, i, connected);
        if (pad) s.pad_id[i] = int(pad->id);
        if (is_custom)
            copy_text(s.pad_name[i], tui_pad_binds_name(psx_pad_binds(), s.guid[i]).c_str());
        else if (pad && is_usable_pad_name(pad->name))
            copy_text(s.pad_name[i], pad->name);
        else if (!is_usable_pad_name(s.pad_name[i]))
            copy_text(s.pad_name[i], pad_fallback_name(s.guid[i]).c_str());
        tui_pad_binds_save_profile(psx_pad_binds(), s.guid[i], s.pad_name[i], is_custom, std::clamp(s.deadzone[i], 0, 100));
    }
}
