// The room before a match, with its seats and chat, the host's settings, and PLAY.
#include "launcher/model/input.h"
#include "launcher/netplay/room_local.h"
#include "launcher/pages/pick.h"

#include <algorithm>
#include <fmt/core.h>
#include <utility>

static void lobby_pick_game_rom(LauncherModel* model) {
    const TovelLauncherCPatterns& own = model->info.rom_patterns;
    request_rom_picker(model, fmt::format("Select {}", model->info.media_noun).c_str(),
                       own.patterns && own.count > 0 ? own : model->profile->rom_patterns, false);
}

// --- The view ---

// Returns one snapshot per frame, so that the page and its footer agree.
static const LobbySnapshot& room_of_frame(LauncherModel* model) {
    static LobbySnapshot s_room;
    static int s_frame = -1;
    if (std::exchange(s_frame, ImGui::GetFrameCount()) != ImGui::GetFrameCount()) s_room = np_lobby_snapshot(model);
    return s_room;
}

static void offer_memory_card(const LauncherModel* model, const Net& net) {
    if (!model->profile->is_playstation()) return;
    const LauncherMemcard& card = model->cards[0];
    const bool chosen = model->settings.memcard_path[0][0];
    const bool has_card = model->settings.memcard_enabled[0] >= 0 && (!chosen || !card.inspected || card.formatted);
    net(&NetLayer::memcard_offer, int(has_card), -1);
}

static bool is_swap_asked(const Net& net) {
    char name[64] = "";
    int seat = -1;
    return net(&NetLayer::swap_request_get, name, int(sizeof name), &seat);
}
static bool declines_swaps(const LauncherModel* model) { return ImGui::GetTime() < model->netplay.room.swaps_declined_until; }

static void ask_when_needed(LauncherModel* model, const Net& net, const LobbySnapshot& room) {
    LauncherNetplayPages& pages = model->netplay;
    if (room.local_ready) pages.room.rom_needed_later = false;
    pages.open.rom_needed = !room.local_ready && !pages.room.rom_needed_later;

    std::string key;
    for (const LobbyMissingFile& file : room.missing_files)
        key += fmt::format("{}/{}/{};", file.package, file.feature, file.resource.id);
    if (key != pages.room.files_seen && key.size() > pages.room.files_seen.size()) pages.open.files = true;
    if (key.empty()) pages.open.files = false;
    pages.room.files_seen = key;
    if (is_swap_asked(net) && declines_swaps(model)) net(&NetLayer::swap_answer, 0);
}

void draw_lobby(LauncherModel* model, const LauncherTheme& theme, int) {
    constexpr float SIDE = 380, BETWEEN = 20, TWO_COLUMNS = 920;
    static constexpr ChatPanelIo ROOM_CHAT = {&NetLayer::room_chat_count,
                                              &NetLayer::room_chat_send,
                                              &NetLayer::room_chat_get,
                                              "lobby_chat",
                                              "CHAT",
                                              "Say hello — everyone in the room sees this.",
                                              "Message the lobby…",
                                              "Chat is not available in this room."};
    const Net net(model);
    if (!net.layer) return;
    draw_display_choice(model);
    net(&NetLayer::poll);
    np_ingest_last_error(model);
    offer_memory_card(model, net);
    net(&NetLayer::local_copy_ready, int(launcher_model_can_launch(model)));
    if (net(&NetLayer::launch_pending)) np_try_launch(model);
    const LobbySnapshot& room = room_of_frame(model);
    ask_when_needed(model, net, room);

    const ImVec2 size = ImGui::GetContentRegionAvail();
    const bool wide = size.x >= TWO_COLUMNS;
    constexpr float BELOW = 240;
    begin_box("lobby_seats", {wide ? size.x - SIDE - BETWEEN : 0, wide ? 0 : std::max(size.y - BELOW, 0.55f * size.y)});
    draw_seats(model, room, theme);
    ImGui::EndChild();
    if (wide) ImGui::SameLine(0, BETWEEN);
    begin_box("lobby_side", {0, 0});
    if (net.has_all(ROOM_CHAT.count, ROOM_CHAT.send, ROOM_CHAT.get)) {
        draw_chat_panel(model, theme, ROOM_CHAT, model->netplay.room_chat);
    } else {
        ImGui::TextColored(color(theme.accent), "%s", tr("CHAT"));
        muted_text("This build does not have lobby chat.");
    }
    ImGui::EndChild();
}

