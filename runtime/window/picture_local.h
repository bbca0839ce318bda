// Shared by the presenters, each of which is a way to show pictures in the window.
#pragma once

#include "runtime/gpu/display.h"
#include "runtime/window/picture.h"

// --- Pictures (picture.cpp) ---
// A finished picture. Its pixels are 0xFFRRGGBB.
struct Picture {
    u32* pixels;
    int width, height;
    ScreenPart part;
    bool is_43;  // shown as 4:3, whatever the aspect ratio of the window's picture
    bool blends; // a moving picture of the game, so it may be blended with earlier ones
    bool movie;  // the guest displays it with 24 bits per pixel
    int scale;   // number of pixels for each of the guest's, in both directions
};

// The functions of a presenter.
struct Presenter {
    // Returns SDL's flags for a window that this presenter can use. If this is null, any window will do.
    u64 (*window_flags)();
    bool (*start)(); // returns false and logs the reason on failure
    void (*end)();
    // Shows the displayed part of VRAM from the renderer's own copy. If this function is null or returns false, the caller
    // draws the picture and passes it to `show`.
    bool (*show_vram)(const GpuDisplayInfo& d, const Picture& picture);
    // Shows the wide picture. Returns false if the renderer has none.
    bool (*show_wide)(const GpuDisplayInfo& d, const Picture& picture);
    void (*show)(const Picture& picture);
    void (*show_blank)();
    // Shows the last picture, with the current menus and messages over it. Returns false if there is no such picture.
    bool (*show_again)();
    void (*set_swap_interval)(int interval); // 0 for no vsync, -1 for adaptive vsync
    // Applies g_video_aspect_num and g_video_aspect_den. Null if the presenter reads them for each picture.
    void (*set_aspect)();
};
extern const Presenter SOFTWARE_PRESENTER; // picture_soft.cpp
extern const Presenter CARD_PRESENTER;     // picture_card.cpp
void present_set_swap_interval(int interval);

ScreenArea present_layout(int window_w, int window_h, ScreenPart part, bool is_43);

// --- Blending (smoothing.cpp) ---
// Blends a new picture with the previous one, in place, if that one was shown more than once and there is no cut between them.
// If the picture isn't eligible, earlier frames are forgotten.
void smooth_60_present(u32* pixels, u32 width, u32 height, bool eligible);
// Blends each frame with the previous one if PSX_FRAME_BLEND is 1, which helps to examine flicker.
void blend_with_previous(u32* pixels, u32 count);
