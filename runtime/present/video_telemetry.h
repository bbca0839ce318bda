// Records when pictures reached the window, and how the latest one was made. One thread presents; any thread may query.
#pragma once

#include "common/types.h"

enum VideoBackend { VIDEO_SOFTWARE = 1, VIDEO_OPENGL, VIDEO_VULKAN };

// --- For presenters ---
// Must be called just before a picture is shown. Sizes that aren't known are 0.
void psx_video_telemetry_compose(int backend, int scale, int source_w, int source_h, int window_w, int window_h, int output_w,
                                 int output_h);
// Must be called right after a picture was shown. `status` is 0 if that has failed.
void psx_video_telemetry_present(int status);
void psx_video_telemetry_present_at(int status, u64 time_us);

// --- How evenly pictures were shown ---
struct VideoCadenceStats {
    u32 valid; // 0 if the values changed too fast to be read
    u32 swaps; // number of measured intervals between pictures
    u32 mean_us, p50_us, p95_us, p99_us, max_us;
    u32 hitches; // intervals over 1.5 times the median
    double span_ms, fps;
};
// Evaluates the last `window_ms` milliseconds, or everything that is kept if that is 0. With `reset`, the record starts over
// with the next picture.
void psx_video_telemetry_cadence(int window_ms, int reset, VideoCadenceStats* out);
int psx_video_telemetry_cadence_json(int window_ms, int reset, char* text, int size); // writes JSON members without braces

struct VideoTelemetrySnapshot {
    u64 presents, errors;
    i32 composition_valid;
    i32 backend, scale;
    u32 status_available;
    i32 source_w, source_h, window_w, window_h, output_w, output_h;
};
void psx_video_telemetry_snapshot(VideoTelemetrySnapshot* out);
