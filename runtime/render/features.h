// What a renderer can do beyond the guest's own drawing: a table for each subject, and null where it has nothing of the kind.
// Whoever wants it then goes without. All of this is called on the emulation thread.
#pragma once

#include "common/types.h"
#include "runtime/gpu/display.h"
#include "runtime/render/backend.h"

#include <initializer_list>

struct SDL_Window;

// --- Its own way into the window ---
struct ShownPicture {
    int x, y, w, h; // of VRAM; x of a wide picture is its display buffer's
    ScreenPart part;
    bool smooth; // smooth scaling; off: sharp squares
    bool is_43;  // 4:3 whatever shape the window's picture has
    bool moves;  // there may be pictures between it and the next
};
struct PresentCounts { // since they were last taken
    u64 skipped, shown;
    int forced; // pictures still to be drawn in any case
};
struct GpuWindow {
    u64 (*flags)();                   // SDL's, for a window that suits it
    int (*start)(SDL_Window* window); // 0: says why not
    void (*end)();
    void (*set_aspect)(int num, int den);
    void (*set_swap_interval)(int interval); // 0 at once, 1 with the display, -1 with it while in time
    // From the renderer's own copy of VRAM, a wide one with the columns beside it. False: it needs a finished picture.
    bool (*show_vram)(const ShownPicture& picture);
    bool (*show_wide)(const ShownPicture& picture);
    void (*show)(const u32* pixels, const ShownPicture& picture, bool is_movie); // 0xFFRRGGBB
    void (*show_blank)();
    bool (*show_again)(); // the last one; false: there is none

    // Null, if it draws every picture in any case
    void (*forget)(); // another state was loaded: what was shown counts no longer
    bool (*is_changed)(int x, int y, int w, int h);
    PresentCounts (*take_counts)();
    // Null, if it can hold wide pictures of any shape. Makes the aspect one that it can hold; true: it was another.
    bool (*fit_wide_aspect)(int width, int* num, int* den);
};

// --- How finely it draws ---
struct GpuFineDrawing {
    void (*set_dithering)(int mode);                 // 0 off, 1 as the console, 2 on the output's pixels
    void (*set_texture_lod)(int on, int anisotropy); // smaller textures at a distance; 1 to 16
    int (*set_texture_window_batching)(int on);
    int (*set_wide_fast)(int on); // the 4:3 middle of wide pictures is copied instead of drawn twice
    // Precise geometry
    int (*set_depth)(int on);                // hides what lies behind
    void (*set_depth_threshold)(float rise); // of the mean depth between triangles: a new scene
    int (*set_color_perspective)(int on);
    int (*set_seam)(int mode); // 0 off, 1 fine, 2 wide
};

// --- The finished picture ---
enum MovieFilter { MOVIE_NEAREST, MOVIE_BILINEAR, MOVIE_SHARP, MOVIE_BICUBIC };
enum PostAa { POST_AA_OFF, POST_AA_FXAA, POST_AA_FXAA_HQ };
struct GpuEffects {
    void (*set_scanlines)(bool on, float strength); // 0 to 1
    bool (*load_bezel)(const char* path);           // an image around the picture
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
    int (*start)(int max_frames); // that the guest may be ahead, 1 to 8. 0: not now
    int (*active)();
    int (*measure)(int on); // what frames cost; answers what it was
    void (*costs)(GlFrameCosts* out);
    void (*skip_picture)(); // the guest's frame has ended, and isn't shown
    // Counts from the next start on: another thread waits for the display, with 2 to 4 pictures.
    void (*set_present_thread)(bool on, int slots);
};

// --- Another internal resolution while the game runs ---
struct DynresStats {
    i32 scale, ceiling, pending;
    u64 steps, deferred, refused;
    i32 last_from, last_to;
    double last_ms, last_prep_ms, last_vram_ms, last_wide_ms;
    u64 hr_reallocs, wide_reallocs;
};
struct HostLedger { // nanoseconds that presentation spent beside the guest's frame
    u64 wait_ns, pass_ns, interp_ns, swap_ns, interp_presents, swaps;
};
struct GpuLiveScale {
    int (*can_change)();
    u32 (*set)(int scale);      // and the ceiling with it; answers what it became, 0: nothing
    int (*set_dynamic)(int on); // answers the highest scale, 0 when there can be no other
    int (*step_now)(int level); // below the ceiling; 1 when it is so
    void (*stats)(DynresStats* out);
    void (*ledger)(HostLedger* out);
};

// --- More pictures than the guest draws ---
enum BlendKind { BLEND_LINEAR, BLEND_ADAPTIVE, BLEND_HOLD }; // adaptive: what changed much isn't blended
struct GpuInterpolation {                                    // blended from the two around them
    void (*set)(bool on, double host_hz, double target_hz, double guest_hz, int blend);
    void (*set_blend)(int kind);
    void (*set_source)(int source); // 1: only new pictures count as frames, 0: every vertical blank
    int (*owns_cadence)();          // the last picture waited for the guest's next frame. Says so once
};
enum FgMethod { FG_REDRAW, FG_REPROJECTION }; // or the guest's pictures are bent, and only things in motion drawn again
enum FgHold { FG_HOLD_SCALE_STEP, FG_HOLD_OVER_BUDGET };
struct GpuFrameGeneration { // drawn again, with everything where it was in between
    void (*set)(int on);
    void (*set_method)(int method);
    void (*configure)(double refresh_hz, double guest_hz); // of the display; 0: unknown
    void (*hold)(int kind, double seconds);                // not for a while, because the scale is changing
    void (*counts)(u64* generated, u64* real);
    void (*costs)(u64* generated, u64* measured, u64* cost_ns); // totals
};

// --- Other textures than the game's ---
struct GpuTextureSource; // texture_source.h
struct GpuTextures {
    void (*set_source)(const GpuTextureSource* source); // stays valid; null: nobody
    void (*replace)(int on);                            // from now on, and keep VRAM exact for that
    void (*forget)();                                   // pictures that are on the card
    void (*sync)(const char* why);                      // until the next frame nobody else asks the source
    int (*banks_supported)();
};

struct GlUploadCosts { // totals of what came from memory to the card
    u64 flushes, rects, pixels, convert_ns, upload_ns, blit_ns;
};

struct GpuFeatures {
    int most_scale;                                  // of the internal resolution
    void (*set_accurate_blending)(int on) = nullptr; // colours in steps of the console's 5 bits
    void (*upload_costs)(GlUploadCosts* out) = nullptr;
    const GpuWindow* window = nullptr; // null: others show finished pictures
    const GpuFineDrawing* drawing = nullptr;
    const GpuEffects* effects = nullptr;
    const GpuThreads* threads = nullptr;
    const GpuLiveScale* live_scale = nullptr;
    const GpuInterpolation* interpolation = nullptr;
    const GpuFrameGeneration* frame_generation = nullptr;
    const GpuTextures* textures = nullptr;
};
const GpuFeatures& gr_features(); // of the selected renderer
const GpuFeatures& gr_features_of(int renderer);
// A bit for each renderer that has it: gr_renderers_with(&GpuFeatures::effects).
template <typename Table> u32 gr_renderers_with(Table GpuFeatures::*table) {
    u32 found = 0;
    for (const int renderer : {GR_SOFTWARE, GR_OPENGL, GR_VULKAN})
        found |= u32(gr_features_of(renderer).*table != nullptr) << renderer;
    return found;
}
