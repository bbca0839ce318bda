#include "runtime/menu/hotkeys.h"

#include "common/log.h"
#include "config/host_keymap.h"
#include "config/keybinds.h"
#include "platform/environment.h"
#include "runtime/audio/audio.h"
#include "runtime/input/input_guard.h"
#include "runtime/input/players.h"
#include "runtime/menu/disc_menu.h"
#include "runtime/menu/disc_tray.h"
#include "runtime/menu/slots_input.h"
#include "runtime/menu/video_settings.h"
#include "runtime/mods/mod_runtime.h"
#include "runtime/mods/mod_video.h"
#include "runtime/mods/options.h"
#include "runtime/netplay/netplay.h"
#include "runtime/render/features.h"
#include "runtime/state/rewind.h"
#include "runtime/window/cadence.h"
#include "runtime/window/osd.h"
#include "runtime/window/window.h"

#include <SDL3/SDL.h>
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <fmt/core.h>
#include <string>
#include <utility>

double g_fast_forward_preference = 4;
bool g_fast_forward_toggle_mode;
bool g_unlimited_speed;

void hotkeys_configure(const HotkeySettings& settings) {
    std::copy_n(settings.pads, SHORTCUTS, g_hotkey_pads);
    g_fast_forward_preference = settings.fast_forward_speed;
    g_fast_forward_toggle_mode = settings.fast_forward_toggles;
}

static bool s_latched;

// --- Fast-forward ---

// Returns the speed that PSX_FAST_FORWARD_SPEED sets, or -1 for the highest possible. Returns 0 if the variable
// isn't set or isn't valid.
static double speed_from_environment() {
    constexpr double SLOWEST = 1, FASTEST = 16;
    const std::string word = env_text("PSX_FAST_FORWARD_SPEED");
    if (word.empty()) return 0;
    if (word == "max" || word == "MAX" || word == "0") return -1;
    char* end;
    const double speed = strtod(word.c_str(), &end);
    if (!*end && speed >= SLOWEST && speed <= FASTEST) return speed;
    log_warn("PSX_FAST_FORWARD_SPEED=%s not understood (1..16, max)", word.c_str());
    return 0;
}

double manual_fast_forward_multiplier() {
    constexpr double USUAL = 4, SLOWEST = 1, FASTEST = 5;
    static const double s_environment = speed_from_environment();
    if (s_environment < 0) return -1;
    if (!s_environment && !std::isfinite(g_fast_forward_preference)) return USUAL;
    const double speed = s_environment > 0 ? s_environment : std::clamp(g_fast_forward_preference, SLOWEST, FASTEST);
    return std::floor(speed * 10 + 0.5) / 10;
}

static void show_speed(const char* ending) {
    const double speed = manual_fast_forward_multiplier();
    char text[48];
    if (speed < 0)
        snprintf(text, sizeof text, "Fast forward: max%s", ending);
    else
        snprintf(text, sizeof text, "Fast forward: %.1fx%s", speed, ending);
    host_osd_push(text, 900);
}

constexpr int TIP_MS = 4000; // duration of messages that tell the player what to do

// Returns true in a match, in which all players have the same time. Tells the player so.
static bool is_refused_in_match() {
    if (!psx_netplay_active()) return false;
    host_osd_push("Rewind and fast-forward don't work in online matches.", TIP_MS);
    return true;
}

void fast_forward_toggle_flip() {
    if (is_refused_in_match()) return;
    s_latched = !s_latched;
    if (s_latched)
        show_speed(" (locked)");
    else
        host_osd_push("Fast forward: off", 900);
}

// --- Once per frame ---

static bool turbo_key_is_held() {
    const bool has_focus = !g_sdl_window || SDL_GetWindowFlags(g_sdl_window) & SDL_WINDOW_INPUT_FOCUS;
    if (!has_focus) return false;
    bool keys[SDL_SCANCODE_COUNT];
    psx_keybinds_host_keys(SDL_GetKeyboardState(nullptr), keys);
    const int key = host_keymap_down(HOST_TURBO, keys, SDL_GetModState());
    return key && !hotkey_belongs_to_pad(HOST_TURBO, 0, key, SDL_GetModState());
}

