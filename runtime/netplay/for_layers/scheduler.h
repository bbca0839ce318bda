// Decides which frame may run next, and how long to wait for the other players' input. Without a session, every frame may run
// at once.
#pragma once

#include "runtime/netplay/for_layers/answers.h"

extern "C" {
// clang-format off
NETPLAY_IDLE(np_sched_bind)
NETPLAY_IDLE(np_sched_reset_session)
NETPLAY_IDLE(np_sched_sync_delay_from_session)
NETPLAY_IDLE(np_sched_note_remote_hit)
NETPLAY_IDLE(np_sched_note_mispredict)
NETPLAY_IDLE(np_sched_note_episode_boundary)
NETPLAY_IDLE(psx_netplay_timesync_on_episode_boundary)
NETPLAY_IDLE(np_sched_arm_absurd_invent_catchup)
NETPLAY_ZERO(np_sched_pre_admit)
NETPLAY_IDLE(np_sched_post_admit)
NETPLAY_IDLE(np_sched_set_admit_stall)
NETPLAY_IDLE(np_sched_clear_admit_stall)
NETPLAY_NO_TEXT(np_sched_admit_stall_tag)

inline int np_sched_real_delay_enabled() { return 1; }
// Returns the number under which a frame is sent to the other players.
inline u32 np_sched_wire_for_sim(u32 sim) { return sim; }
// Called when the other players' input for a frame is late. Returns 1 to wait for it, and stores the reason in *reason.
inline int np_sched_on_remote_miss(u32, const char** reason) {
    if (reason) *reason = "stub";
    return 1;
}
}
