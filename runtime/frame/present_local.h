// Between the frame loop's own files.
#pragma once

#include "runtime/frame/present.h"

// --- Pictures (present.cpp) ---
void present_reset();

// A finished picture, 0xFFRRGGBB.
struct Picture {
    u32* pixels;
    int width, height;
    int lines;  // of the guest's picture: below 240 it doesn't fill the screen's height
    bool is_43; // 4:3 whatever shape the window's picture has
    bool movie; // 24-bit
    int scale;  // pixels for one of the guest's
};

// --- The window's own presenter (present_soft.cpp) ---
void software_present(const Picture& picture);
void software_present_blank();
void software_present_set_vsync(bool on);

struct PictureArea {
    int x, y, w, h;
};
PictureArea present_layout(int logical_w, int logical_h, int lines, bool is_43);

// --- Blending (smoothing.cpp) ---
// Changes the picture in place. Not eligible: forgets the frames it knows.
void smooth_60_present(u32* pixels, u32 width, u32 height, bool eligible);
void blend_with_previous(u32* pixels, u32 count); // a switch for looking at flicker

// --- Reports (reports.cpp) ---
void fps_telemetry_tick();
void fps_telemetry_reset();