static bool is_new(bool down, bool& was_down) {
    const bool pressed = down && !was_down;
    was_down = down;
    return pressed;
}

static void poll_fast_forward() {
    static bool s_toggle_was_down, s_held_was_down, s_was_on;
    const bool held = turbo_key_is_held() || hotkey_shortcut_down(SHORTCUT_FAST_FORWARD);
    const bool toggled = is_new(hotkey_shortcut_down(SHORTCUT_FAST_FORWARD_TOGGLE), s_toggle_was_down);
    const bool pressed = is_new(held, s_held_was_down);
    if (toggled || (pressed && g_fast_forward_toggle_mode)) fast_forward_toggle_flip();
    const bool holding = held && !g_fast_forward_toggle_mode && !s_latched;
    if (is_new(holding, s_was_on) && !is_refused_in_match()) show_speed("");
    g_fast_forward_speed = (holding || s_latched) && !psx_netplay_active() ? manual_fast_forward_multiplier() : 0;
    if (g_unlimited_speed) g_fast_forward_speed = -1;
}

static void toggle_rewind() {
    if (is_refused_in_match()) return;
    if (!g_rewind_enabled) return host_osd_push("Rewind is off. Turn it on in the launcher, under Mods.", TIP_MS);
    psx_rewind_toggle();
}

// Returns which buttons of the first player's gamepad open the menu, or "" if they are still those that were returned last. This
// is for players who have no keyboard.
static std::string new_menu_chord() {
    static u32 s_button;
    SDL_Gamepad* gamepad = g_players[0].gamepad;
    const u32 button = gamepad ? menu_chord_button(gamepad) : s_button;
    if (std::exchange(s_button, button) == button) return "";
    return button == SDL_GAMEPAD_BUTTON_LEFT_STICK ? "Menu: Select (Back) + press left stick" : "Menu: Select (Back) + Start";
}

// Shows which gamepad is in use after a change. Players who hold another gamepad then know why it doesn't do anything.
static void show_gamepad_changes() {
    static struct {
        SDL_JoystickID instance;
        bool had_one;
    } s_last[2];
    constexpr int NAME_MS = 3000, MENU_MS = 6000;
    const bool are_two = g_players[0].kind == PlayerDevice::gamepad && g_players[1].kind == PlayerDevice::gamepad;
    std::string text;
    for (const int port : {0, 1}) {
        const PlayerInput& player = g_players[port];
        if (std::exchange(s_last[port].instance, player.instance) == player.instance) continue;
        if (!std::exchange(s_last[port].had_one, true)) continue;
        const std::string which = are_two ? fmt::format("Player {}'s gamepad", port + 1) : "Gamepad";
        const char* name = player.gamepad ? SDL_GetGamepadName(player.gamepad) : nullptr;
        text = which + (player.gamepad ? ": " + std::string(name ? name : "another one") : " disconnected");
    }
    const std::string menu = new_menu_chord();
    if (!menu.empty()) text += (text.empty() ? "" : "\n") + menu;
    if (!text.empty()) host_osd_push(text.c_str(), menu.empty() ? NAME_MS : MENU_MS);
}

void hotkeys_poll() {
    static bool s_menu_was_down, s_rewind_was_down;
    hotkeys_claim_buttons();
    show_gamepad_changes();
    if (slots_are_open()) return slots_work(); // in a match, where the game goes on meanwhile
    const bool wants_slots = slots_shortcut_is_new();
    if (is_new(menu_chord_is_held(), s_menu_was_down) && psx_runtime_menu_open()) return;
    if (wants_slots && !psx_rewind_is_open()) slots_open(0, true);
    // Select, the first button of the usual shortcut, closes the browser. The second one mustn't open it again.
    const bool wants_rewind = is_new(hotkey_shortcut_down(SHORTCUT_REWIND), s_rewind_was_down) && !input_guard_is_holding();
    if (wants_rewind && !slots_are_open()) toggle_rewind();
    poll_fast_forward();
}

// --- Keys ---

