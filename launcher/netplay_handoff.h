// Starts a match that was arranged outside the launcher: TOVEL_NETPLAY_LAUNCH names a file that describes it.
#pragma once

#include "launcher/launcher.h"

// Returns LAUNCHER_PLAY or LAUNCHER_CLOSED, and writes the result next to the file, to FILE.status.
int netplay_handoff(TovelLauncherCSettings* settings, const TovelLauncherCGameInfo* info, const char* rom_path, char* out_path,
                    size_t out_size);
