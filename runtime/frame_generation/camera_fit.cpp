#include "runtime/frame_generation/camera_fit.h"

#include "runtime/frame_generation/rigid_motion.h"

#include <algorithm>
#include <tuple>

u32 fg_hash(u32 hash, const u32* words, int count) {
    for (int i = 0; i < count; i++)
        for (int shift = 0; shift < 32; shift += 8) hash = (hash ^ (words[i] >> shift & 0xFF)) * 16777619;
    return hash;
}

namespace {

struct SourcePoint {
    u32 id;
    float at[3];
    float h;
};
auto order_of(const SourcePoint& p) { return std::tie(p.id, p.at[0], p.at[1], p.at[2]); }

struct Pair { // the same corner in both frames
    SourcePoint from, to;
    bool inlier;
};

struct Motion {
    double q[4];
    FgVec t;
};

} // namespace

// --- Pairs ---

static std::vector<SourcePoint> gather(const FgPrimList& list, u32 view) {
    std::vector<SourcePoint> points;
    for (const FgPrim& prim : list)
        for (int i = 0; prim.view_key == view && i < 3; i++)
            if (prim.id[i]) points.push_back({prim.id[i], {prim.seen[i][0], prim.seen[i][1], prim.seen[i][2]}, prim.h[i]});
    std::sort(points.begin(), points.end(), [](auto& a, auto& b) { return order_of(a) < order_of(b); });
    points.erase(std::unique(points.begin(), points.end(), [](auto& a, auto& b) { return order_of(a) == order_of(b); }),
                 points.end());
    return points;
}

// Pairs the corners of both frames that have the same id. If an object is drawn more than once, there are several candidates. A
// corner is then only paired if one of them is clearly closer than all others.
static std::vector<Pair> find_pairs(const std::vector<SourcePoint>& from, const std::vector<SourcePoint>& to) {
    std::vector<Pair> pairs;
    for (const SourcePoint& q : to) {
        auto p = std::lower_bound(from.begin(), from.end(), q.id, [](auto& a, u32 id) { return a.id < id; });
        const SourcePoint* nearest = nullptr;
        double best = INFINITY, second = INFINITY;
        for (; p != from.end() && p->id == q.id; ++p) {
            const double distance = std::sqrt((fg_vec(p->at) - fg_vec(q.at)).square());
            second = std::min(second, std::max(best, distance));
            if (distance < best) nearest = &*p, best = distance;
        }
        if (nearest && (second == INFINITY || best <= 0.5 * second)) pairs.push_back({*nearest, q, false});
    }
    return pairs;
}

// Keeps one pair for each corner of the reference frame: the one that the camera's motion explains, or else the closest one.
static void keep_one_pair_per_corner(std::vector<Pair>& pairs) {
    const auto way = [](const Pair& p) { return p.inlier ? 0 : (fg_vec(p.from.at) - fg_vec(p.to.at)).square(); };
    std::sort(pairs.begin(), pairs.end(), [&](const Pair& a, const Pair& b) {
        return order_of(a.from) == order_of(b.from) ? way(a) < way(b) : order_of(a.from) < order_of(b.from);
    });
    const auto same = [](const Pair& a, const Pair& b) { return order_of(a.from) == order_of(b.from); };
    pairs.erase(std::unique(pairs.begin(), pairs.end(), same), pairs.end());
    std::sort(pairs.begin(), pairs.end(), [](const Pair& a, const Pair& b) { return order_of(a.to) < order_of(b.to); });
}

// --- One motion for many pairs ---

// Finds the eigenvector with a symmetric matrix's largest eigenvalue, by Jacobi rotations.
static void strongest_direction(double a[4][4], double out[4]) {
    double v[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};
    for (int sweep = 0; sweep < 50; sweep++) {
        double rest = 0;
        for (int p = 0; p < 4; p++)
            for (int q = p + 1; q < 4; q++) rest += a[p][q] * a[p][q];
        if (rest < 1e-30) break;
        for (int p = 0; p < 4; p++)
            for (int q = p + 1; q < 4; q++) {
                if (std::abs(a[p][q]) < 1e-300) continue;
                const double theta = (a[q][q] - a[p][p]) / (2 * a[p][q]);
                const double t = (theta < 0 ? -1 : 1) / (std::abs(theta) + std::sqrt(theta * theta + 1));
                const double c = 1 / std::sqrt(t * t + 1), s = t * c;
                const auto turn = [&](double& x, double& y) {
                    const double before = x;
                    x = c * before - s * y;
                    y = s * before + c * y;
                };
                for (int k = 0; k < 4; k++) turn(a[k][p], a[k][q]);
                for (int k = 0; k < 4; k++) turn(a[p][k], a[q][k]);
                for (int k = 0; k < 4; k++) turn(v[k][p], v[k][q]);
            }
    }
    int best = 0;
    for (int i = 1; i < 4; i++)
        if (a[i][i] > a[best][best]) best = i;
    for (int i = 0; i < 4; i++) out[i] = v[i][best];
}

