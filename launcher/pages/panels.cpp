#include "launcher/pages/console_panels.h"
#include "launcher/pages/controller_panel.h"
#include "launcher/pages/game_panel.h"
#include "launcher/pages/pages.h"
#include "launcher/pages/save_panel.h"
#include "launcher/pages/settings_page.h"

#include <cstring>

// Panels of the dashboard, of the settings and of the controller page.
static constexpr LauncherPanel s_panels[] = {
    {"game", VIEW_DASHBOARD, 0, nullptr, panel_game_draw},
    {"controller", VIEW_DASHBOARD, 1, nullptr, panel_controller_draw},
    {"save", VIEW_DASHBOARD, 2, avail_save, panel_save_draw},
    {"identity", VIEW_DASHBOARD, 1, avail_identity, panel_identity_draw},
    {"video", VIEW_SETTINGS, 0, nullptr, panel_video_draw},
    {"audio", VIEW_SETTINGS, 1, nullptr, panel_audio_draw},
    {"input", VIEW_SETTINGS, 1, avail_input, panel_input_draw},
    {"system", VIEW_SETTINGS, 1, avail_system, panel_system_draw},
    {"hotkeys", VIEW_SETTINGS, 2, nullptr, panel_hotkeys_draw},
    {"controller_config", VIEW_CONTROLLER, 2, nullptr, panel_controller_config_draw},
    {"tpak", VIEW_DASHBOARD, 1, avail_tpak, panel_tpak_draw},
    {"solar", VIEW_SETTINGS, 1, avail_solar, panel_solar_draw},
    {nullptr, 0, 0, nullptr, nullptr},
};

const LauncherPanel* launcher_panels_all() { return s_panels; }

const LauncherPanel* launcher_panel_find(const char* id) {
    for (const LauncherPanel* panel = s_panels; id && panel->id; panel++)
        if (!strcmp(panel->id, id)) return panel;
    return nullptr;
}

bool launcher_panel_available(const LauncherPanel* panel, const LauncherModel* model) {
    return panel && (!panel->available || panel->available(model));
}

const LauncherPanel* find_composed(const char* const* ids, const char* id, const LauncherModel* model) {
    for (; ids && *ids; ids++) {
        const LauncherPanel* panel = strcmp(*ids, id) ? nullptr : launcher_panel_find(id);
        if (panel) return launcher_panel_available(panel, model) ? panel : nullptr;
    }
    return nullptr;
}
