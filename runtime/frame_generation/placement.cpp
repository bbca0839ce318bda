// Computes where the corners of triangles are at a moment between two frames.
#include "runtime/frame_generation/camera_fit.h"
#include "runtime/frame_generation/rigid_motion.h"

#include <algorithm>
#include <cstring>
#include <unordered_map>

// --- The camera ---

namespace {

// Moves points out of the reference frame's space.
struct Camera {
    FgRotation turn;
    FgVec move;
};

struct Shift {
    float x, y;
};

} // namespace

static Camera camera_at(const FgViewFit& view, double t) {
    t = std::max(t, 0.0);
    const double w = view.q[0], sine = std::sqrt(std::max(1 - w * w, 0.0));
    double q[4] = {1, 0, 0, 0};
    if (sine > 1e-9) {
        const double angle = std::acos(std::min(std::abs(w), 1.0)) * t, part = (w < 0 ? -1 : 1) * std::sin(angle) / sine;
        q[0] = std::cos(angle);
        for (int i = 1; i < 4; i++) q[i] = part * view.q[i];
    }
    return {fg_rotation(q), fg_vec(view.t) * t};
}

static bool view_affine(const FgCamFit* fit, int view, float t, bool placed, float m[9], float v[3]) {
    if (!fit || view < 0 || view >= int(fit->views)) return false;
    Camera camera = camera_at(fit->view[view], t);
    if (placed) { // first move the points back to the reference frame
        camera.turn = camera.turn * fg_rotation(fit->view[view].q).back();
        camera.move = camera.move - camera.turn * fg_vec(fit->view[view].t);
    }
    for (int i = 0; i < 9; i++) m[i] = float(camera.turn.m[i / 3][i % 3]);
    v[0] = float(camera.move.x), v[1] = float(camera.move.y), v[2] = float(camera.move.z);
    return true;
}
bool fg_view_affine(const FgCamFit* fit, int view, float t, float m[9], float v[3]) {
    return view_affine(fit, view, t, true, m, v);
}
bool fg_view_affine_older(const FgCamFit* fit, int view, float t, float m[9], float v[3]) {
    return view_affine(fit, view, t, false, m, v);
}

// --- Corners whose place in space is known ---

static std::vector<Shift> move_known(const FgPrimList& list, FgCamFit& fit, const std::vector<FgVertexPlace>& places, float t) {
    Camera to[FG_VIEWS], from[FG_VIEWS];
    for (u32 i = 0; i < fit.views; i++) to[i] = camera_at(fit.view[i], t), from[i] = camera_at(fit.view[i], 1);
    std::vector<Shift> shifts(places.size(), Shift{0, 0});
    for (size_t i = 0; i < places.size(); i++) {
        const FgVertexPlace& place = places[i];
        const FgPrim& prim = list[i / 3];
        const FgVec c = fg_vec(prim.seen[i % 3]);
        if ((place.state != FG_CAMERA && place.state != FG_OBJECT) || place.view < 0 || c.z < 1) continue;
        const Camera &now = to[place.view], &then = from[place.view];
        const FgVec old = fg_vec(place.seen);
        const FgVec p = place.state == FG_OBJECT ? old + (c - old) * std::max(t, 0.0f)
                                                 : now.turn * (then.turn.back() * (c - then.move)) + now.move;
        const double nearest = std::max(0.25 * c.z, 16.0), z = std::max(nearest, p.z), h = prim.h[i % 3];
        fit.clamped += nearest > p.z;
        shifts[i] = {float(p.x * h / z - c.x * h / c.z), float(p.y * h / z - c.y * h / c.z)};
    }
    return shifts;
}

// --- Corners that follow others ---

namespace {

// The shifts of all corners that are at the same place on the screen.
struct Meeting {
    double x, y;
    int count;

    void add(const Shift& shift) { x += shift.x, y += shift.y, count++; }
    Shift mean() const { return {float(x / count), float(y / count)}; }
};
using Meetings = std::unordered_map<u64, Meeting>;

} // namespace

// Returns a key for the corner's place on the screen, which is rounded to a sixteenth of a pixel.
static u64 meeting_place(const FgPrim& prim, size_t corner, int view) {
    return u64(u32(std::lrintf(16 * prim.x[corner]))) << 32 | (u32(std::lrintf(16 * prim.y[corner])) ^ u32(view) << 24);
}

static bool is_known(const FgVertexPlace& place) { return place.state == FG_CAMERA || place.state == FG_OBJECT; }

