#include "launcher/bindings/bindings.h"

#include "common/ini_lines.h"
#include "config/keybinds.h"
#include "launcher/bindings/bindings_local.h"
#include "launcher/consoles/binding_store.h"
#include "launcher/consoles/other_bindings.h"
#include "platform/files.h"

#include <SDL3/SDL.h>
#include <filesystem>

static struct { std::string config = "config.ini", keybinds = "keybinds.ini"; } s_paths;

// Names of the rows in the launcher's order, which differs from that of keybinds.ini.
static constexpr const char* PSX_ROWS[LAUNCHER_PAD_ROWS] = {
    "up", "down", "left",  "right",  "triangle", "circle",  "cross",   "square",   "l1",    "l2",      "r1",      "r2",
    "l3", "r3",   "start", "select", "ls_up",    "ls_down", "ls_left", "ls_right", "rs_up", "rs_down", "rs_left", "rs_right"};

static int key_row(u32 row) { return row < LAUNCHER_PAD_ROWS ? psx_keybinds_row(PSX_ROWS[row]) : -1; }

TuiPadBindsStore& psx_pad_binds() {
    static const TuiPadBindsSpec s_spec = [] {
        TuiPadBindsSpec spec = {{}, 0, 10, first_input_ini()};
        for (const std::string_view name : PSX_ROWS) spec.rows.push_back(*std::ranges::find(pad_rows(), name, &PadRow::name));
        return spec;
    }();
    return tui_pad_binds(s_spec, sibling_path(s_paths.keybinds, "input.ini"));
}

// --- Labels ---

static std::string key_label(u32 control) { return control ? psx_keybinds_control_label(int(control)) : "(unbound)"; }

void reload_player_display(LauncherModel* model, int player) {
    const int index = player - 1;
    const ConsoleBindings* other = console_bindings(model);
    for (u32 row = 0; row < LAUNCHER_PAD_ROWS; row++) {
        const auto control = [&](u32 slot) {
            return other ? other->key(index, row, slot) : u32(psx_keybinds_control(player, key_row(row), slot == 1));
        };
        model->key_labels[index][row] = key_label(control(0));
        model->alternate_key_labels[index][row] = key_label(control(1));
        model->pad_labels[index][row] = !other ? tui_pad_binds_label(psx_pad_binds(), model->settings.guid[index], row)
                                        : other->pad_label ? other->pad_label(model, index, row)
                                                           : "(unbound)";
    }
}

void launcher_binds_refresh(LauncherModel* model) {
    for (int player = 1; player <= LAUNCHER_PLAYERS; player++) reload_player_display(model, player);
}

// --- The program's own hotkeys ---

static constexpr struct {
    const char *key, *usual;
} HOTKEYS[LAUNCHER_HOTKEYS] = {
    {"Fullscreen", "Alt+Return"}, {"Reset", "Ctrl+R"},        {"Pause", "Shift+P"},
    {"PauseDimmed", "P"},         {"Turbo", "Tab"},           {"WindowBigger", ""},
    {"WindowSmaller", ""},        {"VolumeUp", "Keypad +"},   {"VolumeDown", "Keypad -"},
    {"DisplayPerf", "F"},         {"ToggleRenderer", "R"},    {"SolarBrighter", ""},
    {"SolarDimmer", ""},          {"SolarLive", ""},          {"Rewind", "F8"},
    {"SaveStateMenu", "F7"},      {"OpenLauncher", "Escape"}, {"TurboToggle", "F9"},
};

static void load_hotkey_labels(LauncherModel* model) {
    constexpr u64 LARGEST = 16 << 20;
    for (u32 i = 0; i < LAUNCHER_HOTKEYS; i++) model->hotkey_labels[i] = HOTKEYS[i].usual;
    std::string text;
    if (read_text_file(s_paths.config, text, LARGEST) != FileRead::ok) return;
    bool in_keymap = false;
    const auto enter_section = [&](const std::string& name) { in_keymap = name == "keymap"; };
    const auto set_value = [&](const std::string& key, const std::string& value) {
        const bool unbound = value.empty() || lowered(value) == "none" || value == "(unbound)";
        for (u32 i = 0; in_keymap && i < LAUNCHER_HOTKEYS; i++)
            if (key == lowered(HOTKEYS[i].key)) model->hotkey_labels[i] = unbound ? "(unbound)" : value;
    };
    read_ini(text, IniComments::behind_blanks, enter_section, set_value);
}

