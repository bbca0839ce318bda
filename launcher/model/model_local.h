// Internal declarations that the model's files share.
#pragma once

#include "launcher/model/model.h"
#include "launcher/text.h"

std::string file_name_part(const std::string& path); // returns the part after the last / or backslash

// --- For the next runs (config/remembered.h) ---
std::string remembered_game(const LauncherModel* model); // returns "" unless the file can be opened
void remember_bios(const LauncherModel* model);
void remember_setup(const LauncherModel* model); // remembers the game, its discs and the BIOS
void pass_on_discs(const LauncherModel* model);  // tells the host which images the player chose for a game on several discs

// --- Discs ---
void match_disc_slot(LauncherModel* model); // finds the slot that the game's file belongs to
void store_disc_number(LauncherModel* model);

// --- State of the game's file ---
bool game_is_identified(const LauncherModel* model);
bool disc_is_accepted(const LauncherModel* model); // returns true for consoles without discs, too

// --- Setup ---
// Returns whether there are working build tools. The check takes a moment.
bool check_toolchain(LauncherModel* model);

// --- Settings ---
void normalize_settings(LauncherModel* model); // limits the settings to values that the game offers
