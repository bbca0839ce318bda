// What a renderer can do beyond the guest's own drawing. There is one table for each subject. A table is null if the renderer
// doesn't support it. All functions are called on the emulation thread.
#pragma once

#include "common/types.h"
#include "runtime/gpu/display.h"
#include "runtime/render/backend.h"

#include <initializer_list>

struct SDL_Window;

// --- Showing pictures in the window ---
struct ShownPicture {
    // Area of VRAM. The x of a wide picture is that of its display buffer.
    int x, y, w, h;
    ScreenPart part;
    bool smooth; // scales smoothly instead of showing sharp squares
    bool is_43;  // shown in 4:3, whatever shape the window's picture has
    bool moves;  // interpolated pictures may be shown between this one and the next
};
struct PresentCounts { // counted since the last take_counts()
    u64 skipped, shown;
    int forced; // pictures that still have to be drawn in any case
};
struct GpuWindow {
    u64 (*flags)();                   // returns the window flags for SDL that the renderer needs
    int (*start)(SDL_Window* window); // returns 0 if it fails; the log says why
    void (*end)();
    void (*set_aspect)(int num, int den);
    void (*set_swap_interval)(int interval); // 0 immediate, 1 vsync, -1 adaptive vsync
    // These functions show a picture from the renderer's own copy of VRAM, or its wide picture. They return false if the
    // renderer needs a finished picture (show).
    bool (*show_vram)(const ShownPicture& picture);
    bool (*show_wide)(const ShownPicture& picture);
    void (*show)(const u32* pixels, const ShownPicture& picture, bool is_movie); // pixels are 0xFFRRGGBB
    void (*show_blank)();
    bool (*show_again)(); // shows the last picture again; returns false if there is none

    // The next three are null if the renderer presents every picture, even an unchanged one.
    void (*forget)(); // makes the next picture count as changed; call after loading another state
    bool (*is_changed)(int x, int y, int w, int h);
    PresentCounts (*take_counts)();
    // Changes the aspect to one that the renderer supports for wide pictures. Returns false if that wasn't necessary. Null if
    // the renderer supports all aspects.
    bool (*fit_wide_aspect)(int width, int* num, int* den);
};

// --- Drawing quality ---
struct GpuFineDrawing {
    void (*set_dithering)(int mode); // 0 off, 1 as the console, 2 on the output's pixels
    // Draws smaller versions of textures at a distance. `anisotropy` is 1 to 16.
    void (*set_texture_lod)(int on, int anisotropy);
    int (*set_texture_window_batching)(int on);
    // Copies the 4:3 middle of wide pictures instead of drawing it twice.
    int (*set_wide_fast)(int on);
    // The functions below belong to precise geometry.
    int (*set_depth)(int on); // turns on a depth buffer, which hides what is behind other things
    // If the mean depth rises by at least this much from one triangle to the next, a new picture has begun.
    void (*set_depth_threshold)(float rise);
    int (*set_color_perspective)(int on);
    int (*set_seam)(int mode); // closes the seams between triangles: 0 off, 1 fine, 2 wide
};

// --- The finished picture ---
enum MovieFilter { MOVIE_NEAREST, MOVIE_BILINEAR, MOVIE_SHARP, MOVIE_BICUBIC };
enum PostAa { POST_AA_OFF, POST_AA_FXAA, POST_AA_FXAA_HQ };
struct GpuEffects {
    void (*set_scanlines)(bool on, float strength); // 0 to 1
    bool (*load_bezel)(const char* path);           // loads an image that surrounds the picture
    void (*set_movie_filter)(int filter);
    void (*set_movie_chroma_smoothing)(bool on);
    void (*set_bloom)(float strength); // 0 to 2
    void (*set_post_aa)(int mode);
    void (*set_post_shader)(const char* path); // a chain file (runtime/present/effect_chain.h)
};

// --- Threads beside the guest's ---
struct GlFrameCosts {
    u64 frames, cost_ns, cpu_ns, gpu_ns, gpu_frames, dropped; // totals
};
struct GpuThreads {
    // Starts the render thread. The guest may run up to `max_frames` ahead of it, 1 to 8. Returns 0 if that isn't possible now.
    int (*start)(int max_frames);
    int (*active)();
    int (*measure)(int on); // measures what frames cost; returns the previous setting
    void (*costs)(GlFrameCosts* out);
    void (*skip_picture)(); // call after a guest frame that isn't shown
    // Lets another thread wait for the display, with a queue of 2 to 4 pictures. Takes effect at the next start.
    void (*set_present_thread)(bool on, int slots);
};

