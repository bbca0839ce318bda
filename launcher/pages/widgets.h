// The building blocks of the launcher's pages. Row labels, headings, muted texts, tooltips and leave_button translate fixed
// strings themselves (launcher_i18n_text). The caller has to translate all other strings, and those that it composes. Heights
// and widths are in logical units.
#pragma once

#include "launcher/shell/shell.h"
#include "launcher/theme.h"

#include <imgui.h>
#include <string>
#include <vector>

ImVec4 color(const ThemeColor& c, float alpha = 1);
ImU32 packed(const ThemeColor& c, float alpha = 1);
extern const ThemeColor BAD_COLOR; // color of errors
const char* tr(const char* text);  // short for launcher_i18n_text

// --- Boxes: child regions as high as their content ---
void begin_panel(const char* id, float width = 0, bool border = true); // a width of 0 stands for the available width
void end_panel();
void begin_box(const char* id, ImVec2 size); // begins a box of a fixed size, which ends with ImGui::EndChild
// Begins a box without a background. It ends with ImGui::EndChild.
void begin_container(const char* id, ImVec2 size, ImGuiWindowFlags flags = 0);
void gap(float height);

// --- Texts ---
void eyebrow_tracked(const char* text); // draws a heading, such as "DISPLAY"
void muted_text(const char* text);
void wrapped_text(const std::string& text, const ThemeColor& c, float width = 0); // a width of 0 reaches to the edge
// Shows a tooltip for the last item, even while the item is disabled.
void tooltip(const char* text);
std::string elide_left(const std::string& text, float width);   // cuts a text to "…end of a path"
std::string elide_middle(const std::string& text, float width); // cuts a text to "Begin… (Disc 2).chd"
std::string elide_right(const std::string& text, float width);  // cuts a text to "Beginning of a name…"

// --- Rows ---
void row_label(const char* text, const LauncherTheme& theme);
// Draws a label for a control that ends at the right edge.
void row_label_right(const char* text, const LauncherTheme& theme, float control_width);
enum class Mark { bad, warning, good };
void state_mark(Mark mark, const LauncherTheme& theme);
inline void state_mark(bool ok, const LauncherTheme& theme) { state_mark(ok ? Mark::good : Mark::bad, theme); }
void kv_row(const char* key, const std::string& value, const LauncherTheme& theme, bool has_mark = false, bool ok = false);

// --- Buttons and pictures ---
bool neon_cta(const char* id, const char* label, ImVec2 size, bool enabled, bool primary);
float button_width(const char* label, float least); // returns the width that the label needs, but not less than `least`
void align_right(float width);                      // right-aligns the next item, which has this width
// Returns whether Escape or a gamepad's B was pressed. Returns false while text is being typed.
bool escape_pressed();
// Draws a button like "Cancel". Returns true if it was pressed, or if escape_pressed().
bool leave_button(const char* label, ImVec2 size);
bool button_if(bool enabled, const char* label, ImVec2 size = {0, 0});
// Draws a checkbox whose label may take several lines. Returns true if the box or its label was pressed.
bool wrapped_checkbox(const char* label, bool* on);
bool combo_choice(const char* label, bool is_current, ImGuiSelectableFlags flags = 0);
// Draws a button. If `marked`, it is highlighted as chosen, or as waiting for input.
bool marked_button(bool marked, const char* label, ImVec2 size);
void image_fit(const LauncherTexture& texture, float max_width, float max_height);
void hero_boxart_centered(const LauncherTexture& texture, float max_width, float max_height);
void draw_crt_background(ImVec2 position, ImVec2 size);

// --- Files ---
// Returns the path of a file next to the program. Absolute paths are unchanged.
std::string asset(const char* name);

// The covers of one game.
struct launcher_artwork {
    std::vector<std::string> paths;
    static int rank(const std::string& path); // returns the picture's place in the order: front, back, disc, others
    // Returns no pictures if `id` is empty or invalid.
    static std::vector<std::string> scan(const std::string& root, const std::string& id);
};
// Makes a URL for a folder. Returns false on failure, with the reason in `error`.
bool launcher_directory_url(const char* folder, std::string& url, std::string& error);
std::string launcher_directory_path_url(const std::string& path);
// Opens a folder in the desktop's file manager. Returns "" on success, or else why the folder couldn't be opened.
std::string launcher_open_directory(const char* folder);
