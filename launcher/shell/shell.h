// The launcher's window, with its textures, gamepads and file dialogs. Scripts can control it without a player.
#pragma once

#include "common/types.h"

#include <SDL3/SDL_video.h>

class FileDialog;
struct LauncherModel;

// --- The window: sizes in logical units, which grow with the display's scale ---
struct LauncherPlatform {
    SDL_Window* window = nullptr;
    SDL_GLContext context = nullptr; // OpenGL 3.3, current while the window is open
    i32 width = 0, height = 0;       // in logical units
    i32 pixel_width = 0, pixel_height = 0;
    float content_scale = 1; // scale of text
    float pointer_scale = 1; // mouse units per logical unit
    bool fills_screen = false;
    bool close_requested = false;
};

bool launcher_platform_open(LauncherPlatform* shell, const char* title, int width, int height);
// Returns whether a launcher window can be opened. It can be called while a game's window is open.
bool launcher_platform_can_open();
// Fills the screen, and enlarges everything to be readable from a sofa.
void launcher_platform_fill_screen(LauncherPlatform* shell);
void launcher_platform_set_icon(LauncherPlatform* shell, const char* path);
void launcher_platform_refresh_metrics(LauncherPlatform* shell);
void launcher_platform_present(LauncherPlatform* shell);
void launcher_platform_close(LauncherPlatform* shell);
// Sets whether closing the window quits SDL. By default, it does.
void launcher_platform_set_quit_sdl(int quit);

// --- Pictures ---
struct LauncherTexture {
    u32 id = 0; // OpenGL's id, or 0 if there is no texture
    i32 width = 0, height = 0;
};

LauncherTexture* launcher_texture_load(LauncherTexture* out, const char* path);
// Loads a picture. Pixels whose color is within `tolerance` of the first pixel's become transparent.
LauncherTexture* launcher_texture_load_colorkey(LauncherTexture* out, const char* path, int tolerance);
void launcher_texture_free(LauncherTexture* texture);

// --- Gamepads, at most eight ---
struct LauncherGamepadInfo {
    u32 id; // SDL's id while the gamepad is connected
    char name[64], guid[40];
    i32 motion_valid;
    float motion_rate;
};

int launcher_input_poll(LauncherGamepadInfo* out, int max, int want_motion); // returns the number of gamepads in `out`
enum { LAUNCHER_AXES = 6 };                                                  // axes of a gamepad, from -32768 to 32767
void launcher_input_gamepad_axes(int id, int out[LAUNCHER_AXES]);
u32 launcher_input_gamepad_button_mask(int id);
void launcher_input_shutdown();

// --- Dialogs of the desktop ---
int launcher_native_file_picker_available();
FileDialog& launcher_file_dialog(); // only one dialog can be open at a time
// Runs the dialog's self-test if TOVEL_UI_PICKER_SELFTEST requests it. Returns whether it ran.
bool launcher_file_picker_selftest();

// --- Runs without a player ---
// The environment variable RAZ_SCRIPT holds commands, which run one per frame: "view:settings; click:300,200; wait:5;
// shot:/tmp/a.png; quit". Other commands are player: capbtn: cappad: caphk: padbutton: padaxis:A,V size:WxH key:NAME text:TEXT.
// gamepad:BUTTON connects a gamepad and presses the button for as long as a person would. idle waits for the desktop's dialog
// and the host's work.
void launcher_debug_init();
bool launcher_debug_active();
// Runs the script while no pages are drawn. Returns true if the script has ended.
bool launcher_debug_step_pending(LauncherPlatform* shell);
void launcher_debug_step(LauncherPlatform* shell, LauncherModel* model); // call this after drawing
bool launcher_capture_png(const char* path, int width, int height);      // saves what OpenGL has drawn
