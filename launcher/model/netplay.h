// What the online pages keep between frames. Everything else they ask the session layer for (netplay_layer.h).
#pragma once

#include "common/types.h"

#include <string>
#include <vector>

enum { NETPLAY_LAN = 1, NETPLAY_ONLINE = 2 }; // settings.netplay_mode

struct LauncherNetplayPages {
    bool active = false; // one of their views was entered
    bool list_requested = false;
    bool in_lan_room = false;
    std::string status; // what goes on, or failed last

    // --- The player's name ---
    bool name_open = false, name_opened_once = false;
    char name_edit[64] = "";
    std::string name_error;

    // --- Lobbies ---
    int selected_lobby = -1;
    bool join_open = false, join_direct_open = false, server_open = false, automatch_open = false;
    char join_password[64] = "", join_address[64] = "", join_port[16] = "7777";
    char server_url[256] = "", server_edit[256] = "";
    std::string pushed_blocks; // as the server has them
    bool blocks_pushed = false;

    // --- Hosting ---
    struct Address {
        std::string address, label;
    };
    bool host_open = false;
    char host_name[96] = "", host_password[64] = "", host_port[16] = "7777";
    std::vector<Address> addresses;
    std::string host_address, preferred_address;
    std::string host_error;        // about the lobby's name
    std::string host_create_error; // why there is no lobby
    int max_players = 2;
    bool settings_file_read = false;

    // --- The room ---
    std::string room_address, public_address;
    int room_max_players = 0; // 0: the layer says
    bool room_settings_open = false, room_mods_open = false, room_settings_read = false;
    bool rom_needed_open = false, rom_needed_later = false;
    bool files_open = false;
    std::string files_seen;
    int input_delay = 4, prediction = 8;
    bool manual_delay = false, manual_prediction = false, rollback = true;
    bool swap_open = false;
    double swaps_declined_until = 0;
    struct {
        std::string mods, why; // "": none was refused
    } refused_launch;          // for mods that can't be applied here

    // --- Chat ---
    struct Chat {
        char input[256] = "";
        u32 last_seen = 0;
        bool refocus = false;
    } server_chat, room_chat;

    // --- Reporting a message; the list of who is ignored ---
    bool report_open = false, moderation_open = false;
    char report_message[40] = "", report_note[512] = "";
    std::string report_name, report_error;
    int report_reason = 0;

    // --- Since when a sign-in is awaited; 0: it isn't ---
    double quiet_signin_since = 0, signin_waiting_since = 0;
};
