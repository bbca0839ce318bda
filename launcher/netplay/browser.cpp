// The lobbies of the server or of the local network, the players online, and joining.
#include "launcher/model/input.h"
#include "launcher/netplay/netplay_local.h"
#include "launcher/online/moderation.h"
#include "launcher/online/udp_ports.h"

#include <algorithm>
#include <charconv>
#include <fmt/core.h>

bool is_port_text(const char* text) {
    int port = 0;
    const char* end = text + strlen(text);
    const auto [rest, error] = std::from_chars(text, end, port);
    return *text != '-' && error == std::errc() && rest == end && port >= 1 && port <= 65535;
}

std::string disc_refusal(const LauncherModel* model, const char* usual) { return text_or(model->disc.message, usual); }

// --- Keeping the list up to date ---

void np_connect_and_list(LauncherModel* model) {
    const Net net(model);
    LauncherNetplayPages& pages = model->netplay;
    const std::string name = np_effective_name(model);
    if (!name.empty()) net(&NetLayer::set_player_name, name.c_str());
    if (!net(&NetLayer::is_connected)) {
        if (!net(&NetLayer::connecting)) net(&NetLayer::connect);
        pages.status = "Connecting to lobby server…";
    }
    net(&NetLayer::request_lobby_list);
    pages.list_requested = true;
}

void np_refresh_list(LauncherModel* model) {
    const Net net(model);
    LauncherNetplayPages& pages = model->netplay;
    pages.joining.selected = -1;
    if (!is_lan(model)) return np_connect_and_list(model);
    net(&NetLayer::list_scope, int(NETPLAY_LAN));
    net(&NetLayer::request_lobby_list);
    pages.list_requested = true;
}

// Tells the server which players are blocked: once per connection, and after changes.
static void np_push_blocks(LauncherModel* model, const Net& net) {
    LauncherNetplayPages& pages = model->netplay;
    if (!net(&NetLayer::is_connected)) {
        if (pages.server.has_blocks && !net(&NetLayer::connecting))
            pages.status = "Lost the connection to the lobby server. Press Refresh to reconnect.";
        pages.server.has_blocks = false;
        return;
    }
    const std::string blocks = tovel_moderation_blocked_list();
    if (pages.server.has_blocks && blocks == pages.server.blocks) return;
    pages.server.has_blocks = true;
    pages.server.blocks = blocks;
    net(&NetLayer::push_blocks, blocks.c_str());
}

static void follow_connection(LauncherModel* model, const Net& net) {
    LauncherNetplayPages& pages = model->netplay;
    const bool says_connecting = pages.status.starts_with("Connecting");
    if (!says_connecting || is_lan(model)) return;
    if (net(&NetLayer::is_connected))
        pages.status.clear();
    else if (!net(&NetLayer::connecting) && pages.list_requested)
        pages.status = "Could not reach lobby server.";
}

static void begin_frame(LauncherModel* model, const Net& net) {
    LauncherNetplayPages& pages = model->netplay;
    if (!pages.settings_file_read) {
        np_read_network_settings(model);
        net(&NetLayer::browser_ready, 1);
        net(&NetLayer::browser_ready_2, 1);
        np_refresh_host_ip(model);
    }
    if (np_effective_name(model).empty() && !pages.naming.opened_once) {
        pages.naming.opened_once = true;
        np_open_name_modal(model);
    }
    if (!pages.list_requested) np_refresh_list(model);
    net(&NetLayer::poll);
    np_ingest_last_error(model);
    if (net(&NetLayer::launch_pending)) np_try_launch(model);
    follow_connection(model, net);
    np_push_blocks(model, net);
    net(&NetLayer::list_scope, int(is_lan(model) ? NETPLAY_LAN : NETPLAY_ONLINE));
}

// --- Joining ---

struct JoinTexts {
    const char *wrong_password, *no_lobby, *failed;
};

static bool join(LauncherModel* model, const TovelLauncherCNetplayLobby& lobby, const char* password, const JoinTexts& texts) {
    enum { WRONG_PASSWORD = -2, NO_LOBBY = -3 };
    const Net net(model);
    LauncherNetplayPages& pages = model->netplay;
    char bind[32];
    if (!net.has(&NetLayer::join)) return false;
    if (launcher_udp_prepare_guest_bind(bind, sizeof bind)) {
        pages.status = "No free UDP port near 7778. Try again.";
        return false;
    }
    const int result = net(&NetLayer::join, &lobby, password, bind);
    if (result) {
        pages.status = result == WRONG_PASSWORD ? texts.wrong_password : result == NO_LOBBY ? texts.no_lobby : texts.failed;
        return false;
    }
    pages.room.is_lan = !strncmp(lobby.id, "lan:", 4);
    pages.room.address = pages.room.is_lan ? lobby.id + 4 : "";
    pages.room.max_players = lobby.max_players > 1 ? std::min<int>(lobby.max_players, LAUNCHER_PLAYERS)
                                                   : launcher_model_netplay_room_max_players(model, pages.room.is_lan);
    pages.status.clear();
    return true;
}

