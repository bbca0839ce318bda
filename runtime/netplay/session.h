// What the rest of the program asks of a running session, and tells it. These are the answers without one.
#pragma once

#include "runtime/include/cpu_state.h"
#include "runtime/netplay/inert.h"
#include "runtime/netplay/netplay.h"

inline constexpr char g_np_diag_arch[] = "off"; // which kind of session runs

extern "C" {
// --- Its life ---
inline int psx_netplay_is_running() { return 0; } // connected, beyond being started
inline void psx_netplay_shutdown() {}
inline void psx_netplay_cold_reset() {}
inline void psx_netplay_bind_cpu(CPUState*) {}
inline void psx_netplay_bind_guest_saves() {}

// --- Who plays where ---
inline int psx_netplay_is_host() { return 0; }
inline int psx_netplay_is_spectator() { return 0; }
inline int psx_netplay_host_spectates() { return 0; }
inline int psx_netplay_local_slot() { return -1; }
inline int psx_netplay_local_port() { return -1; }
inline int psx_netplay_input_player() { return 0; }
inline int psx_netplay_peer_seats() { return 0; }
inline int psx_netplay_seat_count() { return 0; }

// --- The link ---
inline const char* psx_netplay_transport_name() { return "none"; }
inline int psx_netplay_ice_failed() { return 0; }
inline int psx_netplay_ice_stash_from_lobby() { return 0; }
inline int psx_netplay_ice_stash_held() { return 0; }
inline void psx_netplay_ice_stash_discard() {}
inline int psx_netplay_peer_disconnected() { return 0; }
inline void psx_netplay_touch_peer_liveness() {}
inline int psx_netplay_running_liveness_timeout_ms() { return 1500; }
inline void psx_netplay_wait_recv(int) {} // milliseconds

// --- A frame: its input is staged, the session admits it, it runs ---
inline int psx_netplay_needs_local_sample() { return 0; }
inline void psx_netplay_stage_local(const PsxNetPad*) {}
inline void psx_netplay_pump() {}
inline int psx_netplay_poll_admit() { return 1; }
inline void psx_netplay_finish_frame() {}
inline u32 psx_netplay_sim_tick() { return 0; }
inline int psx_netplay_sim_pad() { return 0; }
inline int psx_netplay_input_delay() { return 2; }
inline int psx_netplay_remote_lead() { return 0; }
inline int psx_netplay_catchup_budget() { return 0; }
inline void psx_netplay_catchup_consume_frame() {}
inline int psx_netplay_live_pad_buttons(u16* buttons) {
    if (buttons) *buttons = PAD_NO_BUTTONS;
    return 0;
}

// --- The local player's part of the picture ---
inline int psx_netplay_local_view() { return 0; }
inline int psx_netplay_local_view_shed() { return 0; }
inline void psx_netplay_present_local_view() {}
inline void psx_netplay_local_view_clear() {}

// --- States that everyone saves and loads together ---
inline int psx_netplay_request_save() { return 0; }
inline int psx_netplay_request_load() { return 0; }
inline int psx_netplay_in_load_barrier() { return 0; }
inline int psx_netplay_consume_load_apply_failed() { return 0; }
inline void psx_netplay_poll_snap(CPUState*, int) {}
inline void psx_netplay_on_rb_snap_loaded() {}
inline void psx_netplay_hc_fork_recovery_restart() {}
inline void psx_netplay_hc_fork_recovery_clear() {}

// --- Whether all machines still agree ---
// Where they parted: the tick, and the digests of both inputs.
inline int psx_netplay_input_desync(u32*, u32*, u32*) { return 0; }
inline int psx_netplay_content_note() { return 0; }
inline int psx_netplay_rollback_mode() { return 0; }
inline int psx_netplay_resolved_through() { return 0; }
inline int psx_netplay_hash_confirm_through() { return 0; }

// --- Diagnostics ---
inline void psx_netplay_diag_tick() {}
inline void psx_netplay_pad_trace_dev(int) {} // player
inline void psx_netplay_cd_bisect_arm() {}
inline int psx_netplay_cd_bisect_active() { return 0; }
inline void psx_netplay_link_diag(char* text, size_t size) { netplay_answer(text, size, "off"); }
inline void psx_netplay_admit_wait_info(char* stall, size_t size, u32* sim, i32* lead) {
    netplay_answer(stall, size, "off");
    if (sim) *sim = 0;
    if (lead) *lead = 0;
}
inline int psx_netplay_diag_snapshot(char* kind, size_t size, i32* most_players, i32* players) {
    netplay_answer(kind, size, g_np_diag_arch);
    if (most_players) *most_players = 0;
    if (players) *players = 0;
    return 0;
}
}
