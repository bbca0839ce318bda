/* What the desktop and the devices report. Kinds that nobody here asks for are swallowed; a new one needs its record
 * in this file and its case in events.cpp. */
#ifndef SDL3_EVENTS_H
#define SDL3_EVENTS_H

#include "SDL3/SDL_joystick.h"
#include "SDL3/SDL_video.h"

enum {
    SDL3_EVENT_QUIT = 0x100, /* also when the last window was closed, or a signal asked the program to end */
    SDL3_EVENT_GAMEPAD_ADDED = 0x653,
    SDL3_EVENT_GAMEPAD_REMOVED = 0x654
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

typedef union sdl3_Event {
    Uint32 type;
    sdl3_CommonEvent common;
    sdl3_GamepadDeviceEvent gdevice;
    Uint8 padding[128];
} sdl3_Event;

SDL3_BEGIN
bool sdl3_PollEvent(sdl3_Event* event);
void sdl3_PumpEvents(void);
SDL3_END

#ifndef SDL3_LAYER
#define SDL_EVENT_QUIT SDL3_EVENT_QUIT
#define SDL_EVENT_GAMEPAD_ADDED SDL3_EVENT_GAMEPAD_ADDED
#define SDL_EVENT_GAMEPAD_REMOVED SDL3_EVENT_GAMEPAD_REMOVED

#define SDL_CommonEvent sdl3_CommonEvent
#define SDL_GamepadDeviceEvent sdl3_GamepadDeviceEvent
#define SDL_Event sdl3_Event
#define SDL_PollEvent sdl3_PollEvent
#define SDL_PumpEvents sdl3_PumpEvents
#endif

#endif
