#include "runtime/mods/mouse_look.h"

#include <algorithm>
#include <cmath>
#include <utility>

static constexpr double STEP = 1024; // in the game's units, for one step of the mouse at a sensitivity of 1

void hlv_look_set(HlvMouseLook* look, int sensitivity, bool invert_y) {
    look->sensitivity = std::clamp(sensitivity, 1, 200);
    look->invert_y = invert_y;
}

void hlv_look_init(HlvMouseLook* look, int sensitivity, bool invert_y, int y_factor) {
    *look = {};
    look->y_factor = y_factor;
    hlv_look_set(look, sensitivity, invert_y);
}

void hlv_look_set_free_look(HlvMouseLook* look, bool on) { look->free_look = on; }

void hlv_look_drop_y(HlvMouseLook* look) { look->y = look->y_rest = 0; }
void hlv_look_reset(HlvMouseLook* look) {
    look->latched = false;
    look->x = look->x_rest = 0;
    hlv_look_drop_y(look);
}

void hlv_look_motion(HlvMouseLook* look, double dx, double dy) {
    look->x += dx;
    look->y += dy;
}

// Returns the pending motion in whole steps, and keeps the fraction in `rest`. If there are more than `most`
// steps, the others are dropped.
static int take(double& motion, double& rest, double scale, int most) {
    const double steps = std::exchange(motion, 0) * scale + rest;
    rest = 0;
    if (!(std::abs(steps) <= most)) return steps > 0 ? most : -most;
    rest = steps - std::trunc(steps);
    return int(steps);
}

static constexpr int MOST_YAW = 0x8000000, MOST_AIM = 0xF00000;

int hlv_look_take_yaw(HlvMouseLook* look) {
    if (look->latched) hlv_look_drop_y(look);
    const int steps = take(look->x, look->x_rest, look->sensitivity * STEP, MOST_YAW);
    look->latched = look->free_look;
    if (!look->free_look) hlv_look_drop_y(look);
    return steps;
}

int hlv_look_take_aim_x(HlvMouseLook* look) { return take(look->x, look->x_rest, look->sensitivity * STEP, MOST_AIM); }

int hlv_look_take_aim_y(HlvMouseLook* look) {
    look->latched = false;
    const double scale = look->sensitivity * STEP * look->y_factor * (look->invert_y ? -1 : 1);
    return take(look->y, look->y_rest, scale, MOST_AIM);
}

bool hlv_look_eligible(unsigned mode, unsigned blocked, unsigned vblanks, unsigned hook_vblank, bool hook_seen) {
    constexpr unsigned PLAYING = 5, A_MOMENT = 13;
    return mode == PLAYING && !blocked && hook_seen && vblanks - hook_vblank < A_MOMENT;
}
