// The SNES's bindings. config.ini has a list of gamepad buttons for each of two players, and for each saved gamepad.
// generic_bindings.cpp handles the keys.
#include "common/ini_lines.h"
#include "launcher/bindings/bindings.h"
#include "launcher/consoles/binding_store.h"
#include "launcher/consoles/other_bindings.h"
#include "launcher/model/input.h"
#include "launcher/shell/shell.h"
#include "launcher/text.h"
#include "platform/files.h"

#include <SDL3/SDL.h>
#include <array>

enum { PLAYERS = 2, ROWS = 12 };
using Order = std::array<std::string, ROWS>; // names of gamepad buttons, or "" for none

static const Order USUAL_ORDER = {"DpadUp", "DpadDown", "DpadLeft", "DpadRight", "Back", "Start",
                                  "B",      "A",        "Y",        "X",         "Lb",   "Rb"};
static constexpr u32 PLACES[ROWS] = {0, 1, 2, 3, 6, 7, 8, 9, 10, 11, 5, 4}; // index in an Order for each row of the pages

static const char* config_file(const LauncherModel* model) { return text_or(model->info.config_ini_path, "config.ini"); }
static bool is_snes(const LauncherModel* model, int index) {
    return console_bindings(model) == &SNES_BINDINGS && index >= 0 && index < PLAYERS;
}

// --- config.ini ---

static std::string read_value(const LauncherModel* model, const std::string& section, const std::string& key) {
    std::string text, found;
    read_text_file(config_file(model), text, 16 << 20);
    bool inside = false;
    read_ini(
        text, IniComments::whole_lines, [&](const std::string& name) { inside = name == lowered(section); },
        [&](const std::string& name, const std::string& value) {
            if (inside && name == lowered(key)) found = value;
        });
    return found;
}

static const char* controls_key(int index) { return index ? "ControlsP2" : "Controls"; }

static Order order_from(const std::string& list) {
    Order order = USUAL_ORDER;
    if (list.empty()) return order;
    order = {};
    size_t place = 0;
    for_each_piece(list.substr(0, list.find('#')), ',', [&](const std::string& token) {
        if (place < ROWS) order[place++] = token;
    });
    return order;
}

static std::string list_from(const Order& order) {
    std::string list;
    for (const std::string& token : order) list += (&token == &order[0] ? "" : ", ") + token;
    return list;
}

static Order read_order(const LauncherModel* model, int index) {
    return order_from(read_value(model, "GamepadMap", controls_key(index)));
}

static void write_order(const LauncherModel* model, int index, const Order& order) {
    launcher_ini_kv_write(config_file(model), "GamepadMap", controls_key(index), list_from(order).c_str());
}

// --- Buttons ---

static std::string pad_label(const LauncherModel* model, int index, u32 row) {
    static constexpr struct {
        const char *token, *label;
    } labels[] = {{"Lb", "L1"},
                  {"Rb", "R1"},
                  {"DpadUp", "D-Pad Up"},
                  {"DpadDown", "D-Pad Down"},
                  {"DpadLeft", "D-Pad Left"},
                  {"DpadRight", "D-Pad Right"}};
    const std::string token = index < PLAYERS && row < ROWS ? read_order(model, index)[PLACES[row]] : "";
    for (const auto& known : labels)
        if (token == known.token) return known.label;
    return token.empty() ? "(unbound)" : token;
}

static std::string token_for(int kind, int index, int sign) {
    static constexpr const char* buttons[] = {"A",  "B",  "X",  "Y",      "Back",     "Guide",    "Start",    "L3",
                                              "R3", "Lb", "Rb", "DpadUp", "DpadDown", "DpadLeft", "DpadRight"};
    if (kind == PAD_BINDING_BUTTON && index >= 0 && index < int(std::size(buttons))) return buttons[index];
    if (kind != PAD_BINDING_AXIS || sign < 0) return "";
    return index == SDL_GAMEPAD_AXIS_LEFT_TRIGGER ? "L2" : index == SDL_GAMEPAD_AXIS_RIGHT_TRIGGER ? "R2" : "";
}

static void set_pad(LauncherModel* model, int index, u32 row, int kind, int number, int sign) {
    if (!is_snes(model, index) || row >= ROWS) return;
    const std::string token = token_for(kind, number, sign);
    if (token.empty() && kind != PAD_BINDING_NONE) return; // config.ini has no name for sticks
    Order order = read_order(model, index);
    order[PLACES[row]] = token;
    write_order(model, index, order);
}

