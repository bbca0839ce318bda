#define SDL3_LAYER
#include "SDL3/SDL_gamepad.h"

#include "joystick_local.h"

static SDL_GameController* sdl2(SDL_Gamepad* gamepad) { return reinterpret_cast<SDL_GameController*>(gamepad); }
static SDL_Gamepad* sdl3(SDL_GameController* controller) { return reinterpret_cast<SDL_Gamepad*>(controller); }

sdl3_JoystickID* sdl3_GetGamepads(int* count) {
    sdl3_JoystickID* ids = sdl3_GetJoysticks(nullptr);
    int found = 0;
    for (int i = 0; ids && ids[i]; i++)
        if (sdl3_IsGamepad(ids[i])) ids[found++] = ids[i];
    if (ids) ids[found] = 0;
    if (count) *count = found;
    return ids;
}
const char* sdl3_GetGamepadNameForID(sdl3_JoystickID id) { return SDL_GameControllerNameForIndex(device_index(id)); }

bool sdl3_IsGamepad(sdl3_JoystickID id) { return SDL_IsGameController(device_index(id)); }
SDL_Gamepad* sdl3_OpenGamepad(sdl3_JoystickID id) { return sdl3(SDL_GameControllerOpen(device_index(id))); }
SDL_Gamepad* sdl3_GetGamepadFromID(sdl3_JoystickID id) {
    return id ? sdl3(SDL_GameControllerFromInstanceID(SDL_JoystickID(id - 1))) : nullptr;
}
void sdl3_CloseGamepad(SDL_Gamepad* gamepad) { SDL_GameControllerClose(sdl2(gamepad)); }
bool sdl3_GamepadConnected(SDL_Gamepad* gamepad) { return SDL_GameControllerGetAttached(sdl2(gamepad)); }
const char* sdl3_GetGamepadName(SDL_Gamepad* gamepad) { return SDL_GameControllerName(sdl2(gamepad)); }
sdl3_Joystick* sdl3_GetGamepadJoystick(SDL_Gamepad* gamepad) {
    return reinterpret_cast<sdl3_Joystick*>(SDL_GameControllerGetJoystick(sdl2(gamepad)));
}

void sdl3_UpdateGamepads() { SDL_GameControllerUpdate(); }
bool sdl3_GamepadHasButton(SDL_Gamepad* gamepad, sdl3_GamepadButton button) {
    return SDL_GameControllerHasButton(sdl2(gamepad), static_cast<SDL_GameControllerButton>(button));
}
bool sdl3_GetGamepadButton(SDL_Gamepad* gamepad, sdl3_GamepadButton button) {
    return SDL_GameControllerGetButton(sdl2(gamepad), static_cast<SDL_GameControllerButton>(button));
}
Sint16 sdl3_GetGamepadAxis(SDL_Gamepad* gamepad, sdl3_GamepadAxis axis) {
    return SDL_GameControllerGetAxis(sdl2(gamepad), static_cast<SDL_GameControllerAxis>(axis));
}
bool sdl3_RumbleGamepad(SDL_Gamepad* gamepad, Uint16 low, Uint16 high, Uint32 ms) {
    return SDL_GameControllerRumble(sdl2(gamepad), low, high, ms) == 0;
}

sdl3_GamepadButton sdl3_GetGamepadButtonFromString(const char* text) {
    return static_cast<sdl3_GamepadButton>(SDL_GameControllerGetButtonFromString(text));
}
sdl3_GamepadAxis sdl3_GetGamepadAxisFromString(const char* text) {
    return static_cast<sdl3_GamepadAxis>(SDL_GameControllerGetAxisFromString(text));
}

const char* sdl3_GetGamepadStringForButton(sdl3_GamepadButton button) {
    return SDL_GameControllerGetStringForButton(static_cast<SDL_GameControllerButton>(button));
}
const char* sdl3_GetGamepadStringForAxis(sdl3_GamepadAxis axis) {
    return SDL_GameControllerGetStringForAxis(static_cast<SDL_GameControllerAxis>(axis));
}
char* sdl3_GetGamepadMapping(SDL_Gamepad* gamepad) { return SDL_GameControllerMapping(sdl2(gamepad)); }

bool sdl3_GamepadHasSensor(SDL_Gamepad* gamepad, sdl3_SensorType type) {
    return SDL_GameControllerHasSensor(sdl2(gamepad), static_cast<SDL_SensorType>(type));
}
bool sdl3_SetGamepadSensorEnabled(SDL_Gamepad* gamepad, sdl3_SensorType type, bool enabled) {
    return SDL_GameControllerSetSensorEnabled(sdl2(gamepad), static_cast<SDL_SensorType>(type), SDL_bool(enabled)) == 0;
}
bool sdl3_GetGamepadSensorData(SDL_Gamepad* gamepad, sdl3_SensorType type, float* data, int count) {
    return SDL_GameControllerGetSensorData(sdl2(gamepad), static_cast<SDL_SensorType>(type), data, count) == 0;
}
