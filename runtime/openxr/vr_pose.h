// Converts the pose of a head for the guest's camera. A headset's axes point right, up and back. The guest's point right, down
// and forward. This program has no headset: the functions are for code that connects one, for example to answer
// psx_mod_openxr_view (runtime/include/plugin_pictures.h).
#pragma once

#include "runtime/gte/enhancements.h"

struct VrPose {
    double orientation[4]; // x, y, z, w
    double position[3];    // meters
};
// A field of view, as the tangents of its angles from straight ahead. `left` and `down` are negative.
struct VrFov {
    double left, right, up, down;
};

// Computes how the head has moved from the reference. `rotation` is a matrix row by row, `translation` is in guest units, and
// `scale` is the number of guest units in a meter. Returns false if a pose or the scale is invalid.
bool vr_pose_to_transform(const VrPose& pose, const VrPose& reference, double scale, double (&rotation)[9],
                          double (&translation)[3]);
// Computes the view of a render pass after the same movement, for a picture of w x h pixels.
bool vr_pose_to_view(const VrPose& pose, const VrPose& reference, double scale, const VrFov& fov, int w, int h,
                     GteRenderPose* out);
