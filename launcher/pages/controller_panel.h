// Players' controllers: a card for each player on the dashboard, and the page with a player's bindings.
#pragma once

#include "launcher/model/model.h"
#include "launcher/theme.h"

#include <functional>
#include <string>

struct ImVec2;

void panel_controller_draw(LauncherModel* model, const LauncherTheme* theme);
void panel_controller_config_draw(LauncherModel* model, const LauncherTheme* theme); // for the player `config_player`
void draw_controller_extras(LauncherModel* model, const LauncherTheme& theme);       // mouse, motion, camera, light gun
void draw_shortcuts(LauncherModel* model, const LauncherTheme& theme);               // the program's own keys and buttons
// A button that starts a capture when pressed, and shows the prompt while it lasts. Right-click, Delete and a gamepad's X clear
// the binding.
void capture_button(LauncherModel* model, const char* label, bool listening, const char* prompt, ImVec2 size,
                    const std::function<void()>& listen);
void draw_clearing_hint(); // below such buttons, for players with a gamepad
// Below the listening button: how to cancel.
void draw_listening_hint(const LauncherModel* model, const LauncherTheme& theme, const char* what = "Listening...",
                         const char* more = "");
void draw_source_selectables(LauncherModel* model, int player); // inside an open combo

void draw_assist_tools(LauncherModel* model, const LauncherTheme& theme, int width); // a view of its own
std::string pad_input_label(const std::string& name); // players' word for an input that SDL calls `name`
std::string settings_pad_label(int code);             // for a gamepad input as one number (model/input.h)
// Whether two lists such as "F8, Ctrl+R" have an entry in common.
bool share_input(const std::string& labels, const std::string& others);
