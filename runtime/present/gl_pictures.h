// The interface for code that shows pictures that the guest didn't draw: frame generation, and render passes for other moments
// or eyes.
#pragma once

#include "runtime/gte/gte.h"
#include "runtime/opengl/gl.h"
#include "runtime/present/display_fit.h"
#include "runtime/present/interpolation.h"

// --- The window (gl_window.cpp) ---

struct WindowSize {
    int w, h;
};
// Returns the size in pixels that the window had when the emulation thread requested the current picture.
WindowSize window_size();
inline WindowRect whole(const WindowSize& s) { return {0, 0, s.w, s.h}; }
// Binds the framebuffer whose content becomes the window's picture. This isn't the window's own framebuffer while the present
// thread runs.
void bind_window(GLenum target = GL_FRAMEBUFFER);
void clear_window();
void swap_window();
// Called before each swap, or null. Returns true if the picture was kept, and will be shown later.
extern bool (*g_instead_of_swap)();

// --- Textures to draw into (gl_picture.cpp) ---

struct GlTarget {
    GLuint tex, fbo; // `fbo` is 0 if the card supports none of this size
    int w, h;
};
// Makes sure that the target has this size and format. Returns true if it was created again, and therefore has no content.
bool fit_target(GlTarget& target, int w, int h, GLenum format = GL_RGBA8, GLenum filter = GL_NEAREST);
void free_target(GlTarget& target);
// Copies a part of the window. The copy is stretched if the sizes differ.
void copy_window(const WindowRect& from, GlTarget& to);

// --- The guest's pictures (gl_present.cpp) ---

enum PresentPath { PATH_NONE = -1, PATH_VRAM, PATH_WIDE, PATH_IMAGE, PATH_BLANK, PATH_BLEND, PATH_STEREO };
struct PresentRequest {
    int x, y, w, h; // area of VRAM
    ScreenPart part;
    bool smooth, is_43;
    bool wide; // shows the wide picture for this area, if there is one
    GteLens lens;
    u64 guest_cycle;
};
// What the next picture is. Set by code that generates pictures.
struct PresentKindNow {
    bool generated;
    u64 flip; // number of the guest's picture that a generated one belongs to
};
extern PresentKindNow g_present_kind;
// Makes sure that the next picture is drawn, even if the guest's hasn't changed.
void gl_present_redraw();
// Returns the request in the payload of an RTH_PRESENT record.
PresentRequest recorded_request(const void* payload);

// --- More pictures than the guest draws (gl_interpolation.cpp) ---

struct CapturedFrame {
    GLuint fbo;
    int x, y, w, h; // native pixels; the surface has out_scale x out_scale pixels for each
    ScreenPart part;
    bool linear, is_43;
    PresentPath path;
    VramRect shown; // displayed part of VRAM
    bool dirty;
};
struct InterpolationNow {
    // True if interpolation runs, and only new pictures count as frames.
    bool follows_frames;
    bool has_frame;
    CapturedFrame frame; // the guest's last frame
    int w, h;            // size of the copy that is kept
    double guest_hz;
    FrameInterpolationSchedule schedule;
};
InterpolationNow interpolation_now();
// Returns whether each picture stays until the next one, without any blending.
bool interpolation_holds();
void interpolation_show(const GlTarget& before, const GlTarget& now, double part);
// Shows the pictures that became due while the guest was delayed. Returns their number.
u32 interpolation_catch_up();

// Generates pictures between two of the guest's that are better than a blend. Called on the thread that has the context.
struct BetweenPictures {
    // Called for each frame. `fresh` is false if the frame only repeats the last one.
    void (*begin)(const CapturedFrame& frame, bool fresh);
    // Shows the picture for that moment. Returns false if a blend has to be shown instead.
    bool (*show)(u64 due_ns);
    void (*reset)(); // called when the next frame doesn't continue the last one
    void (*end)();   // called before the context is destroyed
};
extern const BetweenPictures* g_between_pictures; // may be null

// Pairs of pictures, one for each eye, that replace the guest's picture (runtime/render_pass/gl_stereo.cpp).
struct EyePictures {
    GLuint tex[2];
    int scale; // each of the console's pixels is `scale` x `scale` pixels of the texture
};
struct StereoPresenter {
    // Gets the pair to show. Returns false if there is none for now.
    bool (*choose)(const PresentRequest& request, EyePictures* out);
    void (*forget)();
    void (*end)(); // called before the context is destroyed
};
extern const StereoPresenter* g_stereo_presenter; // may be null
