// While a menu is open, the guest is paused: the host runs a loop of its own inside the guest's vertical blank.
#include "runtime/frame/pause.h"

#include "config/host_keymap.h"
#include "launcher/runtime_ui.h"
#include "platform/clock.h"
#include "runtime/audio/audio.h"
#include "runtime/devices/cdrom/cdrom.h"
#include "runtime/devices/memcard/memcard.h"
#include "runtime/devices/sio/pads.h"
#include "runtime/devices/sio/sio.h"
#include "runtime/frame/events.h"
#include "runtime/frame/frame.h"
#include "runtime/input/capture.h"
#include "runtime/input/input_guard.h"
#include "runtime/input/players.h"
#include "runtime/menu/disc_menu.h"
#include "runtime/menu/hotkeys.h"
#include "runtime/menu/menu.h"
#include "runtime/menu/slots_input.h"
#include "runtime/mods/local_mouse.h"
#include "runtime/netplay/session.h"
#include "runtime/reports/freeze_watch.h"
#include "runtime/reports/quit.h"
#include "runtime/state/rewind.h"
#include "runtime/window/osd.h"
#include "runtime/window/picture.h"
#include "runtime/window/window.h"

#include <SDL3/SDL.h>
#include <cstdlib>
#include <filesystem>
#include <iterator>

// --- The provider's menu, and other reasons to pause ---

static bool host_is_paused() { return psx_host_pause_depth() > 0; }
static void offer_to_menu(const SDL_Event& event) { psx_host_input_sink_dispatch(&event); }

// In a match, the game goes on while the slots are open. Otherwise, the other players would have to wait.
static bool slots_pause_guest() { return slots_are_open() && !psx_netplay_active(); }

// --- The rewind browser ---

static void rewind_event(const SDL_Event& event) {
    const SDL_KeyboardEvent& key = event.key;
    if (event.type == SDL_EVENT_KEY_DOWN && !key.repeat && host_keymap_match_event(HOST_REWIND, key.key, key.scancode, key.mod))
        psx_rewind_toggle();
}

static void rewind_poll_nav() {
    constexpr int RETURN = 40, ESCAPE = 41, BACKSPACE = 42, SPACE = 44, RIGHT = 79, LEFT = 80, PUSHED = 16000;
    const bool* keys = SDL_GetKeyboardState(nullptr);
    PsxNetPad pad;
    capture_pad_slot_view(0, &pad, false);
    const auto pressed = [&](u16 button) { return !(pad.buttons & button); };
    SDL_Gamepad* gamepad = leading_gamepad();
    const auto held = [&](SDL_GamepadButton button) { return gamepad && SDL_GetGamepadButton(gamepad, button); };
    const int x = gamepad ? SDL_GetGamepadAxis(gamepad, SDL_GAMEPAD_AXIS_LEFTX) : 0;
    psx_rewind_nav_held(keys[LEFT] || pressed(PAD_LEFT) || held(SDL_GAMEPAD_BUTTON_DPAD_LEFT) || x < -PUSHED,
                        keys[RIGHT] || pressed(PAD_RIGHT) || held(SDL_GAMEPAD_BUTTON_DPAD_RIGHT) || x > PUSHED,
                        keys[RETURN] || keys[SPACE] || pressed(PAD_CROSS) || held(SDL_GAMEPAD_BUTTON_SOUTH),
                        keys[ESCAPE] || keys[BACKSPACE] || pressed(PAD_CIRCLE) || pressed(PAD_SELECT) || pressed(PAD_R3) ||
                            held(SDL_GAMEPAD_BUTTON_EAST) || held(SDL_GAMEPAD_BUTTON_BACK) ||
                            held(SDL_GAMEPAD_BUTTON_RIGHT_STICK),
                        psx_host_mono_ms());
}

// --- The disc menu ---

