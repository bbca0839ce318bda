#include "launcher/bindings/bindings.h"
#include "launcher/consoles/binding_store.h"
#include "launcher/consoles/consoles.h"
#include "launcher/consoles/other_bindings.h"
#include "launcher/model/input.h"
#include "launcher/pages/front_end.h"
#include "launcher/text.h"

#include <SDL3/SDL.h>
#include <cstdlib>
#include <utility>

constexpr int SCANCODE_ESCAPE = 41, SCANCODE_BACKSPACE = 42, FIRST_MODIFIER = 0xE0, LAST_MODIFIER = 0xE7;
constexpr u32 MOUSE_BUTTONS = 512, DPAD_ROWS = 4, FIRST_STICK_ROW = 16;
constexpr int MOVED = 8000, PUSHED = 20000; // positions from which an axis counts as moved or pushed; the maximum is 32767

// --- Storing ---

static void end_step(LauncherModel* model) {
    if (model->capture.map_all)
        launcher_model_map_all_advance(model);
    else
        launcher_model_cancel_capture(model);
}

static void bind_key(LauncherModel* model, u32 key) {
    const LauncherCapture capture = model->capture;
    if (capture.assist)
        launcher_model_set_captured_key(model, int(key));
    else
        launcher_binds_set_button_slot(model, model->config_player + 1, capture.target, capture.slot, key);
    end_step(model);
}

static void bind_pad(LauncherModel* model, int kind, int index, int sign) {
    launcher_binds_set_pad_button(model, model->config_player + 1, model->capture.target, kind, index, sign);
    end_step(model);
}

static void bind_shortcut(LauncherModel* model, int code) {
    launcher_model_set_captured_pad(model, code);
    end_step(model);
}

static void bind_hotkey(LauncherModel* model, u32 key, u32 modifiers) {
    launcher_binds_set_hotkey(model, model->capture.hotkey_index, key, modifiers);
    launcher_model_cancel_hk_capture(model);
}

static void bind_camera(LauncherModel* model, u32 key) {
    launcher_binds_set_camera(model, model->capture.camera_index, key);
    launcher_model_cancel_camera_capture(model);
}

// --- Keys and the mouse ---

void capture_unbind(LauncherModel* model) {
    const LauncherCapture& capture = model->capture;
    if (capture.camera) return bind_camera(model, 0);
    if (capture.hotkey) return bind_hotkey(model, 0, 0);
    if (!capture.pad) return bind_key(model, 0);
    if (capture.assist) return bind_shortcut(model, 0);
    bind_pad(model, PAD_BINDING_NONE, 0, 0);
}

static void take_key(LauncherModel* model, const SDL_KeyboardEvent& key) {
    const LauncherCapture& capture = model->capture;
    if (key.scancode == SCANCODE_ESCAPE) return launcher_model_cancel_capture(model);
    if (key.repeat) return;
    if (key.scancode == SCANCODE_BACKSPACE) return capture_unbind(model);
    if (capture.camera) return bind_camera(model, key.scancode);
    const bool is_modifier = key.scancode >= FIRST_MODIFIER && key.scancode <= LAST_MODIFIER;
    if (capture.hotkey && !is_modifier) return bind_hotkey(model, key.key, key.mod);
    if (capture.active && !capture.pad) bind_key(model, key.scancode);
}

// A click outside the waiting button cancels the capture, and still has its normal effect.
static bool take_mouse_button(LauncherModel* model, const SDL_MouseButtonEvent& mouse) {
    const LauncherCapture& capture = model->capture;
    if (mouse.x < capture.left || mouse.x >= capture.right || mouse.y < capture.top || mouse.y >= capture.bottom) {
        launcher_model_cancel_capture(model);
        return false;
    }
    const bool wanted = capture.active && !capture.pad && !capture.assist && model->profile->key_slots > 1;
    if (wanted && mouse.button >= 1 && mouse.button <= 5) bind_key(model, MOUSE_BUTTONS + mouse.button);
    return true;
}

// --- Gamepads ---

// Returns the id of the player's gamepad, or 0 if it isn't connected.
static int pad_of_player(const LauncherModel* model) {
    const int player = model->capture.assist ? 0 : model->config_player; // shortcuts belong to the first player
    const char* guid = model->settings.guid[player];
    if (model->settings.pad_id[player]) return model->settings.pad_id[player];
    for (int i = 0; i < g_pad_count; i++)
        if (has_text(guid) && !strcmp(guid, g_pads[i].guid)) return int(g_pads[i].id);
    return 0;
}

// Remembers where the gamepad's axes are when the capture begins. Some axes, such as a throttle's, never rest in the middle, so
// an axis counts once it has moved.
static void remember_axes(LauncherCapture& capture, int pad) {
    if (std::exchange(capture.axes_of, pad) != pad) launcher_input_gamepad_axes(pad, capture.axes);
}

static int& axis_at_start(LauncherModel* model, int pad, int axis) {
    remember_axes(model->capture, pad);
    return model->capture.axes[axis];
}

static bool has_held_control(LauncherModel* model, int pad) {
    int now[LAUNCHER_AXES];
    launcher_input_gamepad_axes(pad, now);
    for (int axis = 0; axis < LAUNCHER_AXES; axis++)
        if (abs(now[axis]) >= MOVED && abs(now[axis] - axis_at_start(model, pad, axis)) >= MOVED) return true;
    return launcher_input_gamepad_button_mask(pad) != 0;
}

