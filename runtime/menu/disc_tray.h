// Changes discs while a game runs. Menus, keys, mods and debuggers all use these functions, which check the request, change the
// disc, notify the host, and log the result for debuggers.
#pragma once

#include "common/types.h"

// Returns the number of the title's discs, or 0 unless there are several.
int psx_disc_tray_disc_count();
int psx_disc_tray_mounted_disc(); // counted from 1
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

// Changes to another disc, and returns a DiscTrayResult. With 0 as `disc`, the mounted disc is taken out and put back.
int psx_disc_tray_cycle(int disc, int origin);
// Changes discs for callers that repeat their request every frame. Each disc is only tried once, until another one is
// requested. Pass 0 as `disc` if nothing is requested.
int psx_disc_tray_auto_poll(int disc, bool enabled);

// The hook is called after every change to another disc. Null removes it.
using DiscTrayHook = void (*)(void* context, int disc, const char* path, int previous);
void psx_disc_tray_set_host_hook(DiscTrayHook hook, void* context);

struct PsxDiscTrayLogEntry {
    u64 sequence;
    u64 cycles; // guest time in cycles
    i32 origin;
    i32 requested; // 0 if the mounted disc was taken out and put back
    i32 before, after;
    i32 result;
    i32 discarded; // number of rewind states that belonged to the other disc
};
constexpr int DISC_TRAY_LOG_ENTRIES = 32;
u64 psx_disc_tray_log(const PsxDiscTrayLogEntry** ring); // returns how many entries were ever written
