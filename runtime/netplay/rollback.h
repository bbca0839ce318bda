// Runs frames again when the others' input turned out different from the guess. Without a session there is nothing to
// guess, to load or to run again.
#pragma once

#include "runtime/include/cpu_state.h"
#include "runtime/netplay/layer.h"

extern "C" {
inline void psx_netplay_rb_flush_resume() {}
inline int psx_netplay_rb_is_resimulating() { return g_netplay_layer.is_resimulating(); }
inline int psx_netplay_rb_confirmed_remaining() { return g_netplay_layer.confirmed_remaining(); }
inline int psx_netplay_rb_tip_holding() { return g_netplay_layer.tip_holding(); }
inline int psx_netplay_rb_fmv_media_active() { return g_netplay_layer.fmv_media_active(); }
inline int psx_netplay_rb_boot_dig0_mismatch_since_ms() { return g_netplay_layer.boot_mismatch_ms(); }

// The processor as machines compare it when they show a frame: each may stand at another address then.
inline void psx_netplay_rb_cpu_for_present_digest(CPUState* to, const CPUState* from) {
    if (!to || !from) return;
    *to = *from;
    to->pc = 0;
}
}
