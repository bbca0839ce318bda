// A settings menu without its drawing code. A table lists its rows, and callbacks do the work; sections and folders follow
// from the rows' section paths ("Display/Advanced"). Seven commands navigate it. These draw it:
// runtime_ui_soft.cpp into plain pixels, runtime_ui_imgui.cpp with Dear ImGui.
//
// Not thread-safe: the owner has to serialize calls. With a null menu, calls do nothing.
#pragma once

#include "common/types.h"

#include <string>
#include <string_view>
#include <vector>

enum TovelRuntimeUiKind : u32 { UI_TOGGLE, UI_RANGE, UI_CHOICE, UI_ACTION, UI_TEXT };

// The table belongs to the caller and must outlive the menu.
struct TovelRuntimeUiItem {
    const char* id;      // for the callbacks
    const char* section; // path; null: "Settings"
    const char* label;
    const char* help; // one line, shown while the row is selected; null: explains how to use the menu
    u32 kind;
    i32 min, max, step;         // of ranges, and of choices without values
    const char* const* choices; // labels
    u64 choice_count;
    const i32* choice_values; // null: they count up from min
};

// Callbacks may be null, and return 0 for "no".
struct TovelRuntimeUiDesc {
    const char* title;
    const char* subtitle; // to the right of the title
    const TovelRuntimeUiItem* items;
    u64 item_count;
    void* user;
    int (*get)(void* user, const TovelRuntimeUiItem* item, i32* value);
    int (*set)(void* user, const TovelRuntimeUiItem* item, i32 value);
    int (*action)(void* user, const TovelRuntimeUiItem* item);
    int (*enabled)(void* user, const TovelRuntimeUiItem* item); // null: all are
    void (*changed)(void* user);                                // after a value was set
    void (*visibility)(void* user, int open);
    int (*get_text)(void* user, const TovelRuntimeUiItem* item, char* text, size_t size);
    int (*set_text)(void* user, const TovelRuntimeUiItem* item, const char* text);
    const char* profile;                 // of theme.h
    const char *accept_hint, *back_hint; // names of these controls
    u32 layout_flags;
    u8 nav_flags;
};
enum : u32 { UI_LAYOUT_TOUCH = 1 };
enum : u8 { UI_NAV_SKIP_DISABLED = 1 };

struct TovelRuntimeUi {
    TovelRuntimeUiDesc desc;
    std::vector<std::string> sections;
    u64 section = 0, row = 0;
    bool open = false;
    bool in_section = false;    // else the list of sections is shown
    std::string path;           // of the folder in the section; "" at its root
    std::vector<u64> row_stack; // the selected rows of the folders above

    std::string status;
    i32 status_frames = 0;       // until it disappears; counted down when drawing
    float status_accum = 0;      // the part of the current frame that has passed
    bool has_new_status = false; // a new status was set since the latest callback began
    const TovelRuntimeUiItem* pending_confirm = nullptr;

    bool text_active = false; // text_buf is being edited for the selected row
    char text_buf[128] = "";

    float backdrop_dim = 150.f / 255, backdrop_opacity = 1;
    std::string toast_title, toast_body;

    // Owned by menus from tovel_runtime_ui_create_standard.
    std::vector<TovelRuntimeUiItem> owned_items;
    std::vector<const char*> prompts; // by item: the confirmation to ask for, or null
    std::vector<const char*> view_labels;
    std::vector<i32> view_values;
};

TovelRuntimeUi* tovel_runtime_ui_create(const TovelRuntimeUiDesc* desc); // null without items
void tovel_runtime_ui_destroy(TovelRuntimeUi* ui);

// --- Showing it ---
bool tovel_runtime_ui_is_open(const TovelRuntimeUi* ui);
void tovel_runtime_ui_open(TovelRuntimeUi* ui); // shows the list of sections
void tovel_runtime_ui_close(TovelRuntimeUi* ui);
bool tovel_runtime_ui_open_section(TovelRuntimeUi* ui, const char* name); // false: there is none

// --- Navigation ---
enum TovelRuntimeUiCommand : u32 { UI_MENU, UI_BACK, UI_UP, UI_DOWN, UI_LEFT, UI_RIGHT, UI_ACCEPT };
// Returns true if the menu was open or is open now. Only UI_MENU opens it.
bool tovel_runtime_ui_handle_input(TovelRuntimeUi* ui, u32 command, bool pressed, bool repeat);

void tovel_runtime_ui_enter_section(TovelRuntimeUi* ui, u64 index);
void tovel_runtime_ui_leave_section(TovelRuntimeUi* ui);
bool tovel_runtime_ui_enter_folder(TovelRuntimeUi* ui, u64 row);
bool tovel_runtime_ui_leave_folder(TovelRuntimeUi* ui);
// Changes the selected row's value by a step, or activates the row.
void tovel_runtime_ui_adjust_current(TovelRuntimeUi* ui, int direction, bool accept, bool repeat);

// --- What is on the page ---
u64 tovel_runtime_ui_page_entry_count(const TovelRuntimeUi* ui);
// Returns null for a folder, whose name goes to `folder`, and for an invalid row.
const TovelRuntimeUiItem* tovel_runtime_ui_page_entry(const TovelRuntimeUi* ui, u64 row, std::string* folder);
std::string tovel_runtime_ui_page_title(const TovelRuntimeUi* ui); // "Display > Advanced"

