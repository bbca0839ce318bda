// Playing over the net: what a session is asked for. There is no session layer yet, so none ever starts.
#pragma once

#include "common/types.h"

struct PsxNetplayConfig {
    bool enabled = false;
    i32 slot = 0;          // the local player's, from 0
    i32 input_player = -1; // whose devices are sent; -1: choose
    i32 delay = 2;         // frames from input to effect
    u32 session_id = 1;
    char bind[64] = "0.0.0.0:7777";
    char peer[64] = "";
};

void psx_netplay_apply_env(PsxNetplayConfig* config); // PSX_NETPLAY, PSX_NET_SLOT and the like

int psx_netplay_start(const PsxNetplayConfig& config); // 0, or a failure
