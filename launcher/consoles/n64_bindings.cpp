// The N64's bindings. Keys, and what all gamepads have in common, are lines like "kb.A.0=key:27" in input.cfg. Each gamepad's
// own layout is in input.ini next to it.
#include "common/ini_lines.h"
#include "launcher/bindings/bindings.h"
#include "launcher/bindings/pad_store.h"
#include "launcher/consoles/binding_store.h"
#include "launcher/consoles/other_bindings.h"
#include "launcher/model/input.h"
#include "launcher/text.h"
#include "platform/files.h"

#include <fmt/core.h>

enum { DEVICES = 2, ROWS = 18, SLOTS = 2 };
enum Device { KEYBOARD, PAD };

namespace {

struct Field {
    int kind, number; // `kind` is an index in KINDS; 0 if unbound
};

} // namespace

static constexpr const char* KINDS[] = {"none", "key", "button", "axis+", "axis-", "joybtn", "joyaxis+", "joyaxis-"};
enum { KEY = 1, BUTTON, AXIS_UP, AXIS_DOWN };

static constexpr const char* DEVICE_NAMES[DEVICES] = {"kb", "pad"};
static constexpr struct {
    const char *name, *pad_key, *pad_source; // `name` is for input.cfg, the others are for input.ini
    u32 keys[SLOTS];
    Field pads[SLOTS];
} s_rows[ROWS] = {
    {"A", "a", "a", {27, 0}, {{BUTTON, 0}, {}}},
    {"B", "b", "b", {29, 0}, {{BUTTON, 1}, {}}},
    {"Z", "z", "lefttrigger+", {225, 44}, {{AXIS_UP, 4}, {AXIS_UP, 5}}},
    {"START", "start", "start", {40, 88}, {{BUTTON, 6}, {}}},
    {"DPAD_UP", "dpad_up", "dpup", {82, 0}, {{BUTTON, 11}, {}}},
    {"DPAD_DOWN", "dpad_down", "dpdown", {81, 0}, {{BUTTON, 12}, {}}},
    {"DPAD_LEFT", "dpad_left", "dpleft", {80, 0}, {{BUTTON, 13}, {}}},
    {"DPAD_RIGHT", "dpad_right", "dpright", {79, 0}, {{BUTTON, 14}, {}}},
    {"L", "l", "leftshoulder", {20, 0}, {{BUTTON, 9}, {}}},
    {"R", "r", "rightshoulder", {8, 0}, {{BUTTON, 10}, {}}},
    {"C_UP", "c_up", "righty-", {12, 0}, {{AXIS_DOWN, 3}, {}}},
    {"C_DOWN", "c_down", "righty+", {14, 0}, {{AXIS_UP, 3}, {}}},
    {"C_LEFT", "c_left", "rightx-", {13, 0}, {{AXIS_DOWN, 2}, {}}},
    {"C_RIGHT", "c_right", "rightx+", {15, 0}, {{AXIS_UP, 2}, {}}},
    {"STICK_UP", "stick_up", "lefty-", {26, 0}, {{AXIS_DOWN, 1}, {}}},
    {"STICK_DOWN", "stick_down", "lefty+", {22, 0}, {{AXIS_UP, 1}, {}}},
    {"STICK_LEFT", "stick_left", "leftx-", {4, 0}, {{AXIS_DOWN, 0}, {}}},
    {"STICK_RIGHT", "stick_right", "leftx+", {7, 0}, {{AXIS_UP, 0}, {}}},
};

static Field s_fields[DEVICES][ROWS][SLOTS];
static std::string s_path;

// --- input.cfg ---

static void reset(Device device) {
    for (u32 row = 0; row < ROWS; row++)
        for (u32 slot = 0; slot < SLOTS; slot++) {
            const u32 key = s_rows[row].keys[slot];
            s_fields[device][row][slot] = device == PAD ? s_rows[row].pads[slot] : Field{key ? KEY : 0, int(key)};
        }
}

static void save() {
    std::string text = "# N64 controller bindings, written by the launcher's\n"
                       "# per-controller rebinding menu. Format: <dev>.<input>.<idx>=<field>\n"
                       "#   dev:   kb (keyboard) | pad (controller, shared by all gamepads)\n"
                       "#   field: key:<scancode> | button:<n> | axis+:<n> | axis-:<n> | none\n";
    for (int device = 0; device < DEVICES; device++)
        for (u32 row = 0; row < ROWS; row++)
            for (u32 slot = 0; slot < SLOTS; slot++) {
                const Field& field = s_fields[device][row][slot];
                if (field.kind)
                    text += fmt::format("{}.{}.{}={}:{}\n", DEVICE_NAMES[device], s_rows[row].name, slot, KINDS[field.kind],
                                        field.number);
            }
    write_file_atomic(s_path, text.data(), text.size());
}

static Field read_field(const std::string& text) {
    const size_t colon = std::min(text.find(':'), text.size());
    for (int kind = 1; kind < int(std::size(KINDS)); kind++)
        if (text.substr(0, colon) == KINDS[kind]) return {kind, atoi(text.substr(std::min(colon + 1, text.size())).c_str())};
    return {};
}

static void load_fields(const std::string& path) {
    s_path = path;
    reset(KEYBOARD);
    reset(PAD);
    std::string text;
    read_text_file(path, text, 1 << 20);
    const auto set_value = [](const std::string& key, const std::string& value) {
        for (int device = 0; device < DEVICES; device++)
            for (u32 row = 0; row < ROWS; row++)
                for (u32 slot = 0; slot < SLOTS; slot++) {
                    if (key != lowered(fmt::format("{}.{}.{}", DEVICE_NAMES[device], s_rows[row].name, slot))) continue;
                    s_fields[device][row][slot] = read_field(value);
                    // Removes the alternate binding. If there is one, its own line follows.
                    if (slot == 0) s_fields[device][row][1] = {};
                }
    };
    read_ini(
        text, IniComments::whole_lines, [](const std::string&) {}, set_value);
}

