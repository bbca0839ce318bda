// Asking for a path: with the desktop's own dialog, or where there is none with a browser in the launcher's window.
#pragma once

#include "launcher/model/model.h"
#include "launcher/theme.h"

#include <functional>
#include <string>
#include <vector>

enum class PickKind { open_file, save_file, folder };

struct PickRequest {
    PickKind kind = PickKind::open_file;
    std::string title;                            // "": as usual
    std::vector<std::string> patterns;            // "*.cue"; none: all files
    std::string label;                            // what the patterns are
    std::string start;                            // a file or folder; may be ""
    bool in_wizard = false;                       // the browser is drawn there, and not over the pages
    std::function<void(const char* path)> chosen; // null: cancelled
};

void ui_pick(LauncherModel* model, PickRequest request);
void ui_pick_file(LauncherModel* model, const char* title, std::vector<std::string> patterns, const char* label,
                  std::function<void(const char* path)> chosen);
void ui_pick_folder(LauncherModel* model, const char* title, std::function<void(const char* path)> chosen);

// --- For what the launcher itself needs; null texts: as usual ---
PickRequest rom_pick_request(LauncherModel* model, const char* title, TovelLauncherCPatterns patterns, bool in_wizard);
void request_rom_picker(LauncherModel* model, const char* title, TovelLauncherCPatterns patterns, bool in_wizard);
void request_disc_slot_picker(LauncherModel* model, int slot, const char* title, TovelLauncherCPatterns patterns,
                              bool in_wizard);
void request_dump_picker(LauncherModel* model, bool in_wizard, void (*chosen)(LauncherModel*, const char* path));
void request_bios_picker(LauncherModel* model, const char* title, bool in_wizard);

// --- While the player chooses: the pages wait, the window doesn't ---
bool picker_is_open(bool in_wizard);
void close_picker(); // without an answer
// Every frame, outside the wizard.
void draw_builtin_picker_modal(LauncherModel* model, const LauncherTheme& theme);
void draw_builtin_rom_picker_contents(LauncherModel* model, const LauncherTheme& theme, bool in_popup);

// --- The browser ---
extern bool g_native_picker_failed; // the desktop's dialog couldn't run
void open_builtin_picker(LauncherModel* model, PickRequest request);
bool builtin_picker_matches(const std::string& file, const std::vector<std::string>& patterns);