// Rows for drawing code that treats sections, folders and items alike.
struct TovelRuntimeUiRow {
    const TovelRuntimeUiItem* item;
    std::string label, value;
    bool enabled;
};
u64 tovel_runtime_ui_view_row_count(const TovelRuntimeUi* ui);
u64 tovel_runtime_ui_view_selected_row(const TovelRuntimeUi* ui);
bool tovel_runtime_ui_view_row(const TovelRuntimeUi* ui, u64 index, TovelRuntimeUiRow* out);

// Items directly in a section, not in its folders.
u64 tovel_runtime_ui_section_item_count(const TovelRuntimeUi* ui, u64 section);
const TovelRuntimeUiItem* tovel_runtime_ui_section_item(const TovelRuntimeUi* ui, u64 section, u64 number);

// --- Items ---
bool tovel_runtime_ui_item_enabled(const TovelRuntimeUi* ui, const TovelRuntimeUiItem* item);
bool tovel_runtime_ui_current_value(const TovelRuntimeUi* ui, const TovelRuntimeUiItem* item, i32* value);
std::string tovel_runtime_ui_value_text(const TovelRuntimeUi* ui, const TovelRuntimeUiItem* item);
std::string tovel_runtime_ui_current_text(const TovelRuntimeUi* ui, const TovelRuntimeUiItem* item);
bool tovel_runtime_ui_commit_text(TovelRuntimeUi* ui, const TovelRuntimeUiItem* item, const char* text);
bool tovel_runtime_ui_wants_text_input(const TovelRuntimeUi* ui);

// --- Messages and looks ---
void tovel_runtime_ui_set_status(TovelRuntimeUi* ui, const char* text); // for three seconds
// Shows the prompt; true if the item is activated again while the prompt is still shown.
bool tovel_runtime_ui_confirm(TovelRuntimeUi* ui, const TovelRuntimeUiItem* item, const char* prompt);
// Shown at the top until it is replaced, even while the menu is closed. "" and "" remove it.
void tovel_runtime_ui_set_toast(TovelRuntimeUi* ui, const char* title, const char* body);
bool tovel_runtime_ui_toast_visible(const TovelRuntimeUi* ui);
// How much the game behind the menu is darkened, and how opaque the menu is: 0 to 1.
void tovel_runtime_ui_set_backdrop(TovelRuntimeUi* ui, float dim, float opacity);

// --- Drawing ---
// 0xAARRGGBB pixels, rows `stride` bytes apart. Call once per frame, because messages time out by frames.
void tovel_runtime_ui_render_argb8888(TovelRuntimeUi* ui, u32* pixels, int width, int height, int stride);
// Draws into the current ImGui frame; clicks take effect at once. The context needs its fonts in this order; a single one also
// works.
enum { UI_FONT_TEXT, UI_FONT_HELP, UI_FONT_TITLE, UI_FONTS };
void tovel_runtime_ui_render_imgui(TovelRuntimeUi* ui);

// --- Standard pages ---
// One bit per row; the callbacks decide what each does. UI_PAGE_BACKDROP adds two rows.
enum TovelRuntimeUiPage : u64 {
    UI_PAGE_FULLSCREEN = 1 << 0,
    UI_PAGE_WINDOW_SCALE = 1 << 1,
    UI_PAGE_VIEW_MODE = 1 << 2,
    UI_PAGE_WIDESCREEN_HUD = 1 << 3,
    UI_PAGE_INTEGER_SCALE = 1 << 4,
    UI_PAGE_LINEAR_FILTER = 1 << 5,
    UI_PAGE_TEXTURE_FILTER = 1 << 6,
    UI_PAGE_RESOLUTION_SCALE = 1 << 7,
    UI_PAGE_COLOR_CORRECTION = 1 << 8,
    UI_PAGE_LCD_GHOSTING = 1 << 9,
    UI_PAGE_AUDIO = 1 << 10,
    UI_PAGE_VOLUME = 1 << 11,
    UI_PAGE_RESUME = 1 << 12,
    UI_PAGE_SAVE_STATE = 1 << 13,
    UI_PAGE_LOAD_STATE = 1 << 14,
    UI_PAGE_RESET = 1 << 15,
    UI_PAGE_FMV_FILTER = 1 << 16,
    UI_PAGE_LAUNCHER = 1 << 17,
    UI_PAGE_QUIT = 1 << 18,
    UI_PAGE_BACKDROP = 1 << 19,
    UI_PAGE_PAUSE_IN_MENU = 1 << 20,
    UI_PAGE_STATE_SLOT = 1 << 21,
};
enum : u32 { UI_VIEW_FIXED = 2, UI_VIEW_ADAPTIVE = 4 };

struct TovelRuntimeUiStandardDesc : TovelRuntimeUiDesc { // `items` is ignored
    u64 pages;
    u32 view_modes;                                          // UI_VIEW_ bits, besides the console's own view
    const char *native_label, *fixed_label, *adaptive_label; // null: the defaults
    i32 window_scale_max, resolution_scale_max;              // 0: 8
    const TovelRuntimeUiItem* extra_items;                   // added after the standard rows
    u64 extra_count;
    i32 state_slot_max; // 0: 10
};
TovelRuntimeUi* tovel_runtime_ui_create_standard(const TovelRuntimeUiStandardDesc* desc);
