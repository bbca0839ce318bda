// Finds how the game's camera moved from one frame to the next, and where corners are at a moment in between, from the
// triangles that both frames have drawn and their corners' positions in the geometry engine.
//
// One frame is the reference; the triangles of the other one, the placed frame, are moved. Positions on the screen are relative
// to the displayed part of VRAM, positions in space to the camera: screen = xy * h / z.
#pragma once

#include "common/types.h"
#include "runtime/frame_generation/rigid_motion.h"

#include <vector>

struct FgPrim {    // a triangle
    u32 command;   // its place in the frame's list
    u32 match_key; // hash of what it shows, and of its drawing area
    u32 view_key;  // triangles of one drawing area belong to one view
    float rect[4]; // that area: x0, y0, x1, y1
    u32 id[3];     // equal in two frames for the same corner of the same thing. 0: unknown
    float x[3], y[3];
    float seen[3][3]; // x, y, z in space
    float h[3];
    float depth[3]; // 0: unknown

    bool is_flat() const { return !id[0] && !id[1] && !id[2]; } // text, displays, backdrops
};
using FgPrimList = std::vector<FgPrim>;

u32 fg_hash(u32 hash, const u32* words, int count);
constexpr u32 FG_HASH_START = 0x811C9DC5;

constexpr int FG_VIEWS = 4;

struct FgViewFit {
    u32 key, gathered, pairs, inliers;
    bool ok;
    float rect[4];
    double q[4];         // rotation: w, x, y, z
    double t[3];         // a point p of the reference frame is at R p + t in the placed one
    const char* message; // why it isn't ok

    float area() const { return (rect[2] - rect[0]) * (rect[3] - rect[1]); }
};

enum FgVertexState : u8 {
    FG_UNCHANGED,
    FG_CAMERA,  // fixed in the world
    FG_OBJECT,  // moves by itself
    FG_NEIGHBOR // unknown, moves with other corners of its triangles
};
struct FgVertexPlace { // of each corner of the placed frame
    FgVertexState state;
    i8 view; // -1: none
    bool matched;
    float seen[3]; // FG_OBJECT: where it was in the reference frame
};

struct FgCamParams {
    int iterations = 64;
    float inlier_tol = 1; // pixels
    float min_inlier_share = 0.5f;
    int min_pairs = 24;
    float max_turn = 0.35f; // radians
    float max_move = 0.5f;  // of the view's median depth
    float object_tol = 0.25f;
    bool allow_partial = false; // some views may fail
    bool freeze_small_views = false;
};

struct FgCamFit {
    bool ok, freeze_small_views;
    const char* message;
    u32 views, prims;
    u32 placed_camera, placed_object, placed_neighbour, unchanged; // corners
    u32 clamped, guessed;                                          // set by fg_cam_place
    FgViewFit view[FG_VIEWS];

    float largest_view() const;
    bool is_small(int index) const; // such as an inset or a mirror
};
// Games may draw endless ground by moving it back by one of its pieces now and then, and there is no position in between. The
// camera's motion then suddenly reverses, and is far larger than before.
bool fg_ground_was_reset(const FgVec& way_before, const FgVec& way);
bool fg_cam_fit(const FgPrimList& reference, const FgPrimList& placed, const FgCamParams& params, FgCamFit* fit,
                std::vector<FgVertexPlace>* places);

// --- Positions at a moment t between the frames: 0 the reference, 1 the placed one (placement.cpp; flat_motion.cpp) ---

// Computes the positions of all corners, three for each triangle. `gaps` (may be null): how many pixels are uncovered at each
// view's left, top, right and bottom.
void fg_cam_place(const FgPrimList& list, FgCamFit* fit, const std::vector<FgVertexPlace>& places, float t, float* x, float* y,
                  float (*gaps)[4]);
// Moves flat triangles towards their positions in the other frame, if these are closer than `tolerance` pixels.
void fg_hud_lerp(const FgPrimList& list, const FgPrimList& other, float t, float* x, float* y, float tolerance);
// Returns which small triangles fg_hud_lerp would move.
std::vector<bool> fg_hud_match(const FgPrimList& list, const FgPrimList& other, float tolerance);

// Compute the camera's motion to the moment t, as a matrix m (by rows) and a vector v: a point p in the view's space is then at
// m * p + v. The first function takes points from the placed frame, the second from the reference frame.
bool fg_view_affine(const FgCamFit* fit, int view, float t, float m[9], float v[3]);
bool fg_view_affine_older(const FgCamFit* fit, int view, float t, float m[9], float v[3]);
