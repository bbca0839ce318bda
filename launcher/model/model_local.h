// Between the model's own files.
#pragma once

#include "launcher/model/model.h"
#include "launcher/text.h"

bool file_opens(const std::string& path);
std::string file_name_part(const std::string& path); // after the last / or backslash

// --- One-line files that remember a path: in the working folder and beside the program ---
std::string sidecar_read(const char* name);                    // "" unless it names a file that opens
void sidecar_write(const char* name, const std::string& text); // "" removes it
void lm_persist_setup_sidecars(const LauncherModel* model);

// --- Discs ---
void match_disc_slot(LauncherModel* model); // the slot that the game's file belongs to
void store_disc_number(LauncherModel* model);

// --- State of the game's file ---
bool game_is_identified(const LauncherModel* model);
bool disc_is_accepted(const LauncherModel* model); // also for consoles whose discs nobody verifies

// --- Setup ---
bool check_toolchain(LauncherModel* model); // looks for working build tools, which takes a moment

// --- Settings ---
void normalize_settings(LauncherModel* model); // to values that the game offers
