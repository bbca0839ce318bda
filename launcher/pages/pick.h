// Asks the player for a path. Uses the desktop's own dialog. If there is none, or if the player uses a gamepad, uses a file
// browser in the launcher's window.
#pragma once

#include "launcher/model/model.h"
#include "launcher/theme.h"

#include <functional>
#include <string>
#include <vector>

enum class PickKind { open_file, save_file, folder };

struct PickRequest {
    PickKind kind = PickKind::open_file;
    std::string title;                            // "" for the default
    std::vector<std::string> patterns;            // such as "*.cue"; all files if empty
    std::string label;                            // describes the patterns
    std::string start;                            // a file or folder to start from; may be ""
    bool in_wizard = false;                       // set if the wizard draws the browser, instead of the pages
    std::function<void(const char* path)> chosen; // called with null if the player canceled
};

void ui_pick(LauncherModel* model, PickRequest request);
void ui_pick_file(LauncherModel* model, const char* title, std::vector<std::string> patterns, const char* label,
                  std::function<void(const char* path)> chosen);
void ui_pick_folder(LauncherModel* model, const char* title, std::function<void(const char* path)> chosen);

// --- Requests for games, dumps and BIOS images; null texts: the defaults ---
PickRequest rom_pick_request(LauncherModel* model, const char* title, TovelLauncherCPatterns patterns, bool in_wizard);
void request_rom_picker(LauncherModel* model, const char* title, TovelLauncherCPatterns patterns, bool in_wizard);
void request_disc_slot_picker(LauncherModel* model, int slot, const char* title, TovelLauncherCPatterns patterns,
                              bool in_wizard);
void request_dump_picker(LauncherModel* model, bool in_wizard, void (*chosen)(LauncherModel*, const char* path));
void request_bios_picker(LauncherModel* model, const char* title, bool in_wizard);

// --- While the player chooses: the pages are blocked, the window isn't ---
bool picker_is_open(bool in_wizard);
void close_picker(); // closes the dialog without calling `chosen`
// Draws the dialog if it is open. Call this every frame, outside the wizard.
void draw_builtin_picker_modal(LauncherModel* model, const LauncherTheme& theme);
void draw_builtin_rom_picker_contents(LauncherModel* model, const LauncherTheme& theme, bool in_popup);

// --- The browser ---
extern bool g_native_picker_failed; // set if the desktop's dialog couldn't run
void open_builtin_picker(LauncherModel* model, PickRequest request);
bool builtin_picker_matches(const std::string& file, const std::vector<std::string>& patterns);
