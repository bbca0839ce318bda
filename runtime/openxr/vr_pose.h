// Converts a head's pose for the guest's camera. A headset's axes point right, up and back; the guest's right, down, forward.
#pragma once

#include "runtime/gte/enhancements.h"

struct VrPose {
    double orientation[4]; // x, y, z, w
    double position[3];    // meters
};
struct VrFov { // tangents of the angles from straight ahead; left and down are negative
    double left, right, up, down;
};

// Computes how the head has moved from the reference: `rotation` row by row, `translation` in guest units, `scale` of them to a
// meter. False: invalid poses.
bool vr_pose_to_transform(const VrPose& pose, const VrPose& reference, double scale, double (&rotation)[9],
                          double (&translation)[3]);
// Computes a render pass's view after the same movement, for a picture of w x h pixels.
bool vr_pose_to_view(const VrPose& pose, const VrPose& reference, double scale, const VrFov& fov, int w, int h,
                     GteRenderPose* out);
