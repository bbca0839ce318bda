// Where corners are at a moment between two frames.
#include "runtime/frame_generation/camera_fit.h"
#include "runtime/frame_generation/rigid_motion.h"

#include <algorithm>
#include <cstring>
#include <unordered_map>
#include <unordered_set>

// --- The camera ---

namespace {

struct Camera { // from the reference frame's space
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
    if (placed) { // back into the reference frame first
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

// Shifts of all corners at one place of the screen, to a sixteenth of a pixel.
namespace {

class Meetings {
public:
    void add(float x, float y, int view, const Shift& shift) {
        Sum& sum = m_sums[key(x, y, view)];
        sum.x += shift.x, sum.y += shift.y, sum.count++;
    }
    bool mean(float x, float y, int view, Shift* out) const {
        const auto found = m_sums.find(key(x, y, view));
        if (found == m_sums.end()) return false;
        const Sum& sum = found->second;
        *out = {float(sum.x / sum.count), float(sum.y / sum.count)};
        return true;
    }

private:
    struct Sum {
        double x, y;
        int count;
    };
    static u64 key(float x, float y, int view) {
        return u64(u32(std::lrintf(16 * x))) << 32 | (u32(std::lrintf(16 * y)) ^ u32(view) << 24);
    }
    std::unordered_map<u64, Sum> m_sums;
};

} // namespace

static bool is_known(const FgVertexPlace& place) { return place.state == FG_CAMERA || place.state == FG_OBJECT; }

// Corners in the middle of another triangle's edge stay on it, or a crack would open there.
static std::vector<bool> snap_to_edges(const FgPrimList& list, const std::vector<FgVertexPlace>& places,
                                       std::vector<Shift>& shifts) {
    constexpr float CELL = 16;
    constexpr int MOST_CELLS = 4096;
    const auto cell = [](float at) { return int(std::floor(at / CELL)); };
    const auto key = [](int x, int y) { return u64(u32(x)) << 32 | u32(y); };
    std::unordered_multimap<u64, size_t> loose;
    for (size_t i = 0; i < places.size(); i++)
        if (places[i].state == FG_NEIGHBOUR) loose.emplace(key(cell(list[i / 3].x[i % 3]), cell(list[i / 3].y[i % 3])), i);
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
    const auto follows = [&](size_t i) { return places[i].state == FG_NEIGHBOUR && !solved[i]; };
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
            meetings.add(list[i].x[k], list[i].y[k], 0, mean);
            fit.guessed += spread > 1;
        }
    }
    for (size_t i = 0; i < places.size(); i++)
        if (follows(i)) meetings.mean(list[i / 3].x[i % 3], list[i / 3].y[i % 3], 0, &shifts[i]);
}

// Corners that met still do.
static void weld(const FgPrimList& list, const std::vector<FgVertexPlace>& places, std::vector<Shift>& shifts) {
    Meetings meetings;
    const auto each = [&](auto visit) {
        for (size_t i = 0; i < places.size(); i++)
            if (places[i].state != FG_UNCHANGED) visit(list[i / 3].x[i % 3], list[i / 3].y[i % 3], places[i].view, shifts[i]);
    };
    each([&](float x, float y, int view, Shift& shift) { meetings.add(x, y, view, shift); });
    each([&](float x, float y, int view, Shift& shift) { meetings.mean(x, y, view, &shift); });
}

// --- All of them ---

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

// --- Texts and displays ---

namespace {

// Where flat things stand in a frame.
class FlatPlaces {
public:
    explicit FlatPlaces(const FgPrimList& list) : m_list(list) {}
    bool has(const FgPrim& prim) {
        if (m_places.empty())
            for (const FgPrim& flat : m_list)
                if (flat.is_flat()) m_places.insert(place(flat));
        return m_places.contains(place(prim));
    }

private:
    static u32 place(const FgPrim& prim) {
        u32 words[6];
        memcpy(words, prim.x, sizeof prim.x);
        memcpy(words + 3, prim.y, sizeof prim.y);
        return fg_hash(prim.view_key, words, 6);
    }
    const FgPrimList& m_list;
    std::unordered_set<u32> m_places;
};

// Whether it could be the same thing, somewhat nearer or turned. Others that look alike come along, nearer or farther away.
bool same_size(const FgPrim& a, const FgPrim& b) {
    for (int c = 0; c < 3; c++) {
        const int d = (c + 1) % 3;
        const float side = std::hypot(a.x[d] - a.x[c], a.y[d] - a.y[c]);
        if (std::abs(std::hypot(b.x[d] - b.x[c], b.y[d] - b.y[c]) - side) > 1.5f + side / 8) return false;
    }
    return true;
}

float way_between(const FgPrim& a, const FgPrim& b) { // the farthest that a corner went
    float most = 0;
    for (int c = 0; c < 3; c++) most = std::max({most, std::abs(a.x[c] - b.x[c]), std::abs(a.y[c] - b.y[c])});
    return most;
}

} // namespace

// They are drawn in almost the same order in every frame: others may come or go in between, or change places. So the same thing
// is the nearest of those that look alike around there, and has nobody nearer either. What stands exactly where something else
// stood has taken its place, like a digit of a score, and hasn't come from the next one that looks the same.
template <typename Found>
static void match_flat(const FgPrimList& list, const FgPrimList& other, float tolerance, Found found) {
    constexpr size_t AROUND = 8;
    const auto flat_ones = [](const FgPrimList& prims) {
        std::vector<size_t> flat;
        for (size_t i = 0; i < prims.size(); i++)
            if (prims[i].is_flat()) flat.push_back(i);
        return flat;
    };
    struct Match {
        size_t at;
        float way;
    };
    const std::vector<size_t> own = flat_ones(list), others = flat_ones(other);
    const Match nobody = {others.size(), tolerance};
    std::vector<Match> matches(own.size(), nobody), takers(others.size(), {own.size(), tolerance});
    size_t middle = 0;
    for (size_t i = 0; i < own.size(); i++) {
        const FgPrim& prim = list[own[i]];
        for (size_t j = middle - std::min(middle, AROUND); j < std::min(middle + AROUND, others.size()); j++) {
            const FgPrim& match = other[others[j]];
            if (match.match_key != prim.match_key || match.view_key != prim.view_key || !same_size(match, prim)) continue;
            const float way = way_between(match, prim);
            if (way < matches[i].way) matches[i] = {j, way};
            if (way < takers[j].way) takers[j] = {i, way};
        }
        if (matches[i].at < others.size()) middle = matches[i].at + 1;
    }
    FlatPlaces places(other);
    for (size_t i = 0; i < own.size(); i++) {
        const auto [at, way] = matches[i];
        if (at < others.size() && takers[at].at == i && way > 0 && !places.has(list[own[i]])) found(own[i], other[others[at]]);
    }
}

void fg_hud_lerp(const FgPrimList& list, const FgPrimList& other, float t, float* x, float* y, float tolerance) {
    if (t <= 0 || t >= 1) return;
    match_flat(list, other, tolerance, [&](size_t i, const FgPrim& match) {
        for (size_t c = 0; c < 3; c++) {
            x[3 * i + c] = list[i].x[c] + (match.x[c] - list[i].x[c]) * t;
            y[3 * i + c] = list[i].y[c] + (match.y[c] - list[i].y[c]) * t;
        }
    });
}

std::vector<bool> fg_hud_match(const FgPrimList& list, const FgPrimList& other, float tolerance) {
    constexpr float SMALL = 48;
    std::vector<bool> flags(list.size());
    match_flat(list, other, tolerance, [&](size_t i, const FgPrim&) {
        const auto extent = [](const float c[3]) { return std::max({c[0], c[1], c[2]}) - std::min({c[0], c[1], c[2]}); };
        flags[i] = extent(list[i].x) <= SMALL && extent(list[i].y) <= SMALL;
    });
    return flags;
}
