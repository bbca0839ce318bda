#include "runtime/input/wheel_force.h"

#include "common/log.h"
#include "runtime/devices/sio/pads.h"

#include <SDL3/SDL.h>

bool g_jogcon_ffb, g_jogcon_ffb_invert;

void wheel_force_configure(const WheelSettings& settings) {
    g_jogcon_ffb = settings.on;
    g_jogcon_ffb_invert = settings.inverted;
}

// --- The game's side ---

PsxJogconFfb jogcon_force(u8 command, u8 strength) {
    enum { NONE, RIGHT, LEFT };
    constexpr int STRONGEST = 15;
    const int kind = command & 15;
    const i16 level = i16((strength & 15) * 0x7FFF / STRONGEST);
    if (kind == NONE || !level) return {};
    if (kind != RIGHT && kind != LEFT) return {0, level};
    return {i16((kind == RIGHT) != g_jogcon_ffb_invert ? level : -level), 0};
}

// --- The wheel ---

namespace {

struct Wheel {
    SDL_Haptic* device = nullptr;
    int push = -1, spring = -1; // SDL's numbers for the effects; -1 if not supported
    bool was_tried = false;     // opening the device was attempted
    bool is_playing = false;
    PsxJogconFfb last;
};
Wheel s_wheels[2];

// Effects stop after this time unless they are renewed, so that they don't continue if the game stops.
constexpr u32 MOMENT_MS = 120;

SDL_HapticEffect push_of(i16 force) {
    SDL_HapticEffect effect = {};
    effect.constant.type = SDL_HAPTIC_CONSTANT;
    effect.constant.direction.type = SDL_HAPTIC_CARTESIAN;
    effect.constant.direction.dir[0] = 1;
    effect.constant.length = MOMENT_MS;
    effect.constant.level = force;
    return effect;
}

SDL_HapticEffect spring_of(i16 coefficient) {
    SDL_HapticEffect effect = {};
    effect.condition.type = SDL_HAPTIC_SPRING;
    effect.condition.direction.type = SDL_HAPTIC_CARTESIAN;
    effect.condition.length = MOMENT_MS;
    effect.condition.right_sat[0] = effect.condition.left_sat[0] = 0xFFFF;
    effect.condition.right_coeff[0] = effect.condition.left_coeff[0] = coefficient;
    return effect;
}

void open_wheel(Wheel& wheel, int port, SDL_Gamepad* gamepad) {
    wheel.was_tried = true;
    if (!SDL_WasInit(SDL_INIT_HAPTIC) && !SDL_InitSubSystem(SDL_INIT_HAPTIC)) return;
    wheel.device = SDL_OpenHapticFromJoystick(SDL_GetGamepadJoystick(gamepad));
    if (!wheel.device) return;
    const u32 features = SDL_GetHapticFeatures(wheel.device);
    const SDL_HapticEffect push = push_of(0), spring = spring_of(0);
    if (features & SDL_HAPTIC_CONSTANT) wheel.push = SDL_CreateHapticEffect(wheel.device, &push);
    if (features & SDL_HAPTIC_SPRING) wheel.spring = SDL_CreateHapticEffect(wheel.device, &spring);
    if (wheel.push < 0 && wheel.spring < 0) {
        SDL_CloseHaptic(wheel.device);
        wheel.device = nullptr;
        return;
    }
    log_plain_info("psxtovel runtime: EXPERIMENTAL JogCon force feedback on slot %d (constant %s, spring %s)", port + 1,
                   wheel.push < 0 ? "no" : "yes", wheel.spring < 0 ? "no" : "yes");
}

void play(SDL_Haptic* device, int effect, i16 strength, SDL_HapticEffect (*effect_of)(i16)) {
    if (effect < 0) return;
    const SDL_HapticEffect data = effect_of(strength);
    if (!strength)
        SDL_StopHapticEffect(device, effect);
    else if (SDL_UpdateHapticEffect(device, effect, &data))
        SDL_RunHapticEffect(device, effect, 1);
}

void stop(Wheel& wheel) {
    if (wheel.is_playing) SDL_StopHapticEffects(wheel.device);
    wheel.is_playing = false;
    wheel.last = {};
}

} // namespace

void wheel_force_close(int port) {
    Wheel& wheel = s_wheels[port];
    stop(wheel);
    if (wheel.device) SDL_CloseHaptic(wheel.device);
    wheel = {};
}

void wheel_force_frame(int port, SDL_Gamepad* gamepad, bool traced) {
    Wheel& wheel = s_wheels[port];
    if (!g_jogcon_ffb || sio_get_pad_analog(port) != PAD_JOGCON) return stop(wheel);
    if (gamepad && !wheel.was_tried) open_wheel(wheel, port, gamepad);
    u8 command, strength;
    sio_get_pad_jogcon_motor(port, &command, &strength);
    const PsxJogconFfb wanted = jogcon_force(command, strength);
    if (traced && wanted != wheel.last)
        log_plain_info("psxtovel ffb: slot=%d jogcon cmd=%u strength=%u constant=%d spring=%d host=%s", port + 1, command,
                       strength, wanted.force, wanted.spring, wheel.device ? "wheel" : "none");
    if (wanted == PsxJogconFfb()) return stop(wheel);
    wheel.last = wanted;
    if (!wheel.device) return;
    play(wheel.device, wheel.push, wanted.force, push_of);
    play(wheel.device, wheel.spring, wanted.spring, spring_of);
    wheel.is_playing = true;
}

void psx_jogcon_ffb_set_player_enabled(bool on) {
    if (on == g_jogcon_ffb) return;
    g_jogcon_ffb = on;
    for (Wheel& wheel : s_wheels)
        if (!on) stop(wheel);
    log_info("EXPERIMENTAL JogCon wheel force feedback %s (player setting)", on ? "on" : "off");
}
