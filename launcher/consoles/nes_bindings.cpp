// The NES's bindings, which are kept in keybinds.ini: the keys of four players, the light gun, and the keys of a camera.
#include "common/ini_lines.h"
#include "config/keybinds.h"
#include "launcher/bindings/bindings.h"
#include "launcher/consoles/binding_store.h"
#include "launcher/consoles/other_bindings.h"
#include "platform/files.h"

#include <fmt/core.h>

enum { PLAYERS = 4, ROWS = 8 };

static constexpr const char* s_rows[ROWS] = {"up", "down", "left", "right", "a", "b", "start", "select"};
static constexpr u32 s_usual[PLAYERS][ROWS] = {{82, 81, 80, 79, 29, 27, 40, 49}, {26, 22, 4, 7, 14, 15, 49, 229}, {}, {}};

static constexpr struct {
    const char* name;
    u32 usual;
} s_camera[LAUNCHER_CAMERA_KEYS] = {{"look_up", 96},        {"look_down", 90},     {"look_left", 92}, {"look_right", 94},
                                    {"roll_left", 95},      {"roll_right", 97},    {"zoom_in", 87},   {"zoom_out", 86},
                                    {"sprite_smaller", 89}, {"sprite_larger", 91}, {"reset", 93},     {"toggle", 98}};

static struct {
    std::string path;
    u32 keys[PLAYERS][ROWS], camera[LAUNCHER_CAMERA_KEYS];
    bool mouse, crosshair;
} s_nes;

static std::string name_of(u32 key) { return psx_keybinds_control_name(int(key)); }

// --- The file ---

static std::string first_file() {
    std::string text = R"(# NES Controller Keybinds
# Edit key names to customize. Use SDL key names.
# Common keys: Z, X, Tab, Return, Up, Down, Left, Right
# A, B, C, ..., W, S, D, K, L, Space, Left Shift, Right Shift

)";
    for (int player = 0; player < 2; player++) {
        text += fmt::format("[player{}]\n", player + 1);
        for (const int row : {4, 5, 7, 6, 0, 1, 2, 3})
            text += fmt::format("{} = {}\n", s_rows[row], name_of(s_usual[player][row]));
        text += '\n';
    }
    text += R"([zapper]
# Mouse as the Zapper light gun (default on for Zapper games):
# left click = trigger, mouse position = aim.  Set false to disable.
mouse = true
# Show a crosshair at the aim point (and hide the OS cursor).
crosshair = true

[camera]
# Optional Voxel/3D camera keys. Gamepad look defaults to the right stick.
)";
    for (const auto& action : s_camera) text += fmt::format("{} = {}\n", action.name, name_of(action.usual));
    text += R"(
# Gamepad bindings (SDL game-controller button names).
# Values may list multiple buttons separated by commas, e.g. "a, b".
# Valid names: a b x y back start guide leftshoulder rightshoulder
#   leftstick rightstick dpup dpdown dpleft dpright (use "none" to unbind).
# deadzone: left-stick threshold 0-32767.  analog: stick also moves the d-pad.
# Names are positional (a=bottom, b=right, x=left, y=top on an Xbox pad).
)";
    for (int pad = 1; pad <= 2; pad++)
        text += fmt::format("\n[gamepad{}]\na = a,b\nb = x,y\nselect = back\nstart = start\nup = dpup\ndown = dpdown\n"
                            "left = dpleft\nright = dpright\ndeadzone = 16000\nanalog = true\n",
                            pad);
    return text;
}

static bool is_on(const std::string& value) {
    const std::string word = lowered(value);
    return word == "true" || word == "1" || word == "yes";
}

static void write_key(const char* section, const char* key, const std::string& value) {
    launcher_ini_kv_write(s_nes.path.c_str(), section, key, value.c_str());
}

static void write_camera(u32 action) { write_key("camera", s_camera[action].name, name_of(s_nes.camera[action])); }