// Computes the rotation and translation that fit the pairs with the least error, in closed form. Only pairs for which `wanted`
// returns true are used.
template <typename Pairs, typename Wanted> static Motion fit_motion(const Pairs& pairs, Wanted wanted) {
    FgVec from = {}, to = {};
    double count = 0;
    for (const Pair& pair : pairs)
        if (wanted(pair)) from = from + fg_vec(pair.from.at), to = to + fg_vec(pair.to.at), count++;
    from = from * (1 / count), to = to * (1 / count);
    double s[3][3] = {};
    for (const Pair& pair : pairs) {
        if (!wanted(pair)) continue;
        const FgVec p = fg_vec(pair.from.at) - from, q = fg_vec(pair.to.at) - to;
        const double a[] = {p.x, p.y, p.z}, b[] = {q.x, q.y, q.z};
        for (int i = 0; i < 3; i++)
            for (int j = 0; j < 3; j++) s[i][j] += a[i] * b[j];
    }
    const double xx = s[0][0], yy = s[1][1], zz = s[2][2];
    const double yz = s[1][2] - s[2][1], zx = s[2][0] - s[0][2], xy = s[0][1] - s[1][0];
    const double xy2 = s[0][1] + s[1][0], zx2 = s[2][0] + s[0][2], yz2 = s[1][2] + s[2][1];
    double n[4][4] = {
        {xx + yy + zz, yz, zx, xy}, {yz, xx - yy - zz, xy2, zx2}, {zx, xy2, -xx + yy - zz, yz2}, {xy, zx2, yz2, -xx - yy + zz}};
    Motion motion;
    strongest_direction(n, motion.q);
    double length = 0;
    for (double c : motion.q) length += c * c;
    if (length > 0)
        for (double& c : motion.q) c /= std::sqrt(length);
    if (motion.q[0] < 0)
        for (double& c : motion.q) c = -c;
    motion.t = to - fg_rotation(motion.q) * from;
    return motion;
}

static u32 mark_inliers(std::vector<Pair>& pairs, const Motion& motion, float tolerance_px) {
    const FgRotation r = fg_rotation(motion.q);
    u32 count = 0;
    for (Pair& pair : pairs) {
        const double tolerance = tolerance_px * std::max(std::abs(pair.to.at[2]), 1.0f) / std::max(pair.to.h, 1.0f);
        const FgVec error = r * fg_vec(pair.from.at) + motion.t - fg_vec(pair.to.at);
        pair.inlier = tolerance * tolerance > error.square();
        count += pair.inlier;
    }
    return count;
}

// Finds the motion that most pairs agree on: the best of many candidates, each computed from three pairs.
static bool find_motion(std::vector<Pair>& pairs, const FgCamParams& params, Motion* out) {
    const u32 count = u32(pairs.size());
    u32 seed = count ^ 0x9E3779B9, most = 0;
    for (int trial = 0; trial < params.iterations; trial++) {
        const Pair* picked[3];
        for (const Pair*& pair : picked) {
            seed = seed * 1664525 + 1013904223;
            pair = &pairs[(seed >> 8) % count];
        }
        if (picked[0] == picked[1] || picked[0] == picked[2] || picked[1] == picked[2]) continue;
        const Pair three[] = {*picked[0], *picked[1], *picked[2]};
        const Motion motion = fit_motion(three, [](const Pair&) { return true; });
        const u32 inliers = mark_inliers(pairs, motion, params.inlier_tol);
        if (inliers > most) most = inliers, *out = motion;
    }
    return most >= 3;
}