static void disc_menu_event(const SDL_Event& event) {
    static const struct {
        u32 type, control, command;
    } inputs[] = {
        {SDL_EVENT_KEY_DOWN, SDLK_BACKSPACE, UI_BACK},
        {SDL_EVENT_KEY_DOWN, SDLK_ESCAPE, UI_BACK},
        {SDL_EVENT_KEY_DOWN, SDLK_UP, UI_UP},
        {SDL_EVENT_KEY_DOWN, SDLK_DOWN, UI_DOWN},
        {SDL_EVENT_KEY_DOWN, SDLK_LEFT, UI_LEFT},
        {SDL_EVENT_KEY_DOWN, SDLK_RIGHT, UI_RIGHT},
        {SDL_EVENT_KEY_DOWN, SDLK_RETURN, UI_ACCEPT},
        {SDL_EVENT_KEY_DOWN, SDLK_SPACE, UI_ACCEPT},
        {SDL_EVENT_GAMEPAD_BUTTON_DOWN, SDL_GAMEPAD_BUTTON_EAST, UI_BACK},
        {SDL_EVENT_GAMEPAD_BUTTON_DOWN, SDL_GAMEPAD_BUTTON_DPAD_UP, UI_UP},
        {SDL_EVENT_GAMEPAD_BUTTON_DOWN, SDL_GAMEPAD_BUTTON_DPAD_DOWN, UI_DOWN},
        {SDL_EVENT_GAMEPAD_BUTTON_DOWN, SDL_GAMEPAD_BUTTON_DPAD_LEFT, UI_LEFT},
        {SDL_EVENT_GAMEPAD_BUTTON_DOWN, SDL_GAMEPAD_BUTTON_DPAD_RIGHT, UI_RIGHT},
        {SDL_EVENT_GAMEPAD_BUTTON_DOWN, SDL_GAMEPAD_BUTTON_SOUTH, UI_ACCEPT},
    };
    const bool is_key = event.type == SDL_EVENT_KEY_DOWN;
    const u32 control = is_key ? event.key.key : event.gbutton.button;
    if (event.type == SDL_EVENT_GAMEPAD_BUTTON_DOWN && menu_chord_is_held()) return psx_runtime_menu_close();
    for (const auto& input : inputs)
        if (input.type == event.type && input.control == control)
            return psx_runtime_menu_input(input.command, is_key && event.key.repeat);
    if (is_key && is_menu_key(event.key, true)) psx_runtime_menu_close();
}

// --- A disc that has gone, and a card whose drive doesn't answer ---

constexpr u64 LOOK_EVERY_MS = 500;
static bool disc_is_missing() { return *cdrom_missing_file(); }
static bool card_is_missing() { return *memcard_awaited_file(); }

// Handles an event while a file is missing. Only the volume keys work then. Savestates don't, because the guest would have to
// be between two instructions, and it is in the middle of one.
static void file_wait_event(const SDL_Event& event) {
    if (!psx_host_input_sink_dispatch(&event) && event.type == SDL_EVENT_KEY_DOWN) hotkey_key_down(event.key, true);
}

static bool is_time_to_look() {
    static u64 s_last_look;
    const u64 now = psx_host_mono_ms();
    if (now - s_last_look < LOOK_EVERY_MS) return false;
    s_last_look = now;
    return true;
}

static void announce_missing_file(const char* what, const char* file) {
    if (!*file || host_is_paused()) return; // the menu would cover the message
    host_osd_push((what + std::filesystem::path(file).filename().string()).c_str(), 2 * LOOK_EVERY_MS);
}

static void look_for_disc() {
    host_pause_service();
    if (!is_time_to_look()) return;
    cdrom_look_for_file();
    announce_missing_file("The disc is missing. Waiting for\n", cdrom_missing_file());
}

static void look_for_card() {
    host_pause_service();
    if (is_time_to_look()) announce_missing_file("Drive not responding. Waiting for\n", memcard_awaited_file());
}

// --- The loops ---

struct PauseLoop {
    bool (*lasts)();
    void (*take_event)(const SDL_Event& event);
    // Called once per round, after the events have been handled. May be null.
    void (*work)();
};

// The pauses are checked in this order, because one of them may lead to another one that comes later in the list.
static const PauseLoop LOOPS[] = {
    {psx_runtime_menu_is_open, disc_menu_event, nullptr}, {slots_pause_guest, slots_event, slots_work},
    {psx_rewind_is_open, rewind_event, rewind_poll_nav},  {host_is_paused, offer_to_menu, host_pause_service},
    {disc_is_missing, file_wait_event, look_for_disc},    {card_is_missing, file_wait_event, look_for_card},
};

