// Shows the displayed part of VRAM in the window.
#pragma once

#include "runtime/gpu/gpu.h"
#include "runtime/widescreen/diagnostics.h"
#include "runtime/window/cadence.h"

// --- Settings: start-up gives these, mods may change them ---
struct PresentSettings {
    int vsync = VSYNC_ON;
    int depth24_trailing_margin = 0; // number of columns that stay black at the right edge of movies
    bool smooth_60fps = false;       // blends frames of games that draw only every second frame
    // Shows blends between the guest's frames. Needs OpenGL.
    bool interpolation = false;
    int interpolation_fps = 0; // pictures per second; 0 for as many as the display can show
};
void present_configure(const PresentSettings& settings);
// Current values of the settings above. g_video_vsync is in cadence.h.
extern bool g_smooth_60fps, g_frame_interpolation;
extern int g_video_depth24_trailing_margin, g_frame_interpolation_fps;

extern int g_frame_interpolation_blend;            // a BlendKind (runtime/render/features.h)
extern int g_frame_interpolation_source;           // 1 if frames that repeat the last picture are ignored
extern int g_video_aspect_num, g_video_aspect_den; // aspect ratio of the picture
extern bool g_video_aa;                            // scales smoothly if set, otherwise pixels become sharp squares

u64 present_window_flags(); // SDL's flags for a window that the chosen renderer can use
// Starts to show pictures. Call this after the window was opened. Returns false and logs the reason on failure.
bool present_start();
void present_end();
void present_set_aspect(); // call after the aspect has changed

// Shows the current frame. Called for each frame that should be shown, at the time when it is due.
void present_frame();
// Returns the key of the renderer's wide surface that has the displayed picture.
int wide_key(const GpuDisplayInfo& d);
// Shows the last picture again, with the current menus and messages. Called while the game is paused.
void present_again();
// Call this when another session begins, so that the previous game's pictures are forgotten.
void present_reset();
// Call this after loading a state. The next picture is then shown even if it is blank.
void present_force_after_load();

// --- The last 4,096 frames as they were shown, once armed ---
enum PresentKind : u8 { PRESENT_BLANK, PRESENT_NATIVE_43, PRESENT_WIDE, PRESENT_CANONICAL };
struct PresentRecord {
    u32 frame;
    u16 width, height;
    u16 out_width;
    PresentKind kind;
    bool is_fallback;           // the picture should have been wide, but the renderer had no wide surface for it
    WidescreenDebug widescreen; // the widescreen engine's state at that time
};
bool present_ring_arm();
u64 present_ring_total();
// Copies a record. Returns 0 if it has been overwritten, or doesn't exist yet.
int present_ring_get(u64 sequence, PresentRecord* out);