bool fg_ground_was_reset(const FgVec& before, const FgVec& way) {
    const double along = way.dot(before);
    const bool turns_back = along < 0 && along * along * 2 > way.square() * before.square(); // within 45 degrees
    return turns_back && way.square() > 16 * before.square();
}

// --- One view ---

static double median_depth(const std::vector<SourcePoint>& points) {
    if (points.empty()) return 0;
    std::vector<float> depths;
    for (const SourcePoint& p : points) depths.push_back(p.at[2]);
    const auto middle = depths.begin() + std::ptrdiff_t((depths.size() - 1) / 2);
    std::nth_element(depths.begin(), middle, depths.end());
    return *middle;
}

// Finds the camera's motion in one view. Returns null on success, or the reason why it can't be found.
static const char* fit_view(const FgPrimList& reference, const FgPrimList& placed, const FgCamParams& params, FgViewFit& view,
                            std::vector<Pair>& pairs) {
    const std::vector<SourcePoint> points = gather(placed, view.key);
    pairs = find_pairs(gather(reference, view.key), points);
    view.gathered = u32(points.size());
    view.pairs = u32(pairs.size());
    if (int(pairs.size()) < params.min_pairs) return "few pairs";
    Motion motion;
    if (pairs.empty() || !find_motion(pairs, params, &motion)) return "no consistent camera";
    for (int round = 0; round < 2; round++)
        if (mark_inliers(pairs, motion, params.inlier_tol) > 2)
            motion = fit_motion(pairs, [](const Pair& pair) { return pair.inlier; });
    view.inliers = mark_inliers(pairs, motion, params.inlier_tol);
    std::copy(motion.q, motion.q + 4, view.q);
    view.t[0] = motion.t.x, view.t[1] = motion.t.y, view.t[2] = motion.t.z;

    const double median = median_depth(points);
    if (float(view.inliers) < float(view.pairs) * params.min_inlier_share || int(view.inliers) < params.min_pairs)
        return "few inliers";
    if (2 * std::acos(std::min(std::abs(view.q[0]), 1.0)) > params.max_turn) return "camera turned too far";
    if (median > 0 && std::sqrt(motion.t.square()) > median * params.max_move) return "camera moved too far";
    return nullptr;
}

// --- All views ---

static void place_view(const FgPrimList& placed, const FgCamParams& params, u32 key, int index, const std::vector<Pair>& pairs,
                       std::vector<FgVertexPlace>& places) {
    for (size_t i = 0; i < placed.size(); i++) {
        const FgPrim& prim = placed[i];
        for (size_t c = 0; prim.view_key == key && c < 3; c++) {
            if (!prim.id[c]) continue;
            FgVertexPlace& place = places[3 * i + c];
            place = {FG_CAMERA, i8(index), false, {}};
            const SourcePoint wanted = {prim.id[c], {prim.seen[c][0], prim.seen[c][1], prim.seen[c][2]}, 0};
            const auto pair = std::lower_bound(pairs.begin(), pairs.end(), wanted, [](const Pair& a, const SourcePoint& b) {
                return order_of(a.to) < order_of(b);
            });
            if (pair == pairs.end() || order_of(pair->to) != order_of(wanted)) continue;
            place.matched = true;
            const double moved = std::sqrt((fg_vec(pair->from.at) - fg_vec(wanted.at)).square());
            // A counterpart that is farther away probably belongs to another object. It doesn't show that this one has moved.
            if (pair->inlier || moved >= std::abs(wanted.at[2]) * params.object_tol + 1) continue;
            place.state = FG_OBJECT;
            std::copy(pair->from.at, pair->from.at + 3, place.seen);
        }
    }
}

