// Functions about a session that only session layers call.
#pragma once

#include "runtime/netplay/for_layers/answers.h"
#include "runtime/netplay/netplay.h"

extern "C" {
// --- Setup ---
inline void psx_netplay_cold_reset() {}
inline void psx_netplay_bind_cpu(CPUState*) {}
inline void psx_netplay_bind_guest_saves() {}

// --- Who plays where ---
inline int psx_netplay_host_spectates() { return 0; }
inline int psx_netplay_local_slot() { return -1; }
inline int psx_netplay_peer_seats() { return 0; }
inline int psx_netplay_seat_count() { return 0; }

// --- The link ---
inline const char* psx_netplay_transport_name() { return "none"; }
inline int psx_netplay_ice_failed() { return 0; }
inline int psx_netplay_ice_stash_from_lobby() { return 0; }
inline int psx_netplay_ice_stash_held() { return 0; }
inline void psx_netplay_ice_stash_discard() {}
inline int psx_netplay_running_liveness_timeout_ms() { return 1500; }

// --- A frame: its input is staged, the session admits it, it runs ---
inline int psx_netplay_sim_pad() { return 0; }
inline int psx_netplay_input_delay() { return 2; }
inline int psx_netplay_remote_lead() { return 0; }
inline int psx_netplay_live_pad_buttons(u16* buttons) {
    if (buttons) *buttons = PAD_NO_BUTTONS;
    return 0;
}

// --- What only the local player sees ---
inline void psx_netplay_present_local_view() {}

// --- States that everyone saves and loads together ---
inline void psx_netplay_on_rb_snap_loaded() {}
inline void psx_netplay_hc_fork_recovery_restart() {}
inline void psx_netplay_hc_fork_recovery_clear() {}

// --- Whether all machines still agree ---
inline int psx_netplay_content_note() { return 0; }
inline int psx_netplay_hash_confirm_through() { return 0; }

// --- Diagnostics ---
inline void psx_netplay_diag_tick() {}
inline void psx_netplay_pad_trace_dev(int) {} // the argument is the player
inline void psx_netplay_cd_bisect_arm() {}
}
