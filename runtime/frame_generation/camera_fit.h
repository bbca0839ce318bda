// Finds out how the game's camera moved from one frame to the next, and where the corners of triangles are at a moment in
// between. To do that, it compares the triangles that both frames have drawn, and their corners' positions in the geometry
// engine.
//
// One frame is called the reference frame. The triangles of the other one, the placed frame, are moved. Positions on the screen
// are relative to the displayed part of VRAM. Positions in space are relative to the camera: screen = xy * h / z.
#pragma once

#include "common/types.h"
#include "runtime/frame_generation/rigid_motion.h"

#include <vector>

// A triangle that the guest has drawn.
struct FgPrim {
    u32 command;   // index of its command in the frame's list
    u32 match_key; // hash of what the triangle shows, and of its drawing area
    u32 view_key;  // hash of the drawing area; equal for all triangles of a view
    float rect[4]; // the drawing area: x0, y0, x1, y1
    u32 id[3];     // the same in both frames for the same corner of an object; 0 if unknown
    float x[3], y[3];
    float seen[3][3]; // position of each corner in space: x, y, z
    float h[3];
    float depth[3]; // depth of each corner; 0 if unknown

    // Returns true for text, displays and backdrops, whose corners have no known position in space.
    bool is_flat() const { return !id[0] && !id[1] && !id[2]; }
};
using FgPrimList = std::vector<FgPrim>;

u32 fg_hash(u32 hash, const u32* words, int count);
constexpr u32 FG_HASH_START = 0x811C9DC5;

constexpr int FG_VIEWS = 4;

struct FgViewFit {
    u32 key, gathered, pairs, inliers;
    bool ok;
    float rect[4];
    double q[4]; // rotation as a quaternion: w, x, y, z
    // Translation. A point p of the reference frame is at R * p + t in the placed frame.
    double t[3];
    const char* message; // the reason if `ok` is false

    float area() const { return (rect[2] - rect[0]) * (rect[3] - rect[1]); }
};

enum FgVertexState : u8 {
    FG_UNCHANGED,
    FG_CAMERA,  // the corner is fixed in the world
    FG_OBJECT,  // the corner moves by itself
    FG_NEIGHBOR // the corner's motion is unknown; it moves with other corners of its triangles
};
// What is known about one corner of the placed frame.
struct FgVertexPlace {
    FgVertexState state;
    i8 view; // index of the corner's view, or -1
    bool matched;
    float seen[3]; // position in the reference frame; only for FG_OBJECT
};

struct FgCamParams {
    int iterations = 64;
    float inlier_tol = 1; // largest distance between a corner and its computed position, in pixels
    float min_inlier_share = 0.5f;
    int min_pairs = 24;
    float max_turn = 0.35f; // largest turn of the camera between two frames, in radians
    float max_move = 0.5f;  // largest movement of the camera, as a fraction of the view's median depth
    float object_tol = 0.25f;
    bool allow_partial = false; // accept the result even if some views can't be fitted
    bool freeze_small_views = false;
};

struct FgCamFit {
    bool ok, freeze_small_views;
    const char* message;
    u32 views, prims;
    u32 placed_camera, placed_object, placed_neighbour, unchanged; // number of corners, by how they are placed
    // Number of corners that came too close to the camera, and of those whose neighbors move differently. Set by fg_cam_place.
    u32 clamped, guessed;
    FgViewFit view[FG_VIEWS];

    float largest_view() const;
    // Returns true for views such as an inset or a mirror.
    bool is_small(int index) const;
};
// Returns whether the game has moved the ground instead of the camera. Some games draw an endless ground by moving it back by
// one of its pieces now and then. The camera's motion then suddenly reverses and is far larger than before, and there is no
// valid position in between.
bool fg_ground_was_reset(const FgVec& way_before, const FgVec& way);
bool fg_cam_fit(const FgPrimList& reference, const FgPrimList& placed, const FgCamParams& params, FgCamFit* fit,
                std::vector<FgVertexPlace>* places);

// --- Positions at a moment t between the frames: 0 the reference, 1 the placed one (placement.cpp; flat_motion.cpp) ---

// Computes the positions of all corners at the moment t, three for each triangle. If `gaps` isn't null, it receives how many
// pixels are uncovered at the left, top, right and bottom of each view.
void fg_cam_place(const FgPrimList& list, FgCamFit* fit, const std::vector<FgVertexPlace>& places, float t, float* x, float* y,
                  float (*gaps)[4]);
// Moves flat triangles towards their positions in the other frame, if these are less than `tolerance` pixels away.
void fg_hud_lerp(const FgPrimList& list, const FgPrimList& other, float t, float* x, float* y, float tolerance);
// Returns which small triangles fg_hud_lerp would move.
std::vector<bool> fg_hud_match(const FgPrimList& list, const FgPrimList& other, float tolerance);

// Computes the camera's motion to the moment t, as a matrix m (by rows) and a vector v. A point p in the view's space is then
// at m * p + v. fg_view_affine takes points of the placed frame, fg_view_affine_older takes points of the reference frame.
bool fg_view_affine(const FgCamFit* fit, int view, float t, float m[9], float v[3]);
bool fg_view_affine_older(const FgCamFit* fit, int view, float t, float m[9], float v[3]);
