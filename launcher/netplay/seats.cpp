// The seats of a room. Players are moved by dragging. The host can move anyone, and other players only themselves.
#include "launcher/model/input.h"
#include "launcher/netplay/room_local.h"

#include <algorithm>
#include <fmt/core.h>

// --- The room as the layer reports it ---

static int room_capacity(LauncherModel* model, const Net& net) {
    int& most = model->netplay.room.max_players;
    if (const int told = net(&NetLayer::room_capacity); told > 1) most = told;
    if (most <= 1) most = launcher_model_netplay_room_max_players(model, model->netplay.room.is_lan);
    return most = std::clamp<int>(most, 2, LAUNCHER_PLAYERS);
}

static void sort_in(const TovelLauncherCNetplaySeat& member, LobbySnapshot& room) {
    const int place = member.is_spectator ? member.seat - room.spectator_base : member.seat;
    const int places = member.is_spectator ? room.spectator_slots : int(LAUNCHER_PLAYERS);
    if (place >= 0 && place < places) (member.is_spectator ? room.spectators : room.seats)[place] = member;
}

LobbySnapshot np_lobby_snapshot(LauncherModel* model) {
    const Net net(model);
    LobbySnapshot room;
    room.is_host = net(&NetLayer::is_host);
    room.capacity = room_capacity(model, net);
    if (net(&NetLayer::spectators_enabled)) {
        room.spectator_base = net(&NetLayer::spectator_base, 0);
        if (room.spectator_base > 0) room.spectator_slots = std::clamp(net(&NetLayer::spectator_slots), 0, MOST_SPECTATORS);
    }
    const int count = net.count(&NetLayer::member_count);
    for (int i = 0; i < count; i++) {
        TovelLauncherCNetplaySeat member;
        if (net.get(&NetLayer::member_get, i, member)) sort_in(member, room);
    }
    for (int i = 0; i < room.capacity; i++) {
        const TovelLauncherCNetplaySeat& seat = room.seats[i];
        if (!seat.name[0]) continue;
        room.seated++;
        if (seat.is_host) continue;
        room.needing_files += seat.mods_known && !seat.missing_mods && seat.missing_files > 0;
        room.not_ready += !seat.ready || (seat.mods_known && seat.missing_mods > 0);
    }
    room.missing_files = lobby_local_missing_files(model, net);
    room.local_ready = launcher_model_can_launch(model);
    room.linked = room.capacity > 3 && (net(&NetLayer::lobby_kind_get) == 1 || net(&NetLayer::lobby_kinds_offered));
    return room;
}

// --- Changing seats ---

