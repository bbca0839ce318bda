// Rollback functions that only session layers call. Without a session, they do nothing.
#pragma once

#include "runtime/netplay/for_layers/answers.h"

extern "C" {
inline int psx_netplay_rb_is_resimulating() { return g_netplay_layer.is_resimulating(); }

// clang-format off

// --- Start and end, and the steps in each frame ---
NETPLAY_IDLE(psx_netplay_rb_bind)          NETPLAY_IDLE(psx_netplay_rb_start)
NETPLAY_IDLE(psx_netplay_rb_shutdown)      NETPLAY_IDLE(psx_netplay_rb_cold_reset)
NETPLAY_IDLE(psx_netplay_rb_pump)          NETPLAY_IDLE(psx_netplay_rb_poll)
NETPLAY_IDLE(psx_netplay_rb_finish_frame)  NETPLAY_IDLE(psx_netplay_rb_ownership_step)
NETPLAY_ZERO(psx_netplay_rb_active)        NETPLAY_ZERO(psx_netplay_rb_try_admit)
NETPLAY_ZERO(psx_netplay_rb_phase)         NETPLAY_ZERO(psx_netplay_rb_rtt_estimate_ms)

// --- Going back ---
NETPLAY_IDLE(psx_netplay_rb_request_snap)             NETPLAY_ZERO(psx_netplay_rb_snap_count)
NETPLAY_ZERO(psx_netplay_rb_begin_rewind)             NETPLAY_ZERO(psx_netplay_rb_rewind_suppressed)
NETPLAY_ZERO(psx_netplay_rb_load_pending)             NETPLAY_ZERO(psx_netplay_rb_baseline_fork_cap)
NETPLAY_ZERO(psx_netplay_rb_top_level_resume_active)
NETPLAY_ZERO(psx_netplay_rb_recover_null_pc)          NETPLAY_ZERO(psx_netplay_rb_sticky_bb_pc)

// --- Running again ---
NETPLAY_ZERO(psx_netplay_rb_confirmed_frontier)  NETPLAY_ZERO(psx_netplay_rb_abort_resim_core_mismatch)
NETPLAY_ZERO(psx_netplay_rb_episode_count)       NETPLAY_ZERO(psx_netplay_rb_episode_target)
NETPLAY_ZERO(psx_netplay_rb_take_replay_ticks)   NETPLAY_ZERO(psx_netplay_rb_replay_ticks_total)
NETPLAY_ZERO(psx_netplay_rb_take_promote_sweep)  NETPLAY_IDLE(psx_netplay_rb_poll_replay_stall)

// --- Waiting at the newest frame ---
NETPLAY_ZERO(psx_netplay_rb_tip_extend)               NETPLAY_ZERO(psx_netplay_rb_tip_runway)
NETPLAY_ZERO(psx_netplay_rb_tip_hold_invent_slack)    NETPLAY_ZERO(psx_netplay_rb_ignore_peer_frame_commit)
NETPLAY_ZERO(psx_netplay_rb_tip_hold_rereplay_from)   NETPLAY_ZERO(psx_netplay_rb_tip_hold_rereplay_pending)
NETPLAY_IDLE(psx_netplay_rb_tip_hold_block_quiet)     NETPLAY_ZERO(psx_netplay_rb_lockstep_no_invent)

// --- Movies, which don't run again ---
NETPLAY_ZERO(psx_netplay_rb_fmv_defer_rewind)        NETPLAY_ZERO(psx_netplay_rb_media_kf_probe_match)
NETPLAY_ZERO(psx_netplay_rb_fmv_settle_active)       NETPLAY_ZERO(psx_netplay_rb_fmv_unlock_grace_active)
NETPLAY_ZERO(psx_netplay_rb_fmv_episode_unsafe)      NETPLAY_ZERO(psx_netplay_rb_fmv_desync_hold)
NETPLAY_IDLE(psx_netplay_rb_clear_fmv_desync_hold)   NETPLAY_ZERO(psx_netplay_rb_post_fmv_heal_eligible)
NETPLAY_ZERO(psx_netplay_rb_media_kf_busy)           NETPLAY_IDLE(psx_netplay_rb_request_post_fmv_heal_kf)
NETPLAY_ZERO(psx_netplay_rb_media_kf_on_ready)

// --- Whether everyone booted the same machine ---
NETPLAY_ZERO(psx_netplay_rb_boot_dig0_gate)
NETPLAY_IDLE(psx_netplay_rb_boot_dig0_note_local)   NETPLAY_IDLE(psx_netplay_rb_boot_dig0_note_peer)
}
