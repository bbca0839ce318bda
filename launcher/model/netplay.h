// What the online pages keep between frames. Everything else they ask the session layer for (netplay_layer.h).
#pragma once

#include "common/types.h"

#include <string>
#include <vector>

enum { NETPLAY_LAN = 1, NETPLAY_ONLINE = 2 }; // settings.netplay_mode

struct LauncherNetplayPages {
    bool active = false; // one of their views was entered
    bool list_requested = false;
    std::string status; // what goes on, or failed last
    bool settings_file_read = false;

    struct Dialogs { // that wait to be answered
        bool name, report, moderation, join, join_direct, server, host, automatch;
        bool rom_needed, files, room_settings, room_mods; // in the room
    } open = {};

    struct Naming {
        bool opened_once = false; // the player was asked by itself
        char edit[64] = "";
        std::string error;
    } naming;

    struct Server {
        char url[256] = "", edit[256] = "";
        std::string blocks; // as it has them
        bool has_blocks = false;
    } server;

    struct Joining {
        int selected = -1; // in the list of lobbies
        char password[64] = "", address[64] = "", port[16] = "7777";
    } joining;

    struct Address {
        std::string address, label;
    };
    struct Hosting {
        char name[96] = "", password[64] = "", port[16] = "7777";
        std::vector<Address> addresses;
        std::string address, preferred_address;
        std::string name_error, error; // the latter: why there is no lobby
        int max_players = 2;
    } hosting;

    struct Room {
        bool is_lan = false;
        std::string address, public_address;
        int max_players = 0; // 0: the layer says
        bool settings_read = false, rom_needed_later = false;
        std::string files_seen;
        int input_delay = 4, prediction = 8;
        bool manual_delay = false, manual_prediction = false, rollback = true;
        double swaps_declined_until = 0;
        struct {
            std::string mods, why; // "": none was refused
        } refused_launch;          // for mods that can't be applied here
    } room;

    struct Chat {
        char input[256] = "";
        u32 last_seen = 0;
        bool refocus = false;
    } server_chat, room_chat;

    struct Report { // of a message
        char message[40] = "", note[512] = "";
        std::string name, error;
        int reason = 0;
    } report;

    // --- Since when a sign-in is awaited; 0: it isn't ---
    double quiet_signin_since = 0, signin_waiting_since = 0;
};
