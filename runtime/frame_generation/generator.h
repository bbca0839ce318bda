// What the generator shares with its settings and reports.
#pragma once

#include "runtime/frame_generation/camera_fit.h"
#include "runtime/frame_generation/pacing.h"
#include "runtime/frame_generation/picture_timer.h"

#include <atomic>

struct FgSettings {
    bool reproject;
    bool forced; // PSX_FRAME_GEN_FORCE: shows every picture, however long that takes
    std::atomic<double> refresh_hz{0}, guest_hz{59.94};
    std::atomic<u64> hold_until{0}; // ns
    const char* hold_reason;
    std::atomic<bool> late{false}; // whether the guest's last frame was late
};
extern FgSettings g_fg_settings;

struct FgReport {
    std::atomic<u64> generated, real, measured, cost_ns;
    u64 reprojected, not_reprojected, skipped_unplaced;
    u64 flips, dups, flushed, not_planned, rejected;
    u64 ended_ahead, ended_backpressure, ended_phase; // how often generating ended early, by reason
    u64 trips_late, trips_backed_up, trips_behind;
    u64 ignored_late, ignored_backpressure; // while nothing was generated
    struct {
        u32 breaker, stale, held, room;
    } no_room; // frames for which no pictures were generated, by reason
    int last_n, slots;
    double real_s;       // what drawing one of the guest's own frames takes
    bool fits;           // the camera's motion between the last two was found
    double fit_s;        // what that took
    u64 known_triangles; // captured so far whose corners' origins in the geometry engine are known
    struct {
        u64 with_older; // pictures for which both frames were warped
        double map_s, warp_s;
        float depth_unit; // of precise depths, in the world's units
        u32 map_vertices;
    } warped;
    const char *no_plan, *reject;
    FgCamFit fit; // the last good one
};
extern FgReport g_fg_report;

struct FrameGenerator;
extern const FrameGenerator FRAME_GENERATOR;
void fg_start();
void fg_end();

struct FgPacing {
    const FgBreaker& breaker;
    const FgCost& cost;
    const FgCeiling& ceiling;
    const PictureCost& last_cost;
    double swap_s;
    int flip_vblanks;
};
FgPacing fg_pacing();
