// Draws the window around the pages: a header with buttons for the views, a footer with PLAY, and the confirmation dialogs.
#include "launcher/consoles/consoles.h"
#include "launcher/model/input.h"
#include "launcher/mods/mod_pages.h"
#include "launcher/netplay/netplay_pages.h"
#include "launcher/pages/controller_panel.h"
#include "launcher/pages/focus.h"
#include "launcher/pages/imgui_input.h"
#include "launcher/pages/mod_commit.h"
#include "launcher/pages/pages.h"
#include "launcher/pages/pick.h"
#include "launcher/pages/questions.h"
#include "launcher/pages/settings_page.h"
#include "launcher/pages/setup_wizard.h"
#include "launcher/pages/widgets.h"
#include "launcher/text.h"
#include "platform/environment.h"

#include <algorithm>
#include <fmt/core.h>

float g_game_visible_h;

// Where the focus was in the last frame. A key or gamepad button that is pressed now applies to that place.
static struct {
    bool can_play;
    bool in_foot;
    bool elsewhere; // set if the focus was in a dialog, a list or a field
    int view;
} s_focus;

// Returns whether B or Escape should leave the page. If something was open, the press closed that instead.
static bool leaves_page() { return !s_focus.elsewhere && imgui_input_cancels(); }

// --- Dashboard ---

static void draw_panels(LauncherModel* model, const LauncherTheme& theme, std::initializer_list<const char*> ids) {
    for (const char* id : ids) {
        const LauncherPanel* panel = find_composed(model->profile->dashboard_panels, id, model);
        if (!panel) continue;
        panel->draw(model, &theme);
        ImGui::Spacing();
    }
}

void draw_dashboard(LauncherModel* model, const LauncherTheme& theme, int width) {
    constexpr int TWO_COLUMNS = 820;
    g_game_visible_h = ImGui::GetContentRegionAvail().y;
    if (width < TWO_COLUMNS) return draw_panels(model, theme, {"game", "controller", "tpak", "identity", "save"});
    const bool has_columns = s_focus.can_play; // otherwise, Up from the footer has to reach the button that chooses a disc
    begin_container("dash_l", {400, 0});
    if (has_columns) begin_focus_column(false);
    draw_panels(model, theme, {"game"});
    if (has_columns) end_focus_column();
    ImGui::EndChild();
    ImGui::SameLine(0, theme.gap);
    begin_container("dash_r", {0, 0});
    if (has_columns) begin_focus_column(false);
    draw_panels(model, theme, {"controller", "tpak", "identity", "save"});
    if (has_columns) end_focus_column();
    ImGui::EndChild();
    if (has_columns) end_focus_columns();
}

// --- Views ---

static void draw_credits(LauncherModel* model, const LauncherTheme& theme, int) {
    begin_box("credits_page", {0, 0});
    eyebrow_tracked("CREDITS");
    wrapped_text(text_or(model->info.credits, "Credits have not been supplied for this title."), theme.note);
    ImGui::EndChild();
}

static void draw_controller(LauncherModel* model, const LauncherTheme& theme, int) {
    const LauncherPanel* panel = find_composed(model->profile->controller_panels, "controller_config", model);
    if (panel) panel->draw(model, &theme);
}

static constexpr struct {
    int view;
    void (*draw)(LauncherModel* model, const LauncherTheme& theme, int width);
} s_views[] = {
    {VIEW_SETTINGS, draw_settings}, {VIEW_CONTROLLER, draw_controller},
    {VIEW_MODS, draw_mods},         {VIEW_NETPLAY, draw_netplay},
    {VIEW_LOBBY, draw_lobby},       {VIEW_NETPLAY_MODE, draw_netplay_mode_page},
    {VIEW_SIGN_IN, draw_sign_in},   {VIEW_ASSIST_TOOLS, draw_assist_tools},
    {VIEW_CREDITS, draw_credits},
};

