// Opens a lobby, and edits the network settings.
#include "launcher/model/input.h"
#include "launcher/netplay/netplay_local.h"
#include "launcher/online/udp_ports.h"
#include "platform/files.h"

#include <algorithm>
#include <filesystem>
#include <fmt/core.h>

// --- Remembered between runs ---

// Returns the path of the network settings, in a folder below the one with the bindings.
static std::string settings_path(const LauncherModel* model) {
    const std::filesystem::path binds = text_or(model->info.binds_path, "");
    return binds.parent_path() / "saves/netplay/network settings";
}

void np_read_network_settings(LauncherModel* model) {
    LauncherNetplayPages& pages = model->netplay;
    pages.settings_file_read = true;
    const Net net(model);
    const std::string url = net.text(&NetLayer::lobby_url_get);
    copy_text(pages.server.url, url.c_str());
    std::string text;
    if (read_text_file(settings_path(model), text, 64 << 10) != FileRead::ok) return;
    for (size_t at = 0; at < text.size();) {
        const size_t end = std::min(text.find_first_of("\r\n", at), text.size());
        const std::string line = text.substr(at, end - at);
        at = end + 1;
        const size_t equals = line.find('=');
        const std::string key = line.substr(0, equals), value = equals == std::string::npos ? "" : line.substr(equals + 1);
        if (value.empty()) continue;
        if (key == "lobby_url") copy_text(pages.server.url, value.c_str());
        if (key == "preferred_ip") pages.hosting.preferred_address = pages.hosting.address = value.substr(0, 63);
        if (key == "preferred_port" && is_port_text(value.c_str())) copy_text(pages.hosting.port, value.c_str());
    }
    if (pages.server.url[0] && url != pages.server.url) net(&NetLayer::lobby_url_set, pages.server.url);
}

void np_save_network_settings(LauncherModel* model) {
    const LauncherNetplayPages& pages = model->netplay;
    const std::string text = fmt::format(
        "lobby_url={}\npreferred_ip={}\npreferred_port={}\n", pages.server.url,
        pages.hosting.preferred_address.empty() ? pages.hosting.address : pages.hosting.preferred_address, pages.hosting.port);
    const std::string path = settings_path(model);
    std::error_code error;
    std::filesystem::create_directories(std::filesystem::path(path).parent_path(), error);
    write_file_atomic(path, text.data(), text.size());
}

void draw_server_dialog(LauncherModel* model, const LauncherTheme&) {
    LauncherNetplayPages& pages = model->netplay;
    muted_text("Lobby server URL");
    ImGui::SetNextItemWidth(440);
    const bool entered = ImGui::InputText("##lobby_server_url", pages.server.edit, sizeof pages.server.edit,
                                          ImGuiInputTextFlags_EnterReturnsTrue | ImGuiInputTextFlags_CharsNoBlank);
    gap(4);
    if (leave_button("Cancel", {120, 32})) pages.open.server = false;
    ImGui::SameLine();
    const bool saved = button_if(pages.server.edit[0], tr("Save"), {120, 32}) || (entered && pages.server.edit[0]);
    if (!saved) return;
    copy_text(pages.server.url, pages.server.edit);
    const Net net(model);
    net(&NetLayer::lobby_url_set, pages.server.url);
    np_save_network_settings(model);
    np_connect_and_list(model);
    pages.open.server = false;
}

// --- This machine's addresses ---

void np_refresh_host_ip(LauncherModel* model) {
    constexpr int MOST = 8;
    const Net net(model);
    LauncherNetplayPages& pages = model->netplay;
    auto& known = pages.hosting.addresses;
    const auto add = [&](const char* address, const char* label) {
        if (*address && std::ranges::find(known, address, &LauncherNetplayPages::Address::address) == known.end())
            known.push_back({address, label});
    };
    known.clear();
    for (int i = 0; i < MOST; i++) {
        char address[64] = "", label[64] = "";
        if (!net(&NetLayer::local_address_get, i, address, label)) break;
        end_text(address), end_text(label);
        add(address, label);
    }
    char lan[64] = "";
    if (known.empty() && net(&NetLayer::lan_address_get, lan, int(sizeof lan))) {
        end_text(lan);
        add(lan, "Local network");
    }
    if (known.empty()) {
        pages.hosting.address = "Unavailable";
        return;
    }
    const std::string& wanted =
        pages.hosting.preferred_address.empty() ? pages.hosting.address : pages.hosting.preferred_address;
    const auto found = std::ranges::find(known, wanted, &LauncherNetplayPages::Address::address);
    pages.hosting.address = pages.hosting.preferred_address = (found == known.end() ? known.begin() : found)->address;
}

// --- Creating ---

void open_host_dialog(LauncherModel* model) {
    LauncherNetplayPages& pages = model->netplay;
    if (!launcher_model_netplay_disc_ok(model)) {
        pages.status = disc_refusal(model, "Mount the supported .cue dump before hosting.");
        return;
    }
    const std::string name = np_effective_name(model);
    if (name.empty()) return np_open_name_modal(model);
    if (!is_lan(model)) np_connect_and_list(model);
    np_refresh_host_ip(model);
    if (!pages.hosting.name[0]) copy_text(pages.hosting.name, emoji_display(fmt::format("{}'s Lobby", name)).c_str());
    pages.hosting.password[0] = 0;
    pages.hosting.name_error.clear();
    pages.hosting.error.clear();
    pages.open.host = true;
}

