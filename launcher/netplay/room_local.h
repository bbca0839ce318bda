// The state of the room before a match in the current frame.
#pragma once

#include "launcher/mod_provider.h"
#include "launcher/netplay/netplay_local.h"

// A file that the player has to select for the match's mods.
struct LobbyMissingFile {
    std::string package, feature, package_label;
    TovelLauncherCModResource resource;
};
std::vector<LobbyMissingFile> lobby_local_missing_files(const LauncherModel* model, const Net& net);
// Returns labels for a list of files like "package:feature;...".
std::string lobby_files_labels(const LauncherModel* model, const char* files);

constexpr int MOST_SPECTATORS = 4;

struct LobbySnapshot {
    TovelLauncherCNetplaySeat seats[LAUNCHER_PLAYERS] = {}, spectators[MOST_SPECTATORS] = {}; // free seats have no name
    int capacity = 2, spectator_slots = 0, spectator_base = 0;
    int seated = 0;
    int not_ready = 0, needing_files = 0;
    std::vector<LobbyMissingFile> missing_files;
    bool local_ready = false, is_host = false, linked = false;
};
LobbySnapshot np_lobby_snapshot(LauncherModel* model);

void draw_seats(LauncherModel* model, const LobbySnapshot& room, const LauncherTheme& theme);
