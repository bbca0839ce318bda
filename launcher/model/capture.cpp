// Captures the next key or button, and keeps track of what it is for.
#include "launcher/consoles/binding_store.h"
#include "launcher/model/input.h"
#include "launcher/model/model_local.h"

static u32 begin(LauncherModel* model, u32 row, u32 slot, bool pad) {
    const u32 rows = launcher_model_active_button_count(model, model->config_player);
    if (row >= rows) return rows;
    LauncherCapture& capture = model->capture;
    const LauncherCapture before = capture;
    capture = {};
    capture.active = true;
    capture.target = row;
    capture.slot = slot;
    capture.pad = pad;
    // Binding all rows in turn begins a new capture for each row, so its progress is kept.
    capture.map_all = before.map_all;
    capture.step = before.step;
    return 1;
}

u32 launcher_model_begin_capture(LauncherModel* model, u32 row) { return begin(model, row, 0, false); }
u32 launcher_model_begin_capture_slot(LauncherModel* model, u32 row, u32 slot) { return begin(model, row, slot == 1, false); }
u32 launcher_model_begin_pad_capture(LauncherModel* model, u32 row) { return begin(model, row, 0, true); }
void launcher_model_cancel_capture(LauncherModel* model) { model->capture = {}; }

// --- All rows in turn ---

static bool has_gamepad_to_bind(const LauncherModel* model) {
    const TovelLauncherCSettings& s = model->settings;
    return s.source[model->config_player] == SOURCE_GAMEPAD && has_text(s.guid[model->config_player]) && binds_gamepads(model);
}

static u32 row_of_step(const LauncherModel* model, u32 step) {
    return model->profile->bind_order ? model->profile->bind_order[step] : step;
}

void launcher_model_begin_map_all(LauncherModel* model) {
    model->capture = {};
    model->capture.map_all = true;
    begin(model, row_of_step(model, 0), 0, has_gamepad_to_bind(model));
}

void launcher_model_map_all_advance(LauncherModel* model) {
    LauncherCapture& capture = model->capture;
    if (!capture.map_all) return;
    if (++capture.step >= model->profile->button_count) return launcher_model_cancel_capture(model);
    const bool pad = has_gamepad_to_bind(model);
    begin(model, row_of_step(model, capture.step), 0, pad);
    capture.wait_for_release = pad;
}

// --- Shortcuts of the host ---

void launcher_model_begin_assist_capture(LauncherModel* model, u32 shortcut, bool pad) {
    if (shortcut >= u32(model->info.host_shortcut_count)) return;
    model->capture = {};
    model->capture.active = model->capture.assist = true;
    model->capture.target = shortcut;
    model->capture.pad = pad;
}

static void store_shortcut(LauncherModel* model, i32* bindings, bool from_pad, int value) {
    const LauncherCapture& capture = model->capture;
    if (capture.active && capture.assist && capture.pad == from_pad) bindings[capture.target] = value;
}
void launcher_model_set_captured_key(LauncherModel* model, int scancode) {
    store_shortcut(model, model->settings.shortcut_keys, false, scancode);
}
void launcher_model_set_captured_pad(LauncherModel* model, int code) {
    store_shortcut(model, model->settings.shortcut_pads, true, code);
}

int launcher_model_assist_pad_button_capture_binding(const LauncherModel* model, int shortcut, u32 button) {
    if (button >= 31) return 0; // the mask of this button wouldn't fit in an int
    return shortcut == model->direct_shortcut ? 1000 + (1 << button) : int(button) + 1;
}

void launcher_model_reset_assist_bindings(LauncherModel* model) {
    const TovelLauncherCGameInfo& info = model->info;
    for (int i = 0; i < info.host_shortcut_count; i++) {
        model->settings.shortcut_keys[i] = info.key_defaults ? info.key_defaults[i] : 0;
        model->settings.shortcut_pads[i] = info.pad_chord_defaults ? info.pad_chord_defaults[i] : 0;
    }
}

// --- The program's own hotkeys ---

void launcher_model_begin_hk_capture(LauncherModel* model, u32 hotkey) {
    if (hotkey >= LAUNCHER_HOTKEYS) return;
    model->capture = {};
    model->capture.hotkey = true;
    model->capture.hotkey_index = hotkey;
}
void launcher_model_cancel_hk_capture(LauncherModel* model) { model->capture.hotkey = false; }