// --- Questions ---

bool np_swap_asked(const LauncherModel* model) {
    return model->view == VIEW_LOBBY && !declines_swaps(model) && is_swap_asked(Net(model));
}

void draw_swap_dialog(LauncherModel* model, const LauncherTheme& theme) {
    constexpr double PAUSE = 30;
    const Net net(model);
    char name[64] = "";
    int seat = -1;
    if (!net(&NetLayer::swap_request_get, name, int(sizeof name), &seat)) return;
    end_text(name);
    const int base = net(&NetLayer::spectators_enabled) ? net(&NetLayer::spectator_base, 0) : 0;
    ImGui::Text("%s wants to swap seats with you.", emoji_display(text_or(name, "Another player")).c_str());
    if (seat >= 0)
        wrapped_text(base <= 0 || seat < base
                         ? fmt::format("They are in P{}; you would move there.", seat + 1)
                         : fmt::format("They are watching from S{}; you would move there and they would take your seat.",
                                       seat - base + 1),
                     theme.faint, 420);
    gap(4);
    const bool swap = ImGui::Button(tr("Swap"), {120, 32});
    ImGui::SameLine();
    const bool keep = ImGui::Button(tr("Keep my seat"), {140, 32});
    if (!swap && !keep) return;
    net(&NetLayer::swap_answer, int(swap));
    if (keep) model->netplay.room.swaps_declined_until = ImGui::GetTime() + PAUSE;
}

void draw_rom_needed_dialog(LauncherModel* model, const LauncherTheme& theme) {
    const char *title = text_or(model->info.title, "this game"), *noun = model->info.media_noun;
    wrapped_text(fmt::format("Every player runs the match from their own copy of {}. Select your {} so the match can start.",
                             title, noun),
                 theme.text);
    if (!model->game.path.empty())
        wrapped_text(fmt::format("{} is not a recognized copy of {}.", model->game.name, title), theme.warning);
    gap(4);
    if (ImGui::Button(fmt::format("Select {}…", noun).c_str(), {180, 32})) lobby_pick_game_rom(model);
    ImGui::SameLine();
    if (!leave_button("Later", {120, 32})) return;
    model->netplay.room.rom_needed_later = true;
    model->netplay.open.rom_needed = false;
}

// --- What the host sets ---

constexpr int LEAST_FRAMES = 2, MOST_DELAY = 20, MOST_PREDICTION = 16;

static void read_match_settings(LauncherModel* model, const Net& net) {
    LauncherNetplayPages& pages = model->netplay;
    if (net.has(&NetLayer::input_delay_get))
        pages.room.input_delay = std::clamp(net(&NetLayer::input_delay_get), LEAST_FRAMES, MOST_DELAY);
    if (net.has(&NetLayer::prediction_get))
        pages.room.prediction = std::clamp(net(&NetLayer::prediction_get), LEAST_FRAMES, MOST_PREDICTION);
    if (net.has(&NetLayer::rollback_get)) pages.room.rollback = net(&NetLayer::rollback_get);
    pages.room.settings_read = true;
}

