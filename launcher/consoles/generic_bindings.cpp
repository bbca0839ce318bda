// The keys of two players, for consoles that have no file of their own.
#include "common/ini_lines.h"
#include "config/keybinds.h"
#include "launcher/consoles/binding_store.h"
#include "launcher/consoles/other_bindings.h"
#include "platform/files.h"

#include <fmt/core.h>

enum { PLAYERS = 2, ROWS = 16 };

static constexpr struct {
    const char* name;
    u32 usual;   // default scancode
    int on_page; // row on the launcher's pages, or -1 if it has none
} s_rows[ROWS] = {{"a", 27, 4},      {"b", 29, 5},        {"x", 22, 6},  {"y", 4, 7},     {"l", 6, 8},     {"r", 25, 9},
                  {"start", 40, 10}, {"select", 229, 11}, {"up", 82, 0}, {"down", 81, 1}, {"left", 80, 2}, {"right", 79, 3},
                  {"l2", 20, -1},    {"r2", 8, -1},       {"l3", 0, -1}, {"r3", 0, -1}};

static u32 s_keys[PLAYERS][ROWS];
static std::string s_path;

static const char HEADER[] = R"(# Controller Keybinds
# Edit values to customize. Restart the game to apply.
# Use SDL key names. Common ones:
#   A B C ... Z, 0-9, F1-F12
#   Up Down Left Right
#   Return, Tab, Space, Backspace, Escape, Backslash
#   Left Shift, Right Shift, Left Ctrl, Right Ctrl
# Use "None" to leave a button unbound.
#
# l2/r2/l3/r3 are for pads with more buttons.
#
# Both players start with the same keys: change one of them
# when two play on one keyboard.
)";

static void save() {
    std::string text = HEADER;
    for (int player = 0; player < PLAYERS; player++) {
        text += fmt::format("\n[player{}]\n", player + 1);
        for (int row = 0; row < ROWS; row++)
            text += fmt::format("{:<7} = {}\n", s_rows[row].name, psx_keybinds_control_name(int(s_keys[player][row])));
    }
    write_file_atomic(s_path, text.data(), text.size());
}

static void reset(int player) {
    for (int row = 0; row < ROWS; row++) s_keys[player][row] = s_rows[row].usual;
}

static void load(const std::string& path) {
    s_path = path.substr(0, path.find_last_of("/\\") + 1) + "keybinds.ini";
    for (int player = 0; player < PLAYERS; player++) reset(player);
    std::string text;
    const FileRead found = read_text_file(s_path, text, 1 << 20);
    if (found == FileRead::missing) save();
    int player = -1;
    const auto enter_section = [&](const std::string& name) { player = name == "player1" ? 0 : name == "player2" ? 1 : -1; };
    read_ini(text, IniComments::whole_lines, enter_section, [&](const std::string& key, const std::string& value) {
        for (int row = 0; player >= 0 && row < ROWS; row++)
            if (key == s_rows[row].name) s_keys[player][row] = u32(psx_keybinds_control_named(value));
    });
}

static u32* key_of(int player, u32 page_row, u32 slot) {
    for (int row = 0; player >= 0 && player < PLAYERS && slot == 0 && row < ROWS; row++)
        if (s_rows[row].on_page == int(page_row)) return &s_keys[player][row];
    return nullptr;
}

static u32 key(int player, u32 row, u32 slot) {
    const u32* found = key_of(player, row, slot);
    return found ? *found : 0;
}

static void set_key(int player, u32 row, u32 slot, u32 key) {
    u32* found = key_of(player, row, slot);
    if (!found) return;
    *found = key;
    save();
}

static void reset_keys(int player) {
    if (player < 0 || player >= PLAYERS) return;
    reset(player);
    save();
}

u32 tovelui_keybinds_read_player(const bool* held, int player) {
    constexpr int ORDER[] = {1, 3, 7, 6, 8, 9, 10, 11, 0, 2, 4, 5}; // indexes in s_rows
    constexpr u32 SCANCODES = 512;                                  // larger numbers are mouse buttons
    u32 buttons = 0;
    for (const int row : ORDER) {
        const u32 key = s_keys[player == 2][row];
        buttons = buttons << 1 | (key && key < SCANCODES && held[key]);
    }
    return buttons;
}

const ConsoleBindings GENERIC_BINDINGS = {nullptr, "keybinds.ini", load, key, set_key, nullptr, nullptr, reset_keys, nullptr};

// --- Game Boy Advance: its pages have no rows for X and Y ---

static u32 row_with_x_and_y(u32 page_row) {
    constexpr u32 X = 6;
    return page_row < X ? page_row : page_row + 2;
}
static u32 gba_key(int player, u32 row, u32 slot) { return key(player, row_with_x_and_y(row), slot); }
static void set_gba_key(int player, u32 row, u32 slot, u32 key) { set_key(player, row_with_x_and_y(row), slot, key); }

const ConsoleBindings GBA_BINDINGS = {"gba", "keybinds.ini", load, gba_key, set_gba_key, nullptr, nullptr, reset_keys, nullptr};