namespace {

constexpr char DRAGGED[] = "NETPLAY_MEMBER_SLOT";

// A table with the seats of the players, or of the spectators.
struct SeatTable {
    const char* id;
    const TovelLauncherCNetplaySeat* seats;
    int first, count; // part of `seats` that the table shows
    int base;         // the layer's number for seats[0]
    bool watching;
    char prefix() const { return watching ? 'S' : 'P'; }
};

const TovelLauncherCNetplaySeat* member_at(const LobbySnapshot& room, int seat) {
    const int spectator = seat - room.spectator_base;
    if (room.spectator_slots && spectator >= 0 && spectator < room.spectator_slots) return &room.spectators[spectator];
    return seat >= 0 && seat < LAUNCHER_PLAYERS ? &room.seats[seat] : nullptr;
}

void drop_member(LauncherModel* model, const LobbySnapshot& room, int from, const SeatTable& table, int row) {
    const Net net(model);
    std::string& status = model->netplay.status;
    const TovelLauncherCNetplaySeat* member = member_at(room, from);
    const TovelLauncherCNetplaySeat& other = table.seats[row];
    const int to = table.base + row;
    if (!member || !member->name[0] || from == to) return;
    const std::string place = fmt::format("{}{}", table.prefix(), row + 1);
    if (table.watching && member->is_host && !net(&NetLayer::host_may_spectate)) {
        status = "This room cannot run the match with the host in the spectator table.";
    } else if (room.is_host) {
        if (!net.succeeds(&NetLayer::move_member, from, to))
            status = fmt::format("Could not move {} to {}.", emoji_display(member->name), place);
    } else if (!member->is_local) {
        return;
    } else if (!other.name[0]) {
        if (!net(&NetLayer::request_seat, to)) status = fmt::format("Could not move to {} (seat refused by the host).", place);
    } else if (!net.has(&NetLayer::request_swap)) {
        status = fmt::format("{} is taken.", place);
    } else if (!net.succeeds(&NetLayer::request_swap, to)) {
        status = fmt::format("Could not ask {} to swap seats.", emoji_display(other.name));
    }
}

void take_drop(LauncherModel* model, const LobbySnapshot& room, const SeatTable& table, int row) {
    if (!ImGui::BeginDragDropTarget()) return;
    if (const ImGuiPayload* payload = ImGui::AcceptDragDropPayload(DRAGGED)) {
        int from;
        memcpy(&from, payload->Data, sizeof from);
        drop_member(model, room, from, table, row);
    }
    ImGui::EndDragDropTarget();
}

// --- Cells ---

void draw_handle(const LauncherModel* model, const LobbySnapshot& room, const SeatTable& table, int row,
                 const LauncherTheme& theme) {
    constexpr float WIDTH = 18, LINE = 10;
    const Net net(model);
    const TovelLauncherCNetplaySeat& seat = table.seats[row];
    const ImVec2 at = ImGui::GetCursorScreenPos();
    const float height = ImGui::GetTextLineHeight();
    ImGui::InvisibleButton("##member_drag_handle", {WIDTH, height});
    const bool movable =
        seat.name[0] &&
        (room.is_host || (seat.is_local && (net.has(&NetLayer::request_seat) || net.has(&NetLayer::request_swap))));
    if (!movable) return;
    const ImU32 ink = packed(ImGui::IsItemHovered() ? theme.text : theme.faint);
    for (const float y : {0.3f, 0.5f, 0.7f})
        ImGui::GetWindowDrawList()->AddLine({at.x + 2, at.y + y * height}, {at.x + 2 + LINE, at.y + y * height}, ink, 2);
    if (!ImGui::BeginDragDropSource()) return;
    const int number = table.base + row;
    ImGui::SetDragDropPayload(DRAGGED, &number, sizeof number);
    ImGui::Text("%c%d  %s", table.prefix(), row + 1, emoji_display(seat.name).c_str());
    muted_text(seat.is_host ? "Host" : table.watching ? "Watching" : "Connected");
    ImGui::EndDragDropSource();
}

// Draws the button for the second player's memory card. The match can use it as its second card, if the host allows it and the
// player offers it.
void draw_card(LauncherModel* model, const LobbySnapshot& room, const TovelLauncherCNetplaySeat& seat,
               const LauncherTheme& theme) {
    const Net net(model);
    const std::string name = emoji_display(seat.name);
    const bool allowed = !net.has(&NetLayer::guest_cards_allowed) || net(&NetLayer::guest_cards_allowed);
    const bool in_use = allowed && seat.offers_card;
    ImGui::SameLine(0, 8);
    const ImVec2 at = ImGui::GetCursorScreenPos();
    const float size = ImGui::GetTextLineHeight();
    if (ImGui::InvisibleButton("##p2_memcard", {0.8f * size, size})) {
        if (room.is_host)
            net(&NetLayer::guest_cards_set, int(!allowed));
        else if (seat.is_local && seat.has_card)
            net(&NetLayer::memcard_offer, 1, int(!seat.offers_card));
    }
    ImDrawList* draw = ImGui::GetWindowDrawList();
    const ImVec2 from = {at.x, at.y + 0.1f * size}, to = {at.x + 0.7f * size, at.y + 0.95f * size};
    const ImU32 ink = packed(in_use ? theme.good : theme.faint);
    if (in_use) draw->AddRectFilled(from, to, ink, 2);
    draw->AddRect(from, to, ink, 2);
    draw->AddRectFilled({from.x + 3, from.y + 3}, {to.x - 3, from.y + 0.4f * size}, packed(theme.panel));

    const char* click_off = room.is_host ? "\nClick to turn it off." : "";
    const char* click_on = room.is_host ? "\nClick to allow P2's card." : "";
    if (!allowed)
        tooltip(fmt::format("Guest memory cards are turned off by the host — the match uses the\nhost's slot choices only.{}",
                            click_on)
                    .c_str());
    else if (in_use)
        tooltip(fmt::format("P2's memory card is in: {} brings their slot-1 card and it becomes\nslot 2 for everyone "
                            "this match. The host's slot-2 card is not used.{}",
                            name, click_off)
                    .c_str());
    else if (!seat.can_bring_card)
        tooltip(fmt::format("{}'s launcher cannot bring a memory card (older build).", name).c_str());
    else if (!seat.has_card)
        tooltip(seat.is_local ? "No memory card enabled in your slot 1. Enable one on the\ndashboard to bring it to the match."
                              : fmt::format("{} has no slot-1 memory card to bring.", name).c_str());
    else
        tooltip(
            seat.is_local
                ? "Your slot-1 memory card can be slot 2 for everyone this match. Click to turn it on."
                : fmt::format("{} has a memory card but has not offered it. Only {} can turn\nthat on.", name, name).c_str());
}

void draw_status(const LauncherModel* model, const TovelLauncherCNetplaySeat& seat, const LauncherTheme& theme) {
    const auto show = [](const ThemeColor& c, const char* text) { ImGui::TextColored(color(c), "%s", tr(text)); };
    if (!seat.name[0]) return show(theme.faint, "Waiting");
    const char* help = nullptr;
    std::string files;
    if (seat.is_host) {
        show(theme.accent, "Host");
    } else if (seat.is_spectator) {
        show(theme.faint, "Watching");
        help = "Runs the match in sync. Its controllers do not reach the game.";
    } else if (seat.missing_mods > 0) {
        show(theme.warning, "Needs mods");
    } else if (seat.missing_files > 0) {
        show(theme.warning, "Needs files");
        files = fmt::format("Has to select: {}", lobby_files_labels(model, seat.files));
        help = files.c_str();
    } else if (seat.ready) {
        show(theme.good, "Connected");
    } else {
        show(theme.warning, "Not ready");
        help = "Has not selected their copy of the game yet.";
    }
    std::string text = text_or(help, "");
    if (seat.bios_known)
        text += fmt::format("{}BIOS: {}{}", text.empty() ? "" : "\n", seat.runs_openbios ? "OpenBIOS" : "SCPH-1001",
                            seat.has_retail_bios ? "" : " (no SCPH dump)");
    tooltip(text.c_str());
}

void draw_kick(const LauncherModel* model, const LobbySnapshot& room, const TovelLauncherCNetplaySeat& seat, int number) {
    const Net net(model);
    if (!seat.name[0] || !room.is_host || seat.is_local) return;
    const bool possible = net.has(&NetLayer::kick) && !seat.is_host;
    if (button_if(possible, "×##kick", {26, 26})) net(&NetLayer::kick, number);
    tooltip(possible ? "Kick player" : seat.is_host ? "Cannot kick the host" : "Kick unavailable");
}

void draw_lobby_seat_row(LauncherModel* model, const LobbySnapshot& room, const SeatTable& table, int row,
                         const LauncherTheme& theme) {
    constexpr float HEIGHT = 42;
    const TovelLauncherCNetplaySeat& seat = table.seats[row];
    const float line = ImGui::GetTextLineHeight();
    ImGui::TableNextRow(0, HEIGHT);
    ImGui::TableNextColumn();
    const ImVec2 at = ImGui::GetCursorPos();
    const auto center = [&](float height) { ImGui::SetCursorPosY(at.y + (HEIGHT - 6 - height) / 2); };
    ImGui::Selectable("##member_row_drop", seat.is_local != 0,
                      ImGuiSelectableFlags_SpanAllColumns | ImGuiSelectableFlags_AllowItemOverlap, {0, HEIGHT - 6});
    take_drop(model, room, table, row);
    ImGui::SetCursorPosX(at.x);
    center(line);
    draw_handle(model, room, table, row, theme);
    ImGui::SameLine(0, 4);
    ImGui::Text("%c%d", table.prefix(), row + 1);
    ImGui::TableNextColumn();
    center(line);
    if (seat.name[0]) {
        np_draw_country_flag(theme, seat.country);
        ImGui::TextUnformatted(emoji_display(seat.name).c_str());
        if (!seat.is_local) np_player_menu(model, seat.account, seat.name, nullptr);
        if (row == 1 && !table.watching && model->profile->is_playstation()) draw_card(model, room, seat, theme);
    } else {
        muted_text(table.watching ? "Open seat" : "Open slot");
    }
    ImGui::TableNextColumn();
    center(line);
    draw_status(model, seat, theme);
    ImGui::TableNextColumn();
    center(line);
    muted_text(seat.name[0] && seat.latency_ms >= 0 ? fmt::format("{} ms", seat.latency_ms).c_str() : "—");
    ImGui::TableNextColumn();
    center(26);
    draw_kick(model, room, seat, table.base + row);
}

void draw_table(LauncherModel* model, const LobbySnapshot& room, const SeatTable& table, const LauncherTheme& theme) {
    ImGui::PushStyleVar(ImGuiStyleVar_CellPadding, {8, 3});
    if (ImGui::BeginTable(table.id, 5, ImGuiTableFlags_BordersInnerH)) {
        ImGui::TableSetupColumn("slot", ImGuiTableColumnFlags_WidthFixed, 50);
        ImGui::TableSetupColumn("player", ImGuiTableColumnFlags_WidthStretch);
        ImGui::TableSetupColumn("status", ImGuiTableColumnFlags_WidthFixed, 96);
        ImGui::TableSetupColumn("latency", ImGuiTableColumnFlags_WidthFixed, 62);
        ImGui::TableSetupColumn("kick", ImGuiTableColumnFlags_WidthFixed, 28);
        for (int row = table.first; row < table.first + table.count; row++) {
            ImGui::PushID(table.base + row);
            draw_lobby_seat_row(model, room, table, row, theme);
            ImGui::PopID();
        }
        ImGui::EndTable();
    }
    ImGui::PopStyleVar();
    gap(6);
}

void draw_linked_consoles(LauncherModel* model, const LobbySnapshot& room, const LauncherTheme& theme) {
    ImGui::TextColored(color(theme.note), "%s", tr("PSX-Link lobby"));
    ImGui::SameLine(0, 0);
    muted_text(" — two linked consoles, 2 players each");
    muted_text("Console A — Players 1 & 2");
    draw_table(model, room, {"lobby_players_a", room.seats, 0, 2, 0, false}, theme);
    muted_text("Console B — Players 3 & 4");
    draw_table(model, room, {"lobby_players_b", room.seats, 2, std::min(room.capacity, 4) - 2, 0, false}, theme);
    const bool nobody = !room.seats[2].name[0] && (room.capacity == 3 || !room.seats[3].name[0]);
    if (nobody) muted_text("Console B is empty — the match will start as a standard 2-player race.");
}

void draw_spectators(LauncherModel* model, const LobbySnapshot& room, const LauncherTheme& theme) {
    if (!room.spectator_slots) return;
    muted_text("Spectators");
    draw_table(model, room, {"lobby_spectators", room.spectators, 0, room.spectator_slots, room.spectator_base, true}, theme);
    for (const TovelLauncherCNetplaySeat& seat : room.spectators)
        if (seat.name[0] && seat.is_host)
            wrapped_text(tr(seat.is_local ? "You are hosting from the spectator table: you keep save states and the "
                                            "host controls; your controller is not in the game."
                                          : "The host is spectating and still runs the match."),
                         theme.faint);
}

// Shows which BIOS the match uses, because it must be the same for everyone. If it isn't known which BIOS a player has, the
// player counts as having only OpenBIOS.
void draw_bios_agreement(const LobbySnapshot& room, const LauncherTheme& theme) {
    bool host_has_ours = false, all_have_retail = true, host_seated = false;
    for (int i = 0; i < room.capacity; i++) {
        const TovelLauncherCNetplaySeat& seat = room.seats[i];
        if (!seat.name[0]) continue;
        host_seated |= seat.is_host != 0;
        host_has_ours |= seat.is_host && (!seat.bios_known || seat.runs_openbios);
        all_have_retail &= seat.bios_known && seat.has_retail_bios;
    }
    if (room.seated < 2 && !host_seated) return;
    const bool agreed = host_has_ours || all_have_retail;
    const char* text = host_has_ours     ? "Host has selected OpenBIOS for this session."
                       : all_have_retail ? "All users agree on proprietary BIOS SCPH1001.bin for this session."
                                         : "1 or more users lacks proprietary BIOS, using OpenBIOS for this session instead.";
    wrapped_text(tr(text), agreed ? theme.good : theme.warning);
    wrapped_text(tr("Note: Save states are not cross compatible with SCPH1001 and OpenBIOS sessions"), theme.faint);
}

void draw_swap_result(LauncherModel* model, const Net& net, const LauncherTheme& theme) {
    const int result = net(&NetLayer::swap_result);
    if (result > 0) muted_text("Waiting for the other player to accept the seat swap…");
    if (result < 0) {
        ImGui::TextColored(color(theme.warning), "%s", tr("That player kept their seat."));
        ImGui::SameLine();
        if (ImGui::SmallButton("OK##swapres")) net(&NetLayer::swap_result_clear);
    }
    const double left = model->netplay.room.swaps_declined_until - ImGui::GetTime();
    if (left > 0) muted_text(fmt::format("Declining seat requests for another {} s.", int(left) + 1).c_str());
}

} // namespace