static bool selected_lobby(LauncherModel* model, TovelLauncherCNetplayLobby& lobby) {
    LauncherNetplayPages& pages = model->netplay;
    if (pages.joining.selected < 0)
        pages.status = "Select a lobby from the server list.";
    else if (!Net(model).get(&NetLayer::lobby_get, pages.joining.selected, lobby))
        pages.status = "Selected lobby is no longer available.";
    else
        return true;
    return false;
}

static void np_join_selected(LauncherModel* model) {
    TovelLauncherCNetplayLobby lobby;
    if (!selected_lobby(model, lobby)) return;
    if (lobby.locked) {
        model->netplay.joining.password[0] = 0;
        model->netplay.open.join = true;
        return;
    }
    join(model, lobby, "",
         {"Could not join lobby.", "No LAN/Direct IP lobby at that address. If the host is online, join from the server list.",
          "Could not join lobby."});
}

static void forget_attempt(LauncherNetplayPages& pages) {
    explicit_bzero(pages.joining.password, sizeof pages.joining.password);
    pages.status.clear();
}

void draw_join_dialog(LauncherModel* model, const LauncherTheme& theme) {
    LauncherNetplayPages& pages = model->netplay;
    muted_text("Password");
    ImGui::SetNextItemWidth(320);
    if (ImGui::IsWindowAppearing()) ImGui::SetKeyboardFocusHere();
    const bool entered = ImGui::InputText("##join_password", pages.joining.password, sizeof pages.joining.password,
                                          ImGuiInputTextFlags_Password | ImGuiInputTextFlags_EnterReturnsTrue);
    if (!pages.status.empty()) wrapped_text(pages.status, theme.warning, 320);
    gap(4);
    if (leave_button("Cancel", {120, 32})) pages.open.join = false;
    ImGui::SameLine();
    TovelLauncherCNetplayLobby lobby;
    if ((ImGui::Button(tr("Join"), {120, 32}) || entered) && selected_lobby(model, lobby) &&
        join(model, lobby, pages.joining.password,
             {"Incorrect password.", "No LAN/Direct IP lobby at that address.", "Could not join lobby."}))
        pages.open.join = false;
    if (!pages.open.join) forget_attempt(pages);
}

void draw_join_direct_dialog(LauncherModel* model, const LauncherTheme& theme) {
    LauncherNetplayPages& pages = model->netplay;
    wrapped_text(tr("Join a LAN/Direct IP lobby by IP (or pick a LAN row from the lobby list after Refresh — hosts "
                    "announce via UDP broadcast). The host must create with LAN/Direct IP Only checked and keep the "
                    "waiting room open. Use their LAN IP on the same network, or their Public IP with UDP "
                    "port-forwarded to the host PC. Online lobbies are joined from the server list."),
                 theme.faint);
    gap(4);
    muted_text("Host IP");
    ImGui::SetNextItemWidth(280);
    if (ImGui::IsWindowAppearing()) ImGui::SetKeyboardFocusHere();
    ImGui::InputText("##direct_ip", pages.joining.address, sizeof pages.joining.address, ImGuiInputTextFlags_CharsNoBlank);
    muted_text("Port");
    ImGui::SetNextItemWidth(160);
    ImGui::InputText("##direct_port", pages.joining.port, sizeof pages.joining.port, ImGuiInputTextFlags_CharsDecimal);
    muted_text("Password (optional)");
    ImGui::SetNextItemWidth(280);
    ImGui::InputText("##direct_password", pages.joining.password, sizeof pages.joining.password, ImGuiInputTextFlags_Password);
    if (!pages.status.empty()) wrapped_text(pages.status, theme.warning);
    gap(4);
    if (leave_button("Cancel", {120, 32})) pages.open.join_direct = false;
    ImGui::SameLine();
    if (button_if(pages.joining.address[0] && is_port_text(pages.joining.port), tr("Join Direct"), {140, 32})) {
        const std::string id = fmt::format("lan:{}:{}", pages.joining.address, pages.joining.port);
        TovelLauncherCNetplayLobby lobby = {};
        copy_text(lobby.id, id.c_str());
        if (id.size() >= sizeof lobby.id)
            pages.status = "That address is too long.";
        else if (join(model, lobby, pages.joining.password,
                      {"Incorrect password.",
                       "No response from that IP:port. Check the host is in the LAN waiting room, UDP is forwarded, and the "
                       "firewall allows the game port.",
                       "Could not join (lobby full, already started, or game/version mismatch)."}))
            pages.open.join_direct = false;
    }
    if (!pages.open.join_direct) forget_attempt(pages);
}

