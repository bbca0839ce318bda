// Interpolates rotations. Each rotation has nine elements, row by row, with 4096 as 1.
#pragma once

#include "common/types.h"

// Returns whether the rows are unit vectors at right angles to each other, within the guest's precision.
bool is_rotation(const i32* elements);

// Returns the angle between two rotations in radians, or -1 if only one of them mirrors.
double rotation_angle(const i32* a, const i32* b);

// Interpolates between two rotations. If they are too far apart, returns false and copies b to `out`.
bool blend_rotation(const i32* a, const i32* b, double t, double max_angle, i32* out);
bool elements_are_near(const i32* a, const i32* b);

i32 rounded(double value);
