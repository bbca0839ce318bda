// Rollback runs frames again if another player's input turns out to differ from what was predicted. Without a session, this
// never happens.
#pragma once

#include "runtime/include/cpu_state.h"
#include "runtime/netplay/layer.h"

extern "C" {
inline void psx_netplay_rb_flush_resume() {}
inline int psx_netplay_rb_confirmed_remaining() { return g_netplay_layer.confirmed_remaining(); }
inline int psx_netplay_rb_tip_holding() { return g_netplay_layer.tip_holding(); }
inline int psx_netplay_rb_fmv_media_active() { return g_netplay_layer.fmv_media_active(); }
inline int psx_netplay_rb_boot_dig0_mismatch_since_ms() { return g_netplay_layer.boot_mismatch_ms(); }

// Copies the processor's state for the comparison that machines make when they show a frame. Clears the program counter, which
// may differ at that time.
inline void psx_netplay_rb_cpu_for_present_digest(CPUState* to, const CPUState* from) {
    if (!to || !from) return;
    *to = *from;
    to->pc = 0;
}
}