// --- Lobbies ---

static void draw_latency(int ms, bool estimated, const LauncherTheme& theme) {
    const std::string text = ms < 0 ? "—" : fmt::format("{}{} ms", estimated ? "~" : "", ms);
    ImGui::TextColored(color(ms < 0 || estimated ? theme.faint : theme.text), "%s", text.c_str());
}

static void draw_lobby_row(LauncherModel* model, int index, const TovelLauncherCNetplayLobby& lobby,
                           const LauncherTheme& theme) {
    constexpr float HEIGHT = 32;
    LauncherNetplayPages& pages = model->netplay;
    ImGui::TableNextRow(0, HEIGHT);
    ImGui::TableNextColumn();
    const ImVec2 at = ImGui::GetCursorPos();
    const auto center = [&](float height) { ImGui::SetCursorPosY(at.y + (HEIGHT - 6 - height) / 2); };
    const float line = ImGui::GetTextLineHeight();
    if (ImGui::Selectable("##lobby_row", index == pages.joining.selected,
                          ImGuiSelectableFlags_SpanAllColumns | ImGuiSelectableFlags_AllowItemOverlap |
                              ImGuiSelectableFlags_AllowDoubleClick,
                          {0, HEIGHT - 6})) {
        pages.joining.selected = index;
        pages.status.clear();
        if (ImGui::IsMouseDoubleClicked(ImGuiMouseButton_Left)) np_join_selected(model);
    }
    ImGui::SetCursorPosX(at.x);
    center(line);
    np_draw_country_flag(theme, lobby.country);
    std::string marks = lobby.kind == 1 || lobby.locked ? " " : "";
    if (lobby.kind == 1) marks += " [PSX-Link]";
    if (lobby.locked) marks += " [locked]";
    const std::string name = elide_right(emoji_display(text_or(lobby.name, "Unnamed lobby")),
                                         ImGui::GetContentRegionAvail().x - ImGui::CalcTextSize(marks.c_str()).x);
    ImGui::TextUnformatted((name + marks).c_str());
    ImGui::TableNextColumn();
    center(line);
    ImGui::Text("%d/%d", lobby.players, lobby.max_players);
    ImGui::TableNextColumn();
    center(line);
    if (lobby.spectators_allowed && lobby.max_spectators > 0)
        ImGui::Text("%d/%d", lobby.spectators, lobby.max_spectators);
    else
        muted_text("No");
    ImGui::TableNextColumn();
    center(line);
    draw_latency(lobby.latency_ms, lobby.latency_estimated, theme);
    ImGui::TableNextColumn();
    center(24);
    if (!button_if(launcher_model_netplay_disc_ok(model), tr("Join"), {64, 24})) return;
    pages.joining.selected = index;
    pages.status.clear();
    np_join_selected(model);
}

static void draw_lobbies(LauncherModel* model, const Net& net, const LauncherTheme& theme) {
    ImGui::TextColored(color(theme.accent), "%s", tr("LOBBIES"));
    const std::string& status = model->netplay.status;
    const std::string refusal = disc_refusal(model, "Mount the supported .cue dump before joining.");
    if (!status.empty()) wrapped_text(status, theme.warning);
    if (!launcher_model_netplay_disc_ok(model) && status != refusal) wrapped_text(refusal, theme.faint);
    gap(4);
    ImGui::PushStyleVar(ImGuiStyleVar_CellPadding, {14, 3});
    if (ImGui::BeginTable("netplay_lobby_table", 5, ImGuiTableFlags_BordersInnerH | ImGuiTableFlags_PadOuterX)) {
        ImGui::TableSetupColumn(tr("Lobby"), ImGuiTableColumnFlags_WidthStretch);
        for (const auto& [title, width] : {std::pair("Players", 64), {"Spectators", 94}, {"Latency", 72}, {"Join", 66}})
            ImGui::TableSetupColumn(tr(title), ImGuiTableColumnFlags_WidthFixed, float(width));
        ImGui::TableHeadersRow();
        const int count = net.count(&NetLayer::lobby_count);
        for (int i = 0; i < count; i++) {
            TovelLauncherCNetplayLobby lobby;
            if (!net.get(&NetLayer::lobby_get, i, lobby)) continue;
            ImGui::PushID(i);
            draw_lobby_row(model, i, lobby, theme);
            ImGui::PopID();
        }
        if (count <= 0) {
            ImGui::TableNextRow();
            ImGui::TableNextColumn();
            muted_text("No lobbies yet - host one.");
        }
        ImGui::EndTable();
    }
    ImGui::PopStyleVar();
}

