// The first online pages, where the player chooses LAN or online, and signs in. This file also handles errors and matches that
// the layer reports.
#include "launcher/mod_provider.h"
#include "launcher/netplay/netplay_local.h"
#include "launcher/pages/mod_commit.h"

#include "common/log.h"

#include <algorithm>
#include <fmt/core.h>

bool is_lan(const LauncherModel* model) { return model->settings.netplay_mode != NETPLAY_ONLINE; }

bool offers_sign_in(const Net& net) {
    return net.has_all(&NetLayer::signin_offered, &NetLayer::signin_begin, &NetLayer::auth_state) &&
           net(&NetLayer::signin_offered);
}

// --- The player's name ---

std::string np_effective_name(const LauncherModel* model) {
    const Net net(model);
    const std::string account = net(&NetLayer::auth_state) == SIGNED_IN ? net.text(&NetLayer::account_name) : "";
    return account.empty() ? model->settings.player_name : account;
}

void np_open_name_modal(LauncherModel* model) {
    copy_text(model->netplay.naming.edit, emoji_display(np_effective_name(model)).c_str());
    model->netplay.naming.error.clear();
    model->netplay.open.name = true;
}

bool netplay_shows_name(const LauncherModel* model) {
    return launcher_model_netplay_available(model) && (model->view == VIEW_NETPLAY || model->view == VIEW_NETPLAY_MODE);
}

void draw_netplay_name_button(LauncherModel* model, float width, float height) {
    const std::string name = emoji_display(np_effective_name(model));
    const std::string label = (name.empty() ? tr("Set player name") : name) + "###player_name_button";
    if (ImGui::Button(label.c_str(), {width, height})) np_open_name_modal(model);
}

// --- Where the player is ---

void netplay_follow_room(LauncherModel* model) {
    const Net net(model);
    if (!net.layer) return;
    LauncherNetplayPages& pages = model->netplay;
    const bool in_room = net.has(&NetLayer::in_room) ? net(&NetLayer::in_room) : pages.room.is_lan;
    if (in_room == (model->view == VIEW_LOBBY)) return;
    pages.room.settings_read = false;
    if (in_room) return launcher_model_set_view(model, VIEW_LOBBY);
    pages.room.is_lan = pages.open.room_settings = pages.open.room_mods = false;
    pages.open.rom_needed = pages.open.files = false;
    launcher_model_set_view(model, VIEW_NETPLAY);
    pages.list_requested = false;
}

// --- Errors of the layer ---

static constexpr struct {
    const char *code, *text;
} ERRORS[] = {
    {"password_invalid", "That password can't be used. Use a shorter one without control characters."},
    {"need_players", "Need two players before starting."},
    {"missing_endpoints", "Peer connection info missing — have guests rejoin, then retry Play."},
    {"host_slot_fixed", "Host stays in seat 1. Rearrange guests among the other seats."},
    {"not_host", "Only the host can start the match."},
    {"not_all_ready", "Lobby server is outdated (ready gate). Retry Play, or redeploy tovel-net-server main."},
    {"connect_timeout_ice", "Online connection timed out. Allow the game through your firewall, then rejoin and retry."},
    {"connect_timeout_lan",
     "LAN connection timed out. Check the address, firewall, and that both players are still in the lobby."},
    {"peer_disconnected", "The other player stopped responding. Rejoin to retry."},
    {"transport_unavailable", "Online transport could not start. This build must include ICE/NAT traversal."},
    {"netplay_start_failed", "Netplay could not start. Check the log and retry."},
    {"disc_mismatch", "Disc dump does not match the host (TOC / tracks). Mount the same supported .cue dump."},
    {"version_mismatch", "Game version does not match the lobby."},
    {"game_mismatch", "This lobby is for a different game."},
    {"peer_needs_mods", "Cannot start yet: a player is missing mods this lobby uses. Open Mods to see who, "
                        "or turn the mod off."},
    {"peer_not_ready", "Cannot start yet: a player has not selected their copy of the game."},
    {"local_not_ready", "Cannot start yet: select your copy of the game first."},
    {"peer_needs_files", "Cannot start yet: a player has not selected the files this lobby's mods need (a ROM of "
                         "another game)."},
    {"need_mods", "This lobby needs mods you do not have. Open Mods to see which, install them, then join again."},
    {"mod_offer_too_large", "Too many mods installed to announce to the lobby. Remove some and try again."},
};

