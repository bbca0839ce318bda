#include "config/keybinds.h"

#include "common/ini_lines.h"
#include "common/log.h"
#include "platform/files.h"
#include "runtime/include/pad_buttons.h"

#include <SDL3/SDL.h>
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <vector>

enum { PLAYERS = 5, ROWS = KEYBIND_ROWS, PAD_BUTTON_ROWS = 16 };
enum { SCANCODES = 512, MOUSE_1 = 513, MOUSE_5 = 517, CONTROLS = 518 };

namespace {

struct Row {
    const char* name;
    u16 button;      // button of the console's pad, or 0 for stick directions
    i32 default_key; // scancode
};

} // namespace

static const Row s_buttons[ROWS] = {
    {"up", PAD_UP, 82},       {"down", PAD_DOWN, 81},     {"left", PAD_LEFT, 80},     {"right", PAD_RIGHT, 79},
    {"cross", PAD_CROSS, 27}, {"circle", PAD_CIRCLE, 22}, {"square", PAD_SQUARE, 29}, {"triangle", PAD_TRIANGLE, 4},
    {"l1", PAD_L1, 20},       {"r1", PAD_R1, 26},         {"l2", PAD_L2, 8},          {"r2", PAD_R2, 21},
    {"l3", PAD_L3, 23},       {"r3", PAD_R3, 28},         {"start", PAD_START, 40},   {"select", PAD_SELECT, 229},
    {"ls_up", 0, 82},         {"ls_down", 0, 81},         {"ls_left", 0, 80},         {"ls_right", 0, 79},
    {"rs_up", 0, 0},          {"rs_down", 0, 0},          {"rs_left", 0, 0},          {"rs_right", 0, 0},
};

struct Binding {
    i32 primary, alternate; // controls, or 0 for none
    bool operator==(const Binding&) const = default;
};
enum Suppressed : u8 { SUPPRESSED_NOT, SUPPRESSED_FOR_OTHERS, SUPPRESSED_FOR_HOST };
struct PlayerKeys {
    Binding rows[ROWS];
    Binding session_rows[ROWS];
    bool in_session;
    Suppressed suppressed[CONTROLS];

    const Binding* rows_now() const { return in_session ? session_rows : rows; }
    PlayerKeys() : session_rows(), in_session(), suppressed() {
        for (int row = 0; row < ROWS; row++) rows[row] = {s_buttons[row].default_key, 0};
    }
};

// `s_kept` holds the bindings as they were last read from the file or written to it.
static PlayerKeys s_players[PLAYERS], s_kept[PLAYERS];
static std::string s_ini_path = "keybinds.ini";

static bool is_player(int player) { return player >= 1 && player <= PLAYERS; }

// --- Held keys and buttons ---

static bool control_is_down(const bool* keys, i32 control) {
    if (control >= MOUSE_1 && control <= MOUSE_5) return SDL_GetMouseState(nullptr, nullptr) >> (control - MOUSE_1) & 1;
    return control > 0 && control < SCANCODES && keys[control];
}

// Returns true if the control is held. A suppressed control counts as released until it has really been released.
static bool counts(PlayerKeys& player, const bool* keys, i32 control) {
    const bool down = control_is_down(keys, control);
    if (!player.suppressed[control]) return down;
    if (!down) player.suppressed[control] = SUPPRESSED_NOT;
    return false;
}

static bool row_is_held(PlayerKeys& player, const bool* keys, int row) {
    const bool primary = counts(player, keys, player.rows_now()[row].primary);
    const bool alternate = counts(player, keys, player.rows_now()[row].alternate);
    return primary || alternate;
}

u16 psx_keybinds_pad_word(const bool* keys, int player) {
    u16 held = 0;
    for (int row = 0; keys && is_player(player) && row < PAD_BUTTON_ROWS; row++)
        if (row_is_held(s_players[player - 1], keys, row)) held |= s_buttons[row].button;
    return u16(~held);
}

void psx_keybinds_sticks(const bool* keys, int player, u8 sticks[4]) {
    static const struct {
        u8 axis, value;
    } pushes[] = {{1, 0}, {1, 255}, {0, 0}, {0, 255}, {3, 0}, {3, 255}, {2, 0}, {2, 255}}; // up, down, left, right
    for (int i = 0; keys && is_player(player) && i < ROWS - PAD_BUTTON_ROWS; i++)
        if (row_is_held(s_players[player - 1], keys, PAD_BUTTON_ROWS + i)) sticks[pushes[i].axis] = pushes[i].value;
}

