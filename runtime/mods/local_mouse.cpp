#include "runtime/mods/local_mouse.h"

#include "common/log.h"
#include "config/keybinds.h"
#include "platform/clock.h"
#include "runtime/devices/sio/pads.h"
#include "runtime/window/osd.h"

#include <SDL3/SDL.h>
#include <cmath>

static_assert(sizeof(PSXModMousePolicy) == 32 && sizeof(PSXModMouseEvent) == 32 && sizeof(PSXModMouseSample) == 16);

namespace {

// Longest pause in nanoseconds. After a longer one, it isn't known what the mouse did in the meantime.
constexpr u64 A_MOMENT = 250'000'000;
constexpr int MOUSE_CONTROL = 512, LEFT = 1, RIGHT = 3, ESCAPE = 41, LEFT_ALT = 226; // numbered as in keybinds.h

struct LocalMouse {
    PSXModMousePolicy policy;
    bool installed, persistent, across;

    // The window and the state of the first pad, as they were last reported.
    SDL_Window* window;
    bool live, pad_is_analog, stick_is_used;
    u16 buttons;

    u64 last_look;
    bool captured;
    bool suspended; // still captured, but the game can't use it now
    bool holds;
    bool told_bound, told_failure;
    // The control whose press was consumed here. Its repeats and its release are consumed, too.
    int taken;
};
LocalMouse s_mouse = {{}, false, false, false, nullptr, false, false, false, PAD_NO_BUTTONS,
                      0,  false, false, false, false,   false, 0};

void send_event(PSXModMouseEventKind kind, u64 time = 0, double dx = 0, double dy = 0) {
    const PSXModMouseEvent event = {sizeof event, kind, time, dx, dy};
    if (s_mouse.installed) s_mouse.policy.event(&event);
}

bool has_focus() { return s_mouse.window && SDL_GetKeyboardFocus() == s_mouse.window; }

// Returns whether the mouse can be used. It can't if something else uses the input, or the stick that the mouse would move.
bool is_free() { return s_mouse.installed && s_mouse.live && has_focus() && s_mouse.pad_is_analog && !s_mouse.stick_is_used; }
bool is_allowed() { return is_free() && (s_mouse.buttons & PAD_START) && s_mouse.policy.allow(s_mouse.buttons); }

int hold_control() {
    switch (s_mouse.policy.hold) {
    case MOUSE_HOLD_RIGHT_BUTTON: return MOUSE_CONTROL + RIGHT;
    case MOUSE_HOLD_ALT: return LEFT_ALT;
    default: return 0;
    }
}

void end_hold(u64 time) {
    if (s_mouse.holds) send_event(MOUSE_HOLD_END, time);
    s_mouse.holds = false;
}

// Returns whether the player has bound the hold control to something else. The player's own bindings take
// precedence over the mod's.
bool hold_is_bound() {
    const bool bound = hold_control() && psx_keybinds_uses_control(1, hold_control());
    if (bound && !s_mouse.told_bound) host_osd_push("Mouse hold disabled: control is bound to P1", 2000);
    s_mouse.told_bound = bound;
    if (bound) end_hold(0);
    return bound;
}

void release_mouse() {
    if (s_mouse.captured) SDL_SetWindowRelativeMouseMode(s_mouse.window, false);
    s_mouse.captured = s_mouse.suspended = s_mouse.holds = false;
    send_event(MOUSE_RESET);
}

// Returns whether the game can use the mouse now. If it can't, the mouse is suspended or released. Call this before doing
// anything with the mouse.
bool check_usable(u64 now) {
    const bool is_continuous = now - s_mouse.last_look <= A_MOMENT;
    s_mouse.last_look = now;
    hold_is_bound();
    if (!s_mouse.captured) return false;
    const bool usable = is_continuous && is_allowed();
    if (usable) {
        s_mouse.suspended = false;
    } else if (!(s_mouse.persistent && s_mouse.across && is_free())) {
        release_mouse();
    } else if (!s_mouse.suspended) {
        s_mouse.suspended = true;
        s_mouse.holds = false;
        send_event(MOUSE_RESET);
    }
    return usable;
}

} // namespace

// --- For plugins ---

int psx_mod_set_local_mouse_policy(const PSXModMousePolicy* policy) {
    if (s_mouse.installed || !policy || policy->struct_size != sizeof *policy || policy->hold > MOUSE_HOLD_ALT ||
        !policy->allow || !policy->event || !policy->sample) {
        log_error("local mouse policy rejected (null/invalid, struct_size %u expected %zu, or one is already registered)",
                  policy ? policy->struct_size : 0, sizeof *policy);
        return 0;
    }
    s_mouse.policy = *policy;
    s_mouse.installed = true;
    return 1;
}

