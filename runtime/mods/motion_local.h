// Interpolation of rotations.
#pragma once

#include "common/types.h"

// Whether the rows are unit vectors at right angles to each other, within the guest's precision.
bool is_rotation(const i32* elements);

// How far two rotations are apart, in radians; negative: one of them mirrors.
double rotation_angle(const i32* a, const i32* b);

// Nine elements each. False: `out` is b.
bool blend_rotation(const i32* a, const i32* b, double t, double max_angle, i32* out);
bool elements_are_near(const i32* a, const i32* b);

i32 rounded(double value);