static void draw_body(LauncherModel* model, const LauncherTheme& theme, int width) {
    for (const auto& view : s_views)
        if (view.view == model->view) return view.draw(model, theme, width);
    draw_dashboard(model, theme, width);
}

// --- Header ---

static void draw_title(const LauncherModel* model) {
    constexpr float TITLE_SCALE = 1.55f;
    const float top = ImGui::GetCursorPosY();
    if (g_pictures.brand.id) {
        const bool named = model->profile->brand_image;
        image_fit(g_pictures.brand, named ? 130.f : 44.f, named ? 32.f : 33.f);
        ImGui::SameLine(0, 12);
    }
    ImGui::BeginGroup();
    ImGui::SetWindowFontScale(TITLE_SCALE);
    ImGui::TextUnformatted(model->info.title);
    ImGui::SetWindowFontScale(1);
    if (g_pictures.wordmark.id)
        image_fit(g_pictures.wordmark, 240, 20);
    else if (has_text(model->info.region_label))
        muted_text(model->info.region_label);
    ImGui::EndGroup();
    ImGui::SameLine();
    ImGui::SetCursorPosY(top + 6);
}

constexpr float HEAD_HEIGHT = 33; // height of the header's part beside the title

static void draw_room_mods(LauncherModel* model) {
    const std::string text = elide_right(room_mods_summary(model), ImGui::GetContentRegionAvail().x);
    ImGui::SetCursorPosX(ImGui::GetContentRegionMax().x - ImGui::CalcTextSize(text.c_str()).x);
    begin_container("mods", {0, HEAD_HEIGHT});
    muted_text(text.c_str());
    ImGui::EndChild();
}

static void draw_view_buttons(LauncherModel* model) {
    struct ViewButton {
        const char* label;
        int view;
        bool shown, enabled;
    };
    const int back = model->view == VIEW_NETPLAY || model->view == VIEW_SIGN_IN ? VIEW_NETPLAY_MODE : VIEW_DASHBOARD;
    const bool home = model->view == VIEW_DASHBOARD;
    const ViewButton buttons[] = {
        {"Settings", VIEW_SETTINGS, home, true},
        {"Mods", VIEW_MODS, home && (model->info.mod_provider || model->info.rom_patch_offered),
         launcher_model_can_open_mods(model)},
        {"Assist Tools", VIEW_ASSIST_TOOLS, home && model->info.assist_offered, true},
        {"Credits", VIEW_CREDITS, home && has_text(model->info.credits), true},
        {"< Back", back, !home, true},
    };
    constexpr float WIDTH = 110, HEIGHT = HEAD_HEIGHT, GAP = 6;
    const auto count = float(std::count_if(std::begin(buttons), std::end(buttons), [](auto& b) { return b.shown; }));
    constexpr float NAME_WIDTH = 170;
    const bool has_name = netplay_shows_name(model);
    const float width = count * WIDTH + (count - 1) * GAP + (has_name ? NAME_WIDTH + GAP : 0);
    ImGui::SetCursorPosX(ImGui::GetContentRegionMax().x - width);
    begin_container("views", {width, HEIGHT});
    if (has_name) {
        draw_netplay_name_button(model, NAME_WIDTH, HEIGHT);
        ImGui::SameLine(0, GAP);
    }
    for (const ViewButton& button : buttons) {
        if (!button.shown) continue;
        if (button_if(button.enabled, tr(button.label), {WIDTH, HEIGHT})) launcher_model_set_view(model, button.view);
        // Focuses this instead of PLAY, because a second press mustn't start the game.
        if (!home && s_focus.view != model->view) focus_last_item();
        if (!button.enabled) tooltip("Please select a valid game disc first.");
        ImGui::SameLine(0, GAP);
    }
    ImGui::EndChild();
    const ViewButton& leave = buttons[std::size(buttons) - 1];
    if (leave.shown && leaves_page()) launcher_model_set_view(model, leave.view);
}

