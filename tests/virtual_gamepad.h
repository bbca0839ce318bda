// A gamepad that SDL treats like a real one, but that is controlled by a test.
#pragma once

#include "common/types.h"

#include <SDL3/SDL.h>
#include <gtest/gtest.h>

struct VirtualGamepad {
    SDL_JoystickID id = 0;
    u16 low = 0, high = 0; // the motors' last speeds

    explicit VirtualGamepad(const char* name, bool has_sticks = true) {
        SDL_VirtualJoystickDesc desc;
        SDL_INIT_INTERFACE(&desc);
        desc.type = SDL_JOYSTICK_TYPE_GAMEPAD;
        desc.naxes = has_sticks ? SDL_GAMEPAD_AXIS_COUNT : 0;
        desc.nbuttons = has_sticks ? 15 : SDL_GAMEPAD_BUTTON_START + 1; // without sticks, there is no d-pad either
        desc.name = name;
        desc.userdata = this;
        desc.Rumble = [](void* self, Uint16 low, Uint16 high) {
            static_cast<VirtualGamepad*>(self)->low = low;
            static_cast<VirtualGamepad*>(self)->high = high;
            return true;
        };
        id = SDL_AttachVirtualJoystick(&desc);
        EXPECT_NE(id, 0u) << SDL_GetError();
        SDL_UpdateGamepads();
    }
    ~VirtualGamepad() { unplug(); }
    void unplug() {
        if (id) SDL_DetachVirtualJoystick(id);
        id = 0;
    }

    // Returns the device, which has to be open.
    SDL_Joystick* device() { return SDL_GetGamepadJoystick(SDL_GetGamepadFromID(id)); }
    void press(int button, bool down = true) { SDL_SetJoystickVirtualButton(device(), button, down); }
    void push(int axis, int value) { SDL_SetJoystickVirtualAxis(device(), axis, i16(value)); }
};
