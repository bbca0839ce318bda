#define SDL3_LAYER
#include "SDL3/SDL_joystick.h"

#include "joystick_local.h"

static SDL_Joystick* sdl2(sdl3_Joystick* joystick) { return reinterpret_cast<SDL_Joystick*>(joystick); }

int device_index(sdl3_JoystickID id) {
    for (int i = SDL_NumJoysticks() - 1; i >= 0; i--)
        if (id && instance_id(SDL_JoystickGetDeviceInstanceID(i)) == id) return i;
    return -1;
}

sdl3_JoystickID* sdl3_GetJoysticks(int* count) {
    const int found = SDL_NumJoysticks();
    if (count) *count = found > 0 ? found : 0;
    auto* ids = static_cast<sdl3_JoystickID*>(SDL_calloc(size_t(found > 0 ? found : 0) + 1, sizeof(sdl3_JoystickID)));
    for (int i = 0; ids && i < found; i++) ids[i] = instance_id(SDL_JoystickGetDeviceInstanceID(i));
    return ids;
}

sdl3_JoystickID sdl3_GetJoystickID(sdl3_Joystick* joystick) { return instance_id(SDL_JoystickInstanceID(sdl2(joystick))); }

static sdl3_GUID sdl3_guid(SDL_JoystickGUID guid) {
    sdl3_GUID out;
    SDL_memcpy(out.data, guid.data, sizeof out.data);
    return out;
}
sdl3_GUID sdl3_GetJoystickGUID(sdl3_Joystick* joystick) { return sdl3_guid(SDL_JoystickGetGUID(sdl2(joystick))); }
sdl3_GUID sdl3_GetJoystickGUIDForID(sdl3_JoystickID id) { return sdl3_guid(SDL_JoystickGetDeviceGUID(device_index(id))); }
int sdl3_GetJoystickTypeForID(sdl3_JoystickID id) { return SDL_JoystickGetDeviceType(device_index(id)); }
void sdl3_GUIDToString(sdl3_GUID guid, char* text, int size) {
    SDL_JoystickGUID same;
    SDL_memcpy(same.data, guid.data, sizeof same.data);
    SDL_JoystickGetGUIDString(same, text, size);
}

// --- Virtual joysticks ---

// The callers' descriptions of virtual joysticks, kept until the program ends. rumble_virtual calls their Rumble, because SDL
// 2's callback has another return type.
static sdl3_VirtualJoystickDesc s_virtual[32];
static int s_virtual_count;

static int rumble_virtual(void* userdata, Uint16 low, Uint16 high) {
    const auto* desc = static_cast<const sdl3_VirtualJoystickDesc*>(userdata);
    return desc->Rumble && desc->Rumble(desc->userdata, low, high) ? 0 : -1;
}

sdl3_JoystickID sdl3_AttachVirtualJoystick(const sdl3_VirtualJoystickDesc* desc) {
    if (s_virtual_count == SDL_arraysize(s_virtual)) return 0;
    sdl3_VirtualJoystickDesc& kept = s_virtual[s_virtual_count++];
    kept = *desc;
    SDL_VirtualJoystickDesc sdl2_desc = {};
    sdl2_desc.version = SDL_VIRTUAL_JOYSTICK_DESC_VERSION;
    sdl2_desc.type = desc->type;
    sdl2_desc.vendor_id = desc->vendor_id;
    sdl2_desc.product_id = desc->product_id;
    sdl2_desc.naxes = desc->naxes;
    sdl2_desc.nbuttons = desc->nbuttons;
    sdl2_desc.nhats = desc->nhats;
    sdl2_desc.name = desc->name;
    sdl2_desc.userdata = &kept;
    sdl2_desc.Rumble = desc->Rumble ? rumble_virtual : nullptr;
    const int index = SDL_JoystickAttachVirtualEx(&sdl2_desc);
    return index < 0 ? 0 : instance_id(SDL_JoystickGetDeviceInstanceID(index));
}
bool sdl3_DetachVirtualJoystick(sdl3_JoystickID id) { return SDL_JoystickDetachVirtual(device_index(id)) == 0; }
bool sdl3_SetJoystickVirtualAxis(sdl3_Joystick* joystick, int axis, Sint16 value) {
    return SDL_JoystickSetVirtualAxis(sdl2(joystick), axis, value) == 0;
}
bool sdl3_SetJoystickVirtualButton(sdl3_Joystick* joystick, int button, bool down) {
    return SDL_JoystickSetVirtualButton(sdl2(joystick), button, down) == 0;
}