static void draw_room_address(LauncherModel* model, const Net& net, const LauncherTheme& theme) {
    LauncherNetplayPages& pages = model->netplay;
    ImGui::TextColored(color(theme.accent), "%s", tr("ROOM"));
    if (!pages.room.is_lan) {
        const std::string url = net.text(&NetLayer::lobby_url_get);
        muted_text("Lobby Server");
        np_copyable_readonly_input("##lobby_server", url.empty() ? text_or(pages.server.url, "lobby server") : url, 430, theme);
        char relay[200] = "";
        if (!net(&NetLayer::relay_info, relay, int(sizeof relay))) return;
        end_text(relay);
        if (!relay[0]) return;
        muted_text("Match Relay");
        return wrapped_text(relay, theme.text);
    }
    if (pages.room.public_address.empty()) {
        char address[64] = "";
        net(&NetLayer::public_address_get, address, int(sizeof address));
        end_text(address);
        pages.room.public_address = text_or(address, "Unavailable");
    }
    const size_t colon = pages.room.address.rfind(':');
    const float port_column = ImGui::GetCursorPosX() + 312;
    muted_text("LAN IP Address");
    ImGui::SameLine(port_column);
    muted_text("Port");
    np_copyable_readonly_input("##lobby_ip", pages.room.address.substr(0, colon), 300, theme);
    ImGui::SameLine(port_column);
    np_copyable_readonly_input("##lobby_port", colon == std::string::npos ? "7777" : pages.room.address.substr(colon + 1), 96,
                               theme);
    muted_text("Public IP Address");
    np_copyable_readonly_input("##lobby_public_ip", pages.room.public_address, 300, theme);
    ImGui::SameLine();
    ImGui::Button("?", {ImGui::GetFrameHeight(), 0});
    tooltip("Direct IP over the internet needs UDP port forwarding on your router.\n\n1. On your router, forward the Port "
            "shown above (UDP) from the Public IP Address to this PC's LAN IP Address.\n2. Remote friends Join Direct with "
            "your Public IP and that Port.\n3. Players on your local network can keep using the LAN IP Address.\n\nRouter "
            "menus differ (Port Forwarding, Virtual Server, or NAT). Leave the lobby open while they connect.");
}

static void draw_connection_kind(const Net& net) {
    const int count = net.count(&NetLayer::connection_kind_count), current = net(&NetLayer::connection_kind);
    if (count < 1) return;
    std::string shown = "Unsupported connection type";
    for (int i = 0; i < count; i++) {
        int id = 0;
        const char* label = net(&NetLayer::connection_kind_get, i, &id);
        if (id == current && has_text(label)) shown = label;
    }
    muted_text("Connection type");
    ImGui::SetNextItemWidth(300);
    if (!ImGui::BeginCombo("##connection_kind", shown.c_str())) return;
    for (int i = 0; i < count; i++) {
        int id = 0;
        const char* label = net(&NetLayer::connection_kind_get, i, &id);
        if (has_text(label) && combo_choice(label, id == current)) net(&NetLayer::connection_kind_set, id);
    }
    ImGui::EndCombo();
}

struct FrameSetting {
    const char *label, *id, *switch_help, *help;
    int most;
    int (*NetLayer::*set)(void*, int);
};

static void draw_frames(const Net& net, const FrameSetting& setting, bool& manual, int& frames) {
    ImGui::PushID(setting.id);
    ImGui::Checkbox(tr(setting.label), &manual);
    tooltip(setting.switch_help);
    ImGui::SameLine(0, 6);
    muted_text("(frames)");
    ImGui::SameLine(314);
    ImGui::SetNextItemWidth(120);
    ImGui::BeginDisabled(!manual);
    if (ImGui::InputInt("##frames", &frames)) {
        frames = std::clamp(frames, LEAST_FRAMES, setting.most);
        net(setting.set, frames);
    }
    ImGui::EndDisabled();
    ImGui::SameLine();
    ImGui::Button("?", {ImGui::GetFrameHeight(), 0});
    tooltip(setting.help);
    ImGui::PopID();
}

