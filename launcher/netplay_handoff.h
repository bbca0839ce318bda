// Starts a match that was arranged outside the launcher. The environment variable TOVEL_NETPLAY_LAUNCH names a file that
// describes the match.
#pragma once

#include "launcher/launcher.h"

// Returns LAUNCHER_PLAY or LAUNCHER_CLOSED. Also writes the result to FILE.status, next to the file.
int netplay_handoff(TovelLauncherCSettings* settings, const TovelLauncherCGameInfo* info, const char* rom_path, char* out_path,
                    size_t out_size);
