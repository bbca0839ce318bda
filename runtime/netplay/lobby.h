// The aspect ratio and mods of a lobby's host, for players who join.
#pragma once

#include "runtime/netplay/layer.h"

struct PsxLobbyModPackage {
    char id[96], version[32];
    char features[1024]; // IDs of the features that are on, with their options: "flame,aurora=stars~200+moon~full"
};
struct PsxLobbyMatchCaps {
    i32 valid;
    i32 aspect_width, aspect_height;
    char plan_fingerprint[65];
    i32 package_count;
    const PsxLobbyModPackage* packages;
};

// Returns the settings of the lobby's host. Never returns null.
extern "C" inline const PsxLobbyMatchCaps* psx_lobby_match_caps() {
    static constexpr PsxLobbyMatchCaps NONE = {};
    return g_netplay_layer.match_caps ? g_netplay_layer.match_caps : &NONE;
}
