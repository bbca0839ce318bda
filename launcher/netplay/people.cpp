// The player's own name; ignoring, blocking and reporting other players; and chat.
#include "launcher/netplay/netplay_local.h"
#include "launcher/online/emoji.h"
#include "launcher/online/moderation.h"

#include <algorithm>
#include <fmt/core.h>

void np_draw_country_flag(const LauncherTheme& theme, const char* code) {
    constexpr u32 REGIONAL_A = 0x1F1E6;
    const char a = uppered(code[0]), b = a ? uppered(code[1]) : 0;
    if (a < 'A' || a > 'Z' || b < 'A' || b > 'Z') return;
    const std::string letters = {a, b};
    const std::string flag = utf8_text(REGIONAL_A + u32(a - 'A')) + utf8_text(REGIONAL_A + u32(b - 'A'));
    if (emoji_has_picture(flag)) {
        ImGui::TextUnformatted(emoji_display(flag).c_str());
        tooltip(letters.c_str());
    } else {
        ImGui::TextColored(color(theme.faint), "[%s]", letters.c_str());
    }
    ImGui::SameLine(0, 6);
}

// --- Ignoring, blocking and reporting ---

static void menu_switch(const char* label, const char* help, bool on, bool enabled, int level, const char* account,
                        const char* name) {
    if (ImGui::MenuItem(tr(label), nullptr, on, enabled))
        tovel_moderation_set(account, name, on ? int(MODERATION_NONE) : level);
    tooltip(help);
}

void np_player_menu(LauncherModel* model, const char* account, const char* name, const char* message) {
    if (is_lan(model) || !ImGui::BeginPopupContextItem("##player_menu")) return;
    LauncherNetplayPages& pages = model->netplay;
    muted_text(emoji_display(text_or(name, "Player")).c_str());
    ImGui::Separator();
    if (!has_text(account)) {
        muted_text("Signed-out players cannot be ignored:");
        muted_text("there is no account to remember.");
        return ImGui::EndPopup();
    }
    const int level = tovel_moderation_level(account);
    const bool blocked = level == MODERATION_BLOCKED;
    menu_switch("Ignore Player",
                blocked ? "Already blocked, which includes this" : "Hide their chat. They can still be in your lobby.",
                level != MODERATION_NONE, !blocked, MODERATION_IGNORED, account, name);
    menu_switch("Block Player", "Hide their chat, hide them from the lists, and ask the matchmaker not to pair you.", blocked,
                true, MODERATION_BLOCKED, account, name);
    if (has_text(message) && Net(model).has(&NetLayer::report)) {
        ImGui::Separator();
        if (ImGui::MenuItem(tr("Report Message..."))) {
            copy_text(pages.report.message, message);
            pages.report.name = text_or(name, "Player");
            pages.report.reason = pages.report.note[0] = 0;
            pages.report.error.clear();
            pages.open.report = true;
        }
        tooltip("Send this line to the server's moderation queue. The server records what IT relayed, not text from here.");
    }
    ImGui::Separator();
    if (ImGui::MenuItem(tr("Moderation list..."))) pages.open.moderation = true;
    ImGui::EndPopup();
}

void draw_report_dialog(LauncherModel* model, const LauncherTheme& theme) {
    static constexpr struct {
        const char *code, *label;
    } reasons[] = {{"harassment", "Harassment"},
                   {"hate_speech", "Hate speech"},
                   {"threats", "Threats"},
                   {"sexual_content", "Sexual content"},
                   {"spam", "Spam"},
                   {"cheating_claim", "Cheating claim"},
                   {"other", "Something else"}};
    LauncherNetplayPages& pages = model->netplay;
    const Net net(model);
    if (pages.report.reason < 0 || pages.report.reason >= int(std::size(reasons))) pages.report.reason = 0;
    muted_text("Reporting a message from");
    ImGui::SameLine(0, 6);
    ImGui::TextUnformatted(emoji_display(pages.report.name).c_str());
    gap(4);
    muted_text("Reason");
    ImGui::SetNextItemWidth(260);
    if (ImGui::BeginCombo("##report_reason", tr(reasons[pages.report.reason].label))) {
        for (int i = 0; i < int(std::size(reasons)); i++)
            if (combo_choice(tr(reasons[i].label), i == pages.report.reason)) pages.report.reason = i;
        ImGui::EndCombo();
    }
    muted_text("Anything to add (optional)");
    ImGui::SetNextItemWidth(460);
    ImGui::InputTextWithHint("##report_note", tr("What happened, in a sentence"), pages.report.note, sizeof pages.report.note);
    wrapped_text(tr("The server already has the message and records its own copy, along with a little of the "
                    "conversation around it. Nothing is sent from here except the reason and your note."),
                 theme.faint, 460);
    if (!pages.report.error.empty()) wrapped_text(pages.report.error, theme.warning, 460);
    gap(4);
    if (leave_button("Cancel", {120, 32})) pages.open.report = false;
    ImGui::SameLine();
    const bool can_send = net.has(&NetLayer::report) && pages.report.message[0];
    if (!button_if(can_send, tr("Send Report"), {150, 32})) return;
    const char* message = pages.report.message;
    if (net.succeeds(&NetLayer::report, &message, 1, reasons[pages.report.reason].code, pages.report.note)) {
        pages.open.report = false;
        pages.status = "Report sent to the moderation queue.";
    } else {
        pages.report.error = "Could not send the report. Are you still connected?";
    }
}

