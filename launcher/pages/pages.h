// The launcher's pages, which are drawn from the model in each frame with Dear ImGui. The dashboard, the settings and the
// controller page consist of panels, which the console's profile lists. To add a panel, write its draw function, add a row to
// the table in panels.cpp, and add its id to the profiles. draw_dashboard also lists the ids of its panels.
#pragma once

#include "launcher/model/model.h"
#include "launcher/shell/shell.h"
#include "launcher/theme.h"

// Shows the pages until the player has chosen. Requires an open launcher window.
LauncherAction launcher_backend_run(LauncherPlatform* shell, LauncherModel* model, const LauncherTheme* theme);

// --- Views ---
void draw_ui(LauncherModel* model, const LauncherTheme& theme, int width); // draws the whole window
void draw_dashboard(LauncherModel* model, const LauncherTheme& theme, int width);

// --- Panels ---
struct LauncherPanel {
    const char* id;
    i32 page, column;
    bool (*available)(const LauncherModel* model); // null if the panel is always available
    void (*draw)(LauncherModel* model, const LauncherTheme* theme);
};
const LauncherPanel* launcher_panels_all(); // returns a list that ends with a null id
const LauncherPanel* launcher_panel_find(const char* id);
bool launcher_panel_available(const LauncherPanel* panel, const LauncherModel* model);
// Returns a panel if it is in the list and available, or else null.
const LauncherPanel* find_composed(const char* const* ids, const char* id, const LauncherModel* model);

// --- What all pages share ---
extern const LauncherTheme* g_th;
extern LauncherGamepadInfo g_pads[LAUNCHER_PLAYERS]; // gamepads that are connected in this frame
extern int g_pad_count;
extern float g_game_visible_h; // visible height of the dashboard's first column

struct LauncherPictures {
    LauncherTexture box_art, pad, pad_analog, pad_digital, brand, wordmark, memory_card;
    LauncherTexture verdict_ok, verdict_warning, verdict_bad, verdict_none;
    LauncherTexture cartridges[5], transfer_pak;
};
extern LauncherPictures g_pictures;
