// Declarations that the files of OpenGL presentation share.
#pragma once

#include "runtime/present/display_fit.h"
#include "runtime/present/gl_pictures.h"
#include "runtime/present/gl_present.h"
#include "runtime/present/overlay_images.h"

// --- Drawing pictures (gl_picture.cpp) ---

bool picture_program_start();
void picture_program_end();

// The vertex shader of programs that draw pictures. It covers the viewport with one triangle, over which v_uv runs through
// u_uv_rect (left, top, right, bottom).
extern const char PRESENT_VERTEX[];
void draw_whole_viewport();

// A part of a texture. Positions are in units of `scale` x `scale` texture pixels. The whole texture is extent_w x extent_h
// units large.
struct PictureSource {
    GLuint tex;
    float extent_w, extent_h;
    int x, y, w, h;
    int scale = 1;
    bool is_vram = false;     // true if white may be less than 255 (vram_gain)
    bool from_window = false; // true if the texture's first row is the lowest
};
// Returns the factor that makes white fully bright. With accurate blending, surfaces hold the console's 31 steps as multiples
// of 8, so white is only 248.
float vram_gain();

inline PictureSource whole_texture(GLuint tex, int w, int h) { return {tex, float(w), float(h), 0, 0, w, h}; }

enum Sampling { SAMPLE_PLAIN, SAMPLE_SHARP, SAMPLE_BICUBIC, SAMPLE_AREA };
struct PictureLook {
    bool linear = false;
    Sampling sampling = SAMPLE_PLAIN;
    bool smooth_chroma = false;
    bool is_movie = false;
    bool plain = false;   // true to draw without scanlines, gamma and television colors
    bool blended = false; // true to draw over the window's content, using alpha
};
void draw_picture(const PictureSource& source, const WindowRect& to, const PictureLook& look);

// A shader function that applies the player's scanlines, gamma and television colors. Any program can include it. The colors
// are only applied to movies and pictures from VRAM, because other pictures have them already.
extern const char GLSL_FINISH[]; // vec3 finished(vec3 color, float v)
struct FinishUniforms {
    GLint gamma, strength, lines, colors, has_colors;
};
FinishUniforms find_finish_uniforms(GLuint program);
void set_finish(const FinishUniforms& u, float lines_per_v, int source_lines, int shown_lines, bool colored);
bool finish_wanted(bool colored); // returns false if there is nothing to apply
// Applies a change of the television's colors. Must be called on the emulation thread.
void follow_screen_colors();

void gl_present_window_end(); // destroys the hidden window that the present thread needed (gl_window.cpp)

// --- Frames (gl_present.cpp, gl_movie.cpp) ---

void present_now(const PresentRequest& request);

WindowRect fit_window_picture(bool is_43, ScreenPart part);
// Clears what is around the picture and, if there are bars, draws the bezel. Returns the place of the picture.
WindowRect begin_picture(bool is_43, ScreenPart part);
// Completes a picture that was drawn, with effects, a record, text and the swap.
void finish_picture(PresentPath path, const VramRect& source, const WindowRect& fit);
// Remembers what the window shows. If anything changes in the area `watched` of VRAM, the next picture looks different.
void note_shown(PresentPath path, const VramRect& rect, const VramRect& watched);
void movie_picture_end();

// --- Texts and menus over the picture (gl_overlays.cpp) ---

// The host's images that are drawn over a picture. Only the emulation thread may collect them.
struct Overlays {
    WindowSize window;
    OverlayImages images;
    bool wanted; // true if something is visible, or has just disappeared
};
Overlays collect_overlays();
void use_overlays(const Overlays& overlays); // sets the overlays for the next picture
bool overlays_wanted();
void draw_overlays();
// Draws the bezel over the whole window, which has to be done before drawing the picture. Returns false if there is none.
bool draw_bezel();
void take_screenshot(); // gl_screenshots.cpp
void overlays_end();

// --- While the render thread runs (gl_present_record.cpp) ---
// Returns false if the caller has to present the picture now.
bool record_present(const PresentRequest& request, const Overlays& overlays);

// --- Effects (gl_effects.cpp, gl_effect_maps.cpp) ---

// A surface of the renderer, and the place on it where the shown part begins.
struct ShownSurface {
    GLuint tex, fbo, rb;
    float extent_w, extent_h; // in native pixels
    int x, y;
    int scale;
};
// These functions tell effects that need more than colors where the next picture comes from, and where the middle of a wide
// picture comes from. Pictures without a source of their own use the maps of the last picture that had one.
void postfx_note_source(const ShownSurface& surface, int w, int h);
void postfx_note_center(const ShownSurface& surface, int w, int h, int wide_w, int margin);
void postfx_forget_source();
void postfx_note_lens(const GteLens& lens);
// Runs the effects over the picture at `where` in the window. `real` is true if the guest drew the picture, and false if it was
// generated.
void postfx_present(bool real, const WindowRect& where);
void postfx_end();

// --- More pictures than the guest draws (gl_interpolation.cpp) ---
// Shows pictures for as long as the guest's frame lasts.
void interpolation_present(const CapturedFrame& frame);
void interpolation_reset();
void interpolation_end();

// --- Records (gl_present_log.cpp) ---
void log_picture(PresentPath path, const VramRect& source, const WindowRect& fit);
void keep_small_picture(); // keeps a small copy of the finished window
void present_log_end();