// Returns whether a button can be bound to the current row. D-pad rows accept only their own direction, and other rows accept
// no d-pad button, because thumbs roll over several directions while all rows are bound in turn. Other consoles have other
// rows, which accept every button.
static bool fits_button(const LauncherModel* model, int button) {
    if (console_bindings(model)) return true;
    const u32 row = model->capture.target;
    const bool is_dpad = button >= SDL_GAMEPAD_BUTTON_DPAD_UP && button <= SDL_GAMEPAD_BUTTON_DPAD_RIGHT;
    return row < DPAD_ROWS ? button == int(row) + SDL_GAMEPAD_BUTTON_DPAD_UP : !is_dpad;
}

static bool fits_axis(const LauncherModel* model, int axis) {
    return axis >= SDL_GAMEPAD_AXIS_LEFT_TRIGGER || model->capture.target >= FIRST_STICK_ROW || console_bindings(model);
}

// Completes a shortcut when the first of its buttons is released. Buttons that were held before the capture began don't count.
static void release_button(LauncherModel* model, int button) {
    const u32 chord = std::exchange(model->capture.chord, model->capture.chord & ~(1u << button));
    if (!(chord >> button & 1)) return;
    if (chord & (chord - 1)) return bind_shortcut(model, 1000 + int(chord));
    if (button == SDL_GAMEPAD_BUTTON_BACK) return; // Back is only held for combinations
    bind_shortcut(model, launcher_model_assist_pad_button_capture_binding(model, int(model->capture.target), u32(button)));
}

static void take_button(LauncherModel* model, int pad, int button) {
    const LauncherCapture& capture = model->capture;
    if (capture.assist) {
        model->capture.chord |= 1u << button;
        return;
    }
    if (pad != pad_of_player(model)) return;
    if (capture.wait_for_release)
        model->capture.wait_for_release = has_held_control(model, pad);
    else if (fits_button(model, button))
        bind_pad(model, PAD_BINDING_BUTTON, button, 0);
}

static void take_axis(LauncherModel* model, int pad, int axis, int value) {
    const LauncherCapture& capture = model->capture;
    int& start = axis_at_start(model, pad, axis);
    if (abs(value) < MOVED) start = value;
    const bool pushed = abs(value) >= PUSHED && abs(value - start) >= PUSHED;
    if (capture.assist) {
        if (pushed) bind_shortcut(model, 100 + axis * 2 + (value > 0));
        return;
    }
    if (pad != pad_of_player(model)) return;
    if (capture.wait_for_release)
        model->capture.wait_for_release = has_held_control(model, pad);
    else if (pushed && fits_axis(model, axis))
        bind_pad(model, PAD_BINDING_AXIS, axis, value > 0 ? 1 : -1);
}

// Returns whether a button cancels the capture. B does, like Escape, for players without a keyboard at hand. If B could be the
// input that is being captured, it doesn't cancel.
static bool cancels_capture(const LauncherModel* model, const SDL_GamepadButtonEvent& event) {
    const LauncherCapture& capture = model->capture;
    if (event.button != SDL_GAMEPAD_BUTTON_EAST) return false;
    if (!capture.active || !capture.pad) return true;
    return !capture.assist && (int(event.which) != pad_of_player(model) || !fits_button(model, event.button));
}

bool capture_event(LauncherModel* model, const SDL_Event& event) {
    const bool wants_pad = model->capture.active && model->capture.pad;
    switch (event.type) {
    case SDL_EVENT_MOUSE_MOTION: return false;
    case SDL_EVENT_MOUSE_BUTTON_DOWN: return take_mouse_button(model, event.button);
    case SDL_EVENT_KEY_DOWN: take_key(model, event.key); break;
    case SDL_EVENT_GAMEPAD_BUTTON_DOWN:
        if (cancels_capture(model, event.gbutton))
            launcher_model_cancel_capture(model);
        else if (wants_pad)
            take_button(model, int(event.gbutton.which), event.gbutton.button);
        break;
    case SDL_EVENT_GAMEPAD_BUTTON_UP:
        if (wants_pad && model->capture.assist) release_button(model, event.gbutton.button);
        break;
    case SDL_EVENT_GAMEPAD_AXIS_MOTION:
        if (wants_pad) take_axis(model, int(event.gaxis.which), event.gaxis.axis, event.gaxis.value);
        break;
    }
    return true;
}

// Ends the capture of a gamepad input after a few seconds and keeps the old binding, because players may have no Escape key at
// hand, and B can be a valid input. Holding the last button cancels the binding of all rows in turn. Returns true if the
// capture has ended.
static bool has_waited_enough(LauncherModel* model, double now) {
    constexpr double TO_PRESS = 5, TO_RELEASE = 2; // seconds
    LauncherCapture& capture = model->capture;
    if (!capture.began || capture.chord) capture.began = now;
    const double waited = now - capture.began;
    if (capture.wait_for_release && waited > TO_RELEASE)
        launcher_model_cancel_capture(model);
    else if (waited > TO_PRESS)
        end_step(model);
    else
        return false;
    return true;
}

// Some gamepads report their d-pad as a hat. That changes the state of the buttons without a button event, so this function
// looks at the state.
void capture_held_buttons(LauncherModel* model, double now) {
    LauncherCapture& capture = model->capture;
    const int pad = pad_of_player(model);
    if (!capture.active || !capture.pad || has_waited_enough(model, now)) return;
    // Some triggers are pressed all at once, so their position is needed before the first event.
    if (!capture.axes_of) remember_axes(capture, pad);
    if (capture.assist) return;
    if (capture.wait_for_release) {
        capture.wait_for_release = has_held_control(model, pad);
        return;
    }
    const u32 held = launcher_input_gamepad_button_mask(pad);
    for (int button = SDL_GAMEPAD_BUTTON_DPAD_UP; button <= SDL_GAMEPAD_BUTTON_DPAD_RIGHT; button++)
        if (held >> button & 1 && fits_button(model, button)) return bind_pad(model, PAD_BINDING_BUTTON, button, 0);
}
