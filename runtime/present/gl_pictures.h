// For those who bring pictures that the guest didn't draw: frame generation, and passes for times or eyes in between.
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
// What is drawn to become the window's picture. While another thread shows pictures that isn't the window itself.
void bind_window(GLenum target = GL_FRAMEBUFFER);
void clear_window();
void swap_window();
extern bool (*g_instead_of_swap)(); // true: the picture is shown later, by whoever kept it

// --- Textures to draw into (gl_picture.cpp) ---

struct GlTarget {
    GLuint tex, fbo; // fbo 0: there can be none of this size
    int w, h;
};
// True when it was made anew: there is nothing in it.
bool fit_target(GlTarget& target, int w, int h, GLenum format = GL_RGBA8, GLenum filter = GL_NEAREST);
void free_target(GlTarget& target);
void copy_window(const WindowRect& from, GlTarget& to); // stretched when sizes differ

// --- The guest's pictures (gl_present.cpp) ---

enum PresentPath { PATH_NONE = -1, PATH_VRAM, PATH_WIDE, PATH_IMAGE, PATH_BLANK, PATH_BLEND, PATH_STEREO };
struct PresentRequest {
    int x, y, w, h; // of VRAM
    ScreenPart part;
    bool smooth, is_43;
    bool wide; // the wide picture that belongs to it, if there is one
    GteLens lens;
    u64 guest_cycle;
};
struct PresentKindNow { // whoever makes pictures between the guest's says so here
    bool generated;
    u64 flip; // of the guest's pictures, the one it belongs to
};
extern PresentKindNow g_present_kind;
void gl_present_redraw();                             // it will look different though nothing of the guest's changed
PresentRequest recorded_request(const void* payload); // of the render thread's RTH_PRESENT

// --- More pictures than the guest draws (gl_interpolation.cpp) ---

struct CapturedFrame {
    GLuint fbo;
    int x, y, w, h; // native pixels, out_scale of the surface's to one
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
    int w, h;            // pixels that it is kept in
    double guest_hz;
    FrameInterpolationSchedule schedule;
};
InterpolationNow interpolation_now();
bool interpolation_holds(); // each picture stays until the next, nothing is blended
void interpolation_show(const GlTarget& before, const GlTarget& now, double part);
// Shows what became due while the guest was kept from going on; returns how many pictures.
u32 interpolation_catch_up();

// Whoever has better pictures between two of the guest's than their blend. On the thread with the context.
struct BetweenPictures {
    void (*begin)(const CapturedFrame& frame, bool fresh); // the time of a frame begins; fresh: it is a new one
    bool (*show)(u64 due_ns);                              // the picture for that moment; false: it will be a blend
    void (*reset)();                                       // frames don't follow each other any longer
    void (*end)();                                         // the context goes
};
extern const BetweenPictures* g_between_pictures; // null: nobody

// Pairs of eye pictures that take the guest's picture's place (runtime/render_pass/gl_stereo.cpp).
struct EyePictures { // textures of the console's picture, `scale` pixels for one of its own
    GLuint tex[2];
    int scale;
};
struct StereoPresenter {
    bool (*choose)(const PresentRequest& request, EyePictures* out); // false: there is none for now
    void (*forget)();
    void (*end)(); // the context goes
};
extern const StereoPresenter* g_stereo_presenter; // null: nobody
