// Network play, as far as it works without a session layer: a session's configuration, and the two functions by which the rest
// of the program adapts to a session. No session starts until a layer is attached (layer.h).
//
// See also: session.h, rollback.h, scheduler.h and lobby.h, the calls that such a layer answers; admission.h, the host's frame
// in a session; digest.h, by which machines compare their states; start_trace.h, which follows the Start button.
#pragma once

#include "runtime/devices/sio/pads.h"
#include "runtime/netplay/layer.h"

enum : i32 { NETPLAY_DELAY, NETPLAY_ROLLBACK };
enum : i32 { NETPLAY_ANY_TRANSPORT, NETPLAY_ICE, NETPLAY_LAN };

// The layout is an interface. The initial values are the defaults.
struct PsxNetplayConfig {
    i32 enabled = 0;
    i32 slot = 0;         // the local player's, from 0
    i32 match_flag_a = 0; // the three match_ fields: as the lobby gave them
    i32 match_value_b = 0;
    i32 host_spectates = 0;
    i32 seat_map_valid = 0;
    i32 seat_map[9] = {}; // seat for each position in the lobby, -1: none
    i32 slots = 2;
    i32 seats = 0;         // 0 or 1: as many as slots
    u32 seat_mask = 0;     // which are taken
    i32 input_player = -1; // whose devices are sent; -1: choose
    i32 delay = 2;         // frames from input to effect
    i32 prediction = 4;    // frames to run ahead of the others' input
    i32 match_flag_c = 0;
    i32 via_lobby = 0;
    i32 ice_hub = 0;
    i32 force_turn = 0; // always through a relay
    i32 transport = NETPLAY_ANY_TRANSPORT;
    i32 mode = NETPLAY_DELAY;
    i32 guest_memcard = 0;          // players who join bring their own card
    char plan_fingerprint[65] = ""; // of what everyone must have installed: 64 hex digits
    char padding[3] = {};
    u32 session_id = 1;
    char bind[64] = "0.0.0.0:7777";
    char peer[64] = "";
};

inline int g_netplay_active;

extern "C" {
inline int psx_netplay_active() { return g_netplay_active; }
// True while the guest runs frames again that were shown before.
inline int psx_netplay_is_resimulating() { return g_netplay_active && g_netplay_layer.is_resimulating(); }

void psx_netplay_config_defaults(PsxNetplayConfig* config);
void psx_netplay_apply_env(PsxNetplayConfig* config); // PSX_NETPLAY, PSX_NET_SLOT and the like

int psx_netplay_start(const PsxNetplayConfig* config); // 0, or a failure
void psx_netplay_shutdown();                           // without a session it does nothing

// Normalizes a pad, so that one at rest has the same bytes on every machine.
void psx_netplay_normalize_pad(PsxNetPad* pad);
void psx_netplay_release_pads(); // normalizes both pads in the serial port
}

// Logs why no session was started, and returns the reason as a text for the player.
const char* netplay_start_failure(int code, const PsxNetplayConfig& config);
// Ends the session and the run. The launcher opens again if the session was started there. `reason` is one of the words listed
// in session.cpp.
void netplay_soft_exit(const char* reason);
const char* netplay_end_text(); // that reason, for the player; "" if no session has ended this way
