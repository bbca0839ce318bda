// Converts mouse motion to a game's angles. Fractions of a step are kept for the next time. Used by the plugin for Halvering.
#pragma once

struct HlvMouseLook {
    int sensitivity; // 1 to 200
    bool invert_y;
    bool free_look; // the player can look up and down without aiming
    // True if `free_look` was on at the last hlv_look_take_yaw(), and no vertical motion has been taken since.
    bool latched;
    int y_factor;
    double x, y;           // pending motion
    double x_rest, y_rest; // fractions of steps
};
void hlv_look_init(HlvMouseLook* look, int sensitivity, bool invert_y, int y_factor);
void hlv_look_set(HlvMouseLook* look, int sensitivity, bool invert_y);
void hlv_look_set_free_look(HlvMouseLook* look, bool on);
void hlv_look_reset(HlvMouseLook* look);
void hlv_look_drop_y(HlvMouseLook* look);
void hlv_look_motion(HlvMouseLook* look, double dx, double dy);

// Return what the game has to add to its direction, or to the point that it aims at. Each function consumes
// the motion that it returns.
int hlv_look_take_yaw(HlvMouseLook* look);
int hlv_look_take_aim_x(HlvMouseLook* look);
int hlv_look_take_aim_y(HlvMouseLook* look);

// Returns whether the game is being played. This is the case if the game is in that mode, and one of the plugin's
// hooks has run a moment ago.
bool hlv_look_eligible(unsigned mode, unsigned blocked, unsigned vblanks, unsigned hook_vblank, bool hook_seen);