void draw_seats(LauncherModel* model, const LobbySnapshot& room, const LauncherTheme& theme) {
    const Net net(model);
    ImGui::TextColored(color(theme.accent), "%s", tr("PLAYERS"));
    ImGui::SameLine(0, 0);
    muted_text(fmt::format("  {} / {} seated", room.seated, room.capacity).c_str());
    if (!model->netplay.status.empty()) wrapped_text(model->netplay.status, theme.warning);
    gap(4);
    if (room.linked) {
        draw_linked_consoles(model, room, theme);
    } else {
        if (room.spectator_slots) muted_text("Players");
        draw_table(model, room, {"lobby_players", room.seats, 0, room.capacity, 0, false}, theme);
    }
    const TovelLauncherCNetplaySeat& second = room.seats[1];
    const bool cards_allowed = !net.has(&NetLayer::guest_cards_allowed) || net(&NetLayer::guest_cards_allowed);
    if (model->profile->is_playstation() && second.name[0] && second.offers_card && cards_allowed)
        wrapped_text(
            fmt::format("P2 ({}) brings their memory card — it is slot 2 for everyone this match.", emoji_display(second.name)),
            theme.faint);
    draw_spectators(model, room, theme);
    if (model->profile->is_playstation()) draw_bios_agreement(room, theme);
    draw_swap_result(model, net, theme);
}
