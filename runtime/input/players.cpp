#include "runtime/input/players.h"

#include "common/ini_lines.h"
#include "common/log.h"
#include "config/values.h"
#include "platform/clock.h"
#include "platform/environment.h"
#include "runtime/devices/sio/pads.h"
#include "runtime/input/wheel_force.h"
#include "runtime/mods/controllers.h"
#include "runtime/netplay/netplay.h"

#include <SDL3/SDL.h>
#include <utility>
#include <vector>

PlayerInput g_players[2];

static int port_of(const PlayerInput& player) { return int(&player - g_players); }
static PlayerInput& other_player(const PlayerInput& player) { return g_players[1 - port_of(player)]; }

bool dev_any_input_enabled() {
    static const bool enabled = [] {
        const std::string text = lowered(trimmed(env_text("PSX_DEV_INPUT")));
        return text == "1" || text == "true" || text == "yes" || text == "on";
    }();
    return enabled;
}

void set_player_device(PlayerInput& player, const std::string& device, int mode) {
    const std::string wanted = trimmed(device), word = lowered(wanted);
    player.mode = mode;
    player.own.clear();
    player.own_instance = 0;
    player.plugged_in = false;
    if (word.empty() || word == "none") {
        player.kind = PlayerDevice::none;
    } else if (word == "keyboard") {
        player.kind = PlayerDevice::keyboard;
    } else {
        player.kind = PlayerDevice::gamepad;
        if (!PSXTovelV4::is_any_gamepad(word)) player.own = wanted;
    }
}

// --- Gamepads ---

static std::string guid_text(SDL_GUID guid) {
    char text[40];
    SDL_GUIDToString(guid, text, sizeof text);
    return text;
}

static std::string name_of(SDL_JoystickID id) {
    const char* name = SDL_GetGamepadNameForID(id);
    return name && *name ? name : "(unnamed)";
}

// SDL doesn't know every wheel, and some makers of wheels also sell gamepads.
static bool is_wheel(SDL_JoystickID id) {
    static const char* const words[] = {"wheel", "g29",  "g920", "g923", "g27",       "g25",     "driving force",
                                        "t150",  "t300", "t500", "t248", "tx racing", "fanatec", "moza"};
    const std::string name = lowered(name_of(id));
    return SDL_GetJoystickTypeForID(id) == SDL_JOYSTICK_TYPE_WHEEL ||
           std::ranges::any_of(words, [&](const char* word) { return name.find(word) != std::string::npos; });
}

void close_player(PlayerInput& player) {
    if (player.gamepad) {
        wheel_force_close(port_of(player));
        if (player.small_motor || player.large_motor) SDL_RumbleGamepad(player.gamepad, 0, 0, 0);
        SDL_CloseGamepad(player.gamepad);
        player.plugged_in = false;
    }
    player.gamepad = nullptr;
    player.guid.clear();
    player.instance = 0;
    player.small_motor = player.large_motor = 0;
    player.motors_sent = player.motors_refused = false;
    player.wheel = false;
}

static bool is_own(const PlayerInput& player, SDL_JoystickID id, const std::string& guid) {
    return player.own_instance == id && (player.own.empty() || player.own == guid);
}

static bool belongs_to_other(SDL_JoystickID id, const std::string& guid, const PlayerInput& player) {
    const PlayerInput& other = other_player(player);
    if (other.kind != PlayerDevice::gamepad) return false;
    if (other.instance == id) return true;
    // This model is reserved for the other player, unless that player is already using one.
    if (other.own == guid && player.own != guid) return other.guid != guid;
    return is_own(other, id, guid) && !is_own(player, id, guid);
}

// Rates a gamepad for a player: the player's own gamepad is best, then one of the same model, then a wheel or a normal pad,
// whichever the game wants.
static int fitness(const PlayerInput& player, SDL_JoystickID id, const std::string& guid) {
    if (is_own(player, id, guid)) return 4;
    if (player.own == guid) return 3;
    return is_wheel(id) == g_jogcon_ffb ? 2 : 1;
}

static SDL_JoystickID choose_gamepad(const PlayerInput& player) {
    SDL_JoystickID chosen = 0;
    int best = 0;
    SDL_JoystickID* ids = SDL_GetJoysticks(nullptr);
    for (const SDL_JoystickID* id = ids; id && *id; id++) {
        const std::string guid = guid_text(SDL_GetJoystickGUIDForID(*id));
        if (!SDL_IsGamepad(*id) || belongs_to_other(*id, guid, player)) continue;
        const int fits = fitness(player, *id, guid);
        if (fits > best) best = fits, chosen = *id;
    }
    SDL_free(ids);
    return chosen;
}

SDL_Gamepad* leading_gamepad() {
    const bool is_away = g_players[0].kind == PlayerDevice::gamepad && !g_players[0].gamepad;
    return g_players[is_away ? 1 : 0].gamepad;
}

static bool plays_alone(const PlayerInput& player) {
    return player.kind == PlayerDevice::gamepad && other_player(player).kind != PlayerDevice::gamepad;
}

