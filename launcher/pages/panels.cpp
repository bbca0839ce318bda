#include "launcher/pages/pages.h"

#include <cstring>

// Panels of the dashboard, of the settings and of the controller page.
static constexpr LauncherPanel s_panels[] = {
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