static bool is_control(int player, int control) { return is_player(player) && control > 0 && control < CONTROLS; }
bool psx_keybinds_uses_control(int player, int control) {
    const auto uses = [&](const Binding& row) { return row.primary == control || row.alternate == control; };
    const Binding* rows = is_control(player, control) ? s_players[player - 1].rows_now() : nullptr;
    return rows && std::any_of(rows, rows + ROWS, uses);
}
void psx_keybinds_suppress_control(int player, int control) {
    if (is_control(player, control)) s_players[player - 1].suppressed[control] = SUPPRESSED_FOR_OTHERS;
}
void psx_keybinds_suppress_for_host(int control) {
    for (int player = 1; player <= PLAYERS; player++) // all players share the keyboard
        if (is_control(player, control)) s_players[player - 1].suppressed[control] = SUPPRESSED_FOR_HOST;
}
void psx_keybinds_release_control(int player, int control) {
    if (is_control(player, control)) s_players[player - 1].suppressed[control] = SUPPRESSED_NOT;
}
void psx_keybinds_host_keys(const bool* keys, bool out[SCANCODES]) {
    for (int key = 0; key < SCANCODES; key++)
        out[key] = keys && keys[key] && s_players[0].suppressed[key] != SUPPRESSED_FOR_OTHERS;
}

// --- Names ---

int psx_keybinds_control_named(const std::string& text) {
    static const struct {
        const char* name;
        i32 control;
    } others[] = {
        {"enter", 40},        {"return", 40},    {"tab", 43},         {"space", 44},   {"lshift", 225},       {"rshift", 229},
        {"lctrl", 224},       {"rctrl", 228},    {"lalt", 226},       {"ralt", 230},   {"backslash", 49},     {"escape", 41},
        {"esc", 41},          {"backspace", 42}, {"mouse1", 513},     {"mouse2", 514}, {"mouse3", 515},       {"mouse4", 516},
        {"mouse5", 517},      {"lmb", 513},      {"mouse left", 513}, {"mmb", 514},    {"mouse middle", 514}, {"rmb", 515},
        {"mouse right", 515}, {"mouse x1", 516}, {"mouse x2", 517},
    };
    if (text.empty()) return 0;
    const int scancode = SDL_GetScancodeFromName(text.c_str());
    if (scancode > 0 && scancode < SCANCODES) return scancode;
    for (const auto& other : others)
        if (lowered(text) == other.name) return other.control;
    return 0;
}

std::string psx_keybinds_control_name(int control) {
    if (control >= MOUSE_1) return "Mouse" + std::to_string(control - MOUSE_1 + 1);
    const std::string name = control ? SDL_GetScancodeName(static_cast<SDL_Scancode>(control)) : "";
    return name.empty() ? "None" : name;
}

std::string psx_keybinds_control_label(int control) {
    const bool is_key = control > 0 && control < SCANCODES;
    const SDL_Scancode key = is_key ? static_cast<SDL_Scancode>(control) : SDL_SCANCODE_UNKNOWN;
    const std::string label = SDL_GetKeyName(SDL_GetKeyFromScancode(key, SDL_KMOD_NONE, false));
    if (label == "Return") return "Enter"; // the name in the menus and on most keyboards
    return label.empty() ? psx_keybinds_control_name(control) : label;
}

// --- Changing bindings ---

int psx_keybinds_row(const std::string& name) {
    for (int row = 0; row < ROWS; row++)
        if (name == s_buttons[row].name) return row;
    return -1;
}

static Binding* binding_of(int player, int row) {
    return is_player(player) && row >= 0 && row < ROWS ? &s_players[player - 1].rows[row] : nullptr;
}

int psx_keybinds_control(int player, int row, bool alternate) {
    const Binding* binding = binding_of(player, row);
    return !binding ? 0 : alternate ? binding->alternate : binding->primary;
}

void psx_keybinds_bind(int player, int row, bool alternate, int control) {
    Binding* binding = binding_of(player, row);
    if (!binding || control < 0 || control >= CONTROLS) return;
    i32& other = alternate ? binding->primary : binding->alternate;
    if (other == control) other = 0;
    (alternate ? binding->alternate : binding->primary) = control;
}

void psx_keybinds_reset_player(int player) {
    if (is_player(player)) s_players[player - 1] = PlayerKeys();
}

bool psx_keybinds_set_session_player(int player, const i32* controls) {
    const auto is_known = [](i32 control) { return control >= 0 && control < CONTROLS; };
    if (!is_player(player) || !controls || !std::all_of(controls, controls + ROWS, is_known)) return false;
    PlayerKeys& keys = s_players[player - 1];
    for (int row = 0; row < ROWS; row++) keys.session_rows[row] = {controls[row], 0};
    return keys.in_session = true;
}
void psx_keybinds_clear_session_players() {
    for (PlayerKeys& player : s_players) player.in_session = false;
}

// --- The file ---

constexpr u64 LARGEST_FILE = 1 << 20;

