// Reads gamepads for the launcher. It uses them to move through its pages, to bind buttons, and to show that a gyro moves.
#include "common/log.h"
#include "launcher/shell/shell.h"
#include "launcher/text.h"

#include <SDL3/SDL.h>
#include <algorithm>
#include <iterator>

struct LauncherPadSlot {
    SDL_JoystickID id;
    SDL_Gamepad* pad; // null if the slot is free
    bool gyro_on;
};
static LauncherPadSlot s_open[8];

static LauncherPadSlot* slot_of(SDL_JoystickID id) {
    for (LauncherPadSlot& slot : s_open)
        if (slot.pad && slot.id == id) return &slot;
    return nullptr;
}

static void switch_gyro(LauncherPadSlot& slot, bool on) {
    if (slot.gyro_on == on || (on && !SDL_GamepadHasSensor(slot.pad, SDL_SENSOR_GYRO))) return;
    if (SDL_SetGamepadSensorEnabled(slot.pad, SDL_SENSOR_GYRO, on)) slot.gyro_on = on;
}

static void close_slot(LauncherPadSlot& slot) {
    switch_gyro(slot, false);
    SDL_CloseGamepad(slot.pad);
    slot = {};
}

static LauncherPadSlot* open_slot(const LauncherGamepadInfo& info) {
    LauncherPadSlot* slot = std::find_if(s_open, std::end(s_open), [](const LauncherPadSlot& s) { return !s.pad; });
    if (slot == std::end(s_open)) return nullptr;
    *slot = {info.id, SDL_OpenGamepad(info.id), false};
    if (!slot->pad) return nullptr;
    char* mapping = SDL_GetGamepadMapping(slot->pad);
    log_plain_error("[launcher] gamepad opened: id=%u name=\"%s\" guid=%s mapping=\"%s\"", info.id, info.name,
                    text_or(info.guid, "unknown"), text_or(mapping, ""));
    SDL_free(mapping);
    return slot;
}

static void read_motion(LauncherPadSlot& slot, LauncherGamepadInfo& info) {
    float around[3];
    if (!slot.gyro_on || !SDL_GetGamepadSensorData(slot.pad, SDL_SENSOR_GYRO, around, 3)) return;
    info.motion_valid = 1;
    info.motion_rate = around[2];
}

int launcher_input_poll(LauncherGamepadInfo* out, int max, int want_motion) {
    if (!out || max < 1) return 0;
    max = std::min<int>(max, std::size(s_open));
    std::fill(out, out + max, LauncherGamepadInfo{});
    int connected = 0;
    SDL_JoystickID* ids = SDL_GetGamepads(&connected);
    const int count = ids ? std::min(connected, max) : 0;
    for (LauncherPadSlot& slot : s_open) // closes missing gamepads first, because their slots may be needed
        if (slot.pad && std::find(ids, ids + count, slot.id) == ids + count) close_slot(slot);
    for (int i = 0; i < count; i++) {
        LauncherGamepadInfo& info = out[i];
        info.id = ids[i];
        copy_text(info.name, text_or(SDL_GetGamepadNameForID(ids[i]), "Gamepad"));
        SDL_GUIDToString(SDL_GetJoystickGUIDForID(ids[i]), info.guid, sizeof info.guid);
        LauncherPadSlot* slot = slot_of(ids[i]);
        if (!slot) slot = open_slot(info);
        if (!slot) continue;
        switch_gyro(*slot, want_motion);
        read_motion(*slot, info);
    }
    SDL_free(ids);
    return count;
}

u32 launcher_input_gamepad_button_mask(int id) {
    const LauncherPadSlot* slot = slot_of(SDL_JoystickID(id));
    u32 mask = 0;
    for (int button = 0; slot && button < SDL_GAMEPAD_BUTTON_COUNT; button++)
        mask |= u32(SDL_GetGamepadButton(slot->pad, static_cast<SDL_GamepadButton>(button))) << button;
    return mask;
}

void launcher_input_gamepad_axes(int id, int out[LAUNCHER_AXES]) {
    static_assert(int(LAUNCHER_AXES) == int(SDL_GAMEPAD_AXIS_COUNT));
    const LauncherPadSlot* slot = slot_of(SDL_JoystickID(id));
    for (int axis = 0; axis < LAUNCHER_AXES; axis++)
        out[axis] = slot ? SDL_GetGamepadAxis(slot->pad, static_cast<SDL_GamepadAxis>(axis)) : 0;
}

void launcher_input_shutdown() {
    for (LauncherPadSlot& slot : s_open)
        if (slot.pad) close_slot(slot);
}
