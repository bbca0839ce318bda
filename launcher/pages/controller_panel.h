// Players' controllers: a card for each player on the dashboard, and the page with a player's bindings.
#pragma once

#include "launcher/model/model.h"
#include "launcher/theme.h"

#include <functional>
#include <string>

struct ImVec2;

void panel_controller_draw(LauncherModel* model, const LauncherTheme* theme);
// Draws the page for the player `config_player`.
void panel_controller_config_draw(LauncherModel* model, const LauncherTheme* theme);
// Draws settings for pak, mouse, motion, camera and light gun.
void draw_controller_extras(LauncherModel* model, const LauncherTheme& theme);
void draw_shortcuts(LauncherModel* model, const LauncherTheme& theme); // draws the program's own keys and buttons
// Draws a button that starts a capture when it is pressed, and shows the prompt while the capture lasts. Right-click, Delete
// and a gamepad's X clear the binding.
void capture_button(LauncherModel* model, const char* label, bool listening, const char* prompt, ImVec2 size,
                    const std::function<void()>& listen);
// Draws a hint that tells players with a gamepad how to clear a binding.
void draw_clearing_hint();
// Draws a hint on how to cancel, below the button that waits for a key.
void draw_listening_hint(const LauncherModel* model, const LauncherTheme& theme, const char* what = "Listening...",
                         const char* more = "");
// Draws a player's input sources as the entries of a combo. Call this while the combo is open.
void draw_source_selectables(LauncherModel* model, int player);

void draw_assist_tools(LauncherModel* model, const LauncherTheme& theme, int width); // draws the view with the assist tools
// Returns the players' word for an input that SDL calls `name`.
std::string pad_input_label(const std::string& name);
// Returns the label for a gamepad input that is stored as one number (model/input.h).
std::string settings_pad_label(int code);
// Returns whether two lists such as "F8, Ctrl+R" have an entry in common.
bool share_input(const std::string& labels, const std::string& others);
