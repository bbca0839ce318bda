// Decides when pictures are due on displays that show more pictures than the guest draws, and how far each picture is between
// two of the guest's frames. Times are in ticks of any clock.
#pragma once

#include "common/types.h"

// The schedule for one interval, which is the time that one frame of the guest lasts. Times are in ticks, and 0 while it
// doesn't run.
struct FrameInterpolationSchedule {
    double guest_end; // end of the guest's frame, where the next interval begins
    double next_due;  // when the next picture is due
    double start, end;
    double step; // time between pictures
    double phase_lo, phase_hi;
};
struct BlendPhase {
    double lo = 0, hi = 1; // how far between the two frames an interval begins and ends
};

// Starts the interval of the frame that was just finished. Returns false and resets the schedule unless
// 1 <= guest_hz <= host_hz <= 1000.
bool frame_interpolation_schedule_begin(FrameInterpolationSchedule& s, u64 now, u64 ticks_per_second, double guest_hz,
                                        double host_hz, BlendPhase phase = {});
// Finds out when the next picture is due, and how far it is between the two frames. Returns false if the interval has no more
// pictures.
bool frame_interpolation_schedule_next(FrameInterpolationSchedule& s, u64 now, u64* due, double* alpha);
// Returns whether a picture is due by now, and not after `limit`. Skips pictures that were missed. Call
// frame_interpolation_schedule_consume() after showing the picture.
bool frame_interpolation_schedule_due(FrameInterpolationSchedule& s, u64 now, u64 limit, u64* due);
void frame_interpolation_schedule_consume(FrameInterpolationSchedule& s);
u64 frame_interpolation_schedule_end(const FrameInterpolationSchedule& s);

// Many games draw a new frame only every second or third vertical blank. Blending is then spread over all of that time.
struct FrameFlipTracker {
    u32 since = 0;   // vertical blanks since the last new frame, including its own
    u32 cadence = 1; // vertical blanks that the previous frame lasted, 1 to 4
    u32 flips = 0;   // new frames seen
};
// Call once for each vertical blank. Returns how often the frame has been repeated: 0 for a new one.
u32 frame_flip_tracker_vblank(FrameFlipTracker& t, bool flip, BlendPhase* phase);
