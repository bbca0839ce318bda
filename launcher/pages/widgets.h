// The building blocks of the launcher's pages. They translate fixed strings themselves (launcher_i18n_text); translate strings
// that you compose before you pass them. Heights and widths are in logical units.
#pragma once

#include "launcher/shell/shell.h"
#include "launcher/theme.h"

#include <imgui.h>
#include <string>
#include <vector>

ImVec4 color(const ThemeColor& c, float alpha = 1);
ImU32 packed(const ThemeColor& c, float alpha = 1);
extern const ThemeColor BAD_COLOR; // for errors
const char* tr(const char* text);  // launcher_i18n_text

// --- Boxes: child regions as high as their content ---
void begin_panel(const char* id, float width = 0, bool border = true); // 0: the available width
void end_panel();
void begin_box(const char* id, ImVec2 size); // with a fixed size; ends with ImGui::EndChild
// Without a background; ends with ImGui::EndChild.
void begin_container(const char* id, ImVec2 size, ImGuiWindowFlags flags = 0);
void gap(float height); // empty space

// --- Texts ---
void eyebrow_tracked(const char* text); // a heading: "DISPLAY"
void muted_text(const char* text);
void wrapped_text(const std::string& text, const ThemeColor& c, float width = 0); // 0: to the edge
void tooltip(const char* text);                                 // for the last item, also while it is disabled
std::string elide_left(const std::string& text, float width);   // "…end of a path"
std::string elide_middle(const std::string& text, float width); // "Begin… (Disc 2).chd"
std::string elide_right(const std::string& text, float width);  // "Beginning of a name…"

// --- Rows ---
void row_label(const char* text, const LauncherTheme& theme);
void row_label_right(const char* text, const LauncherTheme& theme, float control_width); // the control ends at the edge
enum class Mark { bad, warning, good };
void state_mark(Mark mark, const LauncherTheme& theme);
inline void state_mark(bool ok, const LauncherTheme& theme) { state_mark(ok ? Mark::good : Mark::bad, theme); }
void kv_row(const char* key, const std::string& value, const LauncherTheme& theme, bool has_mark = false, bool ok = false);

// --- Buttons and pictures ---
bool neon_cta(const char* id, const char* label, ImVec2 size, bool enabled, bool primary);
float button_width(const char* label, float least); // as wide as its text needs
void align_right(float width);                      // right-aligns the next item, which has this width
bool escape_pressed();                              // or a gamepad's B; false while text is being typed
bool leave_button(const char* label, ImVec2 size);  // "Cancel" and the like: escape_pressed does the same
bool button_if(bool enabled, const char* label, ImVec2 size = {0, 0});
bool combo_choice(const char* label, bool is_current, ImGuiSelectableFlags flags = 0);
bool marked_button(bool marked, const char* label, ImVec2 size); // `marked`: highlighted as chosen, or as waiting for input
void image_fit(const LauncherTexture& texture, float max_width, float max_height);
void hero_boxart_centered(const LauncherTexture& texture, float max_width, float max_height);
void draw_crt_background(ImVec2 position, ImVec2 size);

// --- Files ---
std::string asset(const char* name); // next to the program; absolute paths are unchanged

struct launcher_artwork { // covers of one game
    std::vector<std::string> paths;
    static int rank(const std::string& path); // front, back, disc, others
    static std::vector<std::string> scan(const std::string& root,
                                         const std::string& id); // "" and invalid ids: none
};
// False: `error` says why.
bool launcher_directory_url(const char* folder, std::string& url, std::string& error);
std::string launcher_directory_path_url(const std::string& path);
std::string launcher_open_directory(const char* folder); // in the desktop's file manager; "" or why it couldn't be opened
