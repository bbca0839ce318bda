// The part of network play that works without a session layer: the configuration of a session, and the functions through
// which the rest of the program adapts to one. Sessions can only start once a layer is attached (layer.h).
//
// See also: session.h, rollback.h and lobby.h for the functions that a layer answers; runtime/frame/admission.h for the host's
// frame in a session; digest.h for comparing the states of machines; start_trace.h for following the Start button.
#pragma once

#include "runtime/devices/sio/pads.h"
#include "runtime/netplay/layer.h"

enum : i32 { NETPLAY_DELAY, NETPLAY_ROLLBACK };
enum : i32 { NETPLAY_ANY_TRANSPORT, NETPLAY_ICE, NETPLAY_LAN };

// The configuration of a session. Session layers depend on its layout. The initial values are the defaults.
struct PsxNetplayConfig {
    i32 enabled = 0;
    i32 slot = 0;         // slot of the local player, from 0
    i32 match_flag_a = 0; // the match_ fields hold what the lobby sent
    i32 match_value_b = 0;
    i32 host_spectates = 0;
    i32 seat_map_valid = 0;
    i32 seat_map[9] = {}; // seat for each position in the lobby, or -1 for none
    i32 slots = 2;
    i32 seats = 0;         // number of seats; 0 and 1 mean as many as `slots`
    u32 seat_mask = 0;     // one bit for each seat that is taken
    i32 input_player = -1; // player whose devices are sent, or -1 to choose one
    i32 delay = 2;         // frames between input and its effect
    i32 prediction = 4;    // frames that may run ahead of the others' input
    i32 match_flag_c = 0;
    i32 via_lobby = 0;
    i32 ice_hub = 0;
    i32 force_turn = 0; // always connects through a relay
    i32 transport = NETPLAY_ANY_TRANSPORT;
    i32 mode = NETPLAY_DELAY;
    i32 guest_memcard = 0;          // players who join use their own memory card
    char plan_fingerprint[65] = ""; // 64 hex digits that stand for the mods that everyone must have
    char padding[3] = {};
    u32 session_id = 1;
    char bind[64] = "0.0.0.0:7777";
    char peer[64] = "";
};

inline int g_netplay_active;

extern "C" {
inline int psx_netplay_active() { return g_netplay_active; }
// Returns nonzero while the guest repeats frames that have already been shown.
inline int psx_netplay_is_resimulating() { return g_netplay_active && g_netplay_layer.is_resimulating(); }
inline int psx_netplay_local_view_shed() { return g_netplay_layer.sheds_local_view(); }
inline void psx_netplay_local_view_clear() { g_netplay_layer.local_view_drawn(); }

void psx_netplay_config_defaults(PsxNetplayConfig* config);
// Overrides the configuration with environment variables: PSX_NETPLAY, PSX_NET_SLOT and so on.
void psx_netplay_apply_env(PsxNetplayConfig* config);

// Starts a session. Returns 0 on success, or an error code for netplay_start_failure().
int psx_netplay_start(const PsxNetplayConfig* config);
void psx_netplay_shutdown(); // does nothing without a session

// Normalizes a pad, so that one at rest has the same bytes on every machine.
void psx_netplay_normalize_pad(PsxNetPad* pad);
void psx_netplay_release_pads(); // normalizes both pads in the serial port
}

// Logs why no session was started, and returns the reason as a text for the player.
const char* netplay_start_failure(int code, const PsxNetplayConfig& config);
// Ends the session and the run. The launcher opens again if the session was started there. `reason` is one of the words listed
// in session.cpp.
void netplay_soft_exit(const char* reason);
// Returns why netplay_soft_exit() ended the session, as a text for the player. Returns "" if no session has ended this way.
const char* netplay_end_text();
