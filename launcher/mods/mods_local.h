// Internal declarations that the mod pages' files share.
#pragma once

#include "launcher/mods/mod_pages.h"
#include "launcher/pages/mod_commit.h"
#include "launcher/pages/pages.h"
#include "launcher/pages/widgets.h"
#include "launcher/text.h"

#include <string_view>

// --- The result of an action: one line on both pages ---
void mod_note_done(LauncherModel* model, const std::string& text);
// Call this after each change. Shows the error, if any, and checks whether another BIOS is needed now.
void mod_changed(LauncherModel* model, bool ok);
void draw_mod_note(const LauncherModel* model, const LauncherTheme& theme);

bool offers_features(const TovelLauncherCModProvider& mods); // returns false if the provider only knows packages

// --- Parts of the pages ---
constexpr float MOD_BOX_LEAST = 100; // minimum height of the lists, even if long messages above them leave less room
const ThemeColor& channel_color(int channel, const LauncherTheme& theme);
// Draws the "Install" button and the search field. The caller can add more buttons to that line with align_right.
void draw_mod_toolbar(LauncherModel* model, const char* search_hint);
// Draws an entry of a list, with a name and a description below it. Returns true if the caller should select the entry. Entries
// with a switch pass `switched`, which is set if a key or a gamepad pressed the entry.
bool mod_row(const char* name, const std::string& about, bool selected, float height, bool* switched = nullptr);
// Draws a button that removes a version after asking the player. If the version can't be removed, `obstacle` says why.
// Otherwise it is null.
void draw_mod_removal(LauncherModel* model, const char* package, const char* version, const char* name, const char* obstacle);
void mod_heading(const char* text, const LauncherTheme& theme);
void mod_link(const char* text, const char* url); // draws a link, which can only open web pages
void draw_linkified_mod_author(const char* author, const TovelLauncherCModAuthorLink* links, int count,
                               const LauncherTheme& theme);
void draw_mod_source(const char* name, const char* url);
bool contains_any_case(std::string_view text, std::string_view part);

// --- Options: true if the player has changed the value, which is then in `value` ---
using ModChoiceGet = std::function<bool(int index, TovelLauncherCModChoice& out)>;
bool draw_mod_option(const TovelLauncherCModOption& option, const ModChoiceGet& choice_get, std::string& value);
i64 mod_integer_on_grid(i64 value, const TovelLauncherCModOption& option);

// --- The player's own files that a feature requires ---
void draw_mod_files(LauncherModel* model, const TovelLauncherCModFeature& feature, const LauncherTheme& theme);
void prompt_missing_mod_resources(LauncherModel* model, const std::string& package, const std::string& feature, int start);
