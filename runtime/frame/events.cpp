#include "runtime/frame/events.h"

#include "runtime/audio/audio.h"
#include "runtime/input/input.h"
#include "runtime/menu/hotkeys.h"
#include "runtime/menu/slots_input.h"
#include "runtime/mods/local_mouse.h"
#include "runtime/reports/quit.h"
#include "runtime/state/rewind.h"
#include "runtime/window/menu_host.h"
#include "runtime/window/window.h"

#include <SDL3/SDL.h>

bool take_device_event(const SDL_Event& event) {
    const bool closes = event.type == SDL_EVENT_QUIT || event.type == SDL_EVENT_WINDOW_CLOSE_REQUESTED;
    if (closes) session_quit("sdl_window_close");
    if (event.type == SDL_EVENT_MOUSE_MOTION) pointer_moved();
    if (event.type == SDL_EVENT_GAMEPAD_ADDED) input_gamepad_added();
    if (event.type == SDL_EVENT_GAMEPAD_REMOVED) input_gamepad_removed(event.gdevice.which);
    if (event.type == SDL_EVENT_GAMEPAD_BUTTON_DOWN) input_gamepad_pressed(event.gbutton.which);
    if (event.type == SDL_EVENT_AUDIO_DEVICE_ADDED && !event.adevice.recording) audio_device_added();
    if (event.type == SDL_EVENT_AUDIO_DEVICE_REMOVED && !event.adevice.recording) audio_device_removed();
    // These menus take the input, but the game menu has seen the buttons go down that opened them.
    const bool is_release = event.type == SDL_EVENT_GAMEPAD_BUTTON_UP;
    if (is_release && (slots_are_open() || psx_rewind_is_open())) psx_host_input_sink_dispatch(&event);
    return event.type == SDL_EVENT_KEY_DOWN && hotkey_fullscreen(event.key);
}

void take_host_event(const SDL_Event& event) {
    if (take_device_event(event)) return;
    if (slots_are_open()) return slots_event(event);
    if (psx_local_mouse_event(event)) return;
    if (psx_host_input_sink_dispatch(&event)) return;
    if (event.type == SDL_EVENT_KEY_DOWN) hotkey_key_down(event.key);
}

bool drain_host_events() {
    SDL_Event event;
    while (SDL_PollEvent(&event)) take_host_event(event);
    hide_still_pointer();
    return !session_quit_requested();
}
