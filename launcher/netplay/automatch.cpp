// Automatch, which pairs waiting players, and the footer below the lobbies.
#include "launcher/netplay/netplay_local.h"

#include <algorithm>
#include <fmt/core.h>

enum { QUEUED = 1, OFFERED, ACCEPTED }; // values of match_state

static void np_automatch_queue(LauncherModel* model, const char* id) {
    const Net net(model);
    // This call sets the reason that is read below, so it must come first.
    const bool joined = net.succeeds(&NetLayer::queue_join, id);
    const std::string reason = net.text(&NetLayer::matchmaking_error);
    model->netplay.status = joined ? "" : text_or(reason.c_str(), "Could not join the automatch queue.");
}

void draw_automatch_dialog(LauncherModel* model, const LauncherTheme& theme) {
    const Net net(model);
    bool& open = model->netplay.open.automatch;
    wrapped_text(tr("Pick a queue. The server owns these settings for the whole match -- both players agreed to them "
                    "by queueing here, so neither side can change them once a pair is found."),
                 theme.faint);
    gap(4);
    const int count = net.count(&NetLayer::queue_count);
    if (count < 1) wrapped_text(tr("This server has no automatch queues."), theme.warning);
    for (int i = 0; i < count; i++) {
        TovelLauncherCNetplayQueue queue;
        if (!net.get(&NetLayer::queue_get, i, queue)) continue;
        ImGui::PushID(i);
        if (ImGui::Button(text_or(queue.label, queue.id), {280, 34})) {
            np_automatch_queue(model, queue.id);
            open = false;
        }
        if (queue.description[0]) wrapped_text(queue.description, theme.faint);
        if (queue.release[0]) muted_text(fmt::format("Release {}", queue.release).c_str());
        ImGui::PopID();
    }
    gap(4);
    if (leave_button("Cancel", {120, 32})) open = false;
}

static void draw_opponent(const TovelLauncherCNetplayMatchOffer& offer, const LauncherTheme& theme) {
    np_draw_country_flag(theme, offer.country);
    ImGui::TextUnformatted(emoji_display(text_or(offer.opponent, "Opponent")).c_str());
    if (offer.handle[0]) {
        ImGui::SameLine(0, 6);
        muted_text(fmt::format("@{}", offer.handle).c_str());
    }
    if (offer.queue[0]) muted_text(fmt::format("Queue: {}", offer.queue).c_str());
    muted_text(offer.latency_ms < 0 ? "Estimated latency: unknown"
                                    : fmt::format("Estimated latency: ~{} ms", offer.latency_ms).c_str());
}

bool np_match_offered(const LauncherModel* model) {
    const int state = Net(model)(&NetLayer::match_state);
    return state == OFFERED || state == ACCEPTED;
}

void draw_match_found_dialog(LauncherModel* model, const LauncherTheme& theme) {
    constexpr int LAST_SECONDS = 5;
    const Net net(model);
    const int state = net(&NetLayer::match_state);
    TovelLauncherCNetplayMatchOffer offer = {};
    const bool known = net(&NetLayer::match_offer_get, &offer);
    end_text(offer.opponent), end_text(offer.handle), end_text(offer.country), end_text(offer.queue);
    if (known)
        draw_opponent(offer, theme);
    else
        ImGui::TextUnformatted(tr("An opponent is ready."));
    gap(6);
    if (state == ACCEPTED) {
        ImGui::TextColored(color(theme.accent), "Waiting for %s to accept...",
                           emoji_display(text_or(offer.opponent, "the other player")).c_str());
        return muted_text("If they decline you go back to the front of the queue, not the back.");
    }
    if (known)
        ImGui::TextColored(color(offer.seconds > LAST_SECONDS ? theme.text : theme.warning), "Auto-declines in %ds",
                           offer.seconds);
    if (ImGui::Button(tr("Accept"), {140, 34})) net(&NetLayer::match_answer, 1);
    ImGui::SameLine();
    if (ImGui::Button(tr("Decline"), {140, 34})) net(&NetLayer::match_answer, 0);
    muted_text("Declining or letting this lapse puts you on a short queue cooldown.");
}

// --- Footer ---

struct Automatch {
    bool offered;
    int state, waiting;
    std::string label;
    const char* help;
    bool can_press() const { return offered && state != OFFERED && state != ACCEPTED; }
};

