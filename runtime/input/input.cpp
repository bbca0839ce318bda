#include "runtime/input/input.h"

#include "common/log.h"
#include "config/host_keymap.h"
#include "config/keybinds.h"
#include "config/pad_rows.h"
#include "platform/clock.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "runtime/devices/sio/pads.h"
#include "runtime/diagnostics/latency_ring.h"
#include "runtime/gpu/gpu.h"
#include "runtime/input/capture.h"
#include "runtime/input/gamepad_map.h"
#include "runtime/input/input_guard.h"
#include "runtime/input/pad_resolve.h"
#include "runtime/input/players.h"
#include "runtime/input/shortcuts.h"
#include "runtime/mods/controllers.h"
#include "runtime/mods/local_mouse.h"
#include "runtime/netplay/netplay.h"
#include "runtime/netplay/start_trace.h"
#include "runtime/state/self_check.h"
#include "runtime/window/menu_host.h"
#include "runtime/window/window.h"

#include <SDL3/SDL.h>
#include <algorithm>
#include <cstdio>

int g_low_latency_input = 1;

// --- Start-up ---

void load_input_config(const std::string& folder) {
    const std::string path = folder + "/input.ini";
    std::string text, error;
    const FileRead result = read_text_file(path, text, 1 << 20, &error);
    if (result == FileRead::failed) log_warn("using the default gamepad buttons: %s", error.c_str());
    read_gamepad_maps(text);
    if (result == FileRead::missing) {
        const std::string defaults = first_input_ini();
        write_file_atomic(path, defaults.data(), defaults.size()); // if this fails, the defaults apply without a file
    }
    psx_keybinds_init(folder);
}

static bool s_second_joins;

static void let_second_join() {
    int gamepads = 0;
    if (s_second_joins) SDL_free(SDL_GetGamepads(&gamepads));
    if (gamepads < 2) return;
    s_second_joins = false;
    set_player_device(g_players[1], "auto", g_players[1].mode);
}

void input_start(const InputOptions& options) {
    load_input_config(program_folder());
    controller_anti_deadzone = options.anti_deadzone;
    g_low_latency_input = options.low_latency;
    for (int port = 0; port < 2; port++) {
        const InputPlayer& chosen = options.players[port];
        set_player_device(g_players[port], chosen.device, chosen.mode);
        g_players[port].own_instance = chosen.instance;
        g_players[port].deadzone = chosen.deadzone;
    }
    s_second_joins = options.second_joins;
    let_second_join();
    refresh_player_devices();
}

void input_end() {
    psx_local_mouse_clear();
    for (PlayerInput& player : g_players) close_player(player);
    close_spare_gamepads();
}

// --- Devices that come and go ---

void input_gamepad_added() {
    let_second_join();
    refresh_player_devices();
}

void input_gamepad_removed(u32 instance) {
    for (PlayerInput& player : g_players)
        if (player.instance == instance) close_player(player);
    refresh_player_devices();
}

void input_gamepad_pressed(u32 instance) { take_up_gamepad(instance); }

void recover_disconnected_controllers() {
    constexpr u64 RETRY_NS = 500'000'000;
    static u64 last_retry;
    for (PlayerInput& player : g_players) {
        if (player.kind != PlayerDevice::gamepad) continue;
        const bool detached = player.gamepad && !SDL_GamepadConnected(player.gamepad);
        if (detached)
            log_plain_error("psxtovel input: detached controller slot=%d instance=%u; recovering", int(&player - g_players) + 1,
                            player.instance);
        if (!detached && (player.gamepad || monotonic_ns() - last_retry < RETRY_NS)) continue;
        last_retry = monotonic_ns();
        return refresh_player_devices();
    }
}

// --- Into the serial port ---

void apply_input_override_to_sio(u16 buttons) {
    const PlayerInput& player = g_players[0];
    PsxNetPad pad;
    pad.buttons = buttons;
    const bool analog = controller_policy_resolve_mode(0, pad, false) == PLAYER_ANALOG;
    pad.type = player.wheel ? PAD_JOGCON : analog ? PAD_ANALOG : PAD_DIGITAL;
    if (analog) {
        const auto follow = [&](u16 low, u16 high) { return u8(~buttons & high ? 255 : ~buttons & low ? 0 : 0x80); };
        pad.axis[0] = follow(PAD_LEFT, PAD_RIGHT);
        pad.axis[1] = follow(PAD_UP, PAD_DOWN);
    }
    psx_pad_apply_to_sio(0, &pad);
}

static void trace_start_button(int port, u32 frame, const PsxNetPad& pad) {
    psx_start_consumer_note(u32(port), frame, pad.buttons);
    if (port != 0 || !psx_start_bisect_enabled()) return;
    const auto held = [](int buttons) { return !(buttons & PAD_START); };
    psx_start_bisect_log("offline", u32(g_frame_count), netplay_sdl_start_held(port), held(pad.buttons), -1,
                         held(sio_get_pad_buttons_slot(port)), 0, 0, 0);
}

void sample_pad_into_sio() {
    const u32 frame = psx_start_consumer_offline_frame();
    const bool menu_has_input = psx_host_ui_capture_active() || input_guard_is_holding();
    psx_local_mouse_begin(g_sdl_window, !menu_has_input && !psx_netplay_active());
    for (int port = 0; port < 2; port++) {
        PsxNetPad pad;
        if (!pad_ext_resolve(port, menu_has_input, &pad)) continue;
        psx_pad_apply_to_sio(port, &pad);
        trace_start_button(port, frame, pad);
    }
}

void env_pad_hold_apply() {
    static unsigned held[2] = {PAD_NO_BUTTONS, PAD_NO_BUTTONS};
    static const int ports = [] {
        const char* const text = env_text("PSX_HOLD_PADS");
        const int found = std::max(sscanf(text, "%x,%x", &held[0], &held[1]), 0);
        if (found)
            log_info("PSX_HOLD_PADS %d port(s)", found);
        else if (*text)
            log_warn("PSX_HOLD_PADS=%s not understood (example: bfff,ffff)", text);
        return found;
    }();
    if (ports >= 1) sio_set_pad_state_slot(0, u16(held[0]));
    if (ports < 2) return;
    sio_set_pad_connected(1, true);
    sio_set_pad_state_slot(1, u16(held[1]));
}

static void sample() {
    u16 mash;
    if (psx_selfcheck_mash_override(&mash)) return apply_input_override_to_sio(mash);
    if (!g_headless) sample_pad_into_sio();
}

void input_frame() {
    mod_controller_source_begin_frame();
    if (!psx_selfcheck_replay_input()) sample();
    env_pad_hold_apply();
}

// Hides keys that act as hotkeys from the game. The hotkeys' own events only arrive with the next frame, which is too late.
static void hide_hotkeys_from_game() {
    const bool* const keys = SDL_GetKeyboardState(nullptr);
    for (int action = 0; action < HOST_ACTIONS; action++) {
        if (action == HOST_OPEN_MENU) continue; // the keys of the game's pad take precedence over this hotkey
        const int key = host_keymap_down(action, keys, SDL_GetModState());
        if (key && !hotkey_belongs_to_pad(action, 0, key, SDL_GetModState())) psx_keybinds_suppress_for_host(key);
    }
}

void input_sample_again() {
    if (!g_low_latency_input || psx_selfcheck_input_locked() || psx_netplay_active()) return;
    SDL_UpdateGamepads();
    SDL_PumpEvents();
    hide_hotkeys_from_game();
    sample();
    env_pad_hold_apply();
    latency_ring_restamp_input();
}
