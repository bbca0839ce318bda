/* Events from the desktop and the input devices. Events that the program doesn't use are dropped. To support a new one, add
 * its struct here and its case in events.cpp. */
#ifndef SDL3_EVENTS_H
#define SDL3_EVENTS_H

#include "SDL3/SDL_audio.h"
#include "SDL3/SDL_joystick.h"
#include "SDL3/SDL_keyboard.h"
#include "SDL3/SDL_video.h"

enum {
    SDL3_EVENT_QUIT = 0x100, /* also when the last window was closed, or a signal asked the program to end */
    SDL3_EVENT_WINDOW_EXPOSED = 0x204,
    SDL3_EVENT_WINDOW_CLOSE_REQUESTED = 0x210,
    SDL3_EVENT_KEY_DOWN = 0x300,
    SDL3_EVENT_KEY_UP,
    SDL3_EVENT_TEXT_INPUT = 0x303,
    SDL3_EVENT_MOUSE_MOTION = 0x400,
    SDL3_EVENT_MOUSE_BUTTON_DOWN,
    SDL3_EVENT_MOUSE_BUTTON_UP,
    SDL3_EVENT_MOUSE_WHEEL,
    SDL3_EVENT_GAMEPAD_AXIS_MOTION = 0x650,
    SDL3_EVENT_GAMEPAD_BUTTON_DOWN,
    SDL3_EVENT_GAMEPAD_BUTTON_UP,
    SDL3_EVENT_GAMEPAD_ADDED,
    SDL3_EVENT_GAMEPAD_REMOVED = 0x654,
    SDL3_EVENT_AUDIO_DEVICE_ADDED = 0x1100,
    SDL3_EVENT_AUDIO_DEVICE_REMOVED
};

typedef struct sdl3_CommonEvent {
    Uint32 type;
    Uint32 reserved;
    Uint64 timestamp; /* nanoseconds since SDL started */
} sdl3_CommonEvent;

typedef struct sdl3_GamepadDeviceEvent {
    Uint32 type;
    Uint32 reserved;
    Uint64 timestamp;
    sdl3_JoystickID which;
} sdl3_GamepadDeviceEvent;

typedef struct sdl3_GamepadAxisEvent {
    Uint32 type;
    Uint32 reserved;
    Uint64 timestamp;
    sdl3_JoystickID which;
    Uint8 axis;
    Uint8 padding1, padding2, padding3;
    Sint16 value;
    Uint16 padding4;
} sdl3_GamepadAxisEvent;

typedef struct sdl3_GamepadButtonEvent {
    Uint32 type;
    Uint32 reserved;
    Uint64 timestamp;
    sdl3_JoystickID which;
    Uint8 button;
    bool down;
    Uint8 padding1, padding2;
} sdl3_GamepadButtonEvent;

typedef struct sdl3_AudioDeviceEvent {
    Uint32 type;
    Uint32 reserved;
    Uint64 timestamp;
    sdl3_AudioDeviceID which;
    bool recording;
    Uint8 padding1, padding2, padding3;
} sdl3_AudioDeviceEvent;

typedef struct sdl3_KeyboardEvent {
    Uint32 type;
    Uint32 reserved;
    Uint64 timestamp;
    SDL_WindowID windowID;
    Uint32 which;
    sdl3_Scancode scancode;
    sdl3_Keycode key;
    sdl3_Keymod mod;
    Uint16 raw;
    bool down;
    bool repeat;
} sdl3_KeyboardEvent;

typedef struct sdl3_TextInputEvent {
    Uint32 type;
    Uint32 reserved;
    Uint64 timestamp;
    SDL_WindowID windowID;
    const char* text; /* valid until the next event is read */
} sdl3_TextInputEvent;

/* Positions are in the window's coordinates. */
typedef struct sdl3_MouseMotionEvent {
    Uint32 type;
    Uint32 reserved;
    Uint64 timestamp;
    SDL_WindowID windowID;
    Uint32 which;
    sdl3_MouseButtonFlags state;
    float x, y;
    float xrel, yrel;
} sdl3_MouseMotionEvent;

typedef struct sdl3_MouseButtonEvent {
    Uint32 type;
    Uint32 reserved;
    Uint64 timestamp;
    SDL_WindowID windowID;
    Uint32 which;
    Uint8 button; /* 1 left, 2 middle, 3 right */
    bool down;
    Uint8 clicks;
    Uint8 padding;
    float x, y;
} sdl3_MouseButtonEvent;