static std::string error_text(const Net& net, const std::string& code) {
    for (const auto& error : ERRORS)
        if (code == error.code) return error.text;
    if (const char* relay = launcher_model_relay_error_text(code.c_str(), net(&NetLayer::relay_active, 0))) return relay;
    if (code != "cooldown") return fmt::format("Lobby error: {}", code);
    const std::string reason = net.text(&NetLayer::matchmaking_error);
    return fmt::format("Matchmaking: {}", reason.empty() ? "Cooldown For Declining" : reason);
}

void np_ingest_last_error(LauncherModel* model) {
    const Net net(model);
    LauncherNetplayPages& pages = model->netplay;
    const std::string code = net.text(&NetLayer::last_error);
    if (code.empty()) return;
    if (code == "name_rejected") {
        model->settings.player_name[0] = 0;
        np_open_name_modal(model);
        pages.naming.error = "That name can't be used. Please pick another one.";
    } else if (code == "lobby_name_rejected") {
        pages.hosting.name_error = "That lobby name can't be used. Please rename the lobby.";
        pages.open.host = true;
    } else {
        pages.status = error_text(net, code);
    }
    net(&NetLayer::clear_last_error);
}

// --- A match begins ---

static bool apply_mods(LauncherModel* model, const Net& net, u32 session) {
    const TovelLauncherCModProvider* mods = model->info.mod_provider;
    if (!mods || !mods->commit_netplay) return true;
    auto& refused = model->netplay.room.refused_launch;
    const std::string now = fmt::format("{}\n{}", session, mods_of_match(model, net));
    if (now != refused.mods) {
        refused = {};
        if (mods->commit_netplay(mods->user_data, launcher_model_effective_rom_path(model))) return true;
        model->error = text_or(mods->error ? mods->error(mods->user_data) : "", "");
        refused = {now, model->error.empty() ? "this lobby's mods could not be applied on this machine." : model->error};
    }
    model->netplay.status = fmt::format("Cannot start: {}", refused.why);
    return false;
}

void np_try_launch(LauncherModel* model) {
    const Net net(model);
    LauncherNetplayPages& pages = model->netplay;
    TovelLauncherCNetplayLaunch launch = {};
    if (!net(&NetLayer::launch_take, &launch) || !launch.session) return;
    if (!launcher_model_can_launch(model)) {
        log_plain_error("netplay: launch refused: no verified %s selected", model->info.media_noun);
        pages.status = fmt::format("Cannot start: select your {} first.", model->info.media_noun);
        net(&NetLayer::launch_ack);
        return;
    }
    if (!apply_mods(model, net, launch.session)) return;
    model->settings.netplay_launch = launch;
    net(&NetLayer::launch_ack);
    model->action = ACTION_PLAY;
}

// --- LAN or online ---

void draw_display_choice(LauncherModel* model) {
    const TovelLauncherCChoices& layouts = model->info.display_layouts;
    i32& chosen = model->settings.display_layout;
    if (layouts.count < 2) return;
    chosen = std::clamp(chosen, 0, layouts.count - 1);
    ImGui::SetNextItemWidth(200);
    if (ImGui::BeginCombo("Your display##netplay_view", tr(layouts.labels[chosen]))) {
        for (int i = 0; i < layouts.count; i++)
            if (combo_choice(tr(layouts.labels[i]), i == chosen)) chosen = i;
        ImGui::EndCombo();
    }
    tooltip("Only changes your view. Other players can use a different size.");
    ImGui::Spacing();
}

