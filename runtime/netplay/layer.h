// The interface that a session layer implements: its part of each frame, and its answers to the rest of the program. A layer
// sets the members that it supports before start-up shows the launcher. All other members keep their defaults, which answer as
// if there were no session. Functions that only layers call are in for_layers/, and tests/online_program.cpp is an example.
//
// Each frame of a session goes through the following steps. The guest's vertical blank only notes that a frame is due. The
// host's frame runs at the next block end outside of any handler: finish_frame ends the tick, the local pad is staged, and the
// host waits until poll_admit admits the next tick. Before poll_admit does that, it puts the pads of all players into the
// console's ports (psx_pad_apply_to_sio). Then poll_snap is called at the same place. There the layer may save the machine, or
// load an older state, put the pads of that state's tick into the ports, and continue from it (psx_scheduler_resume_at).
#pragma once

#include "runtime/include/cpu_state.h"

#include <algorithm>
#include <cstring>

struct PsxLobbyMatchCaps;
struct PsxNetPad;
struct PsxNetplayConfig;
struct TovelLauncherCNetplayCallbacks;
struct TovelLauncherCNetplayLaunch;

inline void netplay_answer(char* to, size_t size, const char* text) {
    if (to && size > 0) *std::copy_n(text, std::min(size - 1, strlen(text)), to) = 0;
}

struct NetplayLayer {
    // --- The launcher's online pages (launcher/netplay_layer.h); null: it has none ---
    const TovelLauncherCNetplayCallbacks* pages = nullptr;
    const PsxLobbyMatchCaps* match_caps = nullptr; // settings of the lobby's host, or null without a lobby
    // Returns 1 if the match uses the BIOS SCPH-1001, which the launcher announces if the lobby's host uses it and every player
    // has it. Otherwise, the match uses the bundled BIOS.
    int (*uses_retail_bios)() = [] { return 0; };
    // Copies the settings that were agreed on in the lobby. The session number and the slot are already set.
    void (*take_match)(const TovelLauncherCNetplayLaunch*, PsxNetplayConfig*) = [](auto, auto) {};

    // --- Start and end ---
    // Starts a session, before the guest's first instruction. The layer has to give all machines the same memory cards
    // (for_layers/machine.h). Returns 0 on success, a positive error code, or -1 if there is no layer.
    int (*start)(const PsxNetplayConfig*) = [](const PsxNetplayConfig*) { return -1; };
    void (*shutdown)() = [] {};
    int (*is_running)() = [] { return 0; }; // true once connected, not just after start()

    // --- A frame ---
    void (*finish_frame)() = [] {};
    void (*pump)() = [] {};
    int (*needs_local_sample)() = [] { return 0; };
    void (*stage_local)(const PsxNetPad*) = [](const PsxNetPad*) {};
    int (*poll_admit)() = [] { return 1; };
    void (*wait_recv)(int ms) = [](int) {};
    void (*poll_snap)(CPUState*, u32 pc) = [](CPUState*, u32) {};
    u32 (*sim_tick)() = [] { return 0u; };
    // Number of frames that may run without waiting for their time, to catch up with the other players.
    int (*catchup_budget)() = [] { return 0; };
    void (*catchup_consume_frame)() = [] {};

    // --- Running frames again ---
    int (*is_resimulating)() = [] { return 0; };
    // Number of frames that still have to run again.
    int (*confirmed_remaining)() = [] { return 0; };
    int (*tip_holding)() = [] { return 0; };
    int (*fmv_media_active)() = [] { return 0; };

    // --- What only the local player sees ---
    // Called for each picture. `w` and `h` are its size in the guest's pixels. To show only a part of the picture, stores this
    // part's position and size, and returns 1.
    int (*local_view)(int w, int h, int* part_x, int* part_y, int* part_w, int* part_h) = [](int, int, int*, int*, int*, int*) {
        return 0;
    };
    // The next two are for a view that a plugin draws during the match (psx_mod_render_local_view).
    int (*sheds_local_view)() = [] { return 0; }; // returns 1 if there is no time to draw the view now
    void (*local_view_drawn)() = [] {};

    // --- States that everyone saves and loads together, in poll_snap ---
    // Called when the local player wants to save or load. savestate_menu_selected() in runtime/menu/slots_input.h returns the
    // slot. Returns 0 if the session doesn't support that.
    int (*request_save)() = [] { return 0; };
    int (*request_load)() = [] { return 0; };
    int (*in_load_barrier)() = [] { return 0; };
    int (*consume_load_apply_failed)() = [] { return 0; };

    // --- Who plays where ---
    int (*is_host)() = [] { return 0; };
    int (*is_spectator)() = [] { return 0; };
    int (*local_port)() = [] { return -1; };
    int (*input_player)() = [] { return 0; }; // number of the player whose devices are sent

    // --- What goes wrong ---
    int (*peer_disconnected)() = [] { return 0; };
    void (*touch_peer_liveness)() = [] {};
    // Milliseconds since the machines were found to have started differently.
    int (*boot_mismatch_ms)() = [] { return 0; };
    int (*input_desync)(u32* tick, u32* local, u32* remote) = [](u32*, u32*, u32*) { return 0; };

    // --- Diagnostics ---
    int (*rollback_mode)() = [] { return 0; };
    int (*resolved_through)() = [] { return 0; };
    int (*cd_bisect_active)() = [] { return 0; }; // true while the drive's commands are logged
    void (*link_diag)(char*, size_t) = [](char* text, size_t size) { netplay_answer(text, size, "off"); };
    void (*admit_wait_info)(char*, size_t, u32*, i32*) = [](char* stall, size_t size, u32* sim, i32* lead) {
        netplay_answer(stall, size, "off");
        if (sim) *sim = 0;
        if (lead) *lead = 0;
    };
    int (*diag_snapshot)(char*, size_t, i32*, i32*) = [](char* kind, size_t size, i32* most_players, i32* players) {
        netplay_answer(kind, size, "off");
        if (most_players) *most_players = 0;
        if (players) *players = 0;
        return 0;
    };
};
inline NetplayLayer g_netplay_layer;