typedef struct sdl3_MouseWheelEvent {
    Uint32 type;
    Uint32 reserved;
    Uint64 timestamp;
    SDL_WindowID windowID;
    Uint32 which;
    float x, y; /* positive to the right, and away from the user */
    Uint32 direction;
    float mouse_x, mouse_y;
} sdl3_MouseWheelEvent;

typedef union sdl3_Event {
    Uint32 type;
    sdl3_CommonEvent common;
    sdl3_GamepadDeviceEvent gdevice;
    sdl3_GamepadAxisEvent gaxis;
    sdl3_GamepadButtonEvent gbutton;
    sdl3_AudioDeviceEvent adevice;
    sdl3_KeyboardEvent key;
    sdl3_TextInputEvent text;
    sdl3_MouseMotionEvent motion;
    sdl3_MouseButtonEvent button;
    sdl3_MouseWheelEvent wheel;
    Uint8 padding[128];
} sdl3_Event;

SDL3_BEGIN
bool sdl3_PollEvent(sdl3_Event* event);
bool sdl3_WaitEventTimeout(sdl3_Event* event, Sint32 ms); /* false if no event came in time */
bool sdl3_PushEvent(sdl3_Event* event);                   /* copies the event, but not its strings */
void sdl3_PumpEvents(void);
SDL3_END

#ifndef SDL3_LAYER
#define SDL_EVENT_QUIT SDL3_EVENT_QUIT
#define SDL_EVENT_WINDOW_CLOSE_REQUESTED SDL3_EVENT_WINDOW_CLOSE_REQUESTED
#define SDL_EVENT_KEY_DOWN SDL3_EVENT_KEY_DOWN
#define SDL_EVENT_KEY_UP SDL3_EVENT_KEY_UP
#define SDL_EVENT_TEXT_INPUT SDL3_EVENT_TEXT_INPUT
#define SDL_EVENT_MOUSE_MOTION SDL3_EVENT_MOUSE_MOTION
#define SDL_EVENT_MOUSE_BUTTON_DOWN SDL3_EVENT_MOUSE_BUTTON_DOWN
#define SDL_EVENT_MOUSE_BUTTON_UP SDL3_EVENT_MOUSE_BUTTON_UP
#define SDL_EVENT_MOUSE_WHEEL SDL3_EVENT_MOUSE_WHEEL
#define SDL_EVENT_GAMEPAD_AXIS_MOTION SDL3_EVENT_GAMEPAD_AXIS_MOTION
#define SDL_EVENT_GAMEPAD_BUTTON_DOWN SDL3_EVENT_GAMEPAD_BUTTON_DOWN
#define SDL_EVENT_GAMEPAD_BUTTON_UP SDL3_EVENT_GAMEPAD_BUTTON_UP
#define SDL_EVENT_GAMEPAD_ADDED SDL3_EVENT_GAMEPAD_ADDED
#define SDL_EVENT_GAMEPAD_REMOVED SDL3_EVENT_GAMEPAD_REMOVED
#define SDL_EVENT_AUDIO_DEVICE_ADDED SDL3_EVENT_AUDIO_DEVICE_ADDED
#define SDL_EVENT_AUDIO_DEVICE_REMOVED SDL3_EVENT_AUDIO_DEVICE_REMOVED

#define SDL_CommonEvent sdl3_CommonEvent
#define SDL_GamepadDeviceEvent sdl3_GamepadDeviceEvent
#define SDL_GamepadAxisEvent sdl3_GamepadAxisEvent
#define SDL_GamepadButtonEvent sdl3_GamepadButtonEvent
#define SDL_AudioDeviceEvent sdl3_AudioDeviceEvent
#define SDL_KeyboardEvent sdl3_KeyboardEvent
#define SDL_TextInputEvent sdl3_TextInputEvent
#define SDL_MouseMotionEvent sdl3_MouseMotionEvent
#define SDL_MouseButtonEvent sdl3_MouseButtonEvent
#define SDL_MouseWheelEvent sdl3_MouseWheelEvent
#define SDL_Event sdl3_Event
#define SDL_PollEvent sdl3_PollEvent
#define SDL_WaitEventTimeout sdl3_WaitEventTimeout
#define SDL_PushEvent sdl3_PushEvent
#define SDL_PumpEvents sdl3_PumpEvents
#endif

#endif
