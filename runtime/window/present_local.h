// What the ways to show pictures share.
#pragma once

#include "runtime/gpu/display.h"
#include "runtime/window/present.h"

// --- Pictures (present.cpp) ---
// A finished picture, 0xFFRRGGBB.
struct Picture {
    u32* pixels;
    int width, height;
    ScreenPart part;
    bool is_43;  // 4:3 whatever shape the window's picture has
    bool blends; // may be blended with earlier ones, because it is a moving picture of the game's own
    bool movie;  // 24-bit
    int scale;   // pixels for one of the guest's
};

// A way to show pictures in the window.
struct Presenter {
    u64 (*window_flags)(); // SDL's flags for a window that this presenter can use; null: any window
    bool (*start)();       // false: failed, see the log
    void (*end)();
    // Shows the displayed part of VRAM from the renderer's own copy. False or null: it needs a finished picture.
    bool (*show_vram)(const GpuDisplayInfo& d, const Picture& picture);
    // The same for the wide picture. False or null: there is none.
    bool (*show_wide)(const GpuDisplayInfo& d, const Picture& picture);
    void (*show)(const Picture& picture);
    void (*show_blank)();
    bool (*show_again)();                    // the last picture, with what is drawn over it now; false: there is none
    void (*set_swap_interval)(int interval); // 0: no vsync; -1: adaptive vsync
    void (*set_aspect)();                    // applies g_video_aspect_num and g_video_aspect_den; null: always uses them
};
extern const Presenter SOFTWARE_PRESENTER; // present_soft.cpp
extern const Presenter CARD_PRESENTER;     // present_card.cpp
void present_set_swap_interval(int interval);

ScreenArea present_layout(int window_w, int window_h, ScreenPart part, bool is_43);

// --- Blending (smoothing.cpp) ---
// Blends the picture in place. If it isn't eligible, earlier frames are forgotten.
void smooth_60_present(u32* pixels, u32 width, u32 height, bool eligible);
void blend_with_previous(u32* pixels, u32 count); // only with PSX_FRAME_BLEND=1, to examine flicker