static void write_hotkey(LauncherModel* model, u32 hotkey, const std::string& text) {
    const char* value = text.empty() ? "None" : text.c_str();
    model->has_unsaved_binds = !launcher_ini_kv_write(s_paths.config.c_str(), "KeyMap", HOTKEYS[hotkey].key, value);
    if (!model->has_unsaved_binds) model->hotkey_labels[hotkey] = text.empty() ? "(unbound)" : text;
}

void launcher_binds_set_hotkey(LauncherModel* model, u32 hotkey, u32 keycode, u32 modifiers) {
    if (hotkey >= LAUNCHER_HOTKEYS) return;
    std::string text = keycode ? SDL_GetKeyName(keycode) : "";
    if (!text.empty()) {
        if (modifiers & SDL_KMOD_SHIFT) text = "Shift+" + text;
        if (modifiers & SDL_KMOD_ALT) text = "Alt+" + text;
        if (modifiers & SDL_KMOD_CTRL) text = "Ctrl+" + text;
    }
    write_hotkey(model, hotkey, text);
}

void launcher_binds_reset_hotkey(LauncherModel* model, u32 hotkey) { write_hotkey(model, hotkey, HOTKEYS[hotkey].usual); }

// --- Loading and changing ---

void launcher_binds_load(LauncherModel* model, const char* config_ini, const char* keybinds_ini) {
    const ConsoleBindings* other = console_bindings(model);
    s_paths.config = text_or(config_ini, "config.ini");
    s_paths.keybinds = text_or(keybinds_ini, other ? other->default_file : "keybinds.ini");
    if (other) {
        other->load(s_paths.keybinds);
        launcher_binds_refresh_camera(model);
    } else {
        const std::string folder = std::filesystem::path(s_paths.keybinds).parent_path().string();
        psx_keybinds_init(folder.empty() ? "." : folder);
        tui_pad_binds_init(psx_pad_binds());
        launcher_binds_hydrate_psx_pad_names(model);
    }
    launcher_binds_refresh(model);
    load_hotkey_labels(model);
}

void launcher_binds_set_button(LauncherModel* model, int player, u32 row, u32 key) {
    launcher_binds_set_button_slot(model, player, row, 0, key);
}

void launcher_binds_set_button_slot(LauncherModel* model, int player, u32 row, u32 slot, u32 key) {
    if (!is_player_number(player) || row >= LAUNCHER_PAD_ROWS) return;
    if (const ConsoleBindings* other = console_bindings(model)) {
        other->set_key(player - 1, row, slot, key);
    } else {
        psx_keybinds_bind(player, key_row(row), slot == 1, int(key));
        model->has_unsaved_binds = !psx_keybinds_save();
    }
    reload_player_display(model, player);
}

void launcher_binds_set_pad_button(LauncherModel* model, int player, u32 row, int kind, int index, int sign) {
    if (!is_player_number(player) || row >= LAUNCHER_PAD_ROWS) return;
    const char* guid = model->settings.guid[player - 1];
    if (const ConsoleBindings* other = console_bindings(model)) {
        if (other->set_pad) other->set_pad(model, player - 1, row, kind, index, sign);
    } else if (has_text(guid)) {
        model->has_unsaved_binds = !tui_pad_binds_set(psx_pad_binds(), guid, row, kind, index, sign);
        tui_pad_binds_remember(psx_pad_binds(), guid, model->settings.pad_name[player - 1], -1);
    }
    reload_player_display(model, player);
}

void launcher_binds_reset_player(LauncherModel* model, int player) {
    if (!is_player_number(player)) return;
    const char* guid = model->settings.guid[player - 1];
    const bool plays_with_gamepad = model->settings.source[player - 1] == SOURCE_GAMEPAD;
    if (const ConsoleBindings* other = console_bindings(model)) {
        if (plays_with_gamepad && other->reset_pad)
            other->reset_pad(model, player - 1);
        else
            other->reset_keys(player - 1);
    } else if (has_text(guid)) {
        model->has_unsaved_binds = !tui_pad_binds_reset(psx_pad_binds(), guid);
    } else {
        psx_keybinds_reset_player(player);
        model->has_unsaved_binds = !psx_keybinds_save();
    }
    reload_player_display(model, player);
}

bool launcher_binds_save_psx_keyboard(LauncherModel* model, int player) {
    if (!is_player_number(player) || !model->profile->is_playstation()) return false;
    reload_player_display(model, player);
    return psx_keybinds_save();
}
