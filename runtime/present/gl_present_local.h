// What presentation on OpenGL shares among its own files.
#pragma once

#include "runtime/gte/gte.h"
#include "runtime/opengl/gl_local.h"
#include "runtime/present/display_fit.h"
#include "runtime/present/gl_present.h"
#include "runtime/present/interpolation.h"
#include "runtime/present/overlay_images.h"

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

// --- Drawing pictures (gl_picture.cpp) ---

bool picture_program_start();
void picture_program_end();

// The vertex stage of everything here: a triangle over the viewport. v_uv runs over u_uv_rect (left, top, right, bottom).
extern const char PRESENT_VERTEX[];
void draw_whole_viewport();

// A part of a texture, in units of which the texture is `extent` large, `scale` of its pixels to one.
struct PictureSource {
    GLuint tex;
    float extent_w, extent_h;
    int x, y, w, h;
    int scale = 1;
    bool is_vram = false;     // its white may be lower
    bool from_window = false; // its first row is the lowest
};
// The console's 31 steps of a colour are 8 wide on the renderer's surfaces when it blends exactly: white is 248 there.
float vram_gain();

inline PictureSource whole_texture(GLuint tex, int w, int h) { return {tex, float(w), float(h), 0, 0, w, h}; }

enum Sampling { SAMPLE_PLAIN, SAMPLE_SHARP, SAMPLE_BICUBIC, SAMPLE_AREA };
struct PictureLook {
    bool linear = false;
    Sampling sampling = SAMPLE_PLAIN;
    bool smooth_chroma = false;
    bool plain = false;   // without scanlines and gamma
    bool blended = false; // by its alpha, over what is there
};
void draw_picture(const PictureSource& source, const WindowRect& to, const PictureLook& look);

// Scanlines, gamma and a television's colours, as the player set them, for any program that has GLSL_FINISH. Those colours
// are for pictures from VRAM: others are finished in that already.
extern const char GLSL_FINISH[]; // vec3 finished(vec3 color, float v)
struct FinishUniforms {
    GLint gamma, strength, lines, colors, has_colors;
};
FinishUniforms find_finish_uniforms(GLuint program);
void set_finish(const FinishUniforms& u, float lines_per_v, int source_lines, int shown_lines, bool is_vram);
bool finish_wanted(bool is_vram); // else there is no need of it
void follow_screen_colors();      // on the emulation thread

// A texture to draw into.
struct GlTarget {
    GLuint tex, fbo; // fbo 0: there can be none of this size
    int w, h;
};
// True when it was made anew: there is nothing in it.
bool fit_target(GlTarget& target, int w, int h, GLenum format = GL_RGBA8, GLenum filter = GL_NEAREST);
void free_target(GlTarget& target);
void copy_window(const WindowRect& from, GlTarget& to); // stretched when sizes differ

// --- Frames (gl_present.cpp, gl_movie.cpp) ---

enum PresentPath { PATH_NONE = -1, PATH_VRAM, PATH_WIDE, PATH_IMAGE, PATH_BLANK, PATH_BLEND, PATH_STEREO };
struct PresentRequest {
    int x, y, w, h; // of VRAM
    int lines;
    bool smooth, is_43;
    bool wide; // the wide picture that belongs to it, if there is one
    GteLens lens;
    u64 guest_cycle;
};
void present_now(const PresentRequest& request);
struct PresentKindNow { // whoever makes pictures between the guest's says so here
    bool generated;
    u64 flip; // of the guest's pictures, the one it belongs to
};
extern PresentKindNow g_present_kind;

WindowRect fit_window_picture(bool is_43, int lines);
void begin_picture(const WindowRect& fit); // black bars, and the bezel over them
// Once it is drawn: effects, record, texts and swap.
void finish_picture(PresentPath path, const VramRect& source, const WindowRect& fit);
// The window shows it. `watched`: where a change makes another picture.
void note_shown(PresentPath path, const VramRect& rect, const VramRect& watched);
void gl_present_redraw(); // it will look different though nothing of the guest's changed
void movie_picture_end();

// --- Texts and menus over it (gl_overlays.cpp) ---

// What only the emulation thread may ask for.
struct Overlays {
    WindowSize window;
    OverlayImages images;
    bool wanted; // something is to be seen, or has just gone
};
Overlays collect_overlays();
void use_overlays(const Overlays& overlays); // for the next picture
bool overlays_wanted();
void draw_overlays();
void draw_bezel();      // over the whole window, before the picture
void take_screenshot(); // gl_screenshots.cpp
void overlays_end();

// --- While the render thread runs (gl_present_record.cpp) ---
bool record_present(const PresentRequest& request, const Overlays& overlays); // false: do it now
PresentRequest recorded_request(const void* payload);

// --- Effects (gl_effects.cpp, gl_effect_maps.cpp) ---

// A surface of the renderer with the place where the shown part begins.
struct ShownSurface {
    GLuint tex, fbo, rb;
    float extent_w, extent_h; // in native pixels
    int x, y;
    int scale;
};
// Where the picture comes from, for effects that look at more than colours; and the middle of a wide one.
void postfx_note_source(const ShownSurface& surface, int w, int h);
void postfx_note_center(const ShownSurface& surface, int w, int h, int wide_w, int margin);
void postfx_note_lens(const GteLens& lens);
// `fresh`: that source belongs to this picture. `real`: the guest drew it, it isn't one in between.
void postfx_present(bool fresh, bool real, const WindowRect& where);
void postfx_end();

// --- More pictures than the guest draws (gl_interpolation.cpp) ---
struct CapturedFrame {
    GLuint fbo;
    int x, y, w, h; // native pixels, out_scale of the surface's to one
    int lines;
    bool linear, is_43;
    PresentPath path;
    VramRect shown; // of VRAM
    bool dirty;
};
void interpolation_present(const CapturedFrame& frame); // for as long as the guest's frame lasts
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
void interpolation_reset();
void interpolation_end();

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

// --- Records (gl_present_log.cpp) ---
void log_picture(PresentPath path, const VramRect& source, const WindowRect& fit);
void keep_small_picture(); // of the finished window
void present_log_end();
