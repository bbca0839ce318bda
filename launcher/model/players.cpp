#include "config/names.h"
#include "launcher/model/input.h"
#include "launcher/model/model_local.h"
#include "launcher/netplay_layer.h"

#include <algorithm>
#include <cmath>
#include <fmt/core.h>

static int player_index(int player) { return std::clamp(player, 0, LAUNCHER_PLAYERS - 1); }

// --- Number of players ---

constexpr int CONTROLLER_PORTS = 2; // number of pads without a multitap

bool launcher_model_multitap_available(const LauncherModel* model) {
    return model->info.players > CONTROLLER_PORTS && model->profile->is_playstation();
}

bool launcher_model_multitap_enabled(const LauncherModel* model) {
    return launcher_model_multitap_available(model) && model->settings.multitap;
}

int launcher_model_visible_player_count(const LauncherModel* model) {
    const bool ports_only = launcher_model_multitap_available(model) && !model->settings.multitap;
    return ports_only ? CONTROLLER_PORTS : model->info.players;
}

void launcher_model_toggle_multitap(LauncherModel* model) {
    if (!launcher_model_multitap_available(model)) return;
    model->settings.multitap = !model->settings.multitap;
    model->config_player = std::min(model->config_player, launcher_model_visible_player_count(model) - 1);
}

constexpr int DIGITAL_ONLY = 2; // value of pad_kind for games that only support digital pads

bool launcher_model_multitap_analog_available(const LauncherModel* model) {
    return launcher_model_multitap_available(model) && (model->info.pad_modes_offered || model->info.pad_kind != DIGITAL_ONLY);
}
bool launcher_model_multitap_analog_enabled(const LauncherModel* model) {
    return launcher_model_multitap_analog_available(model) && model->settings.multitap_analog;
}
void launcher_model_toggle_multitap_analog(LauncherModel* model) {
    if (launcher_model_multitap_analog_available(model)) model->settings.multitap_analog = !model->settings.multitap_analog;
}

int launcher_model_netplay_room_max_players(const LauncherModel* model, bool hosting) {
    const TovelLauncherCNetplayCallbacks* net = model->info.netplay;
    int most = 0;
    if (launcher_model_netplay_available(model) && net->room_maximum) {
        const bool lan = hosting && model->settings.netplay_mode == 1;
        most = net->room_maximum(net->user_data, lan, model->info.players);
    }
    for (const int players : {most, model->info.players})
        if (players > 1) return std::min<int>(players, LAUNCHER_PLAYERS);
    return 2;
}

// --- Input devices ---

u32 launcher_model_active_button_count(const LauncherModel* model, int player) {
    const LauncherProfile& profile = *model->profile;
    const i32 type = model->settings.pad_type[player_index(player)];
    for (u32 i = 0; i < profile.pad_type_count; i++)
        if (profile.pad_types[i].type == type) return std::min(profile.pad_types[i].button_count, LAUNCHER_PAD_ROWS);
    return std::min(profile.button_count, LAUNCHER_PAD_ROWS);
}

void launcher_model_set_pad_mode(LauncherModel* model, int player, int type) {
    if (player < 0 || player >= CONTROLLER_PORTS || !model->info.pad_modes_offered) return;
    const LauncherProfile& profile = *model->profile;
    i32& chosen = model->settings.pad_type[player];
    for (u32 i = 0; i < profile.pad_type_count; i++)
        if (profile.pad_types[i].type == type) chosen = type;
    if (!profile.pad_type_count) chosen = std::clamp<int>(type, PLAYER_ANALOG, PLAYER_DIGITAL);
}

void launcher_model_set_source(LauncherModel* model, int player, int source, int pad_id, const char* name, const char* guid) {
    TovelLauncherCSettings& s = model->settings;
    player = player_index(player);
    const bool is_gamepad = source == SOURCE_GAMEPAD;
    s.source[player] = std::clamp<int>(source, SOURCE_NONE, SOURCE_GAMEPAD);
    s.pad_id[player] = is_gamepad ? pad_id : 0;
    s.any_pad[player] = false;
    copy_text(s.pad_name[player], is_gamepad ? name : "");
    copy_text(s.guid[player], is_gamepad ? guid : "");
}

void launcher_model_cycle_player_src(LauncherModel* model, int player) {
    player = player_index(player);
    const int next = (std::clamp<int>(model->settings.source[player], SOURCE_NONE, SOURCE_GAMEPAD) + 1) % 3;
    launcher_model_set_source(model, player, next, 0, nullptr, nullptr);
    if (!model->profile->pad_type_count && next != SOURCE_NONE)
        model->settings.pad_type[player] = next == SOURCE_KEYBOARD ? PLAYER_DIGITAL : PLAYER_ANALOG;
}

std::string launcher_model_player_src_label(const LauncherModel* model, int player) {
    player = player_index(player);
    switch (model->settings.source[player]) {
    case SOURCE_KEYBOARD: return player == 0 && model->settings.mouse_source ? "Keyboard + Mouse" : "Keyboard";
    case SOURCE_GAMEPAD: return text_or(model->settings.pad_name[player], "Gamepad");
    default: return "None";
    }
}

// --- Sticks, mouse, motion ---

void launcher_model_set_deadzone(LauncherModel* model, int player, int percent) {
    model->settings.deadzone[player_index(player)] = std::clamp(percent, 0, 100);
}
void launcher_model_deadzone_delta(LauncherModel* model, int player, int delta) {
    launcher_model_set_deadzone(model, player, model->settings.deadzone[player_index(player)] + delta);
}
void launcher_model_cycle_deadzone_pct(LauncherModel* model) {
    const int next = std::clamp(model->settings.deadzone[0], 0, 50) / 5 * 5 + 5;
    for (int player = 0; player < CONTROLLER_PORTS; player++) model->settings.deadzone[player] = next > 50 ? 0 : next;
}
std::string launcher_model_deadzone_pct_label(const LauncherModel* model) {
    return fmt::format("{}%", model->settings.deadzone[0]);
}

void launcher_model_set_mouse_source(LauncherModel* model, bool on) {
    model->settings.mouse_source = on;
    if (on) launcher_model_set_source(model, 0, SOURCE_KEYBOARD, 0, nullptr, nullptr);
}

static void set_between(float& field, float value, float low, float high) {
    if (std::isfinite(value)) field = std::clamp(value, low, high);
}
void launcher_model_set_mouse_sensitivity(LauncherModel* model, float value) {
    set_between(model->settings.mouse_sensitivity, value, 0.01f, 0.5f);
}
void launcher_model_set_gyro_sensitivity(LauncherModel* model, float value) {
    if (model->info.motion_offered) set_between(model->settings.gyro_sensitivity, value, 0.25f, 4);
}
void launcher_model_toggle_mouse_invert_x(LauncherModel* model) {
    model->settings.mouse_invert_x = !model->settings.mouse_invert_x;
}
void launcher_model_toggle_mouse_invert_y(LauncherModel* model) {
    model->settings.mouse_invert_y = !model->settings.mouse_invert_y;
}
void launcher_model_set_mouse_bind(LauncherModel* model, int button, int row) {
    if (button >= 0 && button < 3 && row >= -1 && row < int(model->profile->button_count))
        model->settings.mouse_binds[button] = row;
}