static void switch_fullscreen() {
    bool fullscreen;
    const bool done = video_toggle_fullscreen(&fullscreen);
    host_osd_push(!done ? "Fullscreen change failed" : fullscreen ? "Fullscreen" : "Windowed", 1500);
}
static void switch_scanlines() {
    const bool has_failed = g_failed_renderer == GR_OPENGL;
    if (!gr_features().effects)
        return host_osd_push(has_failed ? "Scanlines need OpenGL, which isn't available."
                                        : "Scanlines need OpenGL. Select it in the launcher, under Settings.",
                             TIP_MS);
    const bool on = !psx_video_get_scanlines(nullptr);
    psx_video_set_scanlines(on, -1);
    const bool is_mods = PSXTovelV4::mod_runtime_choose_option("psx.crt-filter", "scanlines", on ? "on" : "off");
    if (on && !is_mods)
        return host_osd_push("Scanlines on\nTo keep them, turn on \"CRT screen\" in the launcher, under Mods.", TIP_MS);
    host_osd_push(on ? "Scanlines on" : "Scanlines off", 1200);
    if (is_mods && !psx_mod_save_selection()) warn_unsaved(PSXTovelV4::mod_runtime_unsaved());
}
bool& fps_readout_wanted() {
    static bool s_wanted = env_on("PSX_FPS_TELEMETRY");
    return s_wanted;
}
static void switch_readout() {
    fps_readout_wanted() = !fps_readout_wanted();
    host_osd_push(fps_readout_wanted() ? "FPS readout on" : "FPS readout off", 1500);
}
static void reinsert_disc() {
    const bool done = psx_disc_tray_cycle(0, DISC_TRAY_HOTKEY) == DISC_TRAY_OK;
    host_osd_push(done ? "CD reinsert" : "Disc changes are unavailable in this game mode.", 1500);
}
static void refuse_capture_mark() { host_osd_push("Capture mark needs a debug-tools build", 2000); }
int host_volume_adjust(int delta) {
    const int volume = std::clamp(host_volume_get() + delta, 0, 100);
    host_volume_set(volume);
    host_osd_show_volume(volume, 0);
    return volume;
}
static void change_volume(int steps) { host_volume_adjust(5 * steps); }

bool is_menu_key(const SDL_KeyboardEvent& key, bool menu_is_open) {
    if (key.repeat || (!menu_is_open && psx_keybinds_uses_control(1, key.scancode))) return false;
    return host_keymap_opens_menu(key.key, key.scancode, key.mod);
}

bool hotkey_fullscreen(const SDL_KeyboardEvent& key) {
    if (!host_keymap_match_event(HOST_FULLSCREEN, key.key, key.scancode, key.mod)) return false;
    psx_keybinds_suppress_for_host(key.scancode);
    if (!key.repeat) switch_fullscreen();
    return true;
}

void hotkey_key_down(const SDL_KeyboardEvent& key, bool guest_waits) {
    const auto is = [&](int action) {
        return host_keymap_match_event(action, key.key, key.scancode, key.mod) &&
               !hotkey_belongs_to_pad(action, key.key, key.scancode, key.mod);
    };
    // A key that acts as a hotkey doesn't reach the game.
    const auto use = [&](auto act, auto... arguments) {
        psx_keybinds_suppress_for_host(key.scancode);
        act(arguments...);
    };
    if (is(HOST_VOLUME_UP)) return use(change_volume, 1);
    if (is(HOST_VOLUME_DOWN)) return use(change_volume, -1);
    if (key.repeat || guest_waits) return;
    if (is_menu_key(key, false) && psx_runtime_menu_open()) return;
    if (key.key == SDLK_ESCAPE && psx_netplay_active()) return netplay_soft_exit("netplay_escape");
    if (is(HOST_TURBO)) return use([] {}); // hotkeys_poll checks whether the key is held
    if (is(HOST_REWIND)) return use(toggle_rewind);
    if (is(HOST_SAVE_STATE_MENU)) return use(slots_open, key.key, false);
    if (key.key == SDLK_C && key.mod & SDL_KMOD_CTRL) return use(reinsert_disc);
    if (is(HOST_TURBO_TOGGLE)) return use(fast_forward_toggle_flip);
    if (is(HOST_CAPTURE_MARK)) return use(refuse_capture_mark);
    if (is(HOST_DISPLAY_PERF)) return use(switch_readout);
    if (is(HOST_SCANLINES)) return use(switch_scanlines);
}
