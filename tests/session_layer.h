// A fake session layer without a network. It has a lobby server with two lobbies and some people, whose answers the test
// controls.
#pragma once

#include "launcher/netplay_layer.h"
#include "launcher/text.h"

#include <algorithm>
#include <string>
#include <vector>

struct SessionLayer {
    TovelLauncherCNetplayCallbacks table = {};
    std::vector<std::string> calls; // what the launcher asked for
    std::vector<TovelLauncherCNetplayLobby> lobbies;
    std::vector<TovelLauncherCNetplaySeat> members;
    std::vector<TovelLauncherCNetplayChatLine> room_chat, server_chat;
    std::string error;
    bool connected = false, in_room = false, host = false, launches = false;
    int match_state = 0, auth_state = 0;

    bool was_called(const std::string& call) const { return std::find(calls.begin(), calls.end(), call) != calls.end(); }

    static TovelLauncherCNetplayLobby lobby(const char* id, const char* name, int players, int most, bool locked, int latency,
                                            const char* country) {
        TovelLauncherCNetplayLobby l = {};
        copy_text(l.id, id), copy_text(l.name, name), copy_text(l.country, country);
        l.players = players, l.max_players = most, l.locked = locked, l.latency_ms = latency;
        l.spectators_allowed = l.max_spectators = locked ? 0 : 4;
        return l;
    }
    static TovelLauncherCNetplaySeat seat(int number, const char* name, const char* account, bool is_host, bool local) {
        TovelLauncherCNetplaySeat s = {};
        copy_text(s.name, name), copy_text(s.account, account), copy_text(s.country, number ? "SE" : "DE");
        s.seat = number, s.is_host = is_host, s.is_local = local, s.ready = 1;
        s.latency_ms = local ? -1 : 100;
        return s;
    }
    static TovelLauncherCNetplayChatLine line(const char* sender, const char* account, const char* text, u32 sequence,
                                              bool local = false) {
        TovelLauncherCNetplayChatLine l = {};
        copy_text(l.sender, sender), copy_text(l.account, account), copy_text(l.text, text);
        copy_text(l.message, ("message-" + std::to_string(sequence)).c_str());
        l.is_local = local, l.sequence = sequence;
        return l;
    }

    void enter_room(bool as_host) {
        in_room = true;
        host = as_host;
        members = {seat(0, as_host ? "Ada" : "Björn 🔥", as_host ? "" : "b1", true, as_host),
                   seat(1, as_host ? "Björn 🔥" : "Ada", as_host ? "b1" : "", false, !as_host)};
    }

    SessionLayer() {
        lobbies = {lobby("one", "Evening race 😀", 1, 2, false, 42, "DE"), lobby("two", "Friends only", 2, 4, true, -1, "SE")};
        server_chat = {line("Björn 🔥", "b1", "Anyone for a race?", 1), line("Mallory", "m1", "Buy cheap coins!", 2)};
        room_chat = {line("Björn 🔥", "b1", "Ready when you are 👍🏽", 1)};
        table.user_data = this;
        fill_connection();
        fill_lobbies();
        fill_room();
        fill_chat();
    }

private:
    static SessionLayer& of(void* user) { return *static_cast<SessionLayer*>(user); }
    template <typename Row> static int get(const std::vector<Row>& rows, int index, Row* out) {
        if (index < 0 || size_t(index) >= rows.size()) return 0;
        *out = rows[size_t(index)];
        return 1;
    }

