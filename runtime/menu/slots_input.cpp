#include "runtime/menu/slots_input.h"

#include "config/host_keymap.h"
#include "config/keybinds.h"
#include "platform/clock.h"
#include "runtime/input/input_guard.h"
#include "runtime/input/players.h"
#include "runtime/menu/hotkeys.h"
#include "runtime/netplay/session.h"
#include "runtime/state/savestate.h"
#include "runtime/state/slot_menu.h"
#include "runtime/window/osd.h"

#include <SDL3/SDL.h>
#include <cstdio>
#include <cstdlib>

static bool savestate_menu_open;
static int savestate_menu_slot;
static u32 savestate_menu_open_key;
static bool s_chord_was_down, s_load_was_down, s_save_was_down, s_close_was_down;
static int s_direction; // direction that is held, as a step between slots
static u64 s_last_step_ms;

static void publish() { psx_savestate_menu_set_state(savestate_menu_open, savestate_menu_slot); }

bool slots_are_open() { return savestate_menu_open; }

void slots_open(u32 key, bool by_gamepad) {
    if (psx_netplay_active() && !psx_netplay_is_host()) return host_osd_push("Save states are host-only in netplay", 1500);
    savestate_menu_open = true;
    savestate_menu_open_key = key;
    s_chord_was_down = by_gamepad;
    s_load_was_down = s_save_was_down = s_close_was_down =
        true; // buttons that are still held are ignored until they are released
    s_direction = 0;
    publish();
}

static void close() {
    savestate_menu_open = false;
    publish();
    input_guard_open();
}

void slots_close() {
    close();
    host_osd_push("Save states closed", 800);
}

int savestate_menu_selected() { return savestate_menu_slot; }

void savestate_menu_move(int delta) {
    savestate_menu_slot = ((savestate_menu_slot + delta) % STATE_SLOTS + STATE_SLOTS) % STATE_SLOTS;
    publish();
}

void savestate_menu_submit(bool save) {
    const int slot = savestate_menu_slot;
    if (savestate_title_blocked()) return host_osd_push("Save states are unavailable in this game mode", 1800);
    if (!save && savestates_can_be_read() && !savestate_slot_exists(slot) && !savestate_is_coming(slot)) {
        const std::string elsewhere = savestate_slot_elsewhere(slot);
        const std::string text = "Slot " + std::to_string(slot + 1) + " is empty" + (elsewhere.empty() ? "" : ": " + elsewhere);
        return host_osd_push(text.c_str(), elsewhere.empty() ? 1200 : 2500);
    }
    if (!save) input_guard_open();
    if (save ? savestate_request_save(slot) : savestate_request_load(slot)) close();
}

// --- Keys ---

// Returns whether the first player has bound this key to that button.
static bool is_bound(const char* button, SDL_Scancode key) {
    const int row = psx_keybinds_row(button);
    return psx_keybinds_control(1, row, false) == int(key) || psx_keybinds_control(1, row, true) == int(key);
}

static void key_down(const SDL_KeyboardEvent& key) {
    constexpr int TENTH = 9, ELEVENTH = 10, TWELFTH = 11;
    const auto choose = [](int slot) { savestate_menu_move(slot - savestate_menu_slot); };
    if (key.key == savestate_menu_open_key) return;
    if (key.key >= SDLK_1 && key.key <= SDLK_9) return choose(int(key.key - SDLK_1));
    if (key.key == SDLK_0) return choose(TENTH);
    if (key.key == SDLK_MINUS) return choose(ELEVENTH);
    if (key.key == SDLK_EQUALS) return choose(TWELFTH);
    if (host_keymap_match_event(HOST_SAVE_STATE_MENU, key.key, key.scancode, key.mod)) return slots_close();
    switch (key.key) {
    case SDLK_ESCAPE:
    case SDLK_BACKSPACE: return slots_close();
    case SDLK_LEFT: return savestate_menu_move(-1);
    case SDLK_RIGHT: return savestate_menu_move(1);
    case SDLK_UP: return savestate_menu_move(-SLOT_COLUMNS);
    case SDLK_DOWN: return savestate_menu_move(SLOT_COLUMNS);
    case SDLK_RETURN:
    case SDLK_SPACE: return savestate_menu_submit(key.mod & SDL_KMOD_SHIFT);
    case SDLK_L: return savestate_menu_submit(false);
    case SDLK_S: return savestate_menu_submit(true);
    }
    if (is_bound("cross", key.scancode)) return savestate_menu_submit(false);
    if (is_bound("square", key.scancode)) savestate_menu_submit(true);
}

void slots_event(const SDL_Event& event) {
    if (event.type == SDL_EVENT_KEY_UP && event.key.key == savestate_menu_open_key) savestate_menu_open_key = 0;
    if (event.type == SDL_EVENT_KEY_DOWN && !event.key.repeat) key_down(event.key);
}

// --- Gamepad ---

static bool is_new(bool down, bool& was_down) {
    const bool pressed = down && !was_down;
    was_down = down;
    return pressed;
}

bool slots_shortcut_is_new() { return is_new(hotkey_shortcut_down(SHORTCUT_SAVE_STATE_MENU), s_chord_was_down); }

static void step(SDL_Gamepad* pad) {
    constexpr int PUSHED = 16000;
    constexpr u64 REPEAT_MS = 160;
    const auto held = [&](SDL_GamepadButton button) { return SDL_GetGamepadButton(pad, button); };
    const int x = SDL_GetGamepadAxis(pad, SDL_GAMEPAD_AXIS_LEFTX), y = SDL_GetGamepadAxis(pad, SDL_GAMEPAD_AXIS_LEFTY);
    const bool sideways = std::abs(x) > std::abs(y); // a stick is never pushed exactly straight
    int direction = 0;
    if (held(SDL_GAMEPAD_BUTTON_DPAD_UP) || (!sideways && y < -PUSHED)) direction = -SLOT_COLUMNS;
    if (held(SDL_GAMEPAD_BUTTON_DPAD_DOWN) || (!sideways && y > PUSHED)) direction = SLOT_COLUMNS;
    if (held(SDL_GAMEPAD_BUTTON_DPAD_LEFT) || (sideways && x < -PUSHED)) direction = -1;
    if (held(SDL_GAMEPAD_BUTTON_DPAD_RIGHT) || (sideways && x > PUSHED)) direction = 1;
    const u64 now = psx_host_mono_ms();
    if (direction && (direction != s_direction || now - s_last_step_ms >= REPEAT_MS)) {
        savestate_menu_move(direction);
        s_last_step_ms = now;
    }
    s_direction = direction;
}

void slots_work() {
    psx_savestate_menu_show_title(!host_osd_has_message());
    SDL_Gamepad* pad = leading_gamepad();
    if (!pad) return;
    const bool load = is_new(SDL_GetGamepadButton(pad, SDL_GAMEPAD_BUTTON_SOUTH), s_load_was_down);
    const bool save = is_new(SDL_GetGamepadButton(pad, SDL_GAMEPAD_BUTTON_WEST), s_save_was_down);
    const bool close = is_new(SDL_GetGamepadButton(pad, SDL_GAMEPAD_BUTTON_EAST), s_close_was_down);
    const bool chord = slots_shortcut_is_new();
    if (load || save) savestate_menu_submit(save);
    if (!savestate_menu_open) return;
    if (close || chord) return slots_close();
    step(pad);
}
