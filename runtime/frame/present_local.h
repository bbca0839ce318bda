// Between the frame loop's own files.
#pragma once

#include "runtime/frame/present.h"
#include "runtime/gpu/display.h"

// --- Pictures (present.cpp) ---
void present_reset();

// A finished picture, 0xFFRRGGBB.
struct Picture {
    u32* pixels;
    int width, height;
    ScreenPart part;
    bool is_43;  // 4:3 whatever shape the window's picture has
    bool blends; // with those before it, where the player wants that: it is the game's own, and moves
    bool movie;  // 24-bit
    int scale;   // pixels for one of the guest's
};

// A way into the window.
struct Presenter {
    u64 (*window_flags)(); // SDL's, for a window that suits it; null: any does
    bool (*start)();       // says why not
    void (*end)();
    // The displayed part of VRAM from the renderer's own copy. False, or null: it wants a finished picture.
    bool (*show_vram)(const GpuDisplayInfo& d, const Picture& picture);
    // The same with the columns beside it. False, or null: it has none.
    bool (*show_wide)(const GpuDisplayInfo& d, const Picture& picture);
    void (*show)(const Picture& picture);
    void (*show_blank)();
    bool (*show_again)();                    // the last picture, with what is drawn over it now; false: there is none
    void (*set_swap_interval)(int interval); // 0: doesn't wait for the display; -1: only when in time
    void (*set_aspect)();                    // as g_video_aspect_num and g_video_aspect_den have it now; null: it looks itself
};
extern const Presenter SOFTWARE_PRESENTER; // present_soft.cpp
extern const Presenter CARD_PRESENTER;     // present_card.cpp
void present_set_swap_interval(int interval);

ScreenArea present_layout(int window_w, int window_h, ScreenPart part, bool is_43);

// --- Blending (smoothing.cpp) ---
// Changes the picture in place. Not eligible: forgets the frames it knows.
void smooth_60_present(u32* pixels, u32 width, u32 height, bool eligible);
void blend_with_previous(u32* pixels, u32 count); // a switch for looking at flicker

// --- Reports (reports.cpp) ---
void fps_telemetry_tick();
void fps_telemetry_reset();