void draw_room_settings_dialog(LauncherModel* model, const LauncherTheme& theme) {
    static constexpr FrameSetting DELAY = {
        "Manual Input Delay",
        "input_delay",
        "Off (default): at match start the host sets input delay from the highest peer latency in the lobby.\n\nOn: use the "
        "frame value to the right for every player.",
        "How many frames every player's input is delayed.\n\nWith rollback, by the highest latency:\n  below 50 ms: "
        "4,  80 ms: 5,  120 ms: 7,\n  160 ms: 8,  200 ms: 9,  above: 10.\n\nWithout rollback, the delay covers the latency "
        "between the players plus 3 frames.\n\nToo low stalls when packets arrive late. Too high adds input lag for everyone.",
        MOST_DELAY,
        &NetLayer::input_delay_set};
    static constexpr FrameSetting PREDICTION = {
        "Manual Input Prediction",
        "prediction",
        "Off (default): at match start the host sets it from the input delay. On: use the frame value to the "
        "right.\n\nLocked without rollback.",
        "How far the game may run ahead of the other player's input before it waits.\n\nTip: prediction should be 4 + delay.",
        MOST_PREDICTION,
        &NetLayer::prediction_set};
    const Net net(model);
    LauncherNetplayPages& pages = model->netplay;
    const bool host = net(&NetLayer::is_host);
    if (!host || !pages.room.settings_read) read_match_settings(model, net);
    draw_room_address(model, net, theme);
    gap(14);
    ImGui::TextColored(color(theme.accent), "%s", tr("MATCH SETTINGS"));
    if (!host) {
        ImGui::SameLine(0, 0);
        muted_text(" (set by the host)");
    }
    ImGui::BeginDisabled(!host);
    draw_connection_kind(net);
    draw_frames(net, DELAY, pages.room.manual_delay, pages.room.input_delay);
    ImGui::BeginDisabled(!pages.room.rollback);
    draw_frames(net, PREDICTION, pages.room.manual_prediction, pages.room.prediction);
    ImGui::EndDisabled();
    if (launcher_model_multitap_analog_available(model)) {
        i32& setting = model->settings.multitap_analog;
        bool analog = net.has(&NetLayer::multitap_analog_get) ? net(&NetLayer::multitap_analog_get) : setting;
        if (ImGui::Checkbox(tr("Multitap analog (hack)"), &analog)) net(&NetLayer::multitap_analog_set, int(setting = analog));
        tooltip("Host-enforced DualShock sticks on multitap tap seats for this match. Off = faithful digital taps. Peers apply "
                "the host setting at launch.");
    }
    ImGui::EndDisabled();
    gap(6);
    if (leave_button("Close", {120, 32})) pages.open.room_settings = false;
}

// --- The match begins ---

static int delay_for(int latency, bool rollback) {
    if (!rollback) return latency <= 0 ? 4 : std::min(MOST_DELAY, (latency + 32) / 33 + 3);
    static constexpr int STEPS[][2] = {{50, 4}, {80, 5}, {120, 7}, {160, 8}, {200, 9}};
    for (const auto& [below, delay] : STEPS)
        if (latency < below) return delay;
    return 10;
}

static void start_match(LauncherModel* model, const Net& net, const LobbySnapshot& room) {
    LauncherNetplayPages& pages = model->netplay;
    int latency = 0;
    for (const TovelLauncherCNetplaySeat& seat : room.seats)
        if (seat.name[0]) latency = std::max(latency, int(seat.latency_ms));
    net(&NetLayer::rollback_set, int(pages.room.rollback));
    if (!pages.room.manual_delay) {
        pages.room.input_delay = delay_for(latency, pages.room.rollback);
        net(&NetLayer::input_delay_set, pages.room.input_delay);
    }
    if (pages.room.rollback && !pages.room.manual_prediction) {
        pages.room.prediction = std::min(pages.room.input_delay + 4, MOST_PREDICTION);
        net(&NetLayer::prediction_set, pages.room.prediction);
    }
    if (net(&NetLayer::plan_missing_count) <= 0) net(&NetLayer::set_ready, 1);
    if (!net.succeeds(&NetLayer::start, &model->settings)) {
        pages.status = "Could not start lobby (need at least two players, or server rejected start).";
    } else if (net(&NetLayer::launch_pending)) {
        pages.status.clear();
        pages.room.refused_launch = {}; // lets PLAY try again even if nothing has changed
        np_try_launch(model);
    } else {
        pages.status = "Starting match…";
    }
}

