// What a renderer can do beyond the guest's own drawing: a table for each subject, and null where it has nothing of the kind.
// Whoever wants it then goes without. All of this is called on the emulation thread.
#pragma once

#include "common/types.h"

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

struct GpuFeatures {
    int most_scale;                                  // of the internal resolution
    void (*set_accurate_blending)(int on) = nullptr; // colours in steps of the console's 5 bits
    const GpuFineDrawing* drawing = nullptr;
    const GpuEffects* effects = nullptr;
};
const GpuFeatures& gr_features(); // of the selected renderer
