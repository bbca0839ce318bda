#include "launcher/netplay/netplay_local.h"
#include "launcher/pages/pick.h"

static constexpr struct Dialog {
    const char* title;
    bool LauncherNetplayPages::*open;
    DrawDialog* draw;
    float width;                                    // 0: as its content needs
    bool (*wanted)(const LauncherModel*) = nullptr; // in place of a flag: asked every frame

    bool is_open(const LauncherModel* model) const {
        return is_netplay_view(model->view) && (wanted ? wanted(model) : model->netplay.*open);
    }
} DIALOGS[] = {
    // the first one that is open is shown
    {"Player Name", &LauncherNetplayPages::name_open, draw_name_dialog, 0},
    {"Match found", nullptr, draw_match_found_dialog, 0, np_match_offered},
    {"Swap seats?", &LauncherNetplayPages::swap_open, draw_swap_dialog, 0},
    {"Report Message", &LauncherNetplayPages::report_open, draw_report_dialog, 520},
    {"Ignored & Blocked", &LauncherNetplayPages::moderation_open, draw_moderation_dialog, 520},
    {"Join Lobby", &LauncherNetplayPages::join_open, draw_join_dialog, 0},
    {"Join Direct", &LauncherNetplayPages::join_direct_open, draw_join_direct_dialog, 520},
    {"Network Settings", &LauncherNetplayPages::server_open, draw_server_dialog, 520},
    {"Host Lobby", &LauncherNetplayPages::host_open, draw_host_dialog, 520},
    {"Automatch", &LauncherNetplayPages::automatch_open, draw_automatch_dialog, 420},
    {"Game ROM needed", &LauncherNetplayPages::rom_needed_open, draw_rom_needed_dialog, 460},
    {"Mod files needed", &LauncherNetplayPages::files_open, draw_files_dialog, 560},
    {"Lobby Settings", &LauncherNetplayPages::room_settings_open, draw_room_settings_dialog, 520},
    {"Lobby Mods", &LauncherNetplayPages::room_mods_open, draw_room_mods_dialog, 620},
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
        if (!ImGui::BeginPopupModal(dialog.title, nullptr,
                                    fits | ImGuiWindowFlags_NoMove | ImGuiWindowFlags_NoResize))
            continue;
        if (&dialog == shown) dialog.draw(model, theme);
        if (&dialog != shown || !dialog.is_open(model)) ImGui::CloseCurrentPopup();
        ImGui::EndPopup();
    }
}
