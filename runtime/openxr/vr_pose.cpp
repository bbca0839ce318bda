#include "runtime/openxr/vr_pose.h"

#include <algorithm>
#include <cmath>

struct Matrix {
    double at[3][3];
};

static bool matrix(const double (&q)[4], Matrix& m) {
    double square = 0;
    for (const double part : q) square += part * part;
    if (!(square >= 0.5 && square <= 1.5)) return false;
    const double n = 1 / std::sqrt(square), x = q[0] * n, y = q[1] * n, z = q[2] * n, w = q[3] * n;
    m = {{{1 - 2 * (y * y + z * z), 2 * (x * y - z * w), 2 * (x * z + y * w)},
          {2 * (x * y + z * w), 1 - 2 * (x * x + z * z), 2 * (y * z - x * w)},
          {2 * (x * z - y * w), 2 * (y * z + x * w), 1 - 2 * (x * x + y * y)}}};
    return true;
}

constexpr double FARTHEST = 65536; // highest scale and longest distance that are accepted, in guest units
constexpr int FLIP[3] = {1, -1, -1};

bool vr_pose_to_transform(const VrPose& pose, const VrPose& reference, double scale, double (&rotation)[9],
                          double (&translation)[3]) {
    Matrix head, origin;
    if (!(scale >= 1 && scale <= FARTHEST) || !matrix(pose.orientation, head) || !matrix(reference.orientation, origin))
        return false;
    double moved[3];
    for (int row = 0; row < 3; row++) {
        double along = 0;
        for (int k = 0; k < 3; k++) along += origin.at[k][row] * (pose.position[k] - reference.position[k]);
        moved[row] = FLIP[row] * along * scale;
        if (!(std::abs(moved[row]) <= FARTHEST)) return false;
    }
    std::copy_n(moved, 3, translation);
    for (int row = 0; row < 3; row++)
        for (int column = 0; column < 3; column++) {
            double sum = 0;
            for (int k = 0; k < 3; k++) sum += origin.at[k][row] * head.at[k][column];
            rotation[3 * row + column] = FLIP[row] * FLIP[column] * sum;
        }
    return true;
}

bool vr_pose_to_view(const VrPose& pose, const VrPose& reference, double scale, const VrFov& fov, int w, int h,
                     GteRenderPose* out) {
    constexpr int WIDEST = 1024, HIGHEST = 512;
    constexpr double ONE = 4096, PIXEL = 65536, NARROWEST = 0.01, WIDEST_ANGLE = 100;
    const double across = fov.right - fov.left, down = fov.up - fov.down;
    const auto is_angle = [](double tangents) { return tangents >= NARROWEST && tangents <= WIDEST_ANGLE; };
    if (!out || w < 1 || w > WIDEST || h < 1 || h > HIGHEST || !is_angle(across) || !is_angle(down)) return false;
    GteRenderPose view = {};
    double turned[9], moved[3];
    if (!vr_pose_to_transform(pose, reference, scale, turned, moved)) return false;
    // This is the inverse transform, because the world in front of the head moves the other way when the head moves.
    for (int row = 0; row < 3; row++)
        for (int k = 0; k < 3; k++) {
            view.matrix[3 * row + k] = turned[3 * k + row];
            view.translation[row] -= turned[3 * k + row] * moved[k];
        }
    if (std::any_of(view.translation, view.translation + 3, [](double at) { return std::abs(at) > FARTHEST; })) return false;
    view.size = sizeof view;
    view.projective = view.use_matrix = 1;
    for (int i = 0; i < 9; i++) view.rotation[i] = i32(std::lround(view.matrix[i] * ONE));
    for (int i = 0; i < 3; i++) view.view.view_offset[i] = i32(std::lround(view.translation[i]));
    view.focal_x = i32(std::lround(w / across * PIXEL));
    view.focal_y = i32(std::lround(h / down * PIXEL));
    view.center_x = i32(std::lround((-fov.left / across - 0.5) * w * PIXEL));
    view.center_y = i32(std::lround((fov.up / down - 0.5) * h * PIXEL));
    *out = view;
    return true;
}