static int set_flag(bool& flag, u32 on) {
    if (on > 1 || !s_mouse.installed) return 0;
    release_mouse();
    flag = on;
    return 1;
}
int psx_mod_set_local_mouse_persistent_capture(u32 on) { return set_flag(s_mouse.persistent, on); }
int psx_mod_set_local_mouse_capture_across_transitions(u32 on) { return set_flag(s_mouse.across, on); }

// --- Events ---

static void take_press(int control) {
    s_mouse.taken = control;
    psx_keybinds_suppress_control(1, control); // keeps the press from the game
}

static void take_mouse(u64 now) {
    if (!is_allowed()) return;
    take_press(MOUSE_CONTROL + LEFT);
    s_mouse.captured = SDL_SetWindowRelativeMouseMode(s_mouse.window, true);
    if (s_mouse.captured) {
        send_event(MOUSE_TAKEN, now);
    } else {
        if (!s_mouse.told_failure) host_osd_push("Mouse capture failed; native controls remain active", 2000);
        s_mouse.told_failure = true;
        send_event(MOUSE_RESET);
    }
}

static void control_changed(int control, bool down, u64 now) {
    const bool usable = check_usable(now);
    if (control == MOUSE_CONTROL + LEFT && down && !s_mouse.captured) return take_mouse(now);
    if (control == ESCAPE && down && s_mouse.captured) {
        take_press(ESCAPE);
        return release_mouse();
    }
    if (control != hold_control() || hold_is_bound()) return;
    if (!down) {
        end_hold(now);
    } else if (usable && !s_mouse.holds) {
        s_mouse.holds = true;
        send_event(MOUSE_HOLD, now);
    }
}

static void moved(double dx, double dy, u64 now) {
    constexpr double MOST = 1e9;
    if (!check_usable(now) || (dx == 0 && dy == 0)) return;
    if (std::abs(dx) <= MOST && std::abs(dy) <= MOST)
        send_event(MOUSE_MOTION, now, dx, dy);
    else
        release_mouse();
}

bool psx_local_mouse_event(const SDL_Event& event) {
    constexpr u32 FINGER = ~0u; // touches arrive as events of a mouse with this number
    int control = 0;
    bool down = false;
    if (event.type == SDL_EVENT_MOUSE_BUTTON_DOWN || event.type == SDL_EVENT_MOUSE_BUTTON_UP) {
        if (event.button.which == FINGER) return false;
        control = MOUSE_CONTROL + event.button.button;
        down = event.type == SDL_EVENT_MOUSE_BUTTON_DOWN;
    } else if (event.type == SDL_EVENT_KEY_DOWN || event.type == SDL_EVENT_KEY_UP) {
        control = int(event.key.scancode);
        down = event.type == SDL_EVENT_KEY_DOWN;
        if (down && event.key.repeat) return control == s_mouse.taken;
    }
    const u64 now = monotonic_ns();
    if (s_mouse.installed && event.type == SDL_EVENT_MOUSE_MOTION && event.motion.which != FINGER)
        moved(event.motion.xrel, event.motion.yrel, now);
    if (!control) return false;
    // The game may see the control again, because it is up now, or was up before this press.
    psx_keybinds_release_control(1, control);
    const bool was_taken = control == s_mouse.taken;
    if (was_taken) s_mouse.taken = 0;
    if (s_mouse.installed) control_changed(control, down, now);
    return down ? control == s_mouse.taken : was_taken;
}

// --- Once a frame ---

void psx_local_mouse_begin(SDL_Window* window, bool live) {
    if (!s_mouse.installed) return;
    if (window != s_mouse.window) psx_local_mouse_reset();
    s_mouse.window = window;
    s_mouse.live = live;
    check_usable(monotonic_ns());
}

void psx_local_mouse_pad(int type, u16 buttons, u8 axis[4]) {
    if (!s_mouse.installed) return;
    s_mouse.pad_is_analog = type != PAD_DIGITAL;
    s_mouse.stick_is_used = axis[2] != 0x80 || axis[3] != 0x80;
    s_mouse.buttons = buttons;
    const u64 now = monotonic_ns();
    if (!check_usable(now)) return;
    PSXModMouseSample sample;
    s_mouse.policy.sample(now, &sample);
    if (sample.struct_size != sizeof sample || sample.active > 1 || sample.x > 0xFF || sample.y > 0xFF) return release_mouse();
    if (!sample.active) return;
    axis[2] = u8(sample.x);
    axis[3] = u8(sample.y);
}

void psx_local_mouse_reset() {
    if (!s_mouse.installed) return;
    release_mouse();
    s_mouse.pad_is_analog = false;
}

void psx_local_mouse_clear() {
    psx_local_mouse_reset();
    s_mouse = {};
    s_mouse.buttons = PAD_NO_BUTTONS;
}