static Automatch automatch_now(const Net& net) {
    Automatch a = {net(&NetLayer::automatch_offered) != 0, net(&NetLayer::match_state), net(&NetLayer::queue_waiting),
                   tr("Automatch"), "Queue for a match against anyone else waiting"};
    const int seconds = std::max(net(&NetLayer::queue_seconds), 0);
    if (a.state == QUEUED) a.label = fmt::format("{} {}:{:02}", tr("Queued"), seconds / 60, seconds % 60);
    a.label = emoji_display("⚡ " + a.label);
    if (!net.has(&NetLayer::automatch_offered))
        a.help = "This build has no automatch support yet";
    else if (!a.offered)
        a.help = "This lobby server does not offer automatch";
    else if (!a.can_press())
        a.help = "Answer the match offer to continue";
    else if (a.state == QUEUED)
        a.help =
            a.waiting < 1 ? "Nobody else is waiting yet - click to leave" : "Others are waiting in this queue - click to leave";
    return a;
}

static void press_automatch(LauncherModel* model, const Automatch& automatch) {
    const Net net(model);
    if (automatch.state == QUEUED)
        net(&NetLayer::queue_leave);
    else if (net(&NetLayer::queue_count) > 1)
        model->netplay.open.automatch = true;
    else
        np_automatch_queue(model, "");
}

static void open_server_dialog(LauncherModel* model) {
    copy_text(model->netplay.server.edit, Net(model).text(&NetLayer::lobby_url_get).c_str());
    model->netplay.open.server = true;
}

static void open_join_direct(LauncherModel* model) {
    model->netplay.status.clear();
    model->netplay.joining.password[0] = 0;
    model->netplay.open.join_direct = true;
}

static void press_refresh(LauncherModel* model) {
    model->netplay.status.clear();
    np_refresh_list(model);
}

static void draw_narrow_footer(LauncherModel* model, const Automatch& automatch) {
    if (ImGui::Button("Actions##np_footer", {160, 46})) ImGui::OpenPopup("##netplay_footer_menu");
    if (!ImGui::BeginPopup("##netplay_footer_menu")) return;
    if (ImGui::MenuItem(tr("Host Lobby"))) open_host_dialog(model);
    if (ImGui::MenuItem(tr("Network Settings"))) open_server_dialog(model);
    if (ImGui::MenuItem(tr("Refresh"))) press_refresh(model);
    if (is_lan(model)) {
        if (ImGui::MenuItem(tr("Join Direct"))) open_join_direct(model);
    } else if (ImGui::MenuItem(automatch.label.c_str(), nullptr, false, automatch.can_press())) {
        press_automatch(model, automatch);
    }
    ImGui::EndPopup();
}

void draw_browser_footer(LauncherModel* model, const LauncherTheme& theme) {
    constexpr float NARROW = 708, HEIGHT = 46, LAST_WIDTH = 190;
    const Automatch automatch = automatch_now(Net(model));
    const ImVec2 at = ImGui::GetCursorPos();
    if (ImGui::GetContentRegionAvail().x < NARROW) return draw_narrow_footer(model, automatch);
    if (neon_cta("##np_host", tr("Host Lobby"), {190, HEIGHT}, true, false)) open_host_dialog(model);
    ImGui::SameLine(0, 16);
    if (ImGui::Button(tr("Network Settings"), {170, HEIGHT})) open_server_dialog(model);
    ImGui::SameLine(0, 10);
    if (ImGui::Button(tr("Refresh"), {120, HEIGHT})) press_refresh(model);
    tooltip("Reload server lobbies and rescan LAN/Direct IP");
    const float right = ImGui::GetContentRegionMax().x - LAST_WIDTH;
    ImGui::SetCursorPos({right, at.y});
    if (is_lan(model)) {
        if (ImGui::Button(tr("Join Direct"), {LAST_WIDTH, HEIGHT})) open_join_direct(model);
        return;
    }
    if (neon_cta("##np_automatch", automatch.label.c_str(), {LAST_WIDTH, HEIGHT}, automatch.can_press(), false))
        press_automatch(model, automatch);
    tooltip(automatch.help);
    if (automatch.state != QUEUED) return;
    const std::string waiting = fmt::format("{} waiting", automatch.waiting);
    ImGui::SetCursorPos({right + (LAST_WIDTH - ImGui::CalcTextSize(waiting.c_str()).x) / 2, at.y + HEIGHT + 2});
    ImGui::TextColored(color(theme.faint), "%s", waiting.c_str());
}
