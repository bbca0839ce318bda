// For code that shows pictures which the guest didn't draw: frame generation, and render passes for other moments or eyes.
#pragma once

#include "runtime/gte/gte.h"
#include "runtime/opengl/gl.h"
#include "runtime/present/display_fit.h"
#include "runtime/present/interpolation.h"

// --- The window (gl_window.cpp) ---

struct WindowSize {
    int w, h;
};
WindowSize window_size(); // in pixels, as the emulation thread saw it when it asked for the current picture
inline WindowRect whole(const WindowSize& s) { return {0, 0, s.w, s.h}; }
// Binds the framebuffer whose content becomes the window's picture. While the present thread runs, that isn't the window's own.
void bind_window(GLenum target = GL_FRAMEBUFFER);
void clear_window();
void swap_window();
extern bool (*g_instead_of_swap)(); // called before a swap; true: the picture was kept, and is shown later

// --- Textures to draw into (gl_picture.cpp) ---

struct GlTarget {
    GLuint tex, fbo; // fbo 0: there can be none of this size
    int w, h;
};
// Returns true if the target was created again, and therefore has no content.
bool fit_target(GlTarget& target, int w, int h, GLenum format = GL_RGBA8, GLenum filter = GL_NEAREST);
void free_target(GlTarget& target);
void copy_window(const WindowRect& from, GlTarget& to); // stretched when sizes differ

// --- The guest's pictures (gl_present.cpp) ---

enum PresentPath { PATH_NONE = -1, PATH_VRAM, PATH_WIDE, PATH_IMAGE, PATH_BLANK, PATH_BLEND, PATH_STEREO };
struct PresentRequest {
    int x, y, w, h; // of VRAM
    ScreenPart part;
    bool smooth, is_43;
    bool wide; // shows the wide picture for this area, if there is one
    GteLens lens;
    u64 guest_cycle;
};
struct PresentKindNow { // set by code that generates pictures
    bool generated;
    u64 flip; // number of the guest's picture that it belongs to
};
extern PresentKindNow g_present_kind;
void gl_present_redraw();                             // the next picture is drawn even if the guest's hasn't changed
PresentRequest recorded_request(const void* payload); // `payload`: of an RTH_PRESENT record

// --- More pictures than the guest draws (gl_interpolation.cpp) ---

struct CapturedFrame {
    GLuint fbo;
    int x, y, w, h; // native pixels; the surface has out_scale x out_scale pixels for each
    ScreenPart part;
    bool linear, is_43;
    PresentPath path;
    VramRect shown; // of VRAM
    bool dirty;
};
struct InterpolationNow {
    bool follows_frames; // runs, and only new pictures count as frames
    bool has_frame;
    CapturedFrame frame; // the guest's last one
    int w, h;            // size of the copy that is kept
    double guest_hz;
    FrameInterpolationSchedule schedule;
};
InterpolationNow interpolation_now();
bool interpolation_holds(); // each picture stays until the next, nothing is blended
void interpolation_show(const GlTarget& before, const GlTarget& now, double part);
// Shows the pictures that became due while the guest was delayed; returns how many.
u32 interpolation_catch_up();

// A source of pictures between two of the guest's that are better than a blend. Called on the thread with the context.
struct BetweenPictures {
    void (*begin)(const CapturedFrame& frame, bool fresh); // called for each frame; fresh: it doesn't repeat the last one
    bool (*show)(u64 due_ns);                              // shows the picture for that moment; false: a blend is shown instead
    void (*reset)();                                       // called when the next frame doesn't continue the last one
    void (*end)();                                         // before the context is destroyed
};
extern const BetweenPictures* g_between_pictures; // null: none

// Pairs of pictures, one for each eye, that replace the guest's picture (runtime/render_pass/gl_stereo.cpp).
struct EyePictures { // textures with `scale` x `scale` pixels for each of the console's
    GLuint tex[2];
    int scale;
};
struct StereoPresenter {
    bool (*choose)(const PresentRequest& request, EyePictures* out); // false: there is none for now
    void (*forget)();
    void (*end)(); // before the context is destroyed
};
extern const StereoPresenter* g_stereo_presenter; // null: none
