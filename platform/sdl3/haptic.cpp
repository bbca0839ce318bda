#define SDL3_LAYER
#include "SDL3/SDL_haptic.h"

#include <SDL2/SDL.h>

static SDL_Haptic* sdl2(sdl3_Haptic* haptic) { return reinterpret_cast<SDL_Haptic*>(haptic); }

static SDL_HapticDirection sdl2(const sdl3_HapticDirection& in) { return {in.type, {in.dir[0], in.dir[1], in.dir[2]}}; }

static SDL_HapticEffect sdl2(const sdl3_HapticEffect& in) {
    SDL_HapticEffect out = {};
    if (in.type == SDL_HAPTIC_CONSTANT) {
        out.constant.type = in.type;
        out.constant.direction = sdl2(in.constant.direction);
        out.constant.length = in.constant.length;
        out.constant.level = in.constant.level;
        return out;
    }
    const sdl3_HapticCondition& from = in.condition;
    SDL_HapticCondition& to = out.condition;
    to.type = in.type;
    to.direction = sdl2(from.direction);
    to.length = from.length;
    for (int axis = 0; axis < 3; axis++) {
        to.right_sat[axis] = from.right_sat[axis];
        to.left_sat[axis] = from.left_sat[axis];
        to.right_coeff[axis] = from.right_coeff[axis];
        to.left_coeff[axis] = from.left_coeff[axis];
    }
    return out;
}

sdl3_Haptic* sdl3_OpenHapticFromJoystick(sdl3_Joystick* joystick) {
    return reinterpret_cast<sdl3_Haptic*>(SDL_HapticOpenFromJoystick(reinterpret_cast<SDL_Joystick*>(joystick)));
}
void sdl3_CloseHaptic(sdl3_Haptic* haptic) { SDL_HapticClose(sdl2(haptic)); }
Uint32 sdl3_GetHapticFeatures(sdl3_Haptic* haptic) { return SDL_HapticQuery(sdl2(haptic)); }

int sdl3_CreateHapticEffect(sdl3_Haptic* haptic, const sdl3_HapticEffect* effect) {
    SDL_HapticEffect same = sdl2(*effect);
    return SDL_HapticNewEffect(sdl2(haptic), &same);
}
bool sdl3_UpdateHapticEffect(sdl3_Haptic* haptic, int effect, const sdl3_HapticEffect* data) {
    SDL_HapticEffect same = sdl2(*data);
    return SDL_HapticUpdateEffect(sdl2(haptic), effect, &same) == 0;
}
bool sdl3_RunHapticEffect(sdl3_Haptic* haptic, int effect, Uint32 iterations) {
    return SDL_HapticRunEffect(sdl2(haptic), effect, iterations) == 0;
}
bool sdl3_StopHapticEffect(sdl3_Haptic* haptic, int effect) { return SDL_HapticStopEffect(sdl2(haptic), effect) == 0; }
bool sdl3_StopHapticEffects(sdl3_Haptic* haptic) { return SDL_HapticStopAll(sdl2(haptic)) == 0; }
