// What the files of OpenGL presentation share.
#pragma once

#include "runtime/present/display_fit.h"
#include "runtime/present/gl_pictures.h"
#include "runtime/present/gl_present.h"
#include "runtime/present/overlay_images.h"

// --- Drawing pictures (gl_picture.cpp) ---

bool picture_program_start();
void picture_program_end();

// The vertex stage of everything here: a triangle over the viewport. v_uv runs over u_uv_rect (left, top, right, bottom).
extern const char PRESENT_VERTEX[];
void draw_whole_viewport();

// A part of a texture. Each unit is `scale` of the texture's pixels; the whole texture is `extent` units large.
struct PictureSource {
    GLuint tex;
    float extent_w, extent_h;
    int x, y, w, h;
    int scale = 1;
    bool is_vram = false;     // white may be less than 255, see vram_gain
    bool from_window = false; // its first row is the lowest
};
// The factor to full brightness: with accurate blending, surfaces hold the console's 31 steps in multiples of 8, and white is
// 248.
float vram_gain();

inline PictureSource whole_texture(GLuint tex, int w, int h) { return {tex, float(w), float(h), 0, 0, w, h}; }

enum Sampling { SAMPLE_PLAIN, SAMPLE_SHARP, SAMPLE_BICUBIC, SAMPLE_AREA };
struct PictureLook {
    bool linear = false;
    Sampling sampling = SAMPLE_PLAIN;
    bool smooth_chroma = false;
    bool is_movie = false;
    bool plain = false;   // without scanlines and gamma
    bool blended = false; // by its alpha, over the window's content
};
void draw_picture(const PictureSource& source, const WindowRect& to, const PictureLook& look);

// The player's scanlines, gamma and television colors, for any program that includes GLSL_FINISH. The colors are only applied
// to movies and pictures from VRAM; other pictures have them already.
extern const char GLSL_FINISH[]; // vec3 finished(vec3 color, float v)
struct FinishUniforms {
    GLint gamma, strength, lines, colors, has_colors;
};
FinishUniforms find_finish_uniforms(GLuint program);
void set_finish(const FinishUniforms& u, float lines_per_v, int source_lines, int shown_lines, bool colored);
bool finish_wanted(bool colored); // false: there is nothing to apply
void follow_screen_colors();      // applies a change of the television's colors; emulation thread

void gl_present_window_end(); // destroys the hidden window that the present thread needed (gl_window.cpp)

// --- Frames (gl_present.cpp, gl_movie.cpp) ---

void present_now(const PresentRequest& request);

WindowRect fit_window_picture(bool is_43, ScreenPart part);
// Clears what is around the picture and draws the bezel, if there are bars. Returns the picture's place.
WindowRect begin_picture(bool is_43, ScreenPart part);
// Completes a picture that was drawn: effects, record, text and swap.
void finish_picture(PresentPath path, const VramRect& source, const WindowRect& fit);
// Remembers what the window shows. `watched`: the part of VRAM in which a change makes the next picture look different.
void note_shown(PresentPath path, const VramRect& rect, const VramRect& watched);
void movie_picture_end();

// --- Texts and menus over the picture (gl_overlays.cpp) ---

// What is drawn with a picture. Only the emulation thread may collect it.
struct Overlays {
    WindowSize window;
    OverlayImages images;
    bool wanted; // something is visible, or has just disappeared
};
Overlays collect_overlays();
void use_overlays(const Overlays& overlays); // for the next picture
bool overlays_wanted();
void draw_overlays();
bool draw_bezel();      // over the whole window, before the picture; false: there is none
void take_screenshot(); // gl_screenshots.cpp
void overlays_end();

// --- While the render thread runs (gl_present_record.cpp) ---
bool record_present(const PresentRequest& request, const Overlays& overlays); // false: the caller has to present now

// --- Effects (gl_effects.cpp, gl_effect_maps.cpp) ---

// A surface of the renderer with the place where the shown part begins.
struct ShownSurface {
    GLuint tex, fbo, rb;
    float extent_w, extent_h; // in native pixels
    int x, y;
    int scale;
};
// Tell effects that need more than colors where the next picture comes from, and the middle of a wide one. Later pictures
// without a source of their own use the maps of the last one that had a source.
void postfx_note_source(const ShownSurface& surface, int w, int h);
void postfx_note_center(const ShownSurface& surface, int w, int h, int wide_w, int margin);
void postfx_forget_source();
void postfx_note_lens(const GteLens& lens);
// Runs the effects over the picture at `where` in the window. `real`: the guest drew it; false: it was generated.
void postfx_present(bool real, const WindowRect& where);
void postfx_end();

// --- More pictures than the guest draws (gl_interpolation.cpp) ---
void interpolation_present(const CapturedFrame& frame); // for as long as the guest's frame lasts
void interpolation_reset();
void interpolation_end();

// --- Records (gl_present_log.cpp) ---
void log_picture(PresentPath path, const VramRect& source, const WindowRect& fit);
void keep_small_picture(); // of the finished window
void present_log_end();
