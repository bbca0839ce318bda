// A settings menu without its drawing code.
//
// A table lists the menu's rows, and callbacks do the work. The rows' section paths, such as "Display/Advanced", determine the
// sections and folders. Seven commands navigate the menu. runtime_ui_soft.cpp draws it into plain pixels, and
// runtime_ui_imgui.cpp with Dear ImGui.
//
// The menu isn't thread-safe, so the owner has to serialize calls. With a null menu, calls do nothing.
#pragma once

#include "common/types.h"

#include <string>
#include <string_view>
#include <vector>

enum TovelRuntimeUiKind : u32 { UI_TOGGLE, UI_RANGE, UI_CHOICE, UI_ACTION, UI_TEXT };

// A row of the menu. The table of rows belongs to the caller and must outlive the menu.
struct TovelRuntimeUiItem {
    const char* id;      // identifies the row in callbacks
    const char* section; // path of the row's section; null for "Settings"
    const char* label;
    // An explanation in one line, or null. Dear ImGui shows it below the label. In plain pixels, it is shown at the bottom
    // while the row is selected.
    const char* help;
    u32 kind;
    i32 min, max, step;         // for ranges, and for choices without `choice_values`
    const char* const* choices; // labels of the choices
    u64 choice_count;
    const i32* choice_values; // null if the values count up from `min`
};

// Describes a menu. Callbacks may be null, and return 0 for "no".
struct TovelRuntimeUiDesc {
    const char* title;
    const char* subtitle; // shown to the right of the title
    const TovelRuntimeUiItem* items;
    u64 item_count;
    void* user;
    int (*get)(void* user, const TovelRuntimeUiItem* item, i32* value);
    int (*set)(void* user, const TovelRuntimeUiItem* item, i32 value);
    int (*action)(void* user, const TovelRuntimeUiItem* item);
    int (*enabled)(void* user, const TovelRuntimeUiItem* item); // null if all rows are enabled
    void (*changed)(void* user);                                // called after a value was set
    void (*visibility)(void* user, int open);
    int (*get_text)(void* user, const TovelRuntimeUiItem* item, char* text, size_t size);
    int (*set_text)(void* user, const TovelRuntimeUiItem* item, const char* text);
    const char* profile;                 // name of a theme (theme.h)
    const char *accept_hint, *back_hint; // names of the controls that accept and go back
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
    bool in_section = false;    // false while the list of sections is shown
    std::string path;           // path of the current folder in the section; "" at its root
    std::vector<u64> row_stack; // selected rows of the folders above this one

    std::string status;
    i32 status_frames = 0;       // frames until the status disappears; counted down when drawing
    float status_accum = 0;      // the part of the current frame that has passed
    bool has_new_status = false; // set if the status has changed since the latest callback began
    const TovelRuntimeUiItem* pending_confirm = nullptr;

    bool text_active = false; // set while text_buf is being edited for the selected row
    char text_buf[128] = "";

    float backdrop_dim = 150.f / 255, backdrop_opacity = 1;
    std::string toast_title, toast_body;

    // Only menus from tovel_runtime_ui_create_standard use these tables.
    std::vector<TovelRuntimeUiItem> owned_items;
    std::vector<const char*> prompts; // for each standard row, the confirmation to ask for, or null
    std::vector<const char*> view_labels;
    std::vector<i32> view_values;
};

TovelRuntimeUi* tovel_runtime_ui_create(const TovelRuntimeUiDesc* desc); // returns null if there are no items
void tovel_runtime_ui_destroy(TovelRuntimeUi* ui);

// --- Showing it ---
bool tovel_runtime_ui_is_open(const TovelRuntimeUi* ui);
void tovel_runtime_ui_open(TovelRuntimeUi* ui); // shows the list of sections
void tovel_runtime_ui_close(TovelRuntimeUi* ui);
bool tovel_runtime_ui_open_section(TovelRuntimeUi* ui, const char* name); // returns false if there is no such section

// --- Navigation ---
enum TovelRuntimeUiCommand : u32 { UI_MENU, UI_BACK, UI_UP, UI_DOWN, UI_LEFT, UI_RIGHT, UI_ACCEPT };
// Handles a command. Returns true if the menu was open before, or is open now. Only UI_MENU opens it.
bool tovel_runtime_ui_handle_input(TovelRuntimeUi* ui, u32 command, bool pressed, bool repeat);

