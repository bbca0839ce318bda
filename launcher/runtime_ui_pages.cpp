// The standard rows. Each program chooses some of them for its menu.
#include "launcher/runtime_ui.h"

#include <algorithm>
#include <iterator>

namespace {

constexpr const char* FULLSCREEN[] = {"Windowed", "Borderless", "Exclusive"};
constexpr const char* FILTERS[] = {"Nearest", "Linear"};
constexpr const char* MOVIE_FILTERS[] = {"Nearest", "Bilinear", "Sharp", "Bicubic"};

struct Row {
    u64 page;
    TovelRuntimeUiItem item;
    const char* prompt = nullptr; // shown before the action, so that the player can confirm it
};

constexpr TovelRuntimeUiItem toggle(const char* id, const char* section, const char* label, const char* help) {
    return {id, section, label, help, UI_TOGGLE, 0, 1, 1, nullptr, 0, nullptr};
}
constexpr TovelRuntimeUiItem range(const char* id, const char* section, const char* label, const char* help, i32 min, i32 max,
                                   i32 step) {
    return {id, section, label, help, UI_RANGE, min, max, step, nullptr, 0, nullptr};
}
constexpr TovelRuntimeUiItem action(const char* id, const char* label, const char* help) {
    return {id, "System", label, help, UI_ACTION, 0, 0, 0, nullptr, 0, nullptr};
}
template <size_t N>
constexpr TovelRuntimeUiItem choice(const char* id, const char* section, const char* label, const char* help,
                                    const char* const (&choices)[N]) {
    return {id, section, label, help, UI_CHOICE, 0, N - 1, 1, choices, N, nullptr};
}

constexpr Row ROWS[] = {
    {UI_PAGE_FULLSCREEN,
     choice("display.fullscreen", "Display", "Fullscreen", "Choose windowed or fullscreen output.", FULLSCREEN)},
    {UI_PAGE_WINDOW_SCALE,
     range("display.window_scale", "Display", "Window scale", "Resize the window in native-size steps.", 1, 8, 1)},
    {UI_PAGE_VIEW_MODE,
     {"display.view_mode", "Display", "View mode", "Native, fixed widescreen, or live window aspect.", UI_CHOICE, 0, 2, 1,
      nullptr, 0, nullptr}},
    {UI_PAGE_WIDESCREEN_HUD,
     toggle("display.widescreen_hud", "Display", "Edge HUD", "Anchor status groups to widescreen edges.")},
    {UI_PAGE_BACKDROP,
     range("display.menu_dim", "Display", "Game dimming", "How dark the game gets behind a menu.", 0, 100, 10)},
    {UI_PAGE_BACKDROP,
     range("display.menu_opacity", "Display", "Menu opacity", "How solid the menus' backgrounds are.", 0, 100, 10)},
    {UI_PAGE_INTEGER_SCALE,
     toggle("graphics.integer_scale", "Graphics", "Integer scaling", "Snap output to whole native-pixel multiples.")},
    {UI_PAGE_LINEAR_FILTER, toggle("graphics.linear_filter", "Graphics", "Linear filter", "Smooth the final game image.")},
    {UI_PAGE_TEXTURE_FILTER,
     choice("graphics.texture_filter", "Graphics", "Texture filtering", "Choose nearest or linear sampling.", FILTERS)},
    {UI_PAGE_FMV_FILTER,
     choice("graphics.fmv_filter", "Graphics", "FMV filtering", "Choose how full-motion video is scaled up.", MOVIE_FILTERS)},
    {UI_PAGE_RESOLUTION_SCALE,
     range("graphics.resolution_scale", "Graphics", "Resolution scale", "Set the internal rendering resolution.", 1, 8, 1)},
    {UI_PAGE_COLOR_CORRECTION,
     toggle("graphics.color_correction", "Graphics", "Color correction", "Use display-aware handheld color correction.")},
    {UI_PAGE_LCD_GHOSTING, toggle("graphics.lcd_ghosting", "Graphics", "LCD ghosting", "Simulate the original LCD response.")},
    {UI_PAGE_AUDIO, toggle("audio.enabled", "Audio", "Audio", "Enable or mute game audio output.")},
    {UI_PAGE_VOLUME, range("audio.volume", "Audio", "Volume", "Set the in-game mixer volume.", 0, 100, 5)},
    {UI_PAGE_RESUME, action("system.resume", "Resume game", "Close settings and return to the game.")},
    {UI_PAGE_STATE_SLOT,
     range("system.state_slot", "System", "State slot", "The slot Save state and Load state use.", 1, 10, 1)},
    {UI_PAGE_SAVE_STATE, action("system.save_state", "Save state", "Save the current state.")},
    {UI_PAGE_LOAD_STATE, action("system.load_state", "Load state", "Load the current state slot.")},
    {UI_PAGE_PAUSE_IN_MENU, toggle("system.pause_in_menu", "System", "Pause in menu", "Hold the game while a menu is open.")},
    {UI_PAGE_RESET, action("system.reset", "Reset game", "Reset the emulated machine.")},
    {UI_PAGE_LAUNCHER,
     action("system.return_to_launcher", "Return to launcher", "Close the game, open the launcher. Press twice."),
     "Press again for the launcher"},
    {UI_PAGE_QUIT, action("system.quit", "Quit game", "Close the game. Press twice."), "Press again to quit"},
};

void offer_view_modes(const TovelRuntimeUiStandardDesc& desc, TovelRuntimeUi& ui) {
    const struct {
        bool offered;
        const char *label, *usual;
    } modes[] = {{true, desc.native_label, "Native"},
                 {(desc.view_modes & UI_VIEW_FIXED) != 0, desc.fixed_label, "16:9 fixed"},
                 {(desc.view_modes & UI_VIEW_ADAPTIVE) != 0, desc.adaptive_label, "Adaptive"}};
    for (i32 mode = 0; mode < 3; mode++) {
        if (!modes[mode].offered) continue;
        ui.view_labels.push_back(modes[mode].label ? modes[mode].label : modes[mode].usual);
        ui.view_values.push_back(mode);
    }
}

// Fills in those parts of a row that the caller decides.
void complete(TovelRuntimeUiItem& item, u64 page, const TovelRuntimeUiStandardDesc& desc, const TovelRuntimeUi& ui) {
    const auto limit = [&](i32 max) {
        if (max > 0) item.max = max;
    };
    if (page == UI_PAGE_WINDOW_SCALE) limit(desc.window_scale_max);
    if (page == UI_PAGE_RESOLUTION_SCALE) limit(desc.resolution_scale_max);
    if (page == UI_PAGE_STATE_SLOT) limit(desc.state_slot_max);
    if (page != UI_PAGE_VIEW_MODE) return;
    item.choices = ui.view_labels.data();
    item.choice_count = ui.view_labels.size();
    item.choice_values = ui.view_values.data();
}

} // namespace

TovelRuntimeUi* tovel_runtime_ui_create_standard(const TovelRuntimeUiStandardDesc* desc) {
    if (!desc) return nullptr;
    TovelRuntimeUi tables;
    offer_view_modes(*desc, tables);
    for (const Row& row : ROWS) {
        if (!(desc->pages & row.page)) continue;
        tables.owned_items.push_back(row.item);
        tables.prompts.push_back(row.prompt);
        complete(tables.owned_items.back(), row.page, *desc, tables);
    }
    if (desc->extra_items)
        tables.owned_items.insert(tables.owned_items.end(), desc->extra_items, desc->extra_items + desc->extra_count);
    TovelRuntimeUiDesc whole = *desc;
    whole.items = tables.owned_items.data();
    whole.item_count = tables.owned_items.size();
    TovelRuntimeUi* ui = tovel_runtime_ui_create(&whole);
    if (!ui) return nullptr;
    // The menu already points to these tables. Moving a vector leaves its elements where they are.
    ui->owned_items = std::move(tables.owned_items);
    ui->prompts = std::move(tables.prompts);
    ui->view_labels = std::move(tables.view_labels);
    ui->view_values = std::move(tables.view_values);
    return ui;
}
