/* Force feedback on joysticks. An effect is a constant force, or a pull back to the center. */
#ifndef SDL3_HAPTIC_H
#define SDL3_HAPTIC_H

#include "SDL3/SDL_joystick.h"

typedef struct sdl3_Haptic sdl3_Haptic;

typedef struct sdl3_HapticDirection {
    Uint8 type;
    Sint32 dir[3];
} sdl3_HapticDirection;

typedef struct sdl3_HapticConstant {
    Uint16 type;
    sdl3_HapticDirection direction;
    Uint32 length; /* ms */
    Sint16 level;
} sdl3_HapticConstant;

typedef struct sdl3_HapticCondition {
    Uint16 type;
    sdl3_HapticDirection direction;
    Uint32 length;                        /* ms */
    Uint16 right_sat[3], left_sat[3];     /* the largest force */
    Sint16 right_coeff[3], left_coeff[3]; /* how fast the force grows with the distance */
} sdl3_HapticCondition;

typedef union sdl3_HapticEffect {
    Uint16 type;
    sdl3_HapticConstant constant;
    sdl3_HapticCondition condition;
} sdl3_HapticEffect;

SDL3_BEGIN
sdl3_Haptic* sdl3_OpenHapticFromJoystick(sdl3_Joystick* joystick); /* null if it has no force feedback */
void sdl3_CloseHaptic(sdl3_Haptic* haptic);
Uint32 sdl3_GetHapticFeatures(sdl3_Haptic* haptic);
int sdl3_CreateHapticEffect(sdl3_Haptic* haptic, const sdl3_HapticEffect* effect); /* returns its number, or -1 on failure */
bool sdl3_UpdateHapticEffect(sdl3_Haptic* haptic, int effect, const sdl3_HapticEffect* data);
bool sdl3_RunHapticEffect(sdl3_Haptic* haptic, int effect, Uint32 iterations);
bool sdl3_StopHapticEffect(sdl3_Haptic* haptic, int effect);
bool sdl3_StopHapticEffects(sdl3_Haptic* haptic);
SDL3_END

#ifndef SDL3_LAYER /* the layer's own files use SDL 2's constants, which have the same values */
#define SDL_HAPTIC_CONSTANT (1u << 0)
#define SDL_HAPTIC_SPRING (1u << 7)
#define SDL_HAPTIC_CARTESIAN 1

#define SDL_Haptic sdl3_Haptic
#define SDL_HapticEffect sdl3_HapticEffect
#define SDL_OpenHapticFromJoystick sdl3_OpenHapticFromJoystick
#define SDL_CloseHaptic sdl3_CloseHaptic
#define SDL_GetHapticFeatures sdl3_GetHapticFeatures
#define SDL_CreateHapticEffect sdl3_CreateHapticEffect
#define SDL_UpdateHapticEffect sdl3_UpdateHapticEffect
#define SDL_RunHapticEffect sdl3_RunHapticEffect
#define SDL_StopHapticEffect sdl3_StopHapticEffect
#define SDL_StopHapticEffects sdl3_StopHapticEffects
#endif

#endif
