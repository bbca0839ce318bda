#include "launcher/netplay/netplay_local.h"
#include "launcher/pages/pick.h"

using Dialogs = LauncherNetplayPages::Dialogs;

static constexpr struct Dialog {
    const char* title;
    bool Dialogs::*open;
    DrawDialog* draw;
    float width;                                    // 0 if the content determines the width
    bool (*wanted)(const LauncherModel*) = nullptr; // called in every frame instead of reading `open`

    bool is_open(const LauncherModel* model) const {
        return is_netplay_view(model->view) && (wanted ? wanted(model) : model->netplay.open.*open);
    }
} DIALOGS[] = {
    // If several dialogs are open, the first one in this list is shown.
    {"Player Name", &Dialogs::name, draw_name_dialog, 0},
    {"Match found", nullptr, draw_match_found_dialog, 0, np_match_offered},
    {"Swap seats?", nullptr, draw_swap_dialog, 0, np_swap_asked},
    {"Report Message", &Dialogs::report, draw_report_dialog, 520},
    {"Ignored & Blocked", &Dialogs::moderation, draw_moderation_dialog, 520},
    {"Join Lobby", &Dialogs::join, draw_join_dialog, 0},
    {"Join Direct", &Dialogs::join_direct, draw_join_direct_dialog, 520},
    {"Network Settings", &Dialogs::server, draw_server_dialog, 520},
    {"Host Lobby", &Dialogs::host, draw_host_dialog, 520},
    {"Automatch", &Dialogs::automatch, draw_automatch_dialog, 420},
    {"Game ROM needed", &Dialogs::rom_needed, draw_rom_needed_dialog, 460},
    {"Mod files needed", &Dialogs::files, draw_files_dialog, 560},
    {"Lobby Settings", &Dialogs::room_settings, draw_room_settings_dialog, 520},
    {"Lobby Mods", &Dialogs::room_mods, draw_room_mods_dialog, 620},
};

void draw_netplay_dialogs(LauncherModel* model, const LauncherTheme& theme) {
    if (!launcher_model_netplay_available(model) || picker_is_open(false)) return;
    const Dialog* shown = nullptr;
    for (const Dialog& dialog : DIALOGS)
        if (!shown && dialog.is_open(model)) shown = &dialog;
    for (const Dialog& dialog : DIALOGS) {
        const bool is_open = ImGui::IsPopupOpen(dialog.title);
        if (&dialog != shown && !is_open) continue;
        if (!is_open) ImGui::OpenPopup(dialog.title);
        ImGui::SetNextWindowPos(ImGui::GetMainViewport()->GetCenter(), ImGuiCond_Always, {0.5f, 0.5f});
        if (dialog.width > 0) ImGui::SetNextWindowSize({dialog.width, 0});
        const ImGuiWindowFlags fits = dialog.width > 0 ? 0 : ImGuiWindowFlags_AlwaysAutoResize;
        if (!ImGui::BeginPopupModal(dialog.title, nullptr, fits | ImGuiWindowFlags_NoMove | ImGuiWindowFlags_NoResize))
            continue;
        if (&dialog == shown) dialog.draw(model, theme);
        if (&dialog != shown || !dialog.is_open(model)) ImGui::CloseCurrentPopup();
        ImGui::EndPopup();
    }
}
