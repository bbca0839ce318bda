// Vectors and rotations, to turn and move points in space.
#pragma once

#include <cmath>

struct FgVec {
    double x, y, z;
    FgVec operator+(const FgVec& o) const { return {x + o.x, y + o.y, z + o.z}; }
    FgVec operator-(const FgVec& o) const { return {x - o.x, y - o.y, z - o.z}; }
    FgVec operator*(double f) const { return {x * f, y * f, z * f}; }
    double dot(const FgVec& o) const { return x * o.x + y * o.y + z * o.z; }
    double square() const { return dot(*this); }
};
inline FgVec fg_vec(const float v[3]) { return {v[0], v[1], v[2]}; }
inline FgVec fg_vec(const double v[3]) { return {v[0], v[1], v[2]}; }

struct FgRotation {
    double m[3][3];
    FgVec operator*(const FgVec& v) const {
        return {m[0][0] * v.x + m[0][1] * v.y + m[0][2] * v.z, m[1][0] * v.x + m[1][1] * v.y + m[1][2] * v.z,
                m[2][0] * v.x + m[2][1] * v.y + m[2][2] * v.z};
    }
    FgRotation operator*(const FgRotation& o) const {
        FgRotation r = {};
        for (int i = 0; i < 3; i++)
            for (int j = 0; j < 3; j++)
                for (int k = 0; k < 3; k++) r.m[i][j] += m[i][k] * o.m[k][j];
        return r;
    }
    FgRotation back() const {
        return {{{m[0][0], m[1][0], m[2][0]}, {m[0][1], m[1][1], m[2][1]}, {m[0][2], m[1][2], m[2][2]}}};
    }
};

inline FgRotation fg_rotation(const double q[4]) {
    const double w = q[0], x = q[1], y = q[2], z = q[3];
    return {{{1 - 2 * (y * y + z * z), 2 * (x * y - w * z), 2 * (x * z + w * y)},
             {2 * (x * y + w * z), 1 - 2 * (x * x + z * z), 2 * (y * z - w * x)},
             {2 * (x * z - w * y), 2 * (y * z + w * x), 1 - 2 * (x * x + y * y)}}};
}
