// The launcher's window with its textures, gamepads and file dialogs, and scripts that control it without a player.
#pragma once

#include "common/types.h"

#include <SDL3/SDL_video.h>

class FileDialog;
struct LauncherModel;

// --- The window: sizes in logical units, which grow with the display's scale ---
struct LauncherPlatform {
    SDL_Window* window = nullptr;
    SDL_GLContext context = nullptr; // OpenGL 3.3, current while the window is open
    i32 width = 0, height = 0;       // logical
    i32 pixel_width = 0, pixel_height = 0;
    float content_scale = 1; // for text
    float pointer_scale = 1; // mouse units per logical unit
    bool fills_screen = false;
    bool close_requested = false;
};

bool launcher_platform_open(LauncherPlatform* shell, const char* title, int width, int height);
bool launcher_platform_can_open();                           // can be called while a game's window is open
void launcher_platform_fill_screen(LauncherPlatform* shell); // and enlarges everything to be readable from a sofa
void launcher_platform_set_icon(LauncherPlatform* shell, const char* path);
void launcher_platform_refresh_metrics(LauncherPlatform* shell);
void launcher_platform_present(LauncherPlatform* shell);
void launcher_platform_close(LauncherPlatform* shell);
void launcher_platform_set_quit_sdl(int quit); // whether closing the window quits SDL; default 1

// --- Pictures ---
struct LauncherTexture {
    u32 id = 0; // OpenGL's; 0: there is none
    i32 width = 0, height = 0;
};

LauncherTexture* launcher_texture_load(LauncherTexture* out, const char* path);
// Pixels whose color is within `tolerance` of the first one become transparent.
LauncherTexture* launcher_texture_load_colorkey(LauncherTexture* out, const char* path, int tolerance);
void launcher_texture_free(LauncherTexture* texture);

// --- Gamepads, at most eight ---
struct LauncherGamepadInfo {
    u32 id; // SDL's, while it is connected
    char name[64], guid[40];
    i32 motion_valid;
    float motion_rate;
};

int launcher_input_poll(LauncherGamepadInfo* out, int max, int want_motion); // returns how many there are
enum { LAUNCHER_AXES = 6 };                                                  // of a gamepad, -32768 to 32767
void launcher_input_gamepad_axes(int id, int out[LAUNCHER_AXES]);
u32 launcher_input_gamepad_button_mask(int id);
void launcher_input_shutdown();

// --- Dialogs of the desktop ---
int launcher_native_file_picker_available();
FileDialog& launcher_file_dialog();   // only one can be open
bool launcher_file_picker_selftest(); // true: the self-test was requested, and ran

// --- Runs without a player ---
// RAZ_SCRIPT holds commands, one per frame: "view:settings; click:300,200; wait:5; shot:/tmp/a.png; quit". Others are player:
// capbtn: cappad: caphk: padbutton: padaxis:A,V size:WxH key:NAME text:TEXT; gamepad:BUTTON, which connects one and presses the
// button for as long as a person would; and idle, which waits for the desktop's dialog and the host's work.
void launcher_debug_init();
bool launcher_debug_active();
bool launcher_debug_step_pending(LauncherPlatform* shell);               // while no pages are drawn; true: the script has ended
void launcher_debug_step(LauncherPlatform* shell, LauncherModel* model); // after drawing
bool launcher_capture_png(const char* path, int width, int height);      // what OpenGL has drawn