// Places the unmatched corners of a triangle that moves by itself. They move with the triangle. But if one of its corners is
// fixed in the world, the others can't move far.
//
// A single matched corner proves nothing. It may have been paired with another object that looks the same, because its own
// counterpart was hidden.
static void place_thing(const FgPrim& prim, const FgCamFit& fit, FgVertexPlace* c) {
    // `before` is where the corners would have been if only the camera had moved. `way` is the triangle's own motion.
    FgVec before[3] = {}, way = {};
    double size = 0;
    int known = 0, things = 0;
    bool stands = false;
    for (int k = 0; k < 3; k++) {
        const FgVec at = fg_vec(prim.seen[k]);
        size = std::max(size, (at - fg_vec(prim.seen[(k + 1) % 3])).square());
        known += c[k].matched;
        stands |= c[k].state == FG_CAMERA && c[k].matched;
        if (c[k].view < 0) continue;
        const FgViewFit& view = fit.view[c[k].view];
        before[k] = fg_rotation(view.q).back() * (at - fg_vec(view.t));
    }
    for (int k = 0; k < 3; k++) {
        if (c[k].state != FG_OBJECT) continue;
        const FgVec own = fg_vec(c[k].seen) - before[k];
        if (known == 1 || (stands && own.square() > size / 16))
            c[k].state = FG_CAMERA;
        else
            way = way + own, things++;
    }
    for (int k = 0; things && k < 3; k++) {
        if (c[k].state != FG_CAMERA || c[k].matched) continue;
        const FgVec from = before[k] + way * (1.0 / things);
        c[k].state = prim.seen[k][2] < 1 ? FG_NEIGHBOR : FG_OBJECT;
        c[k].seen[0] = float(from.x), c[k].seen[1] = float(from.y), c[k].seen[2] = float(from.z);
    }
}

// Places unmatched corners, which move with the other corners of their triangle.
static void place_neighbors(const FgPrimList& placed, const FgCamFit& fit, std::vector<FgVertexPlace>& places) {
    for (size_t i = 0; i < placed.size(); i++) {
        FgVertexPlace* c = &places[3 * i];
        const auto is_object = [](const FgVertexPlace& p) { return p.state == FG_OBJECT; };
        if (std::any_of(c, c + 3, is_object)) place_thing(placed[i], fit, c);
        const auto known = std::count_if(c, c + 3, [](const FgVertexPlace& p) { return p.state != FG_UNCHANGED; });
        i8 view = -1;
        for (int k = 0; k < 3; k++)
            if (c[k].view >= 0) view = c[k].view;
        for (int k = 0; known > 0 && known < 3 && k < 3; k++)
            if (c[k].state == FG_UNCHANGED && !placed[i].id[k]) c[k].state = FG_NEIGHBOR, c[k].view = view;
    }
}

static bool fail(FgCamFit* fit, const char* message) {
    fit->ok = false;
    fit->message = message;
    return false;
}

bool fg_cam_fit(const FgPrimList& reference, const FgPrimList& placed, const FgCamParams& params, FgCamFit* fit,
                std::vector<FgVertexPlace>* places) {
    *fit = {};
    fit->freeze_small_views = params.freeze_small_views;
    fit->prims = u32(placed.size());
    places->assign(placed.size() * 3, {FG_UNCHANGED, -1, false, {}});

    int sizes[FG_VIEWS] = {};
    for (const FgPrim& prim : placed) {
        if (prim.is_flat()) continue;
        u32 index = 0;
        while (index < fit->views && fit->view[index].key != prim.view_key) index++;
        if (index == FG_VIEWS) return fail(fit, "too many views");
        if (index == fit->views) {
            fit->view[fit->views++].key = prim.view_key;
            std::copy(prim.rect, prim.rect + 4, fit->view[index].rect);
        }
        sizes[index]++;
    }
    if (!fit->views) return fail(fit, "no projections");

    bool some = false;
    for (u32 i = 0; i < fit->views; i++) {
        FgViewFit& view = fit->view[i];
        std::vector<Pair> pairs;
        view.message = fit_view(reference, placed, params, view, pairs);
        view.ok = !view.message;
        some |= view.ok;
        keep_one_pair_per_corner(pairs);
        if (view.ok)
            place_view(placed, params, view.key, int(i), pairs, *places);
        else if (sizes[i] >= params.min_pairs && !fit->message)
            fit->message = view.message;
    }
    fit->ok = !fit->message || (params.allow_partial && some);
    if (!fit->ok) {
        places->assign(placed.size() * 3, {FG_UNCHANGED, -1, false, {}});
        return false;
    }
    place_neighbors(placed, *fit, *places);
    u32* const counts[] = {&fit->unchanged, &fit->placed_camera, &fit->placed_object, &fit->placed_neighbour};
    for (const FgVertexPlace& place : *places) ++*counts[place.state];
    return true;
}

float FgCamFit::largest_view() const {
    float largest = 0;
    for (u32 i = 0; i < views; i++) largest = std::max(largest, view[i].area());
    return largest;
}
bool FgCamFit::is_small(int index) const { return view[index].area() < 0.15f * largest_view(); }
