// Interpolates objects between two of the guest's frames, for plugins that draw pictures in between. A set remembers the poses
// that objects have in guest memory in each frame. It can then replace them with poses between those of two frames.
//
//     psx_motion_begin(set, frame);                          // for each guest frame
//     psx_motion_track(set, MOTION_MATRIX, address, key);    // for each object
//     psx_motion_prepare(set, limits, &stats);               // pairs the objects with those of the frame before
//     psx_motion_apply(set, 0.5);                            // as often as needed
//
// Call these functions on the emulation thread.
#pragma once

#include "common/types.h"

// A matrix in the format of the guest's libraries, in which 4096 is 1.
struct PsxGuestMatrix {
    i16 rotation[9]; // row by row
    u16 unused;
    i32 translation[3];
};

enum PsxMotionType : u8 {
    MOTION_MATRIX = 1,
    MOTION_PLACE,    // a matrix; only its translation is interpolated
    MOTION_VECTOR,   // three words
    MOTION_SVECTOR,  // three halfwords
    MOTION_ANGLES,   // three halfwords, 4096 to a turn
    MOTION_WORD,     // one word
    MOTION_ROTATION, // a matrix without translation
};

struct PsxMotionSet;
// Creates a set for up to `capacity` objects per frame. Returns null if there isn't enough memory.
PsxMotionSet* psx_motion_set_create(u32 capacity);
void psx_motion_set_destroy(PsxMotionSet* set);
// Call if the next frame doesn't follow the last one, so that no objects are paired.
void psx_motion_invalidate(PsxMotionSet* set);

void psx_motion_begin(PsxMotionSet* set, u32 frame);
// Remembers an object's pose. If an object is tracked twice, the later pose counts. Returns 0 on failure, for
// instance if the set is full.
int psx_motion_track(PsxMotionSet* set, u32 type, u32 address, u32 key);
u32 psx_motion_identity(u32 a, u32 b, u32 c); // makes a key from up to three numbers that identify an object

struct PsxMotionStats {
    u32 captured, pairs;
    u32 rejected; // objects that have moved too far to be interpolated
    u32 unmatched;
    // Number of frames since the frame before, from 1 to 8. 0 if nothing could be paired.
    u32 frame_gap;
};
// Pairs the objects of this frame with those of the frame before, and returns the number of pairs. `limits` has the longest
// distance that an object may move per frame, and the largest angle, in radians, that it may turn in all. 0 stands for no
// limit. Both pointers may be null.
u32 psx_motion_prepare(PsxMotionSet* set, const double limits[2], PsxMotionStats* stats);

// Writes the interpolated poses into guest memory. `t` is 0 for the older frame, and 1 for the newer one.
void psx_motion_apply(PsxMotionSet* set, double t);
// Interpolates a single object without changing guest memory. `out` receives a PsxGuestMatrix, or one or three i32, depending
// on the type. Returns 1 if the object was interpolated, 0 if it has no partner and `out` is the pose that was captured, and -1
// if there is no such object.
int psx_motion_blend_at(PsxMotionSet* set, u32 type, u32 address, double t, void* out);

// Interpolates between two matrices. If they are further apart than max_angle (0 stands for half a turn), or only one of them
// mirrors, `out` becomes a copy of b and the function returns 0.
int psx_motion_blend_matrix(const PsxGuestMatrix* a, const PsxGuestMatrix* b, double t, double max_angle, PsxGuestMatrix* out);
void psx_motion_read_matrix(u32 address, PsxGuestMatrix* out);
void psx_motion_write_matrix(u32 address, const PsxGuestMatrix* m, int with_rotation);
