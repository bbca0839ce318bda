// Converts mouse motion to a game's angles, and keeps fractions of a step for the next time. For the plugin of Halvering.
#pragma once

struct HlvLook {
    int sensitivity; // 1 to 200
    bool invert_y;
    bool free_look; // up and down without aiming
    bool latched;   // free look, when the direction was last taken
    int y_factor;
    double x, y;           // pending motion
    double x_rest, y_rest; // fractions of steps
};
void hlv_look_init(HlvLook* look, int sensitivity, bool invert_y, int y_factor);
void hlv_look_set(HlvLook* look, int sensitivity, bool invert_y);
void hlv_look_set_free_look(HlvLook* look, bool on);
void hlv_look_reset(HlvLook* look);
void hlv_look_drop_y(HlvLook* look);
void hlv_look_motion(HlvLook* look, double dx, double dy);

// Return what the game has to add to its direction, or to its aim. Each consumes the motion that it returns.
int hlv_look_take_yaw(HlvLook* look);
int hlv_look_take_aim_x(HlvLook* look);
int hlv_look_take_aim_y(HlvLook* look);

// Whether the game is being played: in its mode for that, and one of the plugin's hooks ran a moment ago.
bool hlv_look_eligible(unsigned mode, unsigned blocked, unsigned vblanks, unsigned hook_vblank, bool hook_seen);
