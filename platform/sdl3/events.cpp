#define SDL3_LAYER
#include "SDL3/SDL_events.h"

#include "joystick_local.h"

// Converts a position to the window's coordinates. If the renderer has a logical size, SDL 2 reports positions in that.
static void place_in_window(Uint32 window_id, int x, int y, float& out_x, float& out_y) {
    SDL_Window* window = SDL_GetWindowFromID(window_id);
    SDL_Renderer* renderer = window ? SDL_GetRenderer(window) : nullptr;
    int logical_w = 0, logical_h = 0;
    if (renderer) SDL_RenderGetLogicalSize(renderer, &logical_w, &logical_h);
    if (logical_w) SDL_RenderLogicalToWindow(renderer, float(x), float(y), &x, &y);
    out_x = float(x);
    out_y = float(y);
}

static void translate_key(const SDL_KeyboardEvent& from, sdl3_KeyboardEvent& to) {
    to.type = from.type == SDL_KEYDOWN ? SDL3_EVENT_KEY_DOWN : SDL3_EVENT_KEY_UP;
    to.windowID = from.windowID;
    to.scancode = static_cast<sdl3_Scancode>(from.keysym.scancode);
    to.key = sdl3_Keycode(from.keysym.sym);
    to.mod = from.keysym.mod;
    to.down = from.state == SDL_PRESSED;
    to.repeat = from.repeat != 0;
}

static void translate_mouse_button(const SDL_MouseButtonEvent& from, sdl3_MouseButtonEvent& to) {
    to.type = from.type == SDL_MOUSEBUTTONDOWN ? SDL3_EVENT_MOUSE_BUTTON_DOWN : SDL3_EVENT_MOUSE_BUTTON_UP;
    to.windowID = from.windowID;
    to.which = from.which;
    to.button = from.button;
    to.down = from.state == SDL_PRESSED;
    to.clicks = from.clicks;
    place_in_window(from.windowID, from.x, from.y, to.x, to.y);
}

// Returns the SDL 2 event type that carries the events that the program pushes.
static Uint32 pushed_event_type() {
    static const Uint32 s_type = SDL_RegisterEvents(1);
    return s_type;
}

static void take_pushed(const SDL_Event& from, sdl3_Event& to) {
    to = *static_cast<sdl3_Event*>(from.user.data1);
    SDL_free(from.user.data1);
}

static void translate_text(const SDL_TextInputEvent& from, sdl3_TextInputEvent& to) {
    static char s_text[sizeof from.text];
    SDL_strlcpy(s_text, from.text, sizeof s_text);
    to.type = SDL3_EVENT_TEXT_INPUT;
    to.windowID = from.windowID;
    to.text = s_text;
}

static bool translate(const SDL_Event& from, sdl3_Event& to) {
    to = {};
    to.common.timestamp = from.common.timestamp * Uint64{1000000};
    switch (from.type) {
    case SDL_QUIT: to.type = SDL3_EVENT_QUIT; return true;
    case SDL_WINDOWEVENT:
        to.type = from.window.event == SDL_WINDOWEVENT_CLOSE ? SDL3_EVENT_WINDOW_CLOSE_REQUESTED : SDL3_EVENT_WINDOW_EXPOSED;
        return from.window.event == SDL_WINDOWEVENT_CLOSE || from.window.event == SDL_WINDOWEVENT_EXPOSED;
    case SDL_KEYDOWN:
    case SDL_KEYUP: translate_key(from.key, to.key); return true;
    case SDL_TEXTINPUT: translate_text(from.text, to.text); return true;
    case SDL_MOUSEBUTTONDOWN:
    case SDL_MOUSEBUTTONUP: translate_mouse_button(from.button, to.button); return true;
    case SDL_MOUSEMOTION:
        to.type = SDL3_EVENT_MOUSE_MOTION;
        to.motion.windowID = from.motion.windowID;
        to.motion.which = from.motion.which;
        to.motion.state = from.motion.state;
        place_in_window(from.motion.windowID, from.motion.x, from.motion.y, to.motion.x, to.motion.y);
        to.motion.xrel = float(from.motion.xrel);
        to.motion.yrel = float(from.motion.yrel);
        return true;
    case SDL_MOUSEWHEEL:
        to.type = SDL3_EVENT_MOUSE_WHEEL;
        to.wheel.windowID = from.wheel.windowID;
        to.wheel.which = from.wheel.which;
        to.wheel.x = from.wheel.preciseX;
        to.wheel.y = from.wheel.preciseY;
        to.wheel.direction = from.wheel.direction;
        place_in_window(from.wheel.windowID, from.wheel.mouseX, from.wheel.mouseY, to.wheel.mouse_x, to.wheel.mouse_y);
        return true;
    case SDL_CONTROLLERAXISMOTION:
        to.type = SDL3_EVENT_GAMEPAD_AXIS_MOTION;
        to.gaxis.which = instance_id(from.caxis.which);
        to.gaxis.axis = from.caxis.axis;
        to.gaxis.value = from.caxis.value;
        return true;
    case SDL_CONTROLLERBUTTONDOWN:
    case SDL_CONTROLLERBUTTONUP:
        to.gbutton.down = from.type == SDL_CONTROLLERBUTTONDOWN;
        to.type = to.gbutton.down ? SDL3_EVENT_GAMEPAD_BUTTON_DOWN : SDL3_EVENT_GAMEPAD_BUTTON_UP;
        to.gbutton.which = instance_id(from.cbutton.which);
        to.gbutton.button = from.cbutton.button;
        return true;
    case SDL_CONTROLLERDEVICEADDED:
        to.type = SDL3_EVENT_GAMEPAD_ADDED;
        to.gdevice.which = instance_id(SDL_JoystickGetDeviceInstanceID(from.cdevice.which));
        return true;
    case SDL_CONTROLLERDEVICEREMOVED:
        to.type = SDL3_EVENT_GAMEPAD_REMOVED;
        to.gdevice.which = instance_id(from.cdevice.which);
        return true;
    case SDL_AUDIODEVICEADDED:
    case SDL_AUDIODEVICEREMOVED:
        to.type = from.type == SDL_AUDIODEVICEADDED ? SDL3_EVENT_AUDIO_DEVICE_ADDED : SDL3_EVENT_AUDIO_DEVICE_REMOVED;
        to.adevice.which = from.adevice.which;
        to.adevice.recording = from.adevice.iscapture != 0;
        return true;
    default:
        if (from.type != pushed_event_type()) return false;
        take_pushed(from, to);
        return true;
    }
}

bool sdl3_PollEvent(sdl3_Event* event) {
    SDL_Event next;
    while (SDL_PollEvent(&next))
        if (translate(next, *event)) return true;
    return false;
}

bool sdl3_WaitEventTimeout(sdl3_Event* event, Sint32 ms) {
    SDL_Event next;
    return SDL_WaitEventTimeout(&next, ms) && (translate(next, *event) || sdl3_PollEvent(event));
}

bool sdl3_PushEvent(sdl3_Event* event) {
    SDL_Event carrier = {};
    carrier.type = pushed_event_type();
    carrier.user.data1 = SDL_malloc(sizeof *event);
    if (!carrier.user.data1) return false;
    SDL_memcpy(carrier.user.data1, event, sizeof *event);
    if (SDL_PushEvent(&carrier) == 1) return true;
    SDL_free(carrier.user.data1);
    return false;
}

void sdl3_PumpEvents() { SDL_PumpEvents(); }
