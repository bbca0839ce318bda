// Changes discs while a game runs. Menus, keys, mods and debuggers all use this: it checks the request, changes the disc,
// notifies the host, and logs the result for debuggers.
#pragma once

#include "common/types.h"

// 0 unless the title has several discs.
int psx_disc_tray_disc_count();
int psx_disc_tray_mounted_disc(); // from 1
const char* psx_disc_tray_disc_path(int disc);

enum DiscTrayResult {
    DISC_TRAY_OK,
    DISC_TRAY_NO_ROSTER,
    DISC_TRAY_OUT_OF_RANGE,
    DISC_TRAY_NETPLAY,
    DISC_TRAY_OPEN_FAILED,
    DISC_TRAY_NOT_TRIED = -1
};
const char* psx_disc_tray_result_name(int result);

enum DiscTrayOrigin {
    DISC_TRAY_UNKNOWN,
    DISC_TRAY_MENU,
    DISC_TRAY_HOTKEY,
    DISC_TRAY_DEBUG_SELECT,
    DISC_TRAY_DEBUG_REINSERT,
    DISC_TRAY_DEBUG_MENU,
    DISC_TRAY_AUTO
};
const char* psx_disc_tray_origin_name(int origin);

// Changes to another disc. 0: takes out the mounted disc and puts it back.
int psx_disc_tray_cycle(int disc, int origin);
// For callers that ask every frame: tries each disc only once, until another one is requested. 0: no request.
int psx_disc_tray_auto_poll(int disc, bool enabled);

// Called after every change to another disc. Null removes the hook.
using DiscTrayHook = void (*)(void* context, int disc, const char* path, int previous);
void psx_disc_tray_set_host_hook(DiscTrayHook hook, void* context);

struct PsxDiscTrayLogEntry {
    u64 sequence;
    u64 cycles; // of guest time
    i32 origin;
    i32 requested; // 0: the mounted one, taken out and put back
    i32 before, after;
    i32 result;
    i32 discarded; // rewind states that belonged to the other disc
};
constexpr int DISC_TRAY_LOG_ENTRIES = 32;
u64 psx_disc_tray_log(const PsxDiscTrayLogEntry** ring); // returns how many entries were ever written