static void reset_pad(LauncherModel* model, int index) {
    if (is_snes(model, index)) write_order(model, index, USUAL_ORDER);
}

static void load(const std::string& path) { GENERIC_BINDINGS.load(path); }
static u32 key(int player, u32 row, u32 slot) { return GENERIC_BINDINGS.key(player, row, slot); }
static void set_key(int player, u32 row, u32 slot, u32 key) { GENERIC_BINDINGS.set_key(player, row, slot, key); }
static void reset_keys(int player) { GENERIC_BINDINGS.reset_keys(player); }

const ConsoleBindings SNES_BINDINGS = {"snes", "keybinds.ini", load, key, set_key, pad_label, set_pad, reset_keys, reset_pad};

// --- Saved gamepads ---

// Returns the section of the player's gamepad, or "" if the player has no known gamepad.
static std::string profile_section(const LauncherModel* model, int player) {
    const int index = player - 1;
    if (!is_snes(model, index) || model->settings.source[index] != SOURCE_GAMEPAD) return "";
    return has_text(model->settings.guid[index]) ? std::string("Controller.") + model->settings.guid[index] : "";
}

bool launcher_binds_snes_profile_exists(const LauncherModel* model, int player) {
    const std::string section = profile_section(model, player);
    return !section.empty() && (!read_value(model, section, "Controls").empty() || !read_value(model, section, "Name").empty());
}

static bool write_profile(const LauncherModel* model, const std::string& section,
                          std::initializer_list<std::pair<const char*, std::string>> values) {
    bool written = true;
    for (const auto& [key, value] : values)
        written &= launcher_ini_kv_write(config_file(model), section.c_str(), key, value.c_str());
    return written;
}

bool launcher_binds_save_snes_gamepad(LauncherModel* model, int player) {
    const std::string section = profile_section(model, player);
    if (section.empty()) return false;
    const TovelLauncherCSettings& s = model->settings;
    const char* name = s.pad_name[player - 1];
    return write_profile(model, section,
                         {{"Controls", list_from(read_order(model, player - 1))},
                          {"Deadzone", std::to_string(std::clamp(s.deadzone[player - 1], 0, 100))}}) &&
           (!has_text(name) || write_profile(model, section, {{"Name", name}}));
}

void launcher_binds_rename_snes_gamepad(LauncherModel* model, int player, const char* name) {
    const std::string section = profile_section(model, player);
    if (section.empty() || !has_text(name)) return;
    write_profile(model, section, {{"Name", name}, {"NameCustom", "1"}});
    copy_text(model->settings.pad_name[player - 1], name);
}

void launcher_binds_delete_snes_gamepad(LauncherModel* model, int player) {
    const std::string section = profile_section(model, player);
    if (!section.empty())
        write_profile(model, section, {{"Controls", ""}, {"Name", ""}, {"Deadzone", ""}, {"NameCustom", "0"}});
}

void launcher_binds_apply_snes_pad_profile(LauncherModel* model, int player) {
    const std::string section = profile_section(model, player);
    if (section.empty()) return;
    const std::string controls = read_value(model, section, "Controls"), name = read_value(model, section, "Name");
    const std::string deadzone = read_value(model, section, "Deadzone");
    if (!controls.empty()) write_order(model, player - 1, order_from(controls));
    model->settings.deadzone[player - 1] = deadzone.empty() ? 10 : std::clamp(atoi(deadzone.c_str()), 0, 100);
    if (!name.empty()) copy_text(model->settings.pad_name[player - 1], name.c_str());
    launcher_binds_refresh(model);
}

void launcher_binds_hydrate_snes_pad_names(LauncherModel* model, const LauncherGamepadInfo* pads, int count) {
    TovelLauncherCSettings& s = model->settings;
    for (int index = 0; is_snes(model, index); index++) {
        if (s.source[index] != SOURCE_GAMEPAD) continue;
        for (int i = 0; i < count && !has_text(s.guid[index]); i++) {
            if (!has_text(pads[i].guid) || !strcmp(pads[i].guid, s.guid[!index])) continue;
            launcher_model_set_source(model, index, SOURCE_GAMEPAD, int(pads[i].id), pads[i].name, pads[i].guid);
            launcher_binds_apply_snes_pad_profile(model, index + 1);
        }
        for (int i = 0; i < count; i++) {
            if (strcmp(pads[i].guid, s.guid[index]) || has_text(s.pad_name[index])) continue;
            const std::string name = read_value(model, profile_section(model, index + 1), "Name");
            copy_text(s.pad_name[index], text_or(name.c_str(), pads[i].name));
        }
    }
}