// --- Players online ---

static void draw_whereabouts(const TovelLauncherCNetplayOnlinePlayer& player, const LauncherTheme& theme) {
    if (!player.in_lobby) return muted_text("Browsing");
    ImGui::TextColored(color(player.hosting ? theme.good : theme.text), "%s", tr(player.hosting ? "Hosting" : "In lobby"));
    tooltip(emoji_display(player.lobby).c_str());
}

static void draw_online(LauncherModel* model, const Net& net, const LauncherTheme& theme) {
    const int count = net.count(&NetLayer::online_count);
    ImGui::TextColored(color(theme.accent), "%s", tr("PLAYERS ONLINE"));
    ImGui::SameLine(0, 8);
    muted_text(std::to_string(std::max(count, 0)).c_str());
    tooltip("Players on the lobby server for this game.");
    if (count < 1) return muted_text("Nobody else is online for this game.");
    ImGui::PushStyleVar(ImGuiStyleVar_CellPadding, {8, 3});
    if (ImGui::BeginTable("netplay_online_table", 2, ImGuiTableFlags_PadOuterX)) {
        ImGui::TableSetupColumn(tr("Player"), ImGuiTableColumnFlags_WidthStretch);
        ImGui::TableSetupColumn(tr("Where"), ImGuiTableColumnFlags_WidthFixed, 72);
        ImGui::TableHeadersRow();
        for (int i = 0; i < count; i++) {
            TovelLauncherCNetplayOnlinePlayer player;
            if (!net.get(&NetLayer::online_get, i, player)) continue;
            if (!player.is_local && tovel_moderation_is_blocked(player.account)) continue;
            ImGui::PushID(i);
            ImGui::TableNextRow(0, 26);
            ImGui::TableNextColumn();
            np_draw_country_flag(theme, player.country);
            ImGui::TextColored(color(player.is_local ? theme.accent : theme.text), "%s",
                               emoji_display(text_or(player.name, "Player")).c_str());
            if (!player.is_local) np_player_menu(model, player.account, player.name, nullptr);
            const bool ignored = !player.is_local && tovel_moderation_is_ignored(player.account);
            if (player.is_local || ignored) {
                ImGui::SameLine(0, 6);
                muted_text(ignored ? "(ignored)" : "(you)");
            }
            ImGui::TableNextColumn();
            draw_whereabouts(player, theme);
            ImGui::PopID();
        }
        ImGui::EndTable();
    }
    ImGui::PopStyleVar();
}

// --- The view ---

void draw_netplay(LauncherModel* model, const LauncherTheme& theme, int) {
    constexpr float CHAT_HEIGHT = 230, PLAYERS_WIDTH = 300, PLAYERS_GAP = 20;
    static constexpr ChatPanelIo SERVER_CHAT = {
        &NetLayer::server_chat_count,
        &NetLayer::server_chat_send,
        &NetLayer::server_chat_get,
        "server_chat",
        "SERVER CHAT",
        "Everyone online for this game sees this — no history, only what is said while you are here.",
        "Message everyone playing this game…",
        "Server chat is not available right now."};
    const Net net(model);
    if (!net.layer) return;
    draw_display_choice(model);
    begin_frame(model, net);
    const ImVec2 room = ImGui::GetContentRegionAvail();
    const bool online = !is_lan(model);
    const bool players = online && room.x >= 880 && net.has_all(&NetLayer::online_count, &NetLayer::online_get);
    const bool chat = online && room.y > 430 && net(&NetLayer::is_connected) &&
                      net.has_all(SERVER_CHAT.count, SERVER_CHAT.send, SERVER_CHAT.get);
    const float height = chat ? room.y - CHAT_HEIGHT - 10 : 0;
    begin_box("netplay_lobbies", {players ? room.x - PLAYERS_WIDTH - PLAYERS_GAP : 0, height});
    draw_lobbies(model, net, theme);
    ImGui::EndChild();
    if (players) {
        ImGui::SameLine(0, PLAYERS_GAP);
        begin_box("netplay_online", {PLAYERS_WIDTH, height});
        draw_online(model, net, theme);
        ImGui::EndChild();
    }
    if (!chat) return;
    begin_box("netplay_server_chat", {0, 0});
    draw_chat_panel(model, theme, SERVER_CHAT, model->netplay.server_chat);
    ImGui::EndChild();
}