static void load(const std::string& path) {
    s_nes.path = path;
    s_nes.mouse = s_nes.crosshair = true;
    memcpy(s_nes.keys, s_usual, sizeof s_nes.keys);
    for (u32 i = 0; i < LAUNCHER_CAMERA_KEYS; i++) s_nes.camera[i] = s_camera[i].usual;

    std::string text;
    const FileRead found = read_text_file(path, text, 1 << 20);
    if (found == FileRead::missing) {
        text = first_file();
        write_file_atomic(path, text.data(), text.size());
    }
    bool has_camera[LAUNCHER_CAMERA_KEYS] = {};
    std::string section;
    read_ini(
        text, IniComments::whole_lines, [&](const std::string& name) { section = name; },
        [&](const std::string& key, const std::string& value) {
            const int player = section.size() == 7 && section.starts_with("player") ? section[6] - '1' : -1;
            for (int row = 0; player >= 0 && player < PLAYERS && row < ROWS; row++)
                if (key == s_rows[row]) s_nes.keys[player][row] = u32(psx_keybinds_control_named(value));
            if (section == "zapper" && key == "mouse") s_nes.mouse = is_on(value);
            if (section == "zapper" && key == "crosshair") s_nes.crosshair = is_on(value);
            for (u32 i = 0; section == "camera" && i < LAUNCHER_CAMERA_KEYS; i++) {
                if (key != s_camera[i].name) continue;
                s_nes.camera[i] = u32(psx_keybinds_control_named(value));
                has_camera[i] = true;
            }
        });
    for (u32 i = 0; found == FileRead::ok && i < LAUNCHER_CAMERA_KEYS; i++)
        if (!has_camera[i]) write_camera(i);
}

// --- Pads ---

static bool is_key(int player, u32 row, u32 slot) { return player >= 0 && player < PLAYERS && row < ROWS && slot == 0; }

static u32 key(int player, u32 row, u32 slot) { return is_key(player, row, slot) ? s_nes.keys[player][row] : 0; }

static void set_key(int player, u32 row, u32 slot, u32 key) {
    if (!is_key(player, row, slot)) return;
    s_nes.keys[player][row] = key;
    write_key(fmt::format("player{}", player + 1).c_str(), s_rows[row], name_of(key));
}

static void reset_keys(int player) {
    for (u32 row = 0; player >= 0 && player < PLAYERS && row < ROWS; row++) set_key(player, row, 0, s_usual[player][row]);
}

const ConsoleBindings NES_BINDINGS = {"nes", "keybinds.ini", load, key, set_key, nullptr, nullptr, reset_keys, nullptr};

// --- Light gun and camera ---

static bool has_own_extras(const LauncherModel* model) {
    return console_bindings(model) == &NES_BINDINGS && !model->info.light_gun_in_settings;
}

void launcher_binds_set_zapper(LauncherModel* model, bool mouse, bool crosshair) {
    if (!has_own_extras(model)) return;
    s_nes.mouse = mouse;
    s_nes.crosshair = crosshair;
    write_key("zapper", "mouse", mouse ? "true" : "false");
    write_key("zapper", "crosshair", crosshair ? "true" : "false");
}

void launcher_binds_refresh_camera(LauncherModel* model) {
    if (!has_own_extras(model)) return;
    for (u32 i = 0; i < LAUNCHER_CAMERA_KEYS; i++)
        model->camera_labels[i] = s_nes.camera[i] ? name_of(s_nes.camera[i]) : "(unbound)";
    model->zapper_mouse = s_nes.mouse;
    model->zapper_crosshair = s_nes.crosshair;
}

void launcher_binds_set_camera(LauncherModel* model, u32 action, u32 key) {
    if (!has_own_extras(model) || action >= LAUNCHER_CAMERA_KEYS) return;
    s_nes.camera[action] = key;
    write_camera(action);
    launcher_binds_refresh_camera(model);
}

void launcher_binds_reset_camera(LauncherModel* model) {
    for (u32 i = 0; i < LAUNCHER_CAMERA_KEYS; i++) launcher_binds_set_camera(model, i, s_camera[i].usual);
}
