#include "runtime/input/gamepad_map.h"

#include "common/log.h"
#include "config/pad_file.h"
#include "runtime/devices/sio/pads.h"
#include "runtime/input/players.h"

#include <SDL3/SDL.h>
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <set>
#include <unordered_map>

enum { AXIS_LEFT_X, AXIS_LEFT_Y, AXIS_RIGHT_X, AXIS_RIGHT_Y, AXIS_LEFT_TRIGGER, AXIS_RIGHT_TRIGGER };
enum { ROW_LEFT_STICK = 16, ROW_RIGHT_STICK = 20 }; // first of four rows: up, down, left, right

// What each row of pad_rows() presses on the console's pad.
static constexpr struct {
    u16 button;
    u16 direction; // direction that the row presses if the console's pad has no sticks
} ROWS[PAD_ROWS] = {
    {PAD_UP, 0},       {PAD_DOWN, 0},   {PAD_LEFT, 0}, {PAD_RIGHT, 0}, {PAD_CROSS, 0}, {PAD_CIRCLE, 0}, {PAD_SQUARE, 0},
    {PAD_TRIANGLE, 0}, {PAD_L1, 0},     {PAD_R1, 0},   {PAD_L2, 0},    {PAD_R2, 0},    {PAD_L3, 0},     {PAD_R3, 0},
    {PAD_START, 0},    {PAD_SELECT, 0}, {0, PAD_UP},   {0, PAD_DOWN},  {0, PAD_LEFT},  {0, PAD_RIGHT},
};

struct StoredMap {
    GamepadMap rows;
};
static StoredMap s_map;
static std::unordered_map<std::string, StoredMap> s_maps_by_guid;

i32 controller_deadzone = 3277;
i32 controller_anti_deadzone;

// --- Sources ---

struct SourceName {
    const char* name;
    GamepadSource source;
};
static constexpr GamepadSource::Kind BUTTON = GamepadSource::BUTTON, POSITIVE = GamepadSource::AXIS_POSITIVE,
                                     NEGATIVE = GamepadSource::AXIS_NEGATIVE;
static const SourceName SOURCE_NAMES[] = {
    {"a", {BUTTON, 0}},
    {"b", {BUTTON, 1}},
    {"x", {BUTTON, 2}},
    {"y", {BUTTON, 3}},
    {"back", {BUTTON, 4}},
    {"view", {BUTTON, 4}},
    {"select", {BUTTON, 4}},
    {"guide", {BUTTON, 5}},
    {"start", {BUTTON, 6}},
    {"menu", {BUTTON, 6}},
    {"leftstick", {BUTTON, 7}},
    {"rightstick", {BUTTON, 8}},
    {"leftshoulder", {BUTTON, 9}},
    {"lb", {BUTTON, 9}},
    {"l1", {BUTTON, 9}},
    {"rightshoulder", {BUTTON, 10}},
    {"rb", {BUTTON, 10}},
    {"r1", {BUTTON, 10}},
    {"dpup", {BUTTON, 11}},
    {"dpadup", {BUTTON, 11}},
    {"dpdown", {BUTTON, 12}},
    {"dpaddown", {BUTTON, 12}},
    {"dpleft", {BUTTON, 13}},
    {"dpadleft", {BUTTON, 13}},
    {"dpright", {BUTTON, 14}},
    {"dpadright", {BUTTON, 14}},
    {"lefttrigger", {POSITIVE, AXIS_LEFT_TRIGGER}},
    {"lt", {POSITIVE, AXIS_LEFT_TRIGGER}},
    {"l2", {POSITIVE, AXIS_LEFT_TRIGGER}},
    {"righttrigger", {POSITIVE, AXIS_RIGHT_TRIGGER}},
    {"rt", {POSITIVE, AXIS_RIGHT_TRIGGER}},
    {"r2", {POSITIVE, AXIS_RIGHT_TRIGGER}},
    {"lsright", {POSITIVE, AXIS_LEFT_X}},
    {"lsleft", {NEGATIVE, AXIS_LEFT_X}},
    {"lsdown", {POSITIVE, AXIS_LEFT_Y}},
    {"lsup", {NEGATIVE, AXIS_LEFT_Y}},
    {"rsright", {POSITIVE, AXIS_RIGHT_X}},
    {"rsleft", {NEGATIVE, AXIS_RIGHT_X}},
    {"rsdown", {POSITIVE, AXIS_RIGHT_Y}},
    {"rsup", {NEGATIVE, AXIS_RIGHT_Y}},
};