static void draw_moderation_table(const LauncherTheme& theme) {
    if (!ImGui::BeginTable("##mod_list", 3)) return;
    ImGui::TableSetupColumn(tr("Player"), ImGuiTableColumnFlags_WidthStretch);
    ImGui::TableSetupColumn(tr("State"), ImGuiTableColumnFlags_WidthFixed, 90);
    ImGui::TableSetupColumn("", ImGuiTableColumnFlags_WidthFixed, 90);
    ImGui::TableHeadersRow();
    std::string removed;
    for (const ModerationEntry& entry : tovel_moderation_entries()) {
        const bool blocked = entry.level == MODERATION_BLOCKED;
        ImGui::PushID(entry.id.c_str());
        ImGui::TableNextColumn();
        ImGui::AlignTextToFramePadding();
        ImGui::TextUnformatted(emoji_display(text_or(entry.label.c_str(), "(unknown)")).c_str());
        ImGui::TableNextColumn();
        ImGui::TextColored(color(blocked ? theme.warning : theme.faint), "%s", tr(blocked ? "Blocked" : "Ignored"));
        ImGui::TableNextColumn();
        if (ImGui::Button(tr("Remove"), {84, 0})) removed = entry.id;
        ImGui::PopID();
    }
    ImGui::EndTable();
    if (!removed.empty()) tovel_moderation_set(removed, "", MODERATION_NONE);
}

void draw_moderation_dialog(LauncherModel* model, const LauncherTheme& theme) {
    if (tovel_moderation_entries().empty()) {
        muted_text("Nobody is ignored or blocked.");
        muted_text("Right-click a player's name to add one.");
    } else {
        wrapped_text(tr("Names are only labels -- the list follows the account, so renaming does not escape it."), theme.faint);
        draw_moderation_table(theme);
    }
    gap(4);
    if (leave_button("Close", {120, 32})) model->netplay.open.moderation = false;
}

// --- The player's own name ---

static void draw_sign_in_part(LauncherModel* model, const Net& net, const LauncherTheme& theme) {
    constexpr float WIDTH = 360;
    std::string& error = model->netplay.naming.error;
    const int state = net(&NetLayer::auth_state);
    if (state == SIGNED_IN) {
        muted_text("Signed in as");
        ImGui::SameLine(0, 6);
        const std::string name = net.text(&NetLayer::account_name), handle = net.text(&NetLayer::account_handle);
        ImGui::TextColored(color(theme.good), "%s", name.empty() ? tr("Signed in") : emoji_display(name).c_str());
        if (!handle.empty()) {
            ImGui::SameLine(0, 6);
            muted_text(("@" + handle).c_str());
        }
        if (ImGui::Button(tr("Sign out"), {120, 30})) {
            net(&NetLayer::sign_out);
            error.clear();
        }
    } else if (state == SIGN_IN_CHECKING) {
        ImGui::TextColored(color(theme.accent), "%s", tr("Waiting for Discord…"));
        wrapped_text(tr("Finish signing in on the page that opened in your browser, then come back here."), theme.faint, WIDTH);
    } else {
        wrapped_text(tr("Sign in with Discord so your name is yours across sessions. Optional — you can play as a guest."),
                     theme.faint, WIDTH);
        const bool pressed = ImGui::Button(tr("Sign in with Discord"), {200, 32});
        // This call sets the reason that is read below, so it must come first.
        const bool begun = pressed && net.succeeds(&NetLayer::signin_begin);
        const std::string reason = net.text(&NetLayer::signin_error);
        if (pressed) error = begun ? "" : text_or(reason.c_str(), "Could not start the sign-in.");
        if (state == NOT_SIGNED_IN && !reason.empty()) wrapped_text(reason, theme.warning, WIDTH);
    }
    gap(2);
    ImGui::Separator();
    gap(2);
}

