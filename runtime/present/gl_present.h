// Shows the OpenGL renderer's pictures in the window: directly from its copy of VRAM, with effects, bezel and the host's text.
// The frame loop's functions and the settings are called on the emulation thread, and take the context if they need it.
// runtime/window/picture.cpp shows how a frame gets here.
#pragma once

#include "common/types.h"
#include "runtime/present/effect_chain.h"
#include "runtime/render/features.h"
#include <cstddef>

struct SDL_Window;

// --- For the renderer ---
// Call with the context current, after creating empty_vao. Returns false if it fails; the log says why.
bool gl_present_start();
void gl_present_end();                       // call before the context is destroyed
constexpr int RTH_PRESENT = 31;              // type of the records that presenting creates for the render thread
void gl_present_replay(const void* payload); // executes such a record
void gl_present_thread_start();              // call with the context current, before the render thread takes it
void gl_present_thread_stop();               // call with the context current again
// Returns the window with which the main context is made current.
SDL_Window* gl_context_window();
extern const GpuWindow GL_WINDOW;

// --- For the frame loop, one of these per frame ---
// Shows the displayed part of VRAM. The picture is only drawn if it may look different from the last one.
void gl_renderer_present_vram(int x, int y, int w, int h, ScreenPart part, bool smooth, bool is_43);
// Shows the wide picture, or VRAM if there is no wide surface.
void gl_renderer_present_wide_fbo(int base_x, int y, int w, int h, ScreenPart part, bool smooth);
// Shows a finished picture. Its pixels are 0xFFRRGGBB.
void gl_renderer_present(const u32* pixels, int w, int h, ScreenPart part, bool smooth, bool is_43);
// Tells the renderer whether the next finished picture belongs to a movie.
void gl_renderer_note_present_depth24(bool on);
void gl_renderer_present_blank();
// Shows the last picture again. Returns false if there is none.
bool gl_renderer_present_hold_last();
// Makes sure that the next pictures are drawn. Call after another state was loaded.
void gl_renderer_invalidate_present();

// --- How it looks: the player's settings, at any time once the renderer works ---
void gl_renderer_set_display_aspect(int num, int den);
// Changes the aspect to one that the renderer supports. Returns false if that wasn't necessary.
bool gl_renderer_fit_wide_aspect(int width, int* num, int* den);
// Sets the picture around the game's, or removes it if `rgba` is null.
bool gl_renderer_set_bezel(const u32* rgba, int w, int h);
bool gl_renderer_load_bezel(const char* path);           // loads the picture around the game's from a file
void gl_renderer_set_scanlines(bool on, float strength); // 0 to 1
void gl_renderer_set_post_gamma(float gamma);            // 0.5 to 3
void gl_renderer_set_fmv_filter(int filter);             // MovieFilter
void gl_renderer_set_fmv_chroma_smoothing(bool on);
bool gl_renderer_fmv_chroma_smoothing(u64* frames);    // `frames` receives the number of smoothed frames
void gl_renderer_set_bloom(float strength);            // 0 to 2
void gl_renderer_set_bloom_threshold(float lightness); // anything lighter glows
void gl_renderer_set_post_aa(int mode);                // PostAa
void gl_renderer_set_post_shader(const char* path);    // a chain file (effect_chain.h); PSX_POST_SHADER overrides it
bool gl_renderer_post_shader_loaded();
struct PostEffects {
    float bloom, bloom_threshold;
    int aa;
    u64 bloom_runs, aa_runs;
    u64 reused;                      // passes that didn't run again for generated pictures
    std::string chain, chain_status; // path of the player's effect chain, and whether it could be loaded
    std::vector<PfxUniform> live;    // uniforms that psx_host_set_post_uniform has set
};
PostEffects gl_renderer_post_effects();

// --- How it is shown ---
void gl_renderer_set_swap_interval(int n); // 0 immediate, 1 vsync, -1 adaptive vsync
// Lets another thread wait for the display, with a queue of 2 to 4 pictures. Takes effect when the render thread starts next.
void gl_renderer_set_present_thread(bool on, int slots);
int gl_renderer_present_thread_json(char* text, size_t size); // writes a JSON member

// Shows more pictures than the guest draws, by blending the guest's pictures before and after them.
void gl_renderer_set_interpolation(bool on, double host_hz, double target_hz, double guest_hz, int kind);
void gl_renderer_set_interpolation_blend(int kind);
// Call with true when the guest is paused or shows a movie, and with false afterwards.
void gl_renderer_set_interpolation_suspended(bool on);
// Chooses what counts as a frame. 1: only new pictures. 0: every vertical blank.
void gl_renderer_set_interpolation_source(int source);
// Returns 1 if the last picture was shown until the guest's next frame was due. The call resets this.
int gl_renderer_interpolation_owns_cadence();
bool interpolation_runs(); // returns whether interpolation is on and not suspended
// `captures` counts the guest's frames that were kept, and `repeats` those that only repeated the previous one.
struct InterpolationCounts {
    u64 captures, repeats, shown;
    int cadence; // vertical blanks for each of the guest's frames
    bool on, suspended, follows_flips;
    int held; // frames that are kept for blending, 0 to 2
    double source_hz, target_hz;
};
InterpolationCounts gl_renderer_interpolation_counts();

// --- Diagnostics ---
PresentCounts gl_renderer_present_probe_take();
constexpr int SWAP_GAPS = 64;
// Counts pictures by the milliseconds since the previous one. Returns false if PSX_PRESENT_TIMING isn't 1.
bool gl_renderer_swap_gaps(u64 (&counts)[SWAP_GAPS]);
bool gl_renderer_present_rect_dirty(int x, int y, int w, int h); // returns whether the area has changed since it was shown

struct GlPresentRecord {
    u32 frame, ms;
    u8 kind;                    // 0 VRAM, 1 wide, 2 finished picture, 3 blank, 4 blended, 5 stereo
    i16 x, y, w, h;             // area of the source
    i16 to_x, to_y, to_w, to_h; // place in the window, from its lower left corner
    // Colors in the middle of the picture, as shown in the window and, for VRAM, in the source. They and gl_error are only
    // recorded with PSX_GL_PRESENT_PROBE=1.
    u8 window_rgb[3], source_rgb[3];
    u16 gl_error;
};
bool gl_renderer_pres_arm(); // starts recording; the last 4,096 records are kept
u64 gl_renderer_pres_total();
// Returns 0 if the record isn't there yet, or isn't kept anymore.
int gl_renderer_pres_get(u64 index, GlPresentRecord* out);