// Draws the line below the header: bright at its ends, with a glow around its middle.
static void draw_head_rule(const LauncherTheme& theme) {
    gap(8);
    ImDrawList* draw = ImGui::GetWindowDrawList();
    const ImVec2 at = ImGui::GetCursorScreenPos();
    const float width = ImGui::GetContentRegionAvail().x;
    const ImU32 strong = packed(theme.accent, 0.9f), weak = packed(theme.accent, 0.15f);
    draw->AddRectFilledMultiColor(at, {at.x + width / 2, at.y + 2}, strong, weak, weak, strong);
    draw->AddRectFilledMultiColor({at.x + width / 2, at.y}, {at.x + width, at.y + 2}, weak, strong, strong, weak);
    for (int layer = 3; layer >= 1; layer--) {
        const float radius = 2 * float(layer);
        draw->AddRectFilled({at.x + width / 4, at.y - radius}, {at.x + 3 * width / 4, at.y + 2 + radius},
                            packed(theme.accent, float(4 - layer) * 0.05f / 3), radius);
    }
    gap(12);
}

// --- Footer ---

static std::string why_not_play(const LauncherModel* model) {
    const char* noun = model->info.media_noun;
    if (model->info.bios_named && launcher_model_bios_missing(model))
        return fmt::format("Select the {} first", text_or(model->info.bios_name, "BIOS"));
    if (launcher_model_bios_missing(model)) return "Select a valid BIOS first (or Use OpenBIOS when this build allows it).";
    if (model->job.running) return "Wait for the current setup job to finish";
    if (model->game.path.empty() || !model->profile->disc_media) return fmt::format("Select a valid {} first", noun);
    return fmt::format("Select a verified {} first", noun);
}

static void press_play(LauncherModel* model) {
    if (launcher_model_bios_blocks_play(model))
        launcher_model_bios_play_prompt(model);
    else if (launcher_model_prepare_rom_patch(model))
        mod_play(model);
    else
        launcher_model_set_view(model, VIEW_MODS); // shows what is wrong with the patch
}

static void draw_footer(LauncherModel* model, const LauncherTheme& theme) {
    const ImVec2 PLAY = {210, 46};
    const ImVec2 at = ImGui::GetCursorScreenPos();
    const float width = ImGui::GetContentRegionAvail().x, top = ImGui::GetCursorPosY() + 23.75f;
    const ImU32 none = packed(theme.border, 0), middle = packed(theme.accent, 0.7f);
    ImDrawList* draw = ImGui::GetWindowDrawList();
    draw->AddRectFilledMultiColor(at, {at.x + width / 2, at.y + 1.5f}, none, middle, middle, none);
    draw->AddRectFilledMultiColor({at.x + width / 2, at.y}, {at.x + width, at.y + 1.5f}, middle, none, none, middle);

    ImGui::SetCursorPosY(top);
    if (draw_netplay_footer(model, theme)) return;
    ImGui::SetCursorPosY(top + 8);
    bool skips = model->settings.skip_launcher;
    const bool enabled = launcher_model_can_launch(model) || launcher_model_bios_blocks_play(model);
    begin_out_of_reach(enabled && focus_goes_down()); // Down leads to PLAY, from where Left leads to these items
    if (model->view == VIEW_DASHBOARD && ImGui::Checkbox(tr("Skip launcher on boot"), &skips))
        launcher_model_request_skip_toggle(model);
    if (model->view == VIEW_SETTINGS && launcher_model_can_restore_defaults(model) &&
        ImGui::Button(tr("Restore Defaults"), {150, 33}))
        launcher_model_request_restore_defaults(model);
    end_out_of_reach();

    // PLAY is at the right edge, and the other buttons are placed from there to the left. Down skips them, because it should lead
    // to PLAY.
    const float play_at = ImGui::GetContentRegionMax().x - PLAY.x;
    float left = play_at;
    const auto button = [&](const char* label, float width) {
        left -= width + 12;
        ImGui::SetCursorPos({left, top});
        return ImGui::Button(tr(label), {width, PLAY.y});
    };
    const bool resumes = model->info.resume_mode;
    begin_out_of_reach(focus_goes_down());
    if (!resumes && launcher_model_netplay_available(model) && model->view <= VIEW_CONTROLLER && button("NETPLAY", 170))
        launcher_model_set_view(model, VIEW_NETPLAY_MODE);
    if ((resumes || model->view == VIEW_DASHBOARD) && button(resumes ? "QUIT GAME" : "QUIT", resumes ? 170 : 120))
        model->action = ACTION_QUIT;
    end_out_of_reach();
    ImGui::SetCursorPos({play_at, top});
    if (neon_cta("##play", tr(model->info.resume_mode ? "RESUME" : "PLAY"), PLAY, enabled, true)) press_play(model);
    if (model->view == VIEW_DASHBOARD) {
        ImGui::SetItemDefaultFocus();
        if (s_focus.view != model->view || leaves_page()) focus_last_item();
    }
    s_focus.can_play = enabled;
    if (enabled && ImGui::IsItemFocused()) show_focus_ring(); // shows that one press starts the game
    if (enabled && !model->has_unsaved_binds) return;
    const std::string reason = enabled ? "Keys and buttons can't be saved: disk full or read-only" : why_not_play(model);
    const ImVec2 corner = ImGui::GetItemRectMax();
    draw->AddText({corner.x - ImGui::CalcTextSize(reason.c_str()).x, corner.y + 2}, packed(theme.warning), reason.c_str());
    tooltip(reason.c_str());
}

