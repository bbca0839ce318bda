// The Genesis's bindings: keys and gamepad buttons of four players. They are in sections like [input.p1] of settings.ini.
#include "common/ini_lines.h"
#include "launcher/bindings/bindings.h"
#include "launcher/consoles/binding_store.h"
#include "platform/files.h"

#include <SDL3/SDL.h>
#include <fmt/core.h>

enum { PLAYERS = 4, ROWS = 12 };

struct PadBinding {
    int kind, index, sign; // `kind` is a PadBindingKind; `sign` is -1 or 1 for axes
};

static constexpr struct {
    const char* name;
    u32 keys[2]; // default keys of the first two players
    int pad_button;
} s_rows[ROWS] = {{"Up", {82, 12}, 11}, {"Down", {81, 14}, 12}, {"Left", {80, 13}, 13}, {"Right", {79, 15}, 14},
                  {"A", {29, 17}, 1},   {"B", {27, 16}, 0},     {"C", {6, 54}, 2},      {"Start", {40, 229}, 6},
                  {"X", {4, 24}, 3},    {"Y", {22, 18}, 9},     {"Z", {7, 19}, 10},     {"Mode", {42, 56}, 4}};

static u32 s_keys[PLAYERS][ROWS];
static PadBinding s_pads[PLAYERS][ROWS];
static std::string s_path;

static bool is_row(int player, u32 row) { return player >= 0 && player < PLAYERS && row < ROWS; }
static u32 usual_key(int player, u32 row) { return player < 2 ? s_rows[row].keys[player] : 0; }
static PadBinding usual_pad(u32 row) { return {PAD_BINDING_BUTTON, s_rows[row].pad_button, 0}; }

// --- The file ---

static void write_line(int player, u32 row, const char* device, const std::string& value) {
    const std::string key = fmt::format("{}.{}", device, s_rows[row].name);
    launcher_ini_kv_write(s_path.c_str(), fmt::format("input.p{}", player + 1).c_str(), key.c_str(), value.c_str());
}

static std::string pad_text(const PadBinding& pad) {
    if (pad.kind == PAD_BINDING_BUTTON) return fmt::format("button:{}", pad.index);
    return pad.kind == PAD_BINDING_AXIS ? fmt::format("axis:{}:{}", pad.index, pad.sign < 0 ? '-' : '+') : "none";
}

static PadBinding read_pad(const std::string& text) {
    PadBinding pad = {};
    char sign = '+';
    if (sscanf(text.c_str(), "button:%d", &pad.index) == 1) pad.kind = PAD_BINDING_BUTTON;
    if (sscanf(text.c_str(), "axis:%d:%c", &pad.index, &sign) >= 1) {
        pad.kind = PAD_BINDING_AXIS;
        pad.sign = sign == '-' ? -1 : 1;
    }
    return pad;
}

static void load(const std::string& path) {
    s_path = path;
    for (int player = 0; player < PLAYERS; player++)
        for (u32 row = 0; row < ROWS; row++) s_keys[player][row] = usual_key(player, row), s_pads[player][row] = usual_pad(row);
    std::string text;
    read_text_file(path, text, 1 << 20);
    int player = -1;
    const auto enter_section = [&](const std::string& name) {
        player = name.size() == 8 && name.starts_with("input.p") ? name[7] - '1' : -1;
    };
    read_ini(text, IniComments::whole_lines, enter_section, [&](const std::string& key, const std::string& value) {
        for (u32 row = 0; is_row(player, row); row++) {
            const std::string name = lowered(s_rows[row].name);
            if (key == "key." + name) s_keys[player][row] = u32(std::max(atoi(value.c_str()), 0));
            if (key == "pad." + name) s_pads[player][row] = read_pad(value);
        }
    });
}

// --- Bindings ---

static u32 key(int player, u32 row, u32 slot) { return is_row(player, row) && slot == 0 ? s_keys[player][row] : 0; }

static void set_key(int player, u32 row, u32 slot, u32 key) {
    if (!is_row(player, row) || slot != 0) return;
    s_keys[player][row] = key;
    write_line(player, row, "key", std::to_string(key));
}

static void reset_keys(int player) {
    for (u32 row = 0; is_row(player, row); row++) set_key(player, row, 0, usual_key(player, row));
}

static std::string pad_label(const LauncherModel*, int player, u32 row) {
    const PadBinding pad = is_row(player, row) ? s_pads[player][row] : PadBinding{};
    const char* name = nullptr;
    if (pad.kind == PAD_BINDING_BUTTON) name = SDL_GetGamepadStringForButton(static_cast<SDL_GamepadButton>(pad.index));
    if (pad.kind != PAD_BINDING_AXIS) return name ? name : "(unbound)";
    name = SDL_GetGamepadStringForAxis(static_cast<SDL_GamepadAxis>(pad.index));
    return std::string(name ? name : "axis") + (pad.sign < 0 ? '-' : '+');
}

static void set_pad(LauncherModel*, int player, u32 row, int kind, int index, int sign) {
    if (!is_row(player, row)) return;
    s_pads[player][row] = {kind, index, kind != PAD_BINDING_AXIS ? 0 : sign < 0 ? -1 : 1};
    write_line(player, row, "pad", pad_text(s_pads[player][row]));
}

static void reset_pad(LauncherModel* model, int player) {
    for (u32 row = 0; is_row(player, row); row++) set_pad(model, player, row, PAD_BINDING_BUTTON, s_rows[row].pad_button, 0);
}

const ConsoleBindings GENESIS_BINDINGS = {"genesis", "settings.ini", load,       key,      set_key,
                                          pad_label, set_pad,        reset_keys, reset_pad};