void tovel_runtime_ui_enter_section(TovelRuntimeUi* ui, u64 index);
void tovel_runtime_ui_leave_section(TovelRuntimeUi* ui);
bool tovel_runtime_ui_enter_folder(TovelRuntimeUi* ui, u64 row);
bool tovel_runtime_ui_leave_folder(TovelRuntimeUi* ui);
// Changes the selected row's value by a step, or activates the row.
void tovel_runtime_ui_adjust_current(TovelRuntimeUi* ui, int direction, bool accept, bool repeat);

// --- What is on the page ---
u64 tovel_runtime_ui_page_entry_count(const TovelRuntimeUi* ui);
// Returns the item of a row. For a folder, returns null and writes its name to `folder`. Also returns null for an invalid row.
const TovelRuntimeUiItem* tovel_runtime_ui_page_entry(const TovelRuntimeUi* ui, u64 row, std::string* folder);
std::string tovel_runtime_ui_page_title(const TovelRuntimeUi* ui); // returns a title like "Display > Advanced"

// A section, folder or item, for code that draws all of them in the same way.
struct TovelRuntimeUiRow {
    const TovelRuntimeUiItem* item;
    std::string label, value;
    bool enabled;
};
u64 tovel_runtime_ui_view_row_count(const TovelRuntimeUi* ui);
u64 tovel_runtime_ui_view_selected_row(const TovelRuntimeUi* ui);
bool tovel_runtime_ui_view_row(const TovelRuntimeUi* ui, u64 index, TovelRuntimeUiRow* out);

// These functions only count items that name exactly this section. Items in folders and items without a section don't count.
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
// Shows a message for three seconds. Only the first 47 bytes are shown.
void tovel_runtime_ui_set_status(TovelRuntimeUi* ui, const char* text);
// Shows a prompt before an action. Returns true if the item is activated again while the prompt is still shown.
bool tovel_runtime_ui_confirm(TovelRuntimeUi* ui, const TovelRuntimeUiItem* item, const char* prompt);
// Shows a message at the top until it is replaced, even while the menu is closed. Two empty strings remove it.
void tovel_runtime_ui_set_toast(TovelRuntimeUi* ui, const char* title, const char* body);
bool tovel_runtime_ui_toast_visible(const TovelRuntimeUi* ui);
// Sets how much the game behind the menu is darkened, and how opaque the menu is. Both are from 0 to 1.
void tovel_runtime_ui_set_backdrop(TovelRuntimeUi* ui, float dim, float opacity);

// --- Drawing ---
// Draws into 0xAARRGGBB pixels, with rows `stride` bytes apart. Call it once per frame, because messages time out by frames.
void tovel_runtime_ui_render_argb8888(TovelRuntimeUi* ui, u32* pixels, int width, int height, int stride);
// The fonts that the ImGui context needs, in this order. A single font also works.
enum { UI_FONT_TEXT, UI_FONT_HELP, UI_FONT_TITLE, UI_FONTS };
// Draws into the current ImGui frame. Clicks take effect at once.
void tovel_runtime_ui_render_imgui(TovelRuntimeUi* ui);

// --- Standard pages ---
// One bit for each row of the standard pages. The callbacks decide what the rows do. UI_PAGE_BACKDROP adds two rows.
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

// Describes a menu with standard rows. `items` is ignored.
struct TovelRuntimeUiStandardDesc : TovelRuntimeUiDesc {
    u64 pages;
    u32 view_modes;                                          // UI_VIEW_ bits, in addition to the console's own view
    const char *native_label, *fixed_label, *adaptive_label; // null for the default labels
    i32 window_scale_max, resolution_scale_max;              // 0 for the default of 8
    const TovelRuntimeUiItem* extra_items;                   // added after the standard rows
    u64 extra_count;
    i32 state_slot_max; // 0 for the default of 10
};
TovelRuntimeUi* tovel_runtime_ui_create_standard(const TovelRuntimeUiStandardDesc* desc);
