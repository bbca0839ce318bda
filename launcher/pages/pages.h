// The launcher's pages, drawn from the model in each frame with Dear ImGui. Views consist of panels, which the console's
// profile lists. To add a panel: its draw function here, its row in panels.cpp.
#pragma once

#include "launcher/model/model.h"
#include "launcher/shell/shell.h"
#include "launcher/theme.h"

// Runs until the player has chosen. Requires an open launcher window.
LauncherAction launcher_backend_run(LauncherPlatform* shell, LauncherModel* model, const LauncherTheme* theme);

// --- Views ---
void draw_ui(LauncherModel* model, const LauncherTheme& theme, int width); // the whole window
void draw_dashboard(LauncherModel* model, const LauncherTheme& theme, int width);

// --- Panels ---
struct LauncherPanel {
    const char* id;
    i32 page, column;
    bool (*available)(const LauncherModel* model); // null: always
    void (*draw)(LauncherModel* model, const LauncherTheme* theme);
};
const LauncherPanel* launcher_panels_all(); // ends with a row whose id is null
const LauncherPanel* launcher_panel_find(const char* id);
bool launcher_panel_available(const LauncherPanel* panel, const LauncherModel* model);
// Returns the panel if it is in the list and available; else null.
const LauncherPanel* find_composed(const char* const* ids, const char* id, const LauncherModel* model);

// --- What all pages share ---
extern const LauncherTheme* g_th;
extern LauncherGamepadInfo g_pads[LAUNCHER_PLAYERS]; // connected, as of this frame
extern int g_pad_count;
extern float g_game_visible_h; // room for the dashboard's first column

struct LauncherPictures {
    LauncherTexture box_art, pad, pad_analog, pad_digital, brand, wordmark, memory_card;
    LauncherTexture verdict_ok, verdict_warning, verdict_bad, verdict_none;
    LauncherTexture cartridges[5], transfer_pak;
};
extern LauncherPictures g_pictures;