static bool find_source(const std::string& name, char sign, GamepadSource& out) {
    static const char* const sticks[] = {"leftx", "lefty", "rightx", "righty"};
    for (int axis = 0; axis < 4; axis++) {
        if (name != sticks[axis]) continue;
        out = {sign == '-' ? NEGATIVE : POSITIVE, axis};
        return sign != 0; // without a sign, it could be either direction
    }
    const auto* known = std::find_if(std::begin(SOURCE_NAMES), std::end(SOURCE_NAMES),
                                     [&](const SourceName& entry) { return name == entry.name; });
    if (known != std::end(SOURCE_NAMES)) {
        out = known->source;
        if (sign == '-' && out.index >= AXIS_LEFT_TRIGGER && out.kind == POSITIVE) out.kind = NEGATIVE;
        return true;
    }
    const int button = SDL_GetGamepadButtonFromString(name.c_str());
    const int axis = SDL_GetGamepadAxisFromString(name.c_str());
    out = button >= 0 ? GamepadSource{BUTTON, button} : GamepadSource{sign == '-' ? NEGATIVE : POSITIVE, axis};
    return out.index >= 0;
}

static std::vector<GamepadSource> parse_source_list(const std::string& text, std::set<std::string>& unknown) {
    std::vector<GamepadSource> sources;
    for (std::string& name : pad_source_names(text)) {
        char sign = 0;
        if (name.size() > 1 && (name.back() == '+' || name.back() == '-') &&
            (std::isalnum((unsigned char)name[name.size() - 2]) || name[name.size() - 2] == '_')) {
            sign = name.back();
            name.pop_back();
        }
        GamepadSource source;
        if (find_source(name, sign, source))
            sources.push_back(source);
        else
            unknown.insert(name);
    }
    return sources;
}

// --- input.ini ---

static void read_rows(const PadSources& sources, StoredMap& map, std::set<std::string>& unknown) {
    for (u32 row = 0; row < PAD_ROWS; row++) map.rows[row] = parse_source_list(sources[row], unknown);
}

void read_gamepad_maps(const std::string& text) {
    const PadFile file = read_pad_file(pad_rows(), text);
    s_map = StoredMap();
    s_maps_by_guid.clear();
    std::set<std::string> unknown;
    if (file.enabled) read_rows(file.sources, s_map, unknown);
    for (const PadProfile& profile : file.profiles) {
        StoredMap& map = s_maps_by_guid[profile.guid];
        if (file.enabled) read_rows(profile.sources, map, unknown);
    }
    for (const std::string& key : file.unknown) log_warn("input.ini: unknown key %s; is it misspelled?", key.c_str());
    for (const std::string& source : unknown) log_warn("input.ini: %s isn't a gamepad button or direction", source.c_str());
    if (file.deadzone >= 0) controller_deadzone = file.deadzone;
}

const GamepadMap& controller_map_for(const PlayerInput& player) {
    const auto own = s_maps_by_guid.find(player.guid);
    return own == s_maps_by_guid.end() ? s_map.rows : own->second.rows;
}

// --- From a gamepad ---

static int axis_value(SDL_Gamepad* gamepad, int axis) {
    return SDL_GetGamepadAxis(gamepad, static_cast<SDL_GamepadAxis>(axis));
}