// --- All of it ---

void draw_ui(LauncherModel* model, const LauncherTheme& theme, int width) {
    constexpr ImGuiWindowFlags FIXED = ImGuiWindowFlags_NoTitleBar | ImGuiWindowFlags_NoResize | ImGuiWindowFlags_NoMove |
                                       ImGuiWindowFlags_NoScrollbar | ImGuiWindowFlags_NoSavedSettings |
                                       ImGuiWindowFlags_NoBackground | ImGuiWindowFlags_NoBringToFrontOnFocus;
    constexpr float FOOT = 92;
    static const bool s_ring_stays = env_is_1("RAZ_NAV_ALWAYS");
    if (s_ring_stays) show_focus_ring();
    const ImGuiViewport* view = ImGui::GetMainViewport();
    draw_crt_background(view->Pos, view->Size);
    ImGui::SetNextWindowPos(view->Pos);
    ImGui::SetNextWindowSize(view->Size);
    netplay_follow_room(model);
    ImGui::Begin("##launcher", nullptr, FIXED);
    const int view_drawn = model->view;
    draw_title(model);
    (model->view == VIEW_LOBBY ? draw_room_mods : draw_view_buttons)(model);
    draw_head_rule(theme);
    begin_container("body", {0, std::max(80.f, ImGui::GetContentRegionAvail().y - FOOT)});
    begin_out_of_reach(s_focus.in_foot && !focus_goes_up()); // items scrolled out of sight may be at the footer's height
    focus_begins_page();
    draw_body(model, theme, width);
    end_out_of_reach();
    ImGui::EndChild();
    ImGui::SetCursorPosX(0); // begins at the window's edge, because PLAY's glow reaches it
    ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, {theme.padding, 0});
    begin_container("foot", {view->Size.x, 0}, ImGuiWindowFlags_AlwaysUseWindowPadding);
    ImGui::PopStyleVar();
    begin_out_of_reach(focus_found_below()); // the page may continue below its visible part
    draw_footer(model, theme);
    end_out_of_reach();
    s_focus.in_foot = ImGui::IsWindowFocused();
    ImGui::EndChild();
    draw_setup_wizard_modal(model, theme);
    draw_questions(model, theme);
    draw_netplay_dialogs(model, theme);
    draw_builtin_picker_modal(model, theme);
    ring_in_dialog();
    s_focus.view = view_drawn;
    s_focus.elsewhere = ImGui::IsAnyItemActive() || ImGui::IsPopupOpen("", ImGuiPopupFlags_AnyPopup);
    ImGui::End();
}