static std::string busy_port_message(bool lan, const char* port) {
    return lan ? fmt::format("Port {} is already in use. Choose a different port for this LAN lobby.", port)
               : fmt::format("No free UDP port near {}. Try again.", port);
}

// Returns whether a port is free. On the local network, it must be this very port, because other players have been told its
// number. Online, any free port near it will do, and is written to `endpoint`.
static bool find_port(bool lan, char* endpoint, size_t size) {
    constexpr int TRIED = 32;
    const int wished = launcher_endpoint_port(endpoint);
    if (lan) return launcher_udp_port_available(wished);
    const int free = launcher_udp_find_free_port(wished, TRIED);
    return free > 0 && !launcher_endpoint_set_port(endpoint, size, free);
}

static int max_players_offered(const LauncherModel* model) {
    return std::clamp<int>(launcher_model_netplay_room_max_players(model, is_lan(model)), 2, LAUNCHER_PLAYERS);
}

// Returns "" on success, or else why there is no lobby.
static std::string create_lobby(LauncherModel* model, const Net& net) {
    constexpr int PORT_IS_BUSY = -4;
    LauncherNetplayPages& pages = model->netplay;
    const bool lan = is_lan(model);
    if (!launcher_model_netplay_disc_ok(model)) return disc_refusal(model, "Disc TOC not valid for netplay.");
    if (!net.has(&NetLayer::host_create)) return "Could not create lobby.";
    if (!lan) np_connect_and_list(model);
    char endpoint[96];
    copy_text(endpoint, fmt::format("{}:{}", pages.hosting.address, pages.hosting.port).c_str());
    if (!find_port(lan, endpoint, sizeof endpoint)) return busy_port_message(lan, pages.hosting.port);
    pages.hosting.max_players = std::clamp(pages.hosting.max_players, 2, max_players_offered(model));
    net(&NetLayer::rollback_set, int(pages.room.rollback));
    net(&NetLayer::prediction_set, pages.room.prediction);
    net(&NetLayer::input_delay_set, pages.room.input_delay);
    const std::string name = emoji_restore(text_or(pages.hosting.name, "Netplay Lobby"));
    const int result = net(&NetLayer::host_create, name.c_str(), endpoint, pages.hosting.password, &model->settings, int(lan),
                           pages.hosting.max_players);
    if (result == PORT_IS_BUSY) return busy_port_message(lan, pages.hosting.port);
    if (result) return "Could not create lobby.";
    copy_text(pages.hosting.port, std::to_string(launcher_endpoint_port(endpoint)).c_str());
    pages.room.address = endpoint;
    pages.hosting.preferred_address = pages.hosting.address;
    np_save_network_settings(model);
    pages.room.max_players = pages.hosting.max_players;
    pages.room.is_lan = lan || !net(&NetLayer::is_connected);
    return "";
}

// --- The dialog ---

// Draws the choice of the lobby's kind. Returns true if the kind decides how many players can join.
static bool draw_lobby_kind(const Net& net) {
    static constexpr const char* kinds[] = {"Standard — 1 console, 2 players", "PSX-Link — 2 consoles, 4 players"};
    if (!net(&NetLayer::lobby_kinds_offered)) return false;
    const int kind = net(&NetLayer::lobby_kind_get) == 1;
    muted_text("Lobby Type");
    ImGui::SetNextItemWidth(300);
    if (ImGui::BeginCombo("##host_lobby_kind", tr(kinds[kind]))) {
        for (int i = 0; i < 2; i++)
            if (combo_choice(tr(kinds[i]), i == kind)) net(&NetLayer::lobby_kind_set, i);
        ImGui::EndCombo();
    }
    if (kind) muted_text("P1/P2 on console A, P3/P4 on console B");
    return true;
}

static void draw_max_players(LauncherModel* model, const Net& net, bool has_kind) {
    LauncherNetplayPages& pages = model->netplay;
    const bool linked = has_kind && net(&NetLayer::lobby_kind_get) == 1;
    const int most = max_players_offered(model);
    pages.hosting.max_players = has_kind ? (linked ? 4 : 2) : std::clamp(pages.hosting.max_players, 2, most);
    muted_text("Max players");
    ImGui::SetNextItemWidth(140);
    ImGui::BeginDisabled(has_kind || most < 3);
    if (ImGui::BeginCombo("##host_max_players", std::to_string(pages.hosting.max_players).c_str())) {
        for (int players = 2; players <= most; players++) {
            if (!combo_choice(std::to_string(players).c_str(), players == pages.hosting.max_players)) continue;
            pages.hosting.max_players = players;
            if (!net.has(&NetLayer::max_players_set)) continue;
            const int rollback = net(&NetLayer::max_players_set, players);
            if (rollback >= 0) pages.room.rollback = rollback;
        }
        ImGui::EndCombo();
    }
    ImGui::EndDisabled();
    const int online = std::min<int>(launcher_model_netplay_room_max_players(model, false), LAUNCHER_PLAYERS);
    const bool fewer = !has_kind && is_lan(model) && most < online;
    if (!has_kind && most >= 3 && !fewer) return;
    ImGui::SameLine(0, 10);
    muted_text(fewer      ? fmt::format("(LAN / Direct IP rooms are {}-player)", most).c_str()
               : linked   ? "(set by lobby type)"
               : has_kind ? "(one console seats 2)"
                          : "(this game is 2-player)");
    if (fewer) muted_text(fmt::format("Host online for up to {} players.", online).c_str());
}