static void save_name(LauncherModel* model, const Net& net) {
    LauncherNetplayPages& pages = model->netplay;
    const std::string restored = emoji_restore(pages.naming.edit);
    const char* name = restored.c_str();
    const bool signed_in = offers_sign_in(net) && net(&NetLayer::auth_state) == SIGNED_IN;
    if (restored.size() >= sizeof model->settings.player_name) { // an emoji may take many bytes
        pages.naming.error = "That name is too long.";
        return;
    }
    if (net(&NetLayer::name_rejected, name) || (signed_in && !net.succeeds(&NetLayer::account_name_set, name))) {
        pages.naming.error = "That name can't be used. Please pick another one.";
        return;
    }
    const std::string old_lobby = std::string(model->settings.player_name) + "'s Lobby";
    if (!signed_in) {
        copy_text(model->settings.player_name, name);
        if (!pages.hosting.name[0] || old_lobby == emoji_restore(pages.hosting.name))
            copy_text(pages.hosting.name, emoji_display(fmt::format("{}'s Lobby", name)).c_str());
    }
    net(&NetLayer::set_player_name, name);
    pages.naming.error.clear();
    pages.open.name = false;
}

void draw_name_dialog(LauncherModel* model, const LauncherTheme& theme) {
    LauncherNetplayPages& pages = model->netplay;
    const Net net(model);
    const bool signs_in = offers_sign_in(net);
    if (signs_in) draw_sign_in_part(model, net, theme);
    muted_text(signs_in && net(&NetLayer::auth_state) == SIGNED_IN ? "Display name (other players see this)" : "Player name");
    ImGui::SetNextItemWidth(320);
    if (ImGui::IsWindowAppearing()) ImGui::SetKeyboardFocusHere();
    const bool entered =
        emoji_input("##player_name", "", pages.naming.edit, sizeof pages.naming.edit, ImGuiInputTextFlags_EnterReturnsTrue);
    if (ImGui::IsItemEdited()) pages.naming.error.clear();
    if (!pages.naming.error.empty()) wrapped_text(pages.naming.error, theme.warning, 320);
    gap(4);
    if (leave_button("Cancel", {120, 32})) {
        const std::string name = np_effective_name(model);
        copy_text(pages.naming.edit, emoji_display(name).c_str());
        pages.open.name = false;
        if (name.empty()) { // online play requires a name
            pages.naming.opened_once = false;
            launcher_model_set_view(model, VIEW_DASHBOARD);
        }
    }
    ImGui::SameLine();
    if (button_if(pages.naming.edit[0], tr("Save"), {120, 32}) || (entered && pages.naming.edit[0])) save_name(model, net);
}

// --- Chat ---

static void draw_chat_line(LauncherModel* model, const TovelLauncherCNetplayChatLine& line, const LauncherTheme& theme) {
    if (line.is_notice) return wrapped_text(emoji_display(line.text), theme.faint);
    if (!line.is_local && tovel_moderation_is_ignored(line.account)) return;
    ImGui::TextColored(color(line.is_local ? theme.good : theme.note), "%s", emoji_display(text_or(line.sender, "?")).c_str());
    if (!line.is_local) np_player_menu(model, line.account, line.sender, line.message);
    ImGui::SameLine(0, 6);
    wrapped_text(emoji_display(line.text), theme.text);
}

static void send_line(LauncherModel* model, const ChatPanelIo& io, LauncherNetplayPages::Chat& chat) {
    const std::string text = trimmed(emoji_restore(chat.input));
    if (text.empty()) return;
    if (Net(model).succeeds(io.send, text.c_str()))
        chat.input[0] = 0;
    else
        model->netplay.status = io.failure;
}

void draw_chat_panel(LauncherModel* model, const LauncherTheme& theme, const ChatPanelIo& io,
                     LauncherNetplayPages::Chat& chat) {
    const Net net(model);
    ImGui::PushID(io.id);
    ImGui::TextColored(color(theme.accent), "%s", tr(io.title));
    const float height = std::max(ImGui::GetContentRegionAvail().y - ImGui::GetFrameHeight() - 10, 80.f);
    ImGui::BeginChild("##chat_log", {0, height}, true);
    const int count = net.count(io.count);
    if (count <= 0) wrapped_text(tr(io.empty), theme.faint);
    u32 last = chat.last_seen;
    for (int i = 0; i < count; i++) {
        TovelLauncherCNetplayChatLine line;
        if (!net.get(io.get, i, line)) continue;
        ImGui::PushID(i);
        draw_chat_line(model, line, theme);
        ImGui::PopID();
        last = line.sequence;
    }
    if (last != chat.last_seen) ImGui::SetScrollHereY(1);
    chat.last_seen = last;
    ImGui::EndChild();

    ImGui::SetNextItemWidth(ImGui::GetContentRegionAvail().x - 80);
    if (chat.refocus) ImGui::SetKeyboardFocusHere();
    chat.refocus = false;
    const bool entered =
        emoji_input("##chat_edit", tr(io.hint), chat.input, sizeof chat.input, ImGuiInputTextFlags_EnterReturnsTrue);
    ImGui::SameLine(0, 8);
    const bool pressed = ImGui::Button(tr("Send"), {72, 0});
    chat.refocus = entered;
    if (entered || pressed) send_line(model, io, chat);
    ImGui::PopID();
}