// Keeps corners that are in the middle of another triangle's edge on that edge. Otherwise a crack would open there.
static std::vector<bool> snap_to_edges(const FgPrimList& list, const std::vector<FgVertexPlace>& places,
                                       std::vector<Shift>& shifts) {
    constexpr float CELL = 16;
    constexpr int MOST_CELLS = 4096;
    const auto cell = [](float at) { return int(std::floor(at / CELL)); };
    const auto key = [](int x, int y) { return u64(u32(x)) << 32 | u32(y); };
    std::unordered_multimap<u64, size_t> loose;
    for (size_t i = 0; i < places.size(); i++)
        if (places[i].state == FG_NEIGHBOR) loose.emplace(key(cell(list[i / 3].x[i % 3]), cell(list[i / 3].y[i % 3])), i);
    std::vector<bool> solved(places.size());
    std::vector<float> nearest(loose.empty() ? 0 : places.size(), 0.75f);
    for (size_t i = 0; !loose.empty() && i < places.size(); i++) {
        const FgPrim& prim = list[i / 3];
        const size_t a = i % 3, b = (a + 1) % 3, j = i - a + b;
        if (!is_known(places[i]) || !is_known(places[j])) continue;
        const float dx = prim.x[b] - prim.x[a], dy = prim.y[b] - prim.y[a], square = dx * dx + dy * dy;
        const int x0 = cell(std::min(prim.x[a], prim.x[b])), x1 = cell(std::max(prim.x[a], prim.x[b]));
        const int y0 = cell(std::min(prim.y[a], prim.y[b])), y1 = cell(std::max(prim.y[a], prim.y[b]));
        if (square < 1 || i64(x1 - x0 + 1) * (y1 - y0 + 1) > MOST_CELLS) continue;
        for (int y = y0; y <= y1; y++)
            for (int x = x0; x <= x1; x++) {
                const auto [first, last] = loose.equal_range(key(x, y));
                for (auto at = first; at != last; ++at) {
                    const size_t k = at->second;
                    const float px = list[k / 3].x[k % 3] - prim.x[a], py = list[k / 3].y[k % 3] - prim.y[a];
                    const float u = (px * dx + py * dy) / square, away = std::hypot(px - u * dx, py - u * dy);
                    if (u <= 0 || u >= 1 || away >= nearest[k]) continue;
                    nearest[k] = away;
                    solved[k] = true;
                    shifts[k] = {shifts[i].x + (shifts[j].x - shifts[i].x) * u, shifts[i].y + (shifts[j].y - shifts[i].y) * u};
                }
            }
    }
    return solved;
}

static void follow_triangles(const FgPrimList& list, FgCamFit& fit, const std::vector<FgVertexPlace>& places,
                             const std::vector<bool>& solved, std::vector<Shift>& shifts) {
    const auto follows = [&](size_t i) { return places[i].state == FG_NEIGHBOR && !solved[i]; };
    Meetings meetings;
    for (size_t i = 0; i < list.size(); i++) {
        Shift mean = {0, 0};
        float known = 0, spread = 0;
        for (size_t k = 3 * i; k < 3 * i + 3; k++)
            if (is_known(places[k])) mean.x += shifts[k].x, mean.y += shifts[k].y, known++;
        if (known == 0) continue;
        mean = {mean.x / known, mean.y / known};
        for (size_t k = 3 * i; k < 3 * i + 3; k++) {
            const float dx = shifts[k].x - mean.x, dy = shifts[k].y - mean.y;
            if (is_known(places[k])) spread = std::max(spread, dx * dx + dy * dy);
        }
        for (size_t k = 0; k < 3; k++) {
            if (!follows(3 * i + k)) continue;
            meetings[meeting_place(list[i], k, 0)].add(mean);
            fit.guessed += spread > 1;
        }
    }
    for (size_t i = 0; i < places.size(); i++)
        if (follows(i)) {
            const auto met = meetings.find(meeting_place(list[i / 3], i % 3, 0));
            if (met != meetings.end()) shifts[i] = met->second.mean();
        }
}

// Keeps corners together that were at the same place. Each of them gets the average of their shifts.
static void weld(const FgPrimList& list, const std::vector<FgVertexPlace>& places, std::vector<Shift>& shifts) {
    Meetings meetings(places.size());
    std::vector<const Meeting*> met(places.size());
    for (size_t i = 0; i < places.size(); i++) {
        if (places[i].state == FG_UNCHANGED) continue;
        Meeting& meeting = meetings[meeting_place(list[i / 3], i % 3, places[i].view)];
        meeting.add(shifts[i]);
        met[i] = &meeting;
    }
    for (size_t i = 0; i < places.size(); i++)
        if (met[i]) shifts[i] = met[i]->mean();
}

// --- All corners ---

void fg_cam_place(const FgPrimList& list, FgCamFit* fit, const std::vector<FgVertexPlace>& places, float t, float* x, float* y,
                  float (*gaps)[4]) {
    if (gaps) memset(gaps, 0, FG_VIEWS * sizeof *gaps);
    for (size_t i = 0; i < list.size() * 3; i++) x[i] = list[i / 3].x[i % 3], y[i] = list[i / 3].y[i % 3];
    fit->clamped = fit->guessed = 0;
    if (!fit->ok || t >= 1 || places.size() != list.size() * 3) return;
    std::vector<Shift> shifts = move_known(list, *fit, places, t);
    const std::vector<bool> solved = snap_to_edges(list, places, shifts);
    follow_triangles(list, *fit, places, solved, shifts);
    weld(list, places, shifts);

    for (size_t i = 0; i < places.size(); i++) {
        const int view = places[i].view;
        if (places[i].state == FG_UNCHANGED || (fit->freeze_small_views && view >= 0 && fit->is_small(view))) continue;
        const float old_x = x[i], old_y = y[i];
        x[i] += shifts[i].x, y[i] += shifts[i].y;
        if (!gaps || view < 0) continue;
        const float* rect = fit->view[view].rect;
        float* gap = gaps[view];
        if (old_x <= rect[0] + 1) gap[0] = std::max(gap[0], x[i] - rect[0]);
        if (old_y <= rect[1] + 1) gap[1] = std::max(gap[1], y[i] - rect[1]);
        if (old_x >= rect[2] - 1) gap[2] = std::max(gap[2], rect[2] - x[i]);
        if (old_y >= rect[3] - 1) gap[3] = std::max(gap[3], rect[3] - y[i]);
    }
}