static void draw_spectators(const LauncherModel* model, const Net& net) {
    if (is_lan(model) || !net.has_all(&NetLayer::spectators_allowed_get, &NetLayer::spectators_allowed_set)) return;
    bool allowed = net(&NetLayer::spectators_allowed_get);
    if (ImGui::Checkbox(tr("Allow Spectators"), &allowed)) net(&NetLayer::spectators_allowed_set, int(allowed));
    ImGui::SameLine(0, 10);
    muted_text("up to 4, in addition to the players");
}

static void draw_endpoint(LauncherModel* model, const LauncherTheme& theme) {
    LauncherNetplayPages& pages = model->netplay;
    const auto shown = [](const LauncherNetplayPages::Address& a) {
        return a.label.empty() ? a.address : fmt::format("{} ({})", a.address, a.label);
    };
    const float port_column = ImGui::GetCursorPosX() + 302;
    muted_text("Advertised IP Address");
    ImGui::SameLine(port_column);
    muted_text("Port");
    if (pages.hosting.addresses.size() < 2) {
        np_copyable_readonly_input("##host_ip", pages.hosting.address, 290, theme);
    } else {
        const auto current =
            std::ranges::find(pages.hosting.addresses, pages.hosting.address, &LauncherNetplayPages::Address::address);
        ImGui::SetNextItemWidth(290);
        if (ImGui::BeginCombo("##host_ip", current == pages.hosting.addresses.end() ? "" : shown(*current).c_str())) {
            for (const auto& address : pages.hosting.addresses) {
                if (!combo_choice(shown(address).c_str(), address.address == pages.hosting.address)) continue;
                pages.hosting.address = pages.hosting.preferred_address = address.address;
                np_save_network_settings(model);
            }
            ImGui::EndCombo();
        }
    }
    ImGui::SameLine(port_column);
    ImGui::SetNextItemWidth(110);
    ImGui::InputText("##host_port", pages.hosting.port, sizeof pages.hosting.port, ImGuiInputTextFlags_CharsDecimal);
    if (ImGui::IsItemDeactivatedAfterEdit()) np_save_network_settings(model);
}

void draw_host_dialog(LauncherModel* model, const LauncherTheme& theme) {
    constexpr float WIDTH = 430;
    const Net net(model);
    LauncherNetplayPages& pages = model->netplay;
    muted_text("Lobby name");
    ImGui::SetNextItemWidth(WIDTH);
    if (emoji_input("##host_lobby_name", "", pages.hosting.name, sizeof pages.hosting.name, 0))
        pages.hosting.name_error.clear();
    if (!pages.hosting.name_error.empty()) wrapped_text(pages.hosting.name_error, theme.warning, WIDTH);
    const bool has_kind = draw_lobby_kind(net);
    draw_max_players(model, net, has_kind);
    draw_spectators(model, net);
    draw_endpoint(model, theme);
    muted_text("Password (optional)");
    ImGui::SetNextItemWidth(WIDTH);
    ImGui::InputText("##host_password", pages.hosting.password, sizeof pages.hosting.password, ImGuiInputTextFlags_Password);
    gap(6);
    if (leave_button("Cancel", {120, 32})) pages.open.host = false;
    ImGui::SameLine();
    const bool disc_ok = launcher_model_netplay_disc_ok(model);
    const bool has_address = !pages.hosting.address.empty() && pages.hosting.address != "Unavailable";
    const bool pressed = button_if(disc_ok && has_address && is_port_text(pages.hosting.port), tr("Create Lobby"), {150, 32});
    if (!disc_ok) tooltip(disc_refusal(model, "Mount the supported .cue dump for netplay.").c_str());
    if (pressed && pages.hosting.name[0] && net(&NetLayer::name_rejected, emoji_restore(pages.hosting.name).c_str())) {
        pages.hosting.name_error = "That lobby name can't be used. Please rename the lobby.";
    } else if (pressed) {
        pages.hosting.error = create_lobby(model, net);
        pages.open.host = !pages.hosting.error.empty();
    }
    if (!pages.hosting.error.empty()) wrapped_text(pages.hosting.error, theme.warning);
    if (pages.open.host) return;
    pages.hosting.error.clear();
    explicit_bzero(pages.hosting.password, sizeof pages.hosting.password);
}