// --- Changing the internal resolution while the game runs ---
struct DynresStats {
    i32 scale, ceiling, pending;
    u64 steps, deferred, refused;
    i32 last_from, last_to;
    double last_ms, last_prep_ms, last_vram_ms, last_wide_ms;
    u64 hr_reallocs, wide_reallocs;
};
// Nanoseconds that presentation spent outside the guest's frame.
struct HostLedger {
    u64 wait_ns, pass_ns, interp_ns, swap_ns, interp_presents, swaps;
};
struct GpuLiveScale {
    int (*can_change)();
    // Sets the scale and the ceiling. Returns the new scale, or 0 if that isn't possible.
    u32 (*set)(int scale);
    // Turns dynamic resolution on or off. Returns the highest scale, or 0 if the scale can't change.
    int (*set_dynamic)(int on);
    // Changes the scale, up to the ceiling. Returns 1 if the scale is `level`, or soon will be.
    int (*step_now)(int level);
    void (*stats)(DynresStats* out);
    void (*ledger)(HostLedger* out);
};

// --- More pictures than the guest draws ---
// BLEND_ADAPTIVE doesn't blend parts that have changed much.
enum BlendKind { BLEND_LINEAR, BLEND_ADAPTIVE, BLEND_HOLD };
// Shows pictures that are blended from the guest's frames before and after them.
struct GpuInterpolation {
    void (*set)(bool on, double host_hz, double target_hz, double guest_hz, int blend);
    void (*set_blend)(int kind);
    // Chooses what counts as a frame. 1: only new pictures. 0: every vertical blank.
    void (*set_source)(int source);
    // Returns 1 if the last picture was shown until the guest's next frame was due. The call resets this.
    int (*owns_cadence)();
};
// FG_REDRAW draws everything again. FG_REPROJECTION warps the guest's picture, and draws only what moves again.
enum FgMethod { FG_REDRAW, FG_REPROJECTION };
enum FgHold { FG_HOLD_SCALE_STEP, FG_HOLD_OVER_BUDGET };
// Draws the guest's frame again, with everything at the place where it would be between two frames.
struct GpuFrameGeneration {
    void (*set)(int on);
    void (*set_method)(int method);
    void (*configure)(double refresh_hz, double guest_hz); // `refresh_hz` is the display's, or 0 if unknown
    void (*hold)(int kind, double seconds);                // pauses frame generation for that long
    void (*counts)(u64* generated, u64* real);
    void (*costs)(u64* generated, u64* measured, u64* cost_ns); // totals
};

// --- Texture replacement ---
struct GpuTextureSource; // texture_source.h
struct GpuTextures {
    void (*set_source)(const GpuTextureSource* source); // `source` must stay valid; null for none
    void (*replace)(int on);                            // turns replacement on or off; it needs an exact copy of VRAM in memory
    void (*forget)();                                   // drops the pictures that are on the card
    void (*sync)(const char* why);                      // stops the render thread's queries until the next frame
    int (*banks_supported)();
};

// Totals of what was uploaded from memory to the card.
struct GlUploadCosts {
    u64 flushes, rects, pixels, convert_ns, upload_ns, blit_ns;
};

struct GpuFeatures {
    int most_scale;                                  // highest internal scale
    void (*set_accurate_blending)(int on) = nullptr; // keeps colors in steps of the console's 5 bits
    // Makes the guest's VRAM exactly what the software renderer draws.
    void (*set_exact_vram)(int on) = nullptr;
    void (*upload_costs)(GlUploadCosts* out) = nullptr;
    const GpuWindow* window = nullptr; // null if other code has to show finished pictures
    const GpuFineDrawing* drawing = nullptr;
    const GpuEffects* effects = nullptr;
    const GpuThreads* threads = nullptr;
    const GpuLiveScale* live_scale = nullptr;
    const GpuInterpolation* interpolation = nullptr;
    const GpuFrameGeneration* frame_generation = nullptr;
    const GpuTextures* textures = nullptr;
};
const GpuFeatures& gr_features(); // returns the features of the selected renderer
const GpuFeatures& gr_features_of(int renderer);
// Returns a bit for each renderer that has the table. Example: gr_renderers_with(&GpuFeatures::effects).
template <typename Table> u32 gr_renderers_with(Table GpuFeatures::*table) {
    u32 found = 0;
    for (const int renderer : {GR_SOFTWARE, GR_OPENGL, GR_VULKAN})
        found |= u32(gr_features_of(renderer).*table != nullptr) << renderer;
    return found;
}