static bool is_field(int player, u32 row, u32 slot) { return player == 0 && row < ROWS && slot < SLOTS; }

static u32 key(int player, u32 row, u32 slot) {
    if (!is_field(player, row, slot)) return 0;
    const Field& field = s_fields[KEYBOARD][row][slot];
    return field.kind == KEY ? u32(field.number) : 0;
}

static void set_key(int player, u32 row, u32 slot, u32 key) {
    if (!is_field(player, row, slot)) return;
    s_fields[KEYBOARD][row][slot] = {key ? KEY : 0, int(key)};
    save();
}

static void reset_keys(int player) {
    if (player != 0) return;
    reset(KEYBOARD);
    save();
}

// --- Gamepads with a layout of their own ---

static TuiPadBindsStore& pads() {
    static const char head[] = "; N64 input mapping. An N64 button is active when any listed\n"
                               "; source is pressed. Per-device overrides live in [mapping.<guid>],\n"
                               "; keyed by SDL joystick GUID so each controller keeps its own layout.\n"
                               "; [gamepads] lists previously used pads (guid = display name).\n"
                               "; Keyboard binds are NOT here — they stay in the runners' own input.cfg.\n\n";
    static const TuiPadBindsSpec s_spec = [] {
        TuiPadBindsSpec spec = {{}, 4, 15, std::string(head) + "[mapping]\n"};
        for (const auto& row : s_rows) {
            spec.rows.push_back({row.pad_key, row.pad_source});
            spec.first_text += fmt::format("{:<11} = {}\n", row.pad_key, row.pad_source);
        }
        return spec;
    }();
    return tui_pad_binds(s_spec, sibling_path(s_path, "input.ini"));
}

static void load(const std::string& path) {
    load_fields(path);
    tui_pad_binds_init(pads());
}

static std::string field_label(const Field& field) {
    static constexpr const char* buttons[] = {"A",  "B",  "X",  "Y",        "Back",       "Guide",      "Start",      "L3",
                                              "R3", "LB", "RB", "D-Pad Up", "D-Pad Down", "D-Pad Left", "D-Pad Right"};
    static constexpr const char* axes[2][6] = {{"L-Stick Right", "L-Stick Down", "R-Stick Right", "R-Stick Down", "LT", "RT"},
                                               {"L-Stick Left", "L-Stick Up", "R-Stick Left", "R-Stick Up", "LT", "RT"}};
    const u32 number = u32(field.number);
    if (field.kind == BUTTON) return number < std::size(buttons) ? buttons[number] : "Button";
    const bool down = field.kind == AXIS_DOWN;
    if (field.kind == AXIS_UP || down) return number < 6 ? axes[down][number] : down ? "Axis-" : "Axis+";
    return field.kind ? fmt::format("{}:{}", KINDS[field.kind], field.number) : "—";
}

// Returns the GUID of the player's gamepad, or "" if the player has no known gamepad.
static const char* guid_of(const LauncherModel* model, int index) {
    const bool has_one = console_bindings(model) == &N64_BINDINGS && index >= 0 && index < LAUNCHER_PLAYERS &&
                         model->settings.source[index] == SOURCE_GAMEPAD;
    return has_one ? model->settings.guid[index] : "";
}

static std::string pad_label(const LauncherModel* model, int index, u32 row) {
    if (row >= ROWS) return "(unbound)";
    const char* guid = guid_of(model, index);
    return has_text(guid) ? tui_pad_binds_label(pads(), guid, row) : field_label(s_fields[PAD][row][0]);
}

static void set_pad(LauncherModel* model, int index, u32 row, int kind, int number, int sign) {
    const char* guid = guid_of(model, index);
    if (has_text(guid)) tui_pad_binds_set(pads(), guid, row, kind, number, sign);
}

static void reset_pad(LauncherModel* model, int index) {
    const char* guid = guid_of(model, index);
    if (has_text(guid)) tui_pad_binds_reset(pads(), guid);
}

const ConsoleBindings N64_BINDINGS = {"n64", "input.cfg", load, key, set_key, pad_label, set_pad, reset_keys, reset_pad};

bool launcher_binds_save_n64_gamepad(LauncherModel* model, int player) {
    const char* guid = guid_of(model, player - 1);
    if (!has_text(guid)) return false;
    const char* name = model->settings.pad_name[player - 1];
    const PadProfile* profile = pads().file.find(guid);
    const bool is_kept = tui_pad_binds_save_profile(pads(), guid, is_usable_pad_name(name) ? name : pad_fallback_name(guid),
                                                    profile && profile->name_is_custom,
                                                    std::clamp(model->settings.deadzone[player - 1], 0, 100));
    launcher_binds_refresh(model);
    return is_kept;
}

void launcher_binds_rename_n64_gamepad(LauncherModel* model, int player, const char* name) {
    const char* guid = guid_of(model, player - 1);
    if (!has_text(guid) || !has_text(name)) return;
    tui_pad_binds_rename(pads(), guid, name);
    copy_text(model->settings.pad_name[player - 1], name);
    launcher_binds_refresh(model);
}

void launcher_binds_delete_n64_gamepad(LauncherModel* model, int player) {
    const std::string guid = guid_of(model, player - 1);
    if (guid.empty()) return;
    tui_pad_binds_delete(pads(), guid);
    for (int i = 0; i < LAUNCHER_PLAYERS; i++)
        if (guid == guid_of(model, i)) launcher_model_set_source(model, i, SOURCE_KEYBOARD, 0, nullptr, nullptr);
    launcher_binds_refresh(model);
}
