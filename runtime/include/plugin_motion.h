/* The part of plugin_api.h that interpolates between two of the game's frames, for plugins that draw pictures in between
 * (plugin_pictures.h). Valid C. There are two ways to do that:
 *
 * A motion set interpolates objects. The plugin has to know where the game keeps them in memory.
 *
 *     psx_motion_begin(set, frame);                          // for each guest frame
 *     psx_motion_track(set, MOTION_MATRIX, address, key);    // for each object
 *     psx_motion_prepare(set, limits, &stats);               // pairs the objects with those of the frame before
 *     psx_motion_apply(set, 0.5);                            // as often as needed
 *
 * A projection history interpolates the views with which the guest projects the vertices of a frame. The plugin doesn't need to
 * know where the game keeps its matrices, and the guest never sees the interpolated view.
 *
 *     psx_projection_capture_begin(history);       // the frame's drawing code runs
 *     psx_projection_capture_end(history, 1, 500);
 *     psx_projection_replay_begin(history, 32768); // in a render pass, half way: the drawing code runs again
 *     psx_projection_replay_end(history);
 *
 * Pictures between the last frame and this one belong into the buffer that still shows the last frame. */
#ifndef RUNTIME_PLUGIN_MOTION_H
#define RUNTIME_PLUGIN_MOTION_H

#include "common/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* --- Motion sets: remember the poses that objects have in guest memory in each frame --- */

/* A matrix in the format of the guest's libraries, in which 4096 is 1. */
typedef struct PsxGuestMatrix {
    i16 rotation[9]; /* row by row */
    u16 unused;
    i32 translation[3];
} PsxGuestMatrix;

enum PsxMotionType {
    MOTION_MATRIX = 1,
    MOTION_PLACE,   /* a matrix; only its translation is interpolated */
    MOTION_VECTOR,  /* three words */
    MOTION_SVECTOR, /* three halfwords */
    MOTION_ANGLES,  /* three halfwords, 4096 to a turn */
    MOTION_WORD,    /* one word */
    MOTION_ROTATION /* a matrix without translation */
};

typedef struct PsxMotionSet PsxMotionSet;
/* Creates a set for up to `capacity` objects per frame. Returns null if there isn't enough memory. */
PsxMotionSet* psx_motion_set_create(u32 capacity);
void psx_motion_set_destroy(PsxMotionSet* set);
/* Call if the next frame doesn't follow the last one, so that no objects are paired. */
void psx_motion_invalidate(PsxMotionSet* set);

void psx_motion_begin(PsxMotionSet* set, u32 frame);
/* Remembers an object's pose. If an object is tracked twice, the later pose counts. Returns 0 on failure, for instance if the set
 * is full. */
int psx_motion_track(PsxMotionSet* set, u32 type, u32 address, u32 key);
u32 psx_motion_identity(u32 a, u32 b, u32 c); /* makes a key from up to three numbers that identify an object */

typedef struct PsxMotionStats {
    u32 captured, pairs;
    u32 rejected; /* objects that have moved too far to be interpolated */
    u32 unmatched;
    u32 frame_gap; /* number of frames since the frame before, from 1 to 8; 0 if nothing could be paired */
} PsxMotionStats;
/* Pairs the objects of this frame with those of the frame before, and returns the number of pairs. `limits` has the longest
 * distance that an object may move per frame, and the largest angle, in radians, that it may turn in all. 0 stands for no limit.
 * Both pointers may be null. */
u32 psx_motion_prepare(PsxMotionSet* set, const double limits[2], PsxMotionStats* stats);

/* Writes the interpolated poses into guest memory. `t` is 0 for the older frame, and 1 for the newer one. */
void psx_motion_apply(PsxMotionSet* set, double t);
/* Interpolates a single object without changing guest memory. `out` receives a PsxGuestMatrix, or one or three i32, depending on
 * the type. Returns 1 if the object was interpolated, 0 if it has no partner and `out` is the pose that was captured, and -1 if
 * there is no such object. */
int psx_motion_blend_at(PsxMotionSet* set, u32 type, u32 address, double t, void* out);

/* Interpolates between two matrices. If they are further apart than max_angle (0 stands for half a turn), or only one of them
 * mirrors, `out` becomes a copy of b and the function returns 0. */
int psx_motion_blend_matrix(const PsxGuestMatrix* a, const PsxGuestMatrix* b, double t, double max_angle, PsxGuestMatrix* out);
void psx_motion_read_matrix(u32 address, PsxGuestMatrix* out);
void psx_motion_write_matrix(u32 address, const PsxGuestMatrix* m, int with_rotation);

/* --- Projection histories --- */

typedef struct PsxProjectionHistory PsxProjectionHistory;
/* Creates a history for up to `capacity` projections per frame. The limit is 262,144. Returns null on failure. */
PsxProjectionHistory* psx_projection_create(u32 capacity);
void psx_projection_destroy(PsxProjectionHistory* history);
/* Call if the next frame doesn't follow the last one, so that no projections are paired. */
void psx_projection_invalidate(PsxProjectionHistory* history);
/* Calls psx_projection_invalidate for all histories. The program does this itself after loading a savestate. */
void psx_projection_reset_session(void);

void psx_projection_capture_begin(PsxProjectionHistory* history);
/* Ends the capture, and pairs its projections with those of the capture before. `frames` is the number of guest frames between
 * the two. Projections only have partners if it is from 1 to 8. They are only interpolated if they have moved by at most max_move
 * per frame. */
void psx_projection_capture_end(PsxProjectionHistory* history, i32 frames, double max_move);

/* Begins to interpolate the guest's projections. `t16` is 0 for the frame before, and 65536 for the captured frame. Can be called
 * several times for each capture, but only in a render pass. */
void psx_projection_replay_begin(PsxProjectionHistory* history, u32 t16);
void psx_projection_replay_end(PsxProjectionHistory* history);

typedef struct PsxProjectionStats {
    u32 captured, blendable, changed; /* `changed` counts the blendable ones whose view has changed */
    /* `dropped` counts projections for which there was no room. If there are any, none of the frame's projections have
     * partners. */
    u32 unmatched, rejected, dropped;
    u32 replayed; /* number of projections that used an interpolated view */
} PsxProjectionStats;
void psx_projection_stats(const PsxProjectionHistory* history, PsxProjectionStats* out);

#ifdef __cplusplus
}
#endif

#endif
