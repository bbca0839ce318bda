/* Joysticks whose buttons and sticks SDL identifies by their positions. */
#ifndef SDL3_GAMEPAD_H
#define SDL3_GAMEPAD_H

#include "SDL3/SDL_joystick.h"

typedef struct SDL_Gamepad SDL_Gamepad;

/* Buttons that SDL 2 has as well have the same numbers there. */
typedef enum sdl3_GamepadButton {
    SDL_GAMEPAD_BUTTON_INVALID = -1,
    SDL_GAMEPAD_BUTTON_SOUTH,
    SDL_GAMEPAD_BUTTON_EAST,
    SDL_GAMEPAD_BUTTON_WEST,
    SDL_GAMEPAD_BUTTON_NORTH,
    SDL_GAMEPAD_BUTTON_BACK,
    SDL_GAMEPAD_BUTTON_GUIDE,
    SDL_GAMEPAD_BUTTON_START,
    SDL_GAMEPAD_BUTTON_LEFT_STICK,
    SDL_GAMEPAD_BUTTON_RIGHT_STICK,
    SDL_GAMEPAD_BUTTON_LEFT_SHOULDER,
    SDL_GAMEPAD_BUTTON_RIGHT_SHOULDER,
    SDL_GAMEPAD_BUTTON_DPAD_UP,
    SDL_GAMEPAD_BUTTON_DPAD_DOWN,
    SDL_GAMEPAD_BUTTON_DPAD_LEFT,
    SDL_GAMEPAD_BUTTON_DPAD_RIGHT,
    SDL_GAMEPAD_BUTTON_COUNT = 26
} sdl3_GamepadButton;

typedef enum sdl3_GamepadAxis { /* down and right are positive; triggers go from 0 to 32767 */
                                SDL_GAMEPAD_AXIS_INVALID = -1,
                                SDL_GAMEPAD_AXIS_LEFTX,
                                SDL_GAMEPAD_AXIS_LEFTY,
                                SDL_GAMEPAD_AXIS_RIGHTX,
                                SDL_GAMEPAD_AXIS_RIGHTY,
                                SDL_GAMEPAD_AXIS_LEFT_TRIGGER,
                                SDL_GAMEPAD_AXIS_RIGHT_TRIGGER,
                                SDL_GAMEPAD_AXIS_COUNT
} sdl3_GamepadAxis;

typedef enum sdl3_SensorType { SDL3_SENSOR_GYRO = 2 } sdl3_SensorType; /* rad/s around x, y and z */

SDL3_BEGIN
sdl3_JoystickID* sdl3_GetGamepads(int* count);            /* the list ends with 0; free it with SDL_free */
const char* sdl3_GetGamepadNameForID(sdl3_JoystickID id); /* may be null */
bool sdl3_IsGamepad(sdl3_JoystickID id);
SDL_Gamepad* sdl3_OpenGamepad(sdl3_JoystickID id);      /* needs one SDL_CloseGamepad for each call */
SDL_Gamepad* sdl3_GetGamepadFromID(sdl3_JoystickID id); /* returns null unless the gamepad is open */
void sdl3_CloseGamepad(SDL_Gamepad* gamepad);
bool sdl3_GamepadConnected(SDL_Gamepad* gamepad);
const char* sdl3_GetGamepadName(SDL_Gamepad* gamepad); /* may be null */
sdl3_Joystick* sdl3_GetGamepadJoystick(SDL_Gamepad* gamepad);

void sdl3_UpdateGamepads(void); /* reads the devices; handling events does this, too */
bool sdl3_GamepadHasButton(SDL_Gamepad* gamepad, sdl3_GamepadButton button);
bool sdl3_GetGamepadButton(SDL_Gamepad* gamepad, sdl3_GamepadButton button);
Sint16 sdl3_GetGamepadAxis(SDL_Gamepad* gamepad, sdl3_GamepadAxis axis);
bool sdl3_RumbleGamepad(SDL_Gamepad* gamepad, Uint16 low_frequency, Uint16 high_frequency, Uint32 ms);

char* sdl3_GetGamepadMapping(SDL_Gamepad* gamepad); /* free it with SDL_free */

bool sdl3_GamepadHasSensor(SDL_Gamepad* gamepad, sdl3_SensorType type);
bool sdl3_SetGamepadSensorEnabled(SDL_Gamepad* gamepad, sdl3_SensorType type, bool enabled);
bool sdl3_GetGamepadSensorData(SDL_Gamepad* gamepad, sdl3_SensorType type, float* data, int count);

const char* sdl3_GetGamepadStringForButton(sdl3_GamepadButton button); /* returns null if the button has no name */
const char* sdl3_GetGamepadStringForAxis(sdl3_GamepadAxis axis);
sdl3_GamepadButton sdl3_GetGamepadButtonFromString(const char* text);
sdl3_GamepadAxis sdl3_GetGamepadAxisFromString(const char* text);
SDL3_END

#ifndef SDL3_LAYER
#define SDL_GamepadButton sdl3_GamepadButton
#define SDL_GamepadAxis sdl3_GamepadAxis

#define SDL_SensorType sdl3_SensorType
#define SDL_SENSOR_GYRO SDL3_SENSOR_GYRO

#define SDL_GetGamepads sdl3_GetGamepads
#define SDL_GetGamepadNameForID sdl3_GetGamepadNameForID
#define SDL_GetGamepadMapping sdl3_GetGamepadMapping
#define SDL_GamepadHasSensor sdl3_GamepadHasSensor
#define SDL_SetGamepadSensorEnabled sdl3_SetGamepadSensorEnabled
#define SDL_GetGamepadSensorData sdl3_GetGamepadSensorData
#define SDL_GetGamepadStringForButton sdl3_GetGamepadStringForButton
#define SDL_GetGamepadStringForAxis sdl3_GetGamepadStringForAxis
#define SDL_IsGamepad sdl3_IsGamepad
#define SDL_OpenGamepad sdl3_OpenGamepad
#define SDL_GetGamepadFromID sdl3_GetGamepadFromID
#define SDL_CloseGamepad sdl3_CloseGamepad
#define SDL_GamepadConnected sdl3_GamepadConnected
#define SDL_GetGamepadName sdl3_GetGamepadName
#define SDL_GetGamepadJoystick sdl3_GetGamepadJoystick
#define SDL_UpdateGamepads sdl3_UpdateGamepads
#define SDL_GamepadHasButton sdl3_GamepadHasButton
#define SDL_GetGamepadButton sdl3_GetGamepadButton
#define SDL_GetGamepadAxis sdl3_GetGamepadAxis
#define SDL_RumbleGamepad sdl3_RumbleGamepad
#define SDL_GetGamepadButtonFromString sdl3_GetGamepadButtonFromString
#define SDL_GetGamepadAxisFromString sdl3_GetGamepadAxisFromString
#endif

#endif
