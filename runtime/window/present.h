// Shows the displayed part of VRAM in the window.
#pragma once

#include "runtime/gpu/gpu.h"
#include "runtime/widescreen/diagnostics.h"
#include "runtime/window/cadence.h"

// --- Settings: start-up gives these, mods may change them ---
struct PresentSettings {
    int vsync = VSYNC_ON;
    int depth24_trailing_margin = 0; // columns to leave black at the right of movies
    bool smooth_60fps = false;       // blend between frames that come at half the rate
    bool interpolation = false;      // with OpenGL: shows blends between the guest's frames,
    int interpolation_fps = 0;       // pictures per second; 0: as many as the display can show
};
void present_configure(const PresentSettings& settings);
extern bool g_smooth_60fps, g_frame_interpolation; // the members of PresentSettings; g_video_vsync is in cadence.h
extern int g_video_depth24_trailing_margin, g_frame_interpolation_fps;

extern int g_frame_interpolation_blend;            // BlendKind (runtime/render/features.h)
extern int g_frame_interpolation_source;           // 1: only new pictures count as frames
extern int g_video_aspect_num, g_video_aspect_den; // shape of the picture
extern bool g_video_aa;                            // smooth scaling; off: sharp squares

u64 present_window_flags(); // SDL's, for a window that the chosen renderer can use
bool present_start();       // call once there is a window; false: failed, see the log
void present_end();
void present_set_aspect(); // call after the aspect has changed

// Shows the current frame. Once per guest frame, after waiting for its time.
void present_frame();
int wide_key(const GpuDisplayInfo& d); // which of the renderer's wide surfaces has the picture
// While the game is paused: shows its last picture again, with the current menus and messages.
void present_again();
void present_reset(); // when another session begins: nothing has been shown yet
// Call after loading another state: shows its picture even if that is blank.
void present_force_after_load();

// --- The last 4,096 frames as they were shown, once armed ---
enum PresentKind : u8 { PRESENT_BLANK, PRESENT_NATIVE_43, PRESENT_WIDE, PRESENT_CANONICAL };
struct PresentRecord {
    u32 frame;
    u16 width, height;
    u16 out_width;
    PresentKind kind;
    bool is_fallback;           // it should have been wide, but the renderer had no such picture
    WidescreenDebug widescreen; // what the widescreen engine had decided
};
bool present_ring_arm();
u64 present_ring_total();
int present_ring_get(u64 sequence, PresentRecord* out); // 0 when it is no longer, or not yet, there
