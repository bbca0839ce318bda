// What the rest of the program asks of a running session, and tells it. Where the layer has no say yet (layer.h), the
// answers are those without a session.
#pragma once

#include "runtime/netplay/layer.h"
#include "runtime/netplay/netplay.h"

extern "C" {
// --- Its life ---
inline int psx_netplay_is_running() { return g_netplay_layer.is_running(); } // connected, beyond being started
inline void psx_netplay_cold_reset() {}
inline void psx_netplay_bind_cpu(CPUState*) {}
inline void psx_netplay_bind_guest_saves() {}

// --- Who plays where ---
inline int psx_netplay_is_host() { return g_netplay_layer.is_host(); }
inline int psx_netplay_is_spectator() { return g_netplay_layer.is_spectator(); }
inline int psx_netplay_host_spectates() { return 0; }
inline int psx_netplay_local_slot() { return -1; }
inline int psx_netplay_local_port() { return g_netplay_layer.local_port(); }
inline int psx_netplay_input_player() { return g_netplay_layer.input_player(); }
inline int psx_netplay_peer_seats() { return 0; }
inline int psx_netplay_seat_count() { return 0; }

// --- The link ---
inline const char* psx_netplay_transport_name() { return "none"; }
inline int psx_netplay_ice_failed() { return 0; }
inline int psx_netplay_ice_stash_from_lobby() { return 0; }
inline int psx_netplay_ice_stash_held() { return 0; }
inline void psx_netplay_ice_stash_discard() {}
inline int psx_netplay_peer_disconnected() { return g_netplay_layer.peer_disconnected(); }
inline void psx_netplay_touch_peer_liveness() { g_netplay_layer.touch_peer_liveness(); }
inline int psx_netplay_running_liveness_timeout_ms() { return 1500; }
inline void psx_netplay_wait_recv(int ms) { g_netplay_layer.wait_recv(ms); }

// --- A frame: its input is staged, the session admits it, it runs ---
inline int psx_netplay_needs_local_sample() { return g_netplay_layer.needs_local_sample(); }
inline void psx_netplay_stage_local(const PsxNetPad* pad) { g_netplay_layer.stage_local(pad); }
inline void psx_netplay_pump() { g_netplay_layer.pump(); }
inline int psx_netplay_poll_admit() { return g_netplay_layer.poll_admit(); }
inline void psx_netplay_finish_frame() { g_netplay_layer.finish_frame(); }
inline u32 psx_netplay_sim_tick() { return g_netplay_layer.sim_tick(); }
inline int psx_netplay_sim_pad() { return 0; }
inline int psx_netplay_input_delay() { return 2; }
inline int psx_netplay_remote_lead() { return 0; }
inline int psx_netplay_catchup_budget() { return g_netplay_layer.catchup_budget(); }
inline void psx_netplay_catchup_consume_frame() { g_netplay_layer.catchup_consume_frame(); }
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
inline int psx_netplay_request_save() { return g_netplay_layer.request_save(); }
inline int psx_netplay_request_load() { return g_netplay_layer.request_load(); }
inline int psx_netplay_in_load_barrier() { return g_netplay_layer.in_load_barrier(); }
inline int psx_netplay_consume_load_apply_failed() { return g_netplay_layer.consume_load_apply_failed(); }
inline void psx_netplay_poll_snap(CPUState* cpu, u32 pc) { g_netplay_layer.poll_snap(cpu, pc); }
inline void psx_netplay_on_rb_snap_loaded() {}
inline void psx_netplay_hc_fork_recovery_restart() {}
inline void psx_netplay_hc_fork_recovery_clear() {}

// --- Whether all machines still agree ---
// Where they parted: the tick, and the digests of both inputs.
inline int psx_netplay_input_desync(u32* tick, u32* local, u32* remote) {
    return g_netplay_layer.input_desync(tick, local, remote);
}
inline int psx_netplay_content_note() { return 0; }
inline int psx_netplay_rollback_mode() { return g_netplay_layer.rollback_mode(); }
inline int psx_netplay_resolved_through() { return g_netplay_layer.resolved_through(); }
inline int psx_netplay_hash_confirm_through() { return 0; }

// --- Diagnostics ---
inline void psx_netplay_diag_tick() {}
inline void psx_netplay_pad_trace_dev(int) {} // player
inline void psx_netplay_cd_bisect_arm() {}
inline int psx_netplay_cd_bisect_active() { return g_netplay_layer.cd_bisect_active(); }
inline void psx_netplay_link_diag(char* text, size_t size) { g_netplay_layer.link_diag(text, size); }
inline void psx_netplay_admit_wait_info(char* stall, size_t size, u32* sim, i32* lead) {
    g_netplay_layer.admit_wait_info(stall, size, sim, lead);
}
inline int psx_netplay_diag_snapshot(char* kind, size_t size, i32* most_players, i32* players) {
    return g_netplay_layer.diag_snapshot(kind, size, most_players, players);
}
}