void np_copyable_readonly_input(const char* id, const std::string& text, float width, const LauncherTheme& theme) {
    constexpr float DARKER = 0.65f;
    const ThemeColor& p = theme.panel;
    const ImVec4 back = {p.r * DARKER, p.g * DARKER, p.b * DARKER, p.a};
    ImGui::PushStyleColor(ImGuiCol_Text, color(theme.faint));
    for (const ImGuiCol role : {ImGuiCol_FrameBg, ImGuiCol_FrameBgHovered, ImGuiCol_FrameBgActive})
        ImGui::PushStyleColor(role, back);
    ImGui::SetNextItemWidth(width);
    ImGui::InputText(id, const_cast<char*>(text.c_str()), text.size() + 1, ImGuiInputTextFlags_ReadOnly);
    ImGui::PopStyleColor(4);
}

static bool np_mode_card(const LauncherTheme& theme, const char* id, const char* title, const char* text, float width,
                         bool primary) {
    constexpr float HEIGHT = 150, ROUNDING = 10, LEFT = 20;
    ImGui::PushID(id);
    const ImVec2 at = ImGui::GetCursorScreenPos(), end = {at.x + width, at.y + HEIGHT};
    const bool pressed = ImGui::InvisibleButton("##card", {width, HEIGHT});
    const bool lit = ImGui::IsItemHovered() || ImGui::IsItemFocused();
    ImDrawList* draw = ImGui::GetWindowDrawList();
    draw->AddRectFilled(at, end, packed(lit ? theme.hovered : theme.panel), ROUNDING);
    draw->AddRect(at, end, packed(!lit ? theme.border : primary ? theme.accent : theme.note), ROUNDING, 0, lit ? 2 : 1);
    draw->AddText({at.x + LEFT, at.y + 18}, packed(primary ? theme.accent : theme.text), tr(title));
    draw->AddText(ImGui::GetFont(), ImGui::GetFontSize(), {at.x + LEFT, at.y + 50}, packed(theme.faint), tr(text), nullptr,
                  width - 48);
    ImGui::PopID();
    return pressed;
}

static void go_to_lobbies(LauncherModel* model, int mode, const char* status) {
    model->settings.netplay_mode = mode;
    launcher_model_set_view(model, VIEW_NETPLAY);
    model->netplay.list_requested = false;
    model->netplay.status = status;
}
static void go_online(LauncherModel* model) { go_to_lobbies(model, NETPLAY_ONLINE, "Connecting to lobby server…"); }

// Returns true during the first seconds of checking a saved sign-in. In this time, players can't continue as guests yet.
static bool is_checked_quietly(LauncherModel* model, int state) {
    constexpr double PATIENCE = 5;
    double& since = model->netplay.quiet_signin_since;
    const double now = ImGui::GetTime();
    if (state != SIGN_IN_CHECKING)
        since = 0;
    else if (!since)
        since = now;
    return since && now - since < PATIENCE;
}

static void draw_sign_in_state(const Net& net, int state, bool quiet, const LauncherTheme& theme) {
    constexpr float WIDTH = 760;
    const std::string error = net.text(&NetLayer::signin_error);
    if (state == SIGN_IN_CHECKING)
        muted_text(quiet ? "Checking your saved sign-in…" : "Still checking your saved sign-in — you can continue as a guest.");
    if (state == SIGNED_IN) {
        muted_text("Signed in as");
        ImGui::SameLine(0, 6);
        ImGui::TextColored(color(theme.good), "%s", emoji_display(net.text(&NetLayer::account_name)).c_str());
    }
    if (state == NOT_SIGNED_IN)
        wrapped_text(fmt::format("Not signed in{}{}", error.empty() ? "" : " — ", error), theme.warning, WIDTH);
}