static bool still_fits(const PlayerInput& player) {
    if (player.kind != PlayerDevice::gamepad || !SDL_GamepadConnected(player.gamepad)) return false;
    if (plays_alone(player) || player.own.empty() || player.own == player.guid) return true;
    const SDL_JoystickID better = choose_gamepad(player);
    // The current gamepad only has to go once the player's own one is connected again.
    return !better || player.own != guid_text(SDL_GetJoystickGUIDForID(better));
}

static void open_gamepad(PlayerInput& player, SDL_JoystickID id) {
    player.gamepad = id ? SDL_OpenGamepad(id) : nullptr;
    if (!player.gamepad) return;
    const std::string name = name_of(id);
    player.guid = guid_text(SDL_GetJoystickGUIDForID(id));
    player.instance = id;
    if (player.own.empty()) player.own = player.guid;
    if (player.own == player.guid) player.own_instance = id;
    player.wheel = g_jogcon_ffb && is_wheel(id);
    player.plugged_in = false;
    const int slot = port_of(player) + 1;
    log_plain_info("psxtovel runtime: opened controller for slot %d (instance %u): %s", slot, id, name.c_str());
    if (player.wheel) log_plain_info("psxtovel runtime: steering wheel detected for slot %d; using JogCon SIO input", slot);
}

// --- The ports ---

int controller_mode(int port) {
    const int mode = g_players[port].mode;
    if (mode != PLAYER_BY_GAME) return mode;
    return sio_get_pad_analog(port) == PAD_DIGITAL ? PLAYER_DIGITAL : PLAYER_ANALOG;
}

int controller_initial_mode(int port) {
    const ModControllerPolicy& policy = mod_controller_policy(u32(port));
    return policy.choose ? int(policy.initial_mode) : controller_mode(port);
}

// Sets up the port for the player's pad. This resets the mode that the game has chosen, so it is only done after a change.
static void plug_into_port(PlayerInput& player) {
    if (player.plugged_in || psx_netplay_active()) return; // during netplay, the session controls both ports
    player.plugged_in = true;
    const int port = port_of(player);
    const ModControllerPolicy& policy = mod_controller_policy(u32(port));
    const bool by_game = player.mode == PLAYER_BY_GAME && !policy.choose;
    const bool digital = (by_game || controller_initial_mode(port) == PLAYER_DIGITAL) && !player.wheel;
    sio_set_pad_connected(port, player.kind != PlayerDevice::none || (port == 0 && dev_any_input_enabled()));
    sio_set_pad_config_capable(port, !digital || by_game || (policy.choose && policy.config_capable));
    const u32 usual = player.wheel ? PAD_JOGCON : digital ? PAD_DIGITAL : PAD_ANALOG;
    const u32 modded = mod_pad_transform_initial_type(u32(port));
    sio_set_pad_type(port, modded <= PAD_NEGCON ? modded : usual, 0x80, 0x80, 0x80, 0x80);
}

// Gamepads that no player uses. They stay open because SDL reports no events from closed ones. Every gamepad can open the game
// menu: if the players chose the keyboard and have none, that is the only way back to the launcher.
static std::vector<SDL_Gamepad*> s_spare;

void close_spare_gamepads() {
    for (SDL_Gamepad* gamepad : s_spare) SDL_CloseGamepad(gamepad);
    s_spare.clear();
}

static void listen_to_spare_gamepads() {
    std::vector<SDL_Gamepad*> opened;
    SDL_JoystickID* ids = SDL_GetJoysticks(nullptr);
    for (const SDL_JoystickID* id = ids; id && *id; id++)
        if (SDL_Gamepad* gamepad = SDL_IsGamepad(*id) ? SDL_OpenGamepad(*id) : nullptr) opened.push_back(gamepad);
    SDL_free(ids);
    close_spare_gamepads();
    s_spare = std::move(opened);
}

void take_up_gamepad(u32 instance) {
    // A gamepad may appear twice: as itself, and as the virtual gamepad of another program. The player therefore only switches
    // to another gamepad if the current one hasn't been used for this time.
    constexpr u64 IN_USE_MS = 1000;
    static u64 s_last_press;
    for (PlayerInput& player : g_players) {
        if (!plays_alone(player)) continue;
        const u64 now = psx_host_mono_ms(), last_press = s_last_press;
        if (player.instance == instance) s_last_press = now;
        if (player.instance == instance || (player.gamepad && now - last_press < IN_USE_MS)) return;
        const bool had_wheel = player.wheel, was_plugged_in = player.plugged_in;
        close_player(player);
        open_gamepad(player, instance);
        // The port only has to be set up again if the game now sees another kind of pad.
        player.plugged_in = was_plugged_in && player.wheel == had_wheel;
        plug_into_port(player);
    }
}

void refresh_player_devices() {
    for (PlayerInput& player : g_players) {
        if (player.kind != PlayerDevice::gamepad || (player.gamepad && !still_fits(player))) close_player(player);
        if (player.kind == PlayerDevice::gamepad && !player.gamepad) open_gamepad(player, choose_gamepad(player));
        plug_into_port(player);
    }
    listen_to_spare_gamepads();
}