// Returns why the match can't start, or null if it can.
static const char* why_not_start(const LobbySnapshot& room) {
    return room.seated < 2               ? "Waiting for another player to join"
           : !room.local_ready           ? "Select your copy of the game first"
           : !room.missing_files.empty() ? "Select the files this lobby's mods need first"
           : room.not_ready > 0          ? "Waiting for every player to be ready (their copy of the game, or this lobby's mods)"
           : room.needing_files > 0      ? "Waiting for every player to select the files this lobby's mods need"
                                         : nullptr;
}

static void leave_lobby(LauncherModel* model, const Net& net) {
    LauncherNetplayPages& pages = model->netplay;
    pages.room.rom_needed_later = pages.room.is_lan = pages.open.room_settings = pages.open.room_mods = false;
    pages.room.max_players = 0;
    pages.room.public_address.clear();
    pages.status.clear();
    net(&NetLayer::leave, 0);
    launcher_model_set_view(model, VIEW_NETPLAY);
    pages.list_requested = false;
}

void draw_room_footer(LauncherModel* model, const LauncherTheme& theme) {
    constexpr float HEIGHT = 46, PLAY_WIDTH = 210;
    const Net net(model);
    LauncherNetplayPages& pages = model->netplay;
    const LobbySnapshot& room = room_of_frame(model);
    const ImVec2 at = ImGui::GetCursorPos();
    ImGui::PushStyleColor(ImGuiCol_Text, color(BAD_COLOR));
    ImGui::PushStyleColor(ImGuiCol_Border, color(BAD_COLOR, 0.6f));
    const bool leaves = ImGui::Button(tr("Leave Lobby"), {150, HEIGHT});
    ImGui::PopStyleColor(2);
    ImGui::SameLine(0, 10);
    if (ImGui::Button(tr(room.is_host ? "Settings" : "Room Info"), {130, HEIGHT})) {
        pages.room.settings_read = false;
        pages.open.room_settings = true;
    }
    tooltip(room.is_host ? "Room address, match settings, and the mod plan" : "Room address and the settings the host chose");
    if (model->info.mod_provider) {
        ImGui::SameLine(0, 10);
        if (ImGui::Button(tr(room.is_host ? "Mods" : "View Mods"), {130, HEIGHT})) pages.open.room_mods = true;
        tooltip(room.is_host ? "Pick the mods everyone in this lobby will run"
                             : "See the mods the host has enabled for this lobby");
    }
    ImGui::SetCursorPos({ImGui::GetContentRegionMax().x - PLAY_WIDTH, at.y});
    if (room.is_host) {
        const char* reason = why_not_start(room);
        if (neon_cta("##lobby_play", tr("PLAY"), {PLAY_WIDTH, HEIGHT}, !reason, true)) start_match(model, net, room);
        tooltip(reason);
    } else if (!room.local_ready) {
        const std::string label = fmt::format("Select {}…", model->info.media_noun);
        if (neon_cta("##lobby_select_rom", label.c_str(), {PLAY_WIDTH, HEIGHT}, true, false)) lobby_pick_game_rom(model);
        tooltip("The match cannot start until you select your copy of the game.");
    } else {
        ImGui::SetCursorPosY(at.y + (HEIGHT - ImGui::GetTextLineHeight()) / 2);
        align_right(ImGui::CalcTextSize(tr("Waiting for the host to start…")).x);
        ImGui::SetCursorPosY(at.y + (HEIGHT - ImGui::GetTextLineHeight()) / 2);
        ImGui::TextColored(color(theme.faint), "%s", tr("Waiting for the host to start…"));
    }
    if (leaves) leave_lobby(model, net);
}
