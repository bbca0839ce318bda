// Interpolates objects between two of the guest's frames, for plugins that draw pictures in between. A set remembers the poses
// that a frame has in guest memory, and can replace them with poses between those of two frames.
//
//     psx_motion_begin(set, frame);                          // for each guest frame
//     psx_motion_track(set, MOTION_MATRIX, address, key);    // for each object
//     psx_motion_prepare(set, limits, &stats);               // pairs them with those of the frame before
//     psx_motion_apply(set, 0.5);                            // and then as often as wanted
//
// On the emulation thread.
#pragma once

#include "common/types.h"

// In the format of the guest's libraries: 4096 is 1.
struct PsxGuestMatrix {
    i16 rotation[9]; // row by row
    u16 unused;
    i32 translation[3];
};

enum PsxMotionType : u8 {
    MOTION_MATRIX = 1,
    MOTION_PLACE,    // a matrix whose rotation stays the newer one's
    MOTION_VECTOR,   // three words
    MOTION_SVECTOR,  // three halfwords
    MOTION_ANGLES,   // three halfwords, 4096 to a turn
    MOTION_WORD,     // one word
    MOTION_ROTATION, // a matrix without translation
};

struct PsxMotionSet;
PsxMotionSet* psx_motion_set_create(u32 capacity); // of objects in a frame; null: no memory for them
void psx_motion_set_destroy(PsxMotionSet* set);
void psx_motion_invalidate(PsxMotionSet* set); // call if the next frame doesn't follow the last one

void psx_motion_begin(PsxMotionSet* set, u32 frame);
// If an object is tracked twice, the later pose counts. 0: refused, or no room.
int psx_motion_track(PsxMotionSet* set, u32 type, u32 address, u32 key);
u32 psx_motion_identity(u32 a, u32 b, u32 c); // makes a key from whatever distinguishes objects

struct PsxMotionStats {
    u32 captured, pairs;
    u32 rejected; // moved too far to be in between
    u32 unmatched;
    u32 frame_gap; // from the frame before, 1 to 8; 0: nothing could be paired
};
// Limits, each 0 for none: how far things move in a frame, how far they turn in all (radians). Both pointers may be null.
u32 psx_motion_prepare(PsxMotionSet* set, const double limits[2], PsxMotionStats* stats);

// `t` runs from 0, the older frame, to 1.
void psx_motion_apply(PsxMotionSet* set, double t); // into guest memory
// The same for one object, without changing memory: a matrix, or one or three i32. 1: interpolated; 0: as it was captured,
// because it has no partner; -1: there is no such object.
int psx_motion_blend_at(PsxMotionSet* set, u32 type, u32 address, double t, void* out);

// 0: they are further apart than max_angle (0: half a turn) or mirror each other, so `out` is b.
int psx_motion_blend_matrix(const PsxGuestMatrix* a, const PsxGuestMatrix* b, double t, double max_angle, PsxGuestMatrix* out);
void psx_motion_read_matrix(u32 address, PsxGuestMatrix* out);
void psx_motion_write_matrix(u32 address, const PsxGuestMatrix* m, int with_rotation);
