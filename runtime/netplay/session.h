// The functions through which the rest of the program communicates with a running session.
#pragma once

#include "runtime/netplay/layer.h"
#include "runtime/netplay/netplay.h"

extern "C" {
// --- State ---
inline int psx_netplay_is_running() { return g_netplay_layer.is_running(); } // nonzero once connected, not just after the start

// --- Who plays where ---
inline int psx_netplay_is_host() { return g_netplay_layer.is_host(); }
inline int psx_netplay_is_spectator() { return g_netplay_layer.is_spectator(); }
inline int psx_netplay_local_port() { return g_netplay_layer.local_port(); }
inline int psx_netplay_input_player() { return g_netplay_layer.input_player(); }

// --- What only the local player sees ---
// Returns nonzero if only a part of a picture of this size is shown, and stores the part's position and size.
inline int psx_netplay_local_view(int w, int h, int* part_x, int* part_y, int* part_w, int* part_h) {
    return g_netplay_layer.local_view(w, h, part_x, part_y, part_w, part_h);
}

// --- The link ---
inline int psx_netplay_peer_disconnected() { return g_netplay_layer.peer_disconnected(); }
inline void psx_netplay_touch_peer_liveness() { g_netplay_layer.touch_peer_liveness(); }
inline void psx_netplay_wait_recv(int ms) { g_netplay_layer.wait_recv(ms); }

// --- A frame: its input is staged, the session admits it, it runs ---
inline int psx_netplay_needs_local_sample() { return g_netplay_layer.needs_local_sample(); }
inline void psx_netplay_stage_local(const PsxNetPad* pad) { g_netplay_layer.stage_local(pad); }
inline void psx_netplay_pump() { g_netplay_layer.pump(); }
inline int psx_netplay_poll_admit() { return g_netplay_layer.poll_admit(); }
inline void psx_netplay_finish_frame() { g_netplay_layer.finish_frame(); }
inline u32 psx_netplay_sim_tick() { return g_netplay_layer.sim_tick(); }
inline int psx_netplay_catchup_budget() { return g_netplay_layer.catchup_budget(); }
inline void psx_netplay_catchup_consume_frame() { g_netplay_layer.catchup_consume_frame(); }

// --- States that everyone saves and loads together ---
inline int psx_netplay_request_save() { return g_netplay_layer.request_save(); }
inline int psx_netplay_request_load() { return g_netplay_layer.request_load(); }
inline int psx_netplay_in_load_barrier() { return g_netplay_layer.in_load_barrier(); }
inline int psx_netplay_consume_load_apply_failed() { return g_netplay_layer.consume_load_apply_failed(); }
inline void psx_netplay_poll_snap(CPUState* cpu, u32 pc) { g_netplay_layer.poll_snap(cpu, pc); }

// --- Whether all machines still agree ---
// Returns nonzero if the machines have used different inputs. Stores the first tick with a difference, and the digests of the
// local and the remote input.
inline int psx_netplay_input_desync(u32* tick, u32* local, u32* remote) {
    return g_netplay_layer.input_desync(tick, local, remote);
}
inline int psx_netplay_rollback_mode() { return g_netplay_layer.rollback_mode(); }
inline int psx_netplay_resolved_through() { return g_netplay_layer.resolved_through(); }

// --- Diagnostics ---
inline int psx_netplay_cd_bisect_active() { return g_netplay_layer.cd_bisect_active(); }
inline void psx_netplay_link_diag(char* text, size_t size) { g_netplay_layer.link_diag(text, size); }
inline void psx_netplay_admit_wait_info(char* stall, size_t size, u32* sim, i32* lead) {
    g_netplay_layer.admit_wait_info(stall, size, sim, lead);
}
inline int psx_netplay_diag_snapshot(char* kind, size_t size, i32* most_players, i32* players) {
    return g_netplay_layer.diag_snapshot(kind, size, most_players, players);
}
}