void draw_netplay_mode_page(LauncherModel* model, const LauncherTheme& theme, int) {
    constexpr float WIDEST_TEXT = 760, CARD_GAP = 24;
    const Net net(model);
    if (!net.layer) return;
    draw_display_choice(model);
    net(&NetLayer::poll);
    eyebrow_tracked("NETPLAY");
    gap(4);
    const float room = ImGui::GetContentRegionAvail().x;
    if (!model->netplay.status.empty()) wrapped_text(model->netplay.status, theme.warning, std::min(WIDEST_TEXT, room));
    wrapped_text(tr("How do you want to play? You can change this any time by coming back here."), theme.faint,
                 std::min(WIDEST_TEXT, room));
    gap(18);
    const float width = room > 900 ? 420 : (room - 30) / 2;
    if (np_mode_card(theme, "lan", "LAN / Direct IP",
                     "Play with someone on your network, or connect straight to an address they give you. No account, "
                     "no lobby server.",
                     width, false))
        go_to_lobbies(model, NETPLAY_LAN, "");
    ImGui::SameLine(0, CARD_GAP);

    const bool offered = offers_sign_in(net);
    const int state = offered ? net(&NetLayer::auth_state) : 0;
    const bool quiet = is_checked_quietly(model, state);
    ImGui::BeginDisabled(quiet);
    const bool online =
        np_mode_card(theme, "online", "Online Netplay",
                     !offered ? "Find players on the lobby server. This server does not offer sign-in, so you will play "
                                "as a guest."
                     : quiet  ? "Checking your saved sign-in…"
                              : "Find players on the lobby server. Sign in with Discord so your name is yours across sessions.",
                     width, true);
    ImGui::EndDisabled();
    if (online && (!offered || state == SIGNED_IN))
        go_online(model);
    else if (online)
        launcher_model_set_view(model, VIEW_SIGN_IN);
    gap(18);
    if (offered) draw_sign_in_state(net, state, quiet, theme);
}

// --- Signing in ---

static void draw_waiting(LauncherModel* model, const Net& net, const LauncherTheme& theme) {
    constexpr double PATIENCE = 10;
    double& since = model->netplay.signin_waiting_since;
    const double now = ImGui::GetTime();
    if (!since) since = now;
    ImGui::TextColored(color(theme.accent), "%s", tr("Waiting for Discord…"));
    wrapped_text(tr("Finish signing in on the page that opened in your browser. This screen will move on by itself."),
                 theme.faint, 640);
    if (now - since <= PATIENCE) return;
    gap(8);
    muted_text("Still waiting. If the browser never opened, or you closed the page, start again:");
    if (!ImGui::Button(tr("Retry Discord Sign In"), {240, 36})) return;
    since = now;
    net(&NetLayer::signin_begin);
}

void draw_sign_in(LauncherModel* model, const LauncherTheme& theme, int) {
    constexpr float WIDTH = 640;
    const Net net(model);
    if (!net.layer) return;
    net(&NetLayer::poll);
    const int state = net(&NetLayer::auth_state);
    if (state == SIGNED_IN) return go_online(model);
    eyebrow_tracked("SIGN IN");
    gap(4);
    wrapped_text(tr("Signing in with Discord gives you a name that is yours across sessions and devices, on this "
                    "server and any other that uses it."),
                 theme.text, WIDTH);
    wrapped_text(tr("Online play on this server needs an account. LAN and Direct IP do not — go back and pick those "
                    "to play without signing in."),
                 theme.faint, WIDTH);
    gap(16);
    if (state == SIGN_IN_CHECKING) {
        draw_waiting(model, net, theme);
    } else {
        model->netplay.signin_waiting_since = 0;
        if (ImGui::Button(tr("Sign in with Discord"), {240, 40})) net(&NetLayer::signin_begin);
        const std::string error = net.text(&NetLayer::signin_error);
        if (state == NOT_SIGNED_IN && !error.empty()) wrapped_text(error, theme.warning, WIDTH);
    }
    gap(20);
    if (ImGui::Button(tr("Back"), {120, 34})) launcher_model_set_view(model, VIEW_NETPLAY_MODE);
}

// --- Around the views ---

bool draw_netplay_footer(LauncherModel* model, const LauncherTheme& theme) {
    if (!launcher_model_netplay_available(model) || !is_netplay_view(model->view)) return false;
    if (model->view == VIEW_NETPLAY) draw_browser_footer(model, theme);
    if (model->view == VIEW_LOBBY) draw_room_footer(model, theme);
    return true;
}
