// Records the views with which the guest projects a frame, for plugins that run its drawing code again for a picture in
// between. Each projection then uses a view between its own and that of the same projection one frame before. The plugin
// needn't know where the game keeps its matrices, and the guest never sees the other view.
//
//     psx_projection_capture_begin(history);      // a frame's drawing code runs
//     psx_projection_capture_end(history, 1, 500);
//     psx_projection_replay_begin(history, 32768); // it runs again, while guest time stands still: half way
//     psx_projection_replay_end(history);
//
// On the emulation thread.
#pragma once

#include "runtime/include/cpu_state.h"

struct PsxProjectionHistory;
PsxProjectionHistory* psx_projection_create(u32 capacity); // of commands in a frame, up to 262,144; null: refused
void psx_projection_destroy(PsxProjectionHistory* history);
void psx_projection_invalidate(PsxProjectionHistory* history); // call if the next frame doesn't follow the last one
void psx_projection_reset_session();                           // the same for all histories, as after loading a savestate

void psx_projection_capture_begin(PsxProjectionHistory* history);
// `frames`: since the last capture. Projections only have partners there if it is 1 to 8, and if they have moved by at most
// max_move per frame.
void psx_projection_capture_end(PsxProjectionHistory* history, i32 frames, double max_move);

// `t16` runs from 0, the frame before, to 65536, the captured one. Can be called repeatedly.
void psx_projection_replay_begin(PsxProjectionHistory* history, u32 t16);
void psx_projection_replay_end(PsxProjectionHistory* history);

struct PsxProjectionStats {
    u32 captured, blendable, changed; // changed: blendable, and another view than before
    u32 unmatched, rejected, dropped; // dropped: no room, and such a frame has no partners
    u32 replayed;                     // with a view in between
};
void psx_projection_stats(const PsxProjectionHistory* history, PsxProjectionStats* out);
