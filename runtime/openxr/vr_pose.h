// Where a head is, as the guest's camera needs it. A headset's axes point right, up and back; the guest's right, down
// and forward.
#pragma once

#include "runtime/gte/enhancements.h"

struct VrPose {
    double orientation[4]; // x, y, z, w
    double position[3];    // metres
};
struct VrFov { // tangents of the angles from straight ahead; left and down are negative
    double left, right, up, down;
};

// How the head moved from the reference: row by row, and in guest units, `scale` of them to a metre. False: these
// aren't poses.
bool vr_pose_to_transform(const VrPose& pose, const VrPose& reference, double scale, double (&rotation)[9],
                          double (&translation)[3]);
// What a render pass needs to see from there, in a picture of w x h pixels.
bool vr_pose_to_view(const VrPose& pose, const VrPose& reference, double scale, const VrFov& fov, int w, int h,
                     GteRenderPose* out);