static const char HEADER[] = R"(# PSXTovel Keyboard Keybinds (keyboard -> DualShock).
# Edit values and restart, or rebind live in the launcher's Controls page.
# Use SDL key names. Common: A B C ... Z, 0-9, F1-F12, Up Down Left Right,
# Return, Tab, Space, Left Shift, Right Shift, Left Ctrl, Right Ctrl,
# Backspace, Escape, Backslash. Use "None" to leave an input unbound.
# Mouse buttons also bind: Mouse1 (left), Mouse2 (middle), Mouse3 (right),
# Mouse4/Mouse5 (side); aliases LMB, MMB, RMB.
# Each input accepts an optional SECOND binding after a comma - both
# assert the input:  cross = X, Mouse1
#
# Buttons: up/down/left/right, cross/circle/square/triangle, l1/r1/l2/r2,
# l3/r3 (stick clicks), start/select. ls_* / rs_* are the left/right
# analog-stick DIRECTIONS driven from the keyboard (analog pad modes).
#
# Every player slot defaults to the same keyboard map. Rebind per slot
# for simultaneous multi-keyboard play (route a port to "Keyboard").

)";

// Returns the control with this name, or 0 if there is none. Adds names that aren't understood to `remarks`.
static i32 read_control(const std::string& name, std::vector<std::string>& remarks) {
    const i32 control = psx_keybinds_control_named(name);
    if (!control && !name.empty() && lowered(name) != "none") remarks.push_back(name + " isn't a key");
    return control;
}

static Binding read_binding(const std::string& value, std::vector<std::string>& remarks) {
    // A comma at the beginning is a key if it stands alone or another comma follows. Otherwise, it is a separator.
    const bool begins_with_comma_key = value[0] == ',' && (value.size() == 1 || trimmed(value.substr(1))[0] == ',');
    const size_t comma = value.find(',', begins_with_comma_key);
    if (comma == std::string::npos) return {read_control(value, remarks), 0};
    return {read_control(trimmed(value.substr(0, comma)), remarks), read_control(trimmed(value.substr(comma + 1)), remarks)};
}

static std::vector<std::string> read_bindings(const std::string& text, PlayerKeys (&players)[PLAYERS]) {
    std::vector<std::string> remarks;
    PlayerKeys* player = nullptr;
    const auto enter_section = [&](const std::string& name) {
        const int number = name.starts_with("player") ? atoi(name.c_str() + strlen("player")) : 0;
        player = is_player(number) ? &players[number - 1] : nullptr;
        if (!player) remarks.push_back("unknown section [" + name + "]; is it misspelled?");
    };
    const auto set_value = [&](const std::string& key, const std::string& value) {
        const int row = psx_keybinds_row(key);
        if (player && row >= 0) player->rows[row] = read_binding(value, remarks);
        if (player && row < 0) remarks.push_back("unknown button " + key + "; is it misspelled?");
    };
    read_ini(text, IniComments::whole_lines, enter_section, set_value);
    return remarks;
}

static std::string text_of(const Binding& binding) {
    const std::string primary = psx_keybinds_control_name(binding.primary);
    return binding.alternate ? primary + ", " + psx_keybinds_control_name(binding.alternate) : primary;
}

// Writes the bindings into the text of the file. In an existing file, only the bindings that changed in this window are
// written, because another window may have changed the others.
static void write_bindings(std::string& text) {
    const bool is_new = text.empty();
    if (is_new) text = HEADER;
    for (int player = 0; player < PLAYERS; player++) {
        const std::string section = "player" + std::to_string(player + 1);
        for (int row = 0; row < ROWS; row++) {
            const Binding& binding = s_players[player].rows[row];
            if (is_new || binding != s_kept[player].rows[row])
                set_ini_value(text, IniComments::whole_lines, section, s_buttons[row].name, text_of(binding), 9);
        }
    }
    if (is_new) text += '\n';
}

bool psx_keybinds_save() {
    std::string text, error;
    bool is_kept = read_text_file(s_ini_path, text, LARGEST_FILE, &error) != FileRead::failed;
    const std::string before = text;
    write_bindings(text);
    if (is_kept && text != before) {
        is_kept = write_file_atomic(s_ini_path, text.data(), text.size(), &error);
        if (is_kept) log_plain_info("[Keybinds] Wrote %s", s_ini_path.c_str());
    }
    if (is_kept) std::ranges::copy(s_players, s_kept);
    if (!is_kept) log_warn("key bindings not saved: %s", error.c_str());
    return is_kept;
}

// Gives the default keys to players who have no key at all.
static void mend_empty_players() {
    for (PlayerKeys& player : s_players) {
        if (std::any_of(player.rows, player.rows + ROWS, [](const Binding& row) { return row.primary != 0; })) continue;
        for (int row = 0; row < ROWS; row++) player.rows[row].primary = s_buttons[row].default_key;
    }
}

void psx_keybinds_init(const std::string& folder) {
    s_ini_path = folder + "/keybinds.ini";
    std::string text, error;
    switch (read_text_file(s_ini_path, text, LARGEST_FILE, &error)) {
    case FileRead::missing: psx_keybinds_save(); return;
    case FileRead::failed: return log_warn("key bindings not loaded: %s", error.c_str());
    case FileRead::ok: break;
    }
    for (const std::string& remark : read_bindings(text, s_players)) log_warn("%s: %s", s_ini_path.c_str(), remark.c_str());
    std::ranges::copy(s_players, s_kept);
    mend_empty_players();
    log_plain_info("[Keybinds] Loaded %s", s_ini_path.c_str());
}
