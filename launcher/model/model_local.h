// Shared by the model's own files.
#pragma once

#include "launcher/model/model.h"
#include "launcher/text.h"

std::string file_name_part(const std::string& path); // after the last / or backslash

// --- For the next runs (config/remembered.h) ---
std::string remembered_game(const LauncherModel* model); // "" unless the file can be opened
void remember_bios(const LauncherModel* model);
void remember_setup(const LauncherModel* model); // the game, its discs and the BIOS

// --- Discs ---
void match_disc_slot(LauncherModel* model); // the slot that the game's file belongs to
void store_disc_number(LauncherModel* model);

// --- State of the game's file ---
bool game_is_identified(const LauncherModel* model);
bool disc_is_accepted(const LauncherModel* model); // also true for consoles without discs

// --- Setup ---
bool check_toolchain(LauncherModel* model); // checks for working build tools, which takes a moment

// --- Settings ---
void normalize_settings(LauncherModel* model); // to values that the game offers
