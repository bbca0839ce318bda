// Functions with which the launcher asks the host about discs, BIOS images and memory cards. They are called on the thread of
// its window or on its job thread, one at a time. They return 1, or 0 if they fail or have no answer yet.
#pragma once

#include "launcher/launcher.h"

#include <string>

namespace PSXTovelV4 {
struct GameConfig;
}

struct LauncherAdapter {
    const PSXTovelV4::GameConfig* title = nullptr; // the title whose disc is wanted
    std::string argv0;
    bool over_net = false; // set if discs also have to meet the title's requirements for netplay
};
extern LauncherAdapter g_launcher_adapter; // written before the window opens

int ae_disc_verify(const char* path, TovelLauncherCDiscVerify* out);
// Check a disc in two steps. ae_disc_recognize returns what is known at once. Later, ae_disc_examined adds what a background
// thread has found out: whether the disc is the right edition.
int ae_disc_recognize(const char* path, TovelLauncherCDiscVerify* out);
int ae_disc_examined(TovelLauncherCDiscVerify* out); // if `out` is null, stops the examination
int ae_bios_verify(const char* path, TovelLauncherCBiosVerify* out);
// Translates the player's BIOS image into native code.
int ae_bios_prepare(const char* path, char* message, size_t message_size, LauncherProgressFn progress, void* user);
int ae_memcard_inspect(const char* path, TovelLauncherCMemcard* out);
// Makes a disc image out of a raw dump (raw_dump.h).
int ae_prepare_disc(const char* source, char* out, size_t out_size, char* message, size_t message_size);
