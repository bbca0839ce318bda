// A match that was agreed on elsewhere: TOVEL_NETPLAY_LAUNCH names a file that describes it, and the game starts at once.
#pragma once

#include "launcher/launcher.h"

// LAUNCHER_PLAY or LAUNCHER_CLOSED; who asked finds the answer beside the file, in FILE.status.
int netplay_handoff(TovelLauncherCSettings* settings, const TovelLauncherCGameInfo* info, const char* rom_path, char* out_path,
                    size_t out_size);
