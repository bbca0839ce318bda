// Passes the game's motor commands to the players' gamepads.
#include "common/log.h"
#include "platform/environment.h"
#include "runtime/devices/sio/pads.h"
#include "runtime/input/input.h"
#include "runtime/input/players.h"
#include "runtime/input/wheel_force.h"
#include "runtime/mods/controllers.h"
#include "runtime/netplay/session.h"
#include "runtime/window/window.h"

#include <SDL3/SDL.h>

static bool is_traced() {
    static const bool traced = env_on("PSX_RUMBLE_TRACE");
    return traced;
}

// Sets a gamepad's motors. They stop after a moment unless this is called again, so that they don't keep
// running if the game stops.
static void send(PlayerInput& player, int slot, u8 small, u8 large) {
    constexpr u32 MOMENT_MS = 100;
    const bool on = small || large;
    if (SDL_RumbleGamepad(player.gamepad, u16(large * 257), small ? 0xFFFF : 0, on ? MOMENT_MS : 0)) return;
    if (!player.motors_refused)
        log_plain_error("psxtovel runtime: controller for slot %d rejected rumble: %s", slot, SDL_GetError());
    player.motors_refused = true;
}

static void update_player(PlayerInput& player, int port) {
    u8 small, large;
    sio_get_pad_rumble(port, &small, &large);
    mod_add_rumble(u32(port), &small, &large);
    const bool on = small || large;
    const bool changed = small != player.small_motor || large != player.large_motor;
    if (player.gamepad && (changed || on)) send(player, port + 1, small, large);
    if (is_traced() && (changed || (!player.gamepad && !player.motors_sent)))
        log_plain_info("psxtovel rumble: slot=%d small=%u large=%u%s", port + 1, small, large,
                       player.gamepad ? "" : " host=none");
    player.small_motor = small;
    player.large_motor = large;
    player.motors_sent = true;
}

void update_controller_rumble() {
    if (g_headless && !is_traced()) return;
    for (int port = 0; port < 2; port++) {
        // The other port belongs to a player at another machine.
        if (psx_netplay_active() && port != psx_netplay_local_port()) continue;
        PlayerInput& player = g_players[psx_netplay_active() ? psx_netplay_input_player() == 1 : port];
        wheel_force_frame(port, player.gamepad, is_traced());
        update_player(player, port);
    }
}
