// The state that the online pages keep between frames. Everything else comes from the session layer (netplay_layer.h).
#pragma once

#include "common/types.h"

#include <string>
#include <vector>

enum { NETPLAY_LAN = 1, NETPLAY_ONLINE = 2 }; // values of settings.netplay_mode

struct LauncherNetplayPages {
    bool active = false; // set from opening one of these pages until returning to the dashboard
    bool list_requested = false;
    std::string status; // what is being done, or the last error
    bool settings_file_read = false;

    // Each flag is set while its dialog is open.
    struct Dialogs {
        bool name, report, moderation, join, join_direct, server, host, automatch;
        bool rom_needed, files, room_settings, room_mods; // dialogs of the room
    } open = {};

    struct Naming {
        bool opened_once = false; // set once the dialog has opened automatically
        char edit[64] = "";
        std::string error;
    } naming;

    struct Server {
        char url[256] = "", edit[256] = "";
        std::string blocks; // list of blocked accounts that was last sent to the server
        bool has_blocks = false;
    } server;

    struct Joining {
        int selected = -1; // index of the selected lobby in the list, or -1
        char password[64] = "", address[64] = "", port[16] = "7777";
    } joining;

    struct Address {
        std::string address, label;
    };
    struct Hosting {
        char name[96] = "", password[64] = "", port[16] = "7777";
        std::vector<Address> addresses;
        std::string address, preferred_address;
        std::string name_error, error; // `error` says why the lobby couldn't be created
        int max_players = 2;
    } hosting;

    struct Room {
        bool is_lan = false;
        std::string address, public_address;
        int max_players = 0; // 0 until the number is known
        bool settings_read = false, rom_needed_later = false;
        std::string files_seen;
        int input_delay = 4, prediction = 8;
        bool manual_delay = false, manual_prediction = false, rollback = true;
        double swaps_declined_until = 0;
        struct {
            std::string mods, why; // `why` is the reason; "" if no launch was refused
        } refused_launch;          // the last launch that was refused because of its mods
    } room;

    struct Chat {
        char input[256] = "";
        u32 last_seen = 0;
        bool refocus = false;
    } server_chat, room_chat;

    // The report of a chat message.
    struct Report {
        char message[40] = "", note[512] = "";
        std::string name, error;
        int reason = 0;
    } report;

    // --- When waiting for a sign-in began, or 0 while not waiting ---
    double quiet_signin_since = 0, signin_waiting_since = 0;
};
