/* Input devices. Each has an instance ID, which is a new number each time that the device is plugged in; 0 means no device.
 * Programs can create virtual joysticks for tests. */
#ifndef SDL3_JOYSTICK_H
#define SDL3_JOYSTICK_H

#include "SDL3/SDL_stdinc.h"

typedef Uint32 sdl3_JoystickID;
typedef struct sdl3_Joystick sdl3_Joystick;

typedef struct sdl3_GUID { /* identifies the kind of device; the same on every machine */
    Uint8 data[16];
} sdl3_GUID;

typedef struct sdl3_VirtualJoystickDesc {
    Uint32 version;
    Uint16 type; /* one of the SDL_JOYSTICK_TYPE_ values */
    Uint16 vendor_id, product_id;
    Uint16 naxes, nbuttons, nhats;
    const char* name;
    void* userdata;
    bool (*Rumble)(void* userdata, Uint16 low_frequency, Uint16 high_frequency);
} sdl3_VirtualJoystickDesc;

SDL3_BEGIN
sdl3_JoystickID* sdl3_GetJoysticks(int* count); /* the list ends with 0; free it with SDL_free */
sdl3_JoystickID sdl3_GetJoystickID(sdl3_Joystick* joystick);
sdl3_GUID sdl3_GetJoystickGUID(sdl3_Joystick* joystick);
sdl3_GUID sdl3_GetJoystickGUIDForID(sdl3_JoystickID id);
int sdl3_GetJoystickTypeForID(sdl3_JoystickID id);
void sdl3_GUIDToString(sdl3_GUID guid, char* text, int size);

sdl3_JoystickID sdl3_AttachVirtualJoystick(const sdl3_VirtualJoystickDesc* desc);
bool sdl3_DetachVirtualJoystick(sdl3_JoystickID id);
/* Changes take effect at the next update. */
bool sdl3_SetJoystickVirtualAxis(sdl3_Joystick* joystick, int axis, Sint16 value);
bool sdl3_SetJoystickVirtualButton(sdl3_Joystick* joystick, int button, bool down);
SDL3_END

#ifndef SDL3_LAYER
#define SDL_JOYSTICK_TYPE_GAMEPAD 1
#define SDL_JOYSTICK_TYPE_WHEEL 2
#ifndef SDL_INIT_INTERFACE
#define SDL_INIT_INTERFACE(desc) (*(desc) = {}, (desc)->version = sizeof *(desc))
#endif

#define SDL_JoystickID sdl3_JoystickID
#define SDL_Joystick sdl3_Joystick
#define SDL_GUID sdl3_GUID
#define SDL_VirtualJoystickDesc sdl3_VirtualJoystickDesc

#define SDL_GetJoysticks sdl3_GetJoysticks
#define SDL_GetJoystickID sdl3_GetJoystickID
#define SDL_GetJoystickGUID sdl3_GetJoystickGUID
#define SDL_GetJoystickGUIDForID sdl3_GetJoystickGUIDForID
#define SDL_GetJoystickTypeForID sdl3_GetJoystickTypeForID
#define SDL_GUIDToString sdl3_GUIDToString
#define SDL_AttachVirtualJoystick sdl3_AttachVirtualJoystick
#define SDL_DetachVirtualJoystick sdl3_DetachVirtualJoystick
#define SDL_SetJoystickVirtualAxis sdl3_SetJoystickVirtualAxis
#define SDL_SetJoystickVirtualButton sdl3_SetJoystickVirtualButton
#endif

#endif