// True while a key, a gamepad button or a stick is held. Menus then keep moving without further events.
static bool s_is_held;

static void note_held(const SDL_Event& event) {
    constexpr int AT_REST = 8000;
    if (event.type == SDL_EVENT_GAMEPAD_BUTTON_DOWN || event.type == SDL_EVENT_KEY_DOWN) s_is_held = true;
    if (event.type == SDL_EVENT_GAMEPAD_BUTTON_UP || event.type == SDL_EVENT_KEY_UP) s_is_held = false;
    if (event.type == SDL_EVENT_GAMEPAD_AXIS_MOTION) s_is_held = std::abs(int(event.gaxis.value)) > AT_REST;
}

// Handles all pending events. Returns whether there were any.
static bool take_events(const PauseLoop& loop) {
    SDL_Event event;
    bool any = false;
    for (; SDL_PollEvent(&event); any = true) {
        note_held(event);
        if (!take_device_event(event)) loop.take_event(event);
    }
    hide_still_pointer();
    return any;
}

// Redraws the picture during a pause. Redrawing a still picture at full rate would cost more than playing, so the rate is only
// high while something moves, and for a moment after each event.
static void show(bool had_event) {
    constexpr u64 MOMENT_MS = 250, LIVELY_MS = 15, STILL_MS = 250;
    static u64 s_last_event, s_last_shown;
    const u64 now = psx_host_mono_ms();
    if (had_event) s_last_event = now;
    const bool slides = psx_rewind_needs_present() && psx_rewind_slide() < 1;
    const bool is_lively = slides || s_is_held || now - s_last_event < MOMENT_MS;
    if (now - s_last_shown < (is_lively ? LIVELY_MS : STILL_MS)) return;
    s_last_shown = now;
    psx_rewind_present_tick(now);
    present_again();
}

void (*g_host_pause_round)();

static void round(const PauseLoop& loop, bool is_first) {
    constexpr u32 ROUND_MS = 8;
    const bool had_event = !g_headless && take_events(loop);
    if (loop.work) loop.work();
    // The other players are waiting, and need to know that this machine is still connected.
    if (psx_netplay_active()) psx_netplay_pump();
    if (g_host_pause_round) g_host_pause_round();
    if (!g_headless) show(had_event || is_first);
    psx_host_sleep_ms(ROUND_MS);
}

// Runs one of the pauses until it ends. Sound that is already buffered plays to its end and fades, because stopping the device
// would cut it off with a click.
static void hold(const PauseLoop& loop) {
    psx_local_mouse_reset(); // the mouse now belongs to the menu
    s_is_held = false;
    host_osd_show_lines(false);
    audio_pause();
    for (bool is_first = true; loop.lasts() && !session_quit_requested(); is_first = false) round(loop, is_first);
    host_osd_show_lines(true);
    present_session_reset();
    audio_resync();
    input_guard_open();
}

bool host_pause_event(const SDL_Event& event) {
    for (const PauseLoop& loop : LOOPS) {
        if (!loop.lasts()) continue;
        if (!take_device_event(event)) loop.take_event(event);
        return true;
    }
    return false;
}

bool host_pause_loops() {
    for (const PauseLoop& loop : LOOPS) {
        if (!loop.lasts()) continue;
        freeze_heartbeat_set_paused(true);
        hold(loop);
        freeze_heartbeat_set_paused(false);
    }
    return !session_quit_requested();
}

// If the player closes the program while a disk wakes up, the save is still written. The window is hidden in the meantime,
// because it would look frozen.
void host_wait_for_card() {
    constexpr int LONGEST_MS = 15000, STEP_MS = 50;
    static int s_waited_ms; // time that the game has waited so far, for all cards together
    host_pause_loops();
    // Some games read their cards all the time. Only a save is worth waiting for.
    if (!sio_guest_is_saving()) return;
    if (card_is_missing()) window_hide();
    for (; card_is_missing() && s_waited_ms < LONGEST_MS; s_waited_ms += STEP_MS) psx_host_sleep_ms(STEP_MS);
}
