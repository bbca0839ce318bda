#include "runtime/frame/state_hooks.h"

#include "runtime/audio/audio.h"
#include "runtime/frame/frame.h"
#include "runtime/frame/load_probe.h"
#include "runtime/gpu/display.h"
#include "runtime/include/plugin_api.h"
#include "runtime/media/boot_program.h"
#include "runtime/mods/local_mouse.h"
#include "runtime/mods/mod_runtime.h"
#include "runtime/state/rewind.h"
#include "runtime/state/slot_menu.h"
#include "runtime/translation/text_xlate.h"
#include "runtime/window/osd.h"
#include "runtime/window/picture.h"

#include <cstdio>
#include <string>

void psx_mod_set_rewind_blocked(int blocked) { psx_rewind_set_title_blocked(blocked != 0); }
void psx_mod_set_savestate_blocked(int blocked) { savestate_set_title_blocked(blocked != 0); }

static void psx_frontend_on_savestate_notify(bool is_load, int slot, const char* failure) {
    const char* what = is_load ? failure ? "Load failed" : "Loaded" : failure ? "Save failed" : "Saved";
    const std::string which = slot < 0 ? "host's save state" : "slot " + std::to_string(slot + 1);
    char text[120];
    snprintf(text, sizeof text, "%s %s%s%s", what, which.c_str(), failure && *failure ? ": " : "", failure ? failure : "");
    if (!is_load && !failure) psx_savestate_menu_note_slots_changed();
    host_osd_push(text, failure ? 4000 : 2000);
}

static void psx_frontend_on_savestate_refused(bool, int, const char* message) { host_osd_push(message, 3000); }

static void psx_frontend_on_savestate_loaded() {
    psx_local_mouse_reset();
    boot_program_was_restored();
    psx_projection_reset_session();
    PSXTovelV4::mod_runtime_on_savestate_loaded();
    text_xlate_on_savestate_loaded();
    present_session_reset();
    present_force_after_load();
    audio_resync();
    gpu_depth24_on_savestate_loaded();
    post_load_probe_arm();
}

static void psx_frontend_on_rb_snap_loaded() {
    present_force_after_load();
    audio_resync();
}

static void psx_frontend_on_state_waits(bool still) {
    constexpr char TEXT[] = "Waiting for the memory card";
    still ? host_osd_push(TEXT, 3000) : host_osd_retract(TEXT);
}

const StateHooks FRONTEND_STATE_HOOKS = {psx_frontend_on_savestate_notify, psx_frontend_on_savestate_refused,
                                         psx_frontend_on_savestate_loaded, psx_frontend_on_rb_snap_loaded,
                                         psx_frontend_on_state_waits};
