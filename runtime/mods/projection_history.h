// Records the views with which the guest projects the vertices of a frame. This is for plugins that run the guest's
// drawing code again for a picture in between. Each projection then uses a view between its own and that of the same
// projection one frame earlier. The plugin doesn't need to know where the game keeps its matrices, and the guest never
// sees the interpolated view.
//
//     psx_projection_capture_begin(history);       // the frame's drawing code runs
//     psx_projection_capture_end(history, 1, 500);
//     psx_projection_replay_begin(history, 32768); // half way: it runs again, while guest time stands still
//     psx_projection_replay_end(history);
//
// Call these functions on the emulation thread.
#pragma once

#include "runtime/include/cpu_state.h"

struct PsxProjectionHistory;
// Creates a history for up to `capacity` projections per frame. The limit is 262,144. Returns null on failure.
PsxProjectionHistory* psx_projection_create(u32 capacity);
void psx_projection_destroy(PsxProjectionHistory* history);
// Call if the next frame doesn't follow the last one, so that no projections are paired.
void psx_projection_invalidate(PsxProjectionHistory* history);
// Calls psx_projection_invalidate for all histories. Call after loading a savestate, for instance.
void psx_projection_reset_session();

void psx_projection_capture_begin(PsxProjectionHistory* history);
// Ends the capture, and pairs its projections with those of the capture before. `frames` is the number of guest frames
// between the two. Projections only have partners if it is from 1 to 8. They are only interpolated if they have moved by at
// most max_move per frame.
void psx_projection_capture_end(PsxProjectionHistory* history, i32 frames, double max_move);

// Begins to interpolate the guest's projections. `t16` is 0 for the frame before, and 65536 for the captured frame. Can be
// called several times for each capture.
void psx_projection_replay_begin(PsxProjectionHistory* history, u32 t16);
void psx_projection_replay_end(PsxProjectionHistory* history);

struct PsxProjectionStats {
    u32 captured, blendable, changed; // `changed` counts the blendable ones whose view has changed
    // `dropped` counts projections for which there was no room. If there are any, none of the frame's projections have
    // partners.
    u32 unmatched, rejected, dropped;
    u32 replayed; // number of projections that used an interpolated view
};
void psx_projection_stats(const PsxProjectionHistory* history, PsxProjectionStats* out);