    void fill_connection() {
        table.lobby_url_get = [](void*) { return "wss://lobby.example.org"; };
        table.connect = [](void* u) { of(u).connected = true; };
        table.is_connected = [](void* u) { return int(of(u).connected); };
        table.set_player_name = [](void* u, const char* name) { of(u).calls.push_back(std::string("name ") + name); };
        table.last_error = [](void* u) { return of(u).error.c_str(); };
        table.clear_last_error = [](void* u) { of(u).error.clear(); };
        table.name_rejected = [](void*, const char* name) { return int(!strcmp(name, "root")); };
        table.push_blocks = [](void* u, const char* list) {
            of(u).calls.push_back(std::string("blocks ") + list);
            return 0;
        };
    }
    void fill_lobbies() {
        table.lobby_count = [](void* u) { return int(of(u).lobbies.size()); };
        table.lobby_get = [](void* u, int i, TovelLauncherCNetplayLobby* out) { return get(of(u).lobbies, i, out); };
        table.local_address_get = [](void*, int i, char address[64], char label[64]) {
            copy_text(address, 64, i ? "10.0.0.7" : "192.168.1.20");
            copy_text(label, 64, i ? "VPN" : "Ethernet");
            return int(i < 2);
        };
        table.join = [](void* u, const TovelLauncherCNetplayLobby* lobby, const char* password, const char*) {
            if (lobby->locked && strcmp(password, "secret")) return -2;
            of(u).calls.push_back(std::string("join ") + lobby->id);
            of(u).enter_room(false);
            return 0;
        };
        table.host_create = [](void* u, const char* name, const char*, const char*, const TovelLauncherCSettings*, int lan,
                               int players) {
            of(u).calls.push_back(std::string("host ") + name + (lan ? " lan " : " online ") + std::to_string(players));
            of(u).enter_room(true);
            return 0;
        };
        table.online_count = [](void*) { return 3; };
        table.online_get = [](void*, int i, TovelLauncherCNetplayOnlinePlayer* out) {
            static constexpr const char *names[] = {"Ada", "Björn 🔥", "Mallory"}, *accounts[] = {"", "b1", "m1"};
            copy_text(out->name, names[i]), copy_text(out->account, accounts[i]), copy_text(out->country, i ? "SE" : "DE");
            out->is_local = i == 0, out->in_lobby = out->hosting = i == 1;
            return 1;
        };
        table.automatch_offered = [](void*) { return 1; };
        table.match_state = [](void* u) { return of(u).match_state; };
        table.queue_join = [](void* u, const char*) { return of(u).match_state = 2, 0; };
        table.match_offer_get = [](void*, TovelLauncherCNetplayMatchOffer* out) {
            copy_text(out->opponent, "Björn 🔥"), copy_text(out->queue, "Casual"), copy_text(out->country, "SE");
            out->latency_ms = 38, out->seconds = 12;
            return 1;
        };
        table.match_answer = [](void* u, int accept) {
            of(u).match_state = 0;
            if (accept) of(u).enter_room(true);
            return 0;
        };
    }
    void fill_room() {
        table.in_room = [](void* u) { return int(of(u).in_room); };
        table.is_host = [](void* u) { return int(of(u).host); };
        table.member_count = [](void* u) { return int(of(u).members.size()); };
        table.member_get = [](void* u, int i, TovelLauncherCNetplaySeat* out) { return get(of(u).members, i, out); };
        table.room_capacity = [](void*) { return 4; };
        table.spectators_enabled = [](void*) { return 1; };
        table.spectator_base = [](void*, int) { return 8; };
        table.spectator_slots = [](void*) { return 2; };
        table.kick = [](void* u, int seat) { return of(u).calls.push_back("kick " + std::to_string(seat)), 0; };
        table.leave = [](void* u, int) { return of(u).in_room = false, 0; };
        table.input_delay_set = [](void* u, int frames) { return of(u).calls.push_back("delay " + std::to_string(frames)), 0; };
        table.start = [](void* u, const TovelLauncherCSettings*) { return of(u).launches = true, 0; };
        table.launch_pending = [](void* u) { return int(of(u).launches); };
        table.launch_take = [](void*, TovelLauncherCNetplayLaunch* out) { return out->session = 77, 1; };
        table.launch_ack = [](void* u) { return of(u).launches = false, 0; };
    }
    void fill_chat() {
        table.room_chat_count = [](void* u) { return int(of(u).room_chat.size()); };
        table.room_chat_get = [](void* u, int i, TovelLauncherCNetplayChatLine* out) { return get(of(u).room_chat, i, out); };
        table.room_chat_send = [](void* u, const char* text) {
            of(u).room_chat.push_back(line("Ada", "", text, u32(of(u).room_chat.size()) + 1, true));
            return 0;
        };
        table.server_chat_count = [](void* u) { return int(of(u).server_chat.size()); };
        table.server_chat_get = [](void* u, int i, TovelLauncherCNetplayChatLine* out) {
            return get(of(u).server_chat, i, out);
        };
        table.server_chat_send = [](void* u, const char* text) {
            of(u).server_chat.push_back(line("Ada", "", text, u32(of(u).server_chat.size()) + 1, true));
            return 0;
        };
    }
};
