// Who plays with what: a card for each player on the dashboard, and the page with a player's bindings.
#pragma once

#include "launcher/model/model.h"
#include "launcher/theme.h"

#include <functional>
#include <string>

struct ImVec2;

void panel_controller_draw(LauncherModel* model, const LauncherTheme* theme);
void panel_controller_config_draw(LauncherModel* model, const LauncherTheme* theme); // of config_player
void draw_controller_extras(LauncherModel* model, const LauncherTheme& theme);       // mouse, motion, camera, light gun
void draw_shortcuts(LauncherModel* model, const LauncherTheme& theme);               // keys and buttons for what the host does
// Pressed, it begins to listen for an input, and shows the prompt meanwhile. The mouse's right button, Delete and a gamepad's X
// clear what is bound.
void capture_button(LauncherModel* model, const char* label, bool listening, const char* prompt, ImVec2 size,
                    const std::function<void()>& listen);
void draw_clearing_hint(); // for those with a gamepad, below such buttons
// Below what listens: how to end that.
void draw_listening_hint(const LauncherModel* model, const LauncherTheme& theme, const char* what = "Listening...",
                         const char* more = "");
void draw_source_selectables(LauncherModel* model, int player); // inside an open combo

void draw_assist_tools(LauncherModel* model, const LauncherTheme& theme, int width); // a view of its own
std::string pad_input_label(const std::string& name); // SDL's name for a gamepad input, as players know it
std::string settings_pad_label(int code);             // of a gamepad input as one number (model/input.h)
// Of lists such as "F8, Ctrl+R".
bool share_input(const std::string& labels, const std::string& others);
