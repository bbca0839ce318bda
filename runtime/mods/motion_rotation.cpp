// Interpolates rotations as quaternions. This gives the shortest way and an even speed, and doesn't change an object's size.
#include "runtime/mods/motion_local.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numbers>

constexpr double ONE = 4096;

struct Quaternion {
    double w, x, y, z;
};

static double dot(const Quaternion& a, const Quaternion& b) { return a.w * b.w + a.x * b.x + a.y * b.y + a.z * b.z; }

i32 rounded(double value) {
    return std::isnan(value) ? 0 : i32(std::clamp(std::round(value), double(INT32_MIN), double(INT32_MAX)));
}

static double row_product(const i32* m, int a, int b) {
    double sum = 0;
    for (int i = 0; i < 3; i++) sum += double(m[3 * a + i]) * m[3 * b + i];
    return sum;
}

bool is_rotation(const i32* m) {
    constexpr double TOLERANCE = 0.04;
    for (int row = 0; row < 3; row++) {
        if (std::abs(std::sqrt(row_product(m, row, row)) - ONE) > ONE * TOLERANCE) return false;
        if (std::abs(row_product(m, row, (row + 1) % 3)) > ONE * ONE * TOLERANCE) return false;
    }
    return true;
}

static bool mirrors(const i32* m) {
    const auto minor = [m](int a, int b) { return double(m[3 + a]) * m[6 + b] - double(m[3 + b]) * m[6 + a]; };
    return m[0] * minor(1, 2) - m[1] * minor(0, 2) + m[2] * minor(0, 1) < 0;
}

// Converts a rotation to a quaternion. If the matrix mirrors, its last row is negated first.
static Quaternion quaternion_of(const i32* elements) {
    double m[9];
    const double last_row = mirrors(elements) ? -1 : 1;
    for (int i = 0; i < 9; i++) m[i] = elements[i] / ONE * (i < 6 ? 1 : last_row);

    Quaternion q;
    if (m[0] + m[4] + m[8] > 0) {
        const double s = 2 * std::sqrt(m[0] + m[4] + m[8] + 1);
        q = {s / 4, (m[7] - m[5]) / s, (m[2] - m[6]) / s, (m[3] - m[1]) / s};
    } else if (m[0] > m[4] && m[0] > m[8]) {
        const double s = 2 * std::sqrt(1 + m[0] - m[4] - m[8]);
        q = {(m[7] - m[5]) / s, s / 4, (m[1] + m[3]) / s, (m[2] + m[6]) / s};
    } else if (m[4] > m[8]) {
        const double s = 2 * std::sqrt(1 + m[4] - m[0] - m[8]);
        q = {(m[2] - m[6]) / s, (m[1] + m[3]) / s, s / 4, (m[5] + m[7]) / s};
    } else {
        const double s = 2 * std::sqrt(1 + m[8] - m[0] - m[4]);
        q = {(m[3] - m[1]) / s, (m[2] + m[6]) / s, (m[5] + m[7]) / s, s / 4};
    }
    const double length = std::sqrt(dot(q, q));
    return {q.w / length, q.x / length, q.y / length, q.z / length};
}

static void store(const Quaternion& q, bool mirrored, i32* out) {
    const auto [w, x, y, z] = q;
    const double m[9] = {1 - 2 * (y * y + z * z), 2 * (x * y - w * z),     2 * (x * z + w * y),
                         2 * (x * y + w * z),     1 - 2 * (x * x + z * z), 2 * (y * z - w * x),
                         2 * (x * z - w * y),     2 * (y * z + w * x),     1 - 2 * (x * x + y * y)};
    for (int i = 0; i < 9; i++) {
        const i32 element = std::clamp(rounded(m[i] * ONE), -0x8000, 0x7FFF);
        out[i] = mirrored && i >= 6 ? -element : element;
    }
}

double rotation_angle(const i32* a, const i32* b) {
    if (mirrors(a) != mirrors(b)) return -1;
    return 2 * std::acos(std::min(std::abs(dot(quaternion_of(a), quaternion_of(b))), 1.0));
}

bool elements_are_near(const i32* a, const i32* b) {
    return std::equal(a, a + 9, b, [](i32 x, i32 y) { return std::abs(x - y) <= ONE; });
}

bool blend_rotation(const i32* a, const i32* b, double t, double max_angle, i32* out) {
    std::copy_n(b, 9, out);
    if (!is_rotation(a) || !is_rotation(b)) { // for instance, because they are scaled
        if (!elements_are_near(a, b)) return false;
        for (int i = 0; i < 9; i++) out[i] = rounded(a[i] + t * (b[i] - a[i]));
        return true;
    }
    if (mirrors(a) != mirrors(b)) return false;
    const Quaternion from = quaternion_of(a), to = quaternion_of(b);
    const double cosine = dot(from, to);
    const double half = std::acos(std::min(std::abs(cosine), 1.0)); // a quaternion contains half of the rotation's angle
    if (2 * half > (max_angle > 0 ? max_angle : std::numbers::pi)) return false;

    const bool moves = half > 1e-6;
    const double p = moves ? std::sin((1 - t) * half) / std::sin(half) : 1 - t;
    const double q = (moves ? std::sin(t * half) / std::sin(half) : t) * (cosine < 0 ? -1 : 1);
    store({p * from.w + q * to.w, p * from.x + q * to.x, p * from.y + q * to.y, p * from.z + q * to.z}, mirrors(b), out);
    return true;
}