// Returns whether the button is held, or the stick or trigger is beyond the dead zone. A `deadzone` of 0 stands for the general
// dead zone, because sticks are never exactly centered and would press by themselves.
static bool is_held(SDL_Gamepad* gamepad, const GamepadSource& source, int deadzone) {
    const int threshold = deadzone > 0 ? deadzone : controller_deadzone;
    switch (source.kind) {
    case BUTTON: return SDL_GetGamepadButton(gamepad, static_cast<SDL_GamepadButton>(source.index));
    case POSITIVE: return axis_value(gamepad, source.index) > threshold;
    case NEGATIVE: return axis_value(gamepad, source.index) < -threshold;
    }
    return false;
}

u16 controller_pad_buttons(const GamepadMap& map, SDL_Gamepad* gamepad, bool analog, int deadzone, u32 taken) {
    u16 held = 0;
    for (u32 row = 0; row < PAD_ROWS; row++) {
        for (const GamepadSource& source : map[row]) {
            const bool is_stick = source.kind != BUTTON && source.index < AXIS_LEFT_TRIGGER;
            const bool is_taken = source.kind == BUTTON && taken >> (source.index & 31) & 1;
            if ((analog && is_stick) || is_taken || !is_held(gamepad, source, deadzone)) continue;
            held |= ROWS[row].button | (analog ? 0 : ROWS[row].direction);
        }
    }
    return u16(~held);
}

void psx_stick_to_dualshock(int x, int y, int deadzone, int anti_deadzone, u8* out_x, u8* out_y) {
    *out_x = *out_y = 0x80;
    deadzone = std::max(deadzone, 0);
    const double distance = std::hypot(double(x), double(y));
    if (deadzone > 32766 || distance <= deadzone) return;
    const int start = std::clamp(anti_deadzone, 0, 32767);
    const double way = (std::min(distance, 32767.0) - deadzone) / (32767 - deadzone);
    const double scale = (start + (32767 - start) * way) / distance;
    const auto as_byte = [&](int axis) { return u8((std::clamp(int(std::lround(axis * scale)), -32768, 32767) + 32768) >> 8); };
    *out_x = as_byte(x);
    *out_y = as_byte(y);
}

// Reads a stick's position if its four rows are bound to the directions of a real stick. If they are bound to anything else,
// pressing a row pushes the stick all the way.
static void read_stick(const GamepadMap& map, u32 first_row, SDL_Gamepad* gamepad, int x_axis, int deadzone, u8* out) {
    using Sources = std::vector<GamepadSource>;
    const int y_axis = x_axis + 1;
    const auto* rows = &map[first_row];
    if (rows[0] == Sources{{NEGATIVE, y_axis}} && rows[1] == Sources{{POSITIVE, y_axis}} &&
        rows[2] == Sources{{NEGATIVE, x_axis}} && rows[3] == Sources{{POSITIVE, x_axis}})
        return psx_stick_to_dualshock(axis_value(gamepad, x_axis), axis_value(gamepad, y_axis), deadzone,
                                      controller_anti_deadzone, out, out + 1);
    const auto pushed = [&](u32 row) {
        return std::any_of(rows[row].begin(), rows[row].end(),
                           [&](const GamepadSource& source) { return is_held(gamepad, source, deadzone); });
    };
    out[0] = pushed(3) ? 255 : pushed(2) ? 0 : 0x80;
    out[1] = pushed(1) ? 255 : pushed(0) ? 0 : 0x80;
}

void pad_sticks_for(const PlayerInput& player, u8 out[4]) {
    const GamepadMap& map = controller_map_for(player);
    const int deadzone = player.deadzone < 0 ? controller_deadzone : player.deadzone;
    read_stick(map, ROW_LEFT_STICK, player.gamepad, AXIS_LEFT_X, deadzone, out);
    read_stick(map, ROW_RIGHT_STICK, player.gamepad, AXIS_RIGHT_X, deadzone, out + 2);
}
