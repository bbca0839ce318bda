#include "runtime/frame_generation/warp_map.h"

#include "runtime/frame_generation/generator.h"
#include "runtime/frame_generation/rigid_motion.h"
#include "runtime/opengl/gl_thread.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <unordered_map>
#include <unordered_set>

namespace {

using Triangles = std::vector<MapVertex>;

enum Kind { // the shaders use the same numbers
    STILL,  // text, displays, insets, and what moves with the camera or fills much of the view
    WARPED, // the world
    OBJECT, // a small object whose previous position is unknown
    NEEDLE, // a small part of a display that has moved; it is drawn again
    FAR,    // something large that is so far away that its depth isn't known
    MOVES,  // an object that moves by itself; it is drawn again
    // A glow or shadow that moves. It is warped with what lies beneath, because drawing it again would add it twice.
    LIGHT,
};

constexpr float UNKNOWN_DEPTH = 1e-6f; // inverse depth of something that is practically infinitely far away

struct Classified {
    Kind kind;
    int view;
    float inverse_depth[3];
};

// How a corner moved from one frame to the other.
struct Corner {
    FgVertexState state;
    float moved; // distance that the corner has moved on the screen, in pixels; only for FG_OBJECT
    // Identifies this particular corner. The ids of FgPrim don't: all trees of a kind have the same ones.
    u64 name;
};

} // namespace

// --- What the pictures show ---

static float extent(const float c[3]) { return std::max({c[0], c[1], c[2]}) - std::min({c[0], c[1], c[2]}); }
static bool is_large(const FgPrim& prim) { return extent(prim.x) > 96 || extent(prim.y) > 64; }

static int view_of(const FgCamFit& fit, const FgPrim& prim) {
    for (u32 i = 0; i < fit.views; i++)
        if (fit.view[i].key == prim.view_key) return int(i);
    return -1;
}
static bool bends(const FgCamFit& fit, int view) { return view >= 0 && fit.view[view].ok && !fit.is_small(view); }
static bool is_inset(const FgCamFit& fit, const FgPrim& prim) {
    const int view = view_of(fit, prim);
    return view >= 0 && fit.is_small(view);
}

// Returns the factor that converts precise depths from the geometry engine's unit to the world's unit.
static float depth_unit(const FgPrimList& prims) {
    std::vector<float> ratios;
    for (const FgPrim& prim : prims)
        for (int c = 0; c < 3; c++)
            if (prim.id[c] && prim.seen[c][2] >= 1 && prim.depth[c] >= 1) ratios.push_back(prim.seen[c][2] / prim.depth[c]);
    if (ratios.size() < 16) return 1;
    const auto middle = ratios.begin() + std::ptrdiff_t(ratios.size() / 2);
    std::nth_element(ratios.begin(), middle, ratios.end());
    return *middle;
}

static Classified classify_flat(const FgCamFit& fit, const FgPrim& prim, float unit, bool moved) {
    Classified c = {moved ? NEEDLE : STILL, 0, {}};
    const int view = view_of(fit, prim);
    if (moved || !bends(fit, view) || std::min({prim.depth[0], prim.depth[1], prim.depth[2]}) < 1) return c;
    for (int i = 0; i < 3; i++) c.inverse_depth[i] = 1 / (prim.depth[i] * unit);
    c.kind = WARPED, c.view = view;
    return c;
}

static Corner corner_of(const FgPair& frames, size_t i) {
    const FgVertexPlace& place = frames.places[i];
    const FgPrim& prim = frames.placed.prims[i / 3];
    const float *now = prim.seen[i % 3], *before = place.seen, h = prim.h[i % 3];
    u32 at[3];
    std::memcpy(at, now, sizeof at);
    const u64 name = u64(prim.id[i % 3]) << 32 | fg_hash(FG_HASH_START, at, 3);
    if (place.state != FG_OBJECT || now[2] < 1 || before[2] < 1) return {place.state, 0, name};
    const float x = now[0] / now[2] - before[0] / before[2], y = now[1] / now[2] - before[1] / before[2];
    return {place.state, h * std::hypot(x, y), name};
}

static bool is_standing(const Corner& corner, const FgPrim& prim, size_t c) {
    return corner.state == FG_CAMERA && prim.seen[c][2] >= 1;
}

// Finds objects that move by themselves, by the corners that their triangles share. All triangles of an object are treated
// alike, because it would be torn apart otherwise.
class Things {
public:
    Things(const FgPair& frames, const std::vector<Corner>& corners) {
        const FgPrimList& prims = frames.placed.prims;
        for (size_t i = 0; i < prims.size(); i++) {
            int first = -1;
            // The corners of a triangle that is partly fixed may belong to different objects.
            const bool stands = stands_partly(prims[i], &corners[3 * i]);
            for (size_t c = 0; c < 3; c++) {
                const Corner& corner = corners[3 * i + c];
                if (corner.state != FG_OBJECT) continue;
                const int own = thing_of(corner.name);
                first = first < 0 || stands ? own : join(first, own);
                things_[size_t(first)].moved = std::max(things_[size_t(first)].moved, corner.moved);
                things_[size_t(first)].hanging += stands;
            }
            if (first < 0 || stands) continue;
            things_[size_t(first)].seen.add(prims[i]);
            things_[size_t(first)].free++;
        }
        for (Thing& thing : things_) thing.whole = root(thing.whole);
        most_ = frames.fit.largest_view() / 3;
        find_overlying_parts(prims, corners);
    }
    bool moves(const Corner& corner) const {
        // Distance in pixels. An object that moves less from frame to frame counts as fixed.
        constexpr float HARDLY = 2;
        const Thing& thing = things_[size_t(things_[size_t(corners_.at(corner.name))].whole)];
        return thing.moved > HARDLY && thing.seen.area() <= most_ && thing.hanging <= thing.free;
    }
    bool carry(const Corner corners[3]) const {
        return std::all_of(corners, corners + 3, [&](const Corner& corner) { return carried_.contains(corner.name); });
    }

private:
    struct Box {
        float x0 = 1e9f, y0 = 1e9f, x1 = -1e9f, y1 = -1e9f;
        void add(const FgPrim& p) {
            const auto [left, right] = std::minmax({p.x[0], p.x[1], p.x[2]});
            const auto [top, bottom] = std::minmax({p.y[0], p.y[1], p.y[2]});
            x0 = std::min(x0, std::max(left, p.rect[0])), x1 = std::max(x1, std::min(right, p.rect[2]));
            y0 = std::min(y0, std::max(top, p.rect[1])), y1 = std::max(y1, std::min(bottom, p.rect[3]));
        }
        void add(const Box& b) {
            x0 = std::min(x0, b.x0), x1 = std::max(x1, b.x1);
            y0 = std::min(y0, b.y0), y1 = std::max(y1, b.y1);
        }
        bool holds(const Box& b) const { return x0 <= b.x0 && x1 >= b.x1 && y0 <= b.y0 && y1 >= b.y1; }
        float area() const { return std::max(x1 - x0, 0.0f) * std::max(y1 - y0, 0.0f); }
    };
    struct Thing {
        int whole; // index of the object that this one has been joined to, or its own index
        float moved = 0;
        Box seen = {}; // area of the screen that the object covers
        // Number of triangles that move completely, and of those that are partly fixed. A wave has more of the latter. It isn't
        // drawn again, because the light on its surface wouldn't be drawn again either.
        int free = 0, hanging = 0;
    };

    static bool stands_partly(const FgPrim& prim, const Corner corners[3]) {
        bool stands = false;
        for (size_t c = 0; c < 3; c++) stands |= is_standing(corners[c], prim, c);
        return stands;
    }

    // Finds parts that lie on a moving object. A car's lamps may have corners of their own and, when the car turns, some of
    // them hardly move. The lamps have to be drawn again with the car, because it would cover them otherwise.
    void find_overlying_parts(const FgPrimList& prims, const std::vector<Corner>& corners) {
        std::unordered_map<int, Box> moving; // areas of the screen that moving objects cover
        for (size_t i = 0; i < prims.size(); i++) {
            const FgPrim& prim = prims[i];
            const Corner* const all = &corners[3 * i];
            const auto own = std::find_if(all, all + 3, [&](const Corner& corner) { return corners_.contains(corner.name); });
            if (own != all + 3 && !stands_partly(prim, all) && moves(*own)) {
                moving[things_[size_t(corners_.at(own->name))].whole].add(prim);
                continue;
            }
            Box box;
            box.add(prim);
            const auto holds_it = [&](const auto& thing) { return thing.second.holds(box); };
            if (!prim.is_flat() && std::any_of(moving.begin(), moving.end(), holds_it))
                for (size_t c = 0; c < 3; c++) carried_.insert(all[c].name);
        }
    }

    int thing_of(u64 corner) {
        const auto [at, is_new] = corners_.try_emplace(corner, int(things_.size()));
        if (is_new) things_.push_back({at->second});
        return root(at->second);
    }
    int root(int i) {
        const auto whole = [&](int of) -> int& { return things_[size_t(of)].whole; };
        while (whole(i) != i) i = whole(i) = whole(whole(i));
        return i;
    }
    int join(int a, int b) {
        if (a == b) return a;
        Thing &to = things_[size_t(a)], &from = things_[size_t(b)];
        from.whole = a;
        to.moved = std::max(to.moved, from.moved);
        to.seen.add(from.seen);
        to.free += from.free, to.hanging += from.hanging;
        return a;
    }

    std::unordered_map<u64, int> corners_; // index of the object that each corner belongs to, by Corner::name
    std::vector<Thing> things_;
    std::unordered_set<u64> carried_;
    float most_;
};

static Classified classify_solid(const FgCamFit& fit, const FgList& list, const FgPrim& prim, const Corner corners[3],
                                 const Things& things) {
    const Kind moves = list.commands[prim.command].blended ? LIGHT : MOVES;
    const int view = view_of(fit, prim);
    if (view >= 0 && fit.is_small(view)) return {STILL, 0, {}};
    if (things.carry(corners)) return {moves, 0, {}};
    int standing = 0, own = -1;
    Classified c = {WARPED, view, {}};
    for (int i = 0; i < 3; i++) {
        standing += is_standing(corners[i], prim, size_t(i));
        if (corners[i].state == FG_OBJECT) own = i;
        c.inverse_depth[i] = 1 / std::max(prim.seen[i][2], 1.0f);
    }
    if (standing == 3 && bends(fit, view)) return c;
    if (own >= 0 && !standing) return {things.moves(corners[own]) ? moves : STILL, 0, {}};
    if (!is_large(prim) || !bends(fit, view)) return {OBJECT, 0, {}};
    // The triangle's own motion is ignored, because its depth is known, and it may be closer than everything else.
    if (std::min({prim.seen[0][2], prim.seen[1][2], prim.seen[2][2]}) >= 1) return c;
    return {FAR, view, {UNKNOWN_DEPTH, UNKNOWN_DEPTH, UNKNOWN_DEPTH}};
}

static std::vector<Classified> classify_placed(const FgPair& frames, const std::vector<bool>& needles, const Things& things,
                                               const std::vector<Corner>& corners) {
    const FgPrimList& prims = frames.placed.prims;
    const float unit = g_fg_report.warped.depth_unit = depth_unit(prims);
    std::vector<Classified> all;
    all.reserve(prims.size());
    for (size_t i = 0; i < prims.size(); i++)
        all.push_back(prims[i].is_flat() ? classify_flat(frames.fit, prims[i], unit, needles[i])
                                         : classify_solid(frames.fit, frames.placed, prims[i], &corners[3 * i], things));
    return all;
}

// Looks up how to treat the corners of the other frame. Each of them is treated like the placed frame's corner that was closest
// to it at that time.
class OlderCorners {
public:
    OlderCorners(const FgPair& frames, const std::vector<Corner>& corners) {
        float m[FG_VIEWS][9], v[FG_VIEWS][3]; // transformation back to the other frame's space
        for (int view = 0; view < FG_VIEWS; view++) fg_view_affine(&frames.fit, view, 0, m[view], v[view]);
        std::unordered_set<u64> known;
        for (size_t i = 0; i < corners.size(); i++) {
            const FgPrim& prim = frames.placed.prims[i / 3];
            if (!prim.id[i % 3] || !known.insert(corners[i].name).second) continue;
            const FgVertexPlace& place = frames.places[i];
            FgVec at = fg_vec(place.state == FG_OBJECT ? place.seen : prim.seen[i % 3]);
            if (place.state != FG_OBJECT && place.view >= 0) {
                const auto turned = [&](int row) { return fg_vec(&m[place.view][3 * row]).dot(at) + v[place.view][row]; };
                at = {turned(0), turned(1), turned(2)};
            }
            corners_.insert({prim.id[i % 3], {at, corners[i]}});
        }
    }
    Corner nearest(u32 id, const float seen[3]) const {
        Corner nearest = {FG_CAMERA, 0, 0};
        double least = INFINITY;
        const auto [first, last] = corners_.equal_range(id);
        for (auto at = first; at != last; ++at) {
            const double distance = (at->second.first - fg_vec(seen)).square();
            if (distance < least) least = distance, nearest = at->second.second;
        }
        return nearest;
    }

private:
    std::unordered_multimap<u32, std::pair<FgVec, Corner>> corners_;
};

static std::vector<Classified> classify_reference(const FgPair& frames, const std::vector<bool>& needles, const Things& things,
                                                  const OlderCorners& corners) {
    const FgPrimList& prims = frames.reference.prims;
    const float unit = depth_unit(prims);
    std::vector<Classified> all;
    all.reserve(prims.size());
    for (size_t i = 0; i < prims.size(); i++) {
        Corner own[3];
        for (int c = 0; c < 3; c++) own[c] = corners.nearest(prims[i].id[c], prims[i].seen[c]);
        all.push_back(prims[i].is_flat() ? classify_flat(frames.fit, prims[i], unit, needles[i])
                                         : classify_solid(frames.fit, frames.reference, prims[i], own, things));
    }
    return all;
}

// --- The map ---

static void add(Triangles& map, float x, float y, const Classified& c, int corner) {
    map.push_back({x, y, c.inverse_depth[corner], float(c.kind), float(c.view)});
}
static void add_triangle(Triangles& map, const FgList& list, const FgPrim& prim, const Classified& c) {
    for (int i = 0; i < 3; i++) add(map, list.shown(list.commands[prim.command], prim.x[i]), prim.y[i], c, i);
}
static void add_rect(Triangles& map, const FgList& list, const VramRect& r, const FgList::Command& command) {
    const auto column = [&](int x) { return list.shown(command, float(x - list.display.x0)); };
    const float x0 = column(r.x0), x1 = column(r.x1 + 1);
    const float y0 = float(r.y0 - list.display.y0), y1 = y0 + float(r.height());
    for (const auto& at : {std::pair{x0, y0}, {x1, y0}, {x0, y1}, {x1, y0}, {x1, y1}, {x0, y1}})
        add(map, at.first, at.second, {STILL, 0, {}}, 0);
}

// Returns whether something of this size can be part of a display.
static bool is_element(float w, float h) { return w <= 160 && h <= 120; }

// Returns whether the command draws a glow or a shadow, which is warped with what lies beneath. Letters may be transparent as
// well, but they are smaller.
static bool is_light(const FgList::Command& command, float w, float h) {
    constexpr float SMALLEST = 96;
    return command.blended && std::max(w, h) > SMALLEST;
}

// Returns the index of the first triangle that belongs to displays. Games draw these over the world, after its last triangle.
static size_t first_element(const FgList& list, const FgCamFit& fit) {
    size_t i = list.prims.size();
    while (i > 0 && (list.prims[i - 1].is_flat() || is_inset(fit, list.prims[i - 1]))) i--;
    return i;
}

// Adds all shapes in the guest's order.
static void add_shapes(Triangles& map, const FgList& list, const std::vector<Classified>& classified) {
    for (const FgList::Command& command : list.commands) {
        const GpuShape* const shape = gl_recorded_shape(command.op, list.bytes.data() + command.at);
        if (command.prim >= 0) {
            const FgPrim& prim = list.prims[size_t(command.prim)];
            const Classified& c = classified[size_t(command.prim)];
            const bool light = prim.is_flat() ? is_light(command, extent(prim.x), extent(prim.y)) : c.kind == LIGHT;
            if (!light) add_triangle(map, list, prim, c);
        } else if (shape && shape->kind == GpuShape::RECTANGLE) {
            const VramRect r = shape->box();
            if (!is_light(command, float(r.width()), float(r.height()))) add_rect(map, list, r, command);
        }
    }
}

// Adds the other frame's displays, which may have been elsewhere.
static void add_elements(Triangles& map, const FgList& list, const FgCamFit& fit, const std::vector<bool>& needles) {
    for (size_t i = first_element(list, fit); i < list.prims.size(); i++) {
        const FgPrim& prim = list.prims[i];
        const float w = extent(prim.x), h = extent(prim.y);
        if (!needles[i] && is_element(w, h) && !is_light(list.commands[prim.command], w, h))
            add_triangle(map, list, prim, {STILL, 0, {}});
    }
}

// Returns the share of the largest view that shows parts of the world with unknown depth. These are large flat triangles that
// are drawn among the world's own.
static float unplaced_share(const FgList& list, const FgCamFit& fit) {
    const size_t end = first_element(list, fit);
    float area = 0;
    bool in_world = false;
    for (size_t i = 0; i < end; i++) {
        const FgPrim& p = list.prims[i];
        in_world |= !p.is_flat();
        const float w = extent(p.x), h = extent(p.y);
        if (!in_world || !p.is_flat() || !is_large(p) || is_light(list.commands[p.command], w, h)) continue;
        if (std::min({p.depth[0], p.depth[1], p.depth[2]}) < 1)
            area += std::abs((p.x[1] - p.x[0]) * (p.y[2] - p.y[0]) - (p.x[2] - p.x[0]) * (p.y[1] - p.y[0])) / 2;
    }
    return area / std::max(fit.largest_view(), 1.0f);
}

// Finds small parts of displays that have moved.
static std::vector<bool> find_needles(const FgList& list, const FgList& other, const FgCamFit& fit) {
    constexpr float SAME_THING = 24; // longest distance that a needle may have moved, in pixels
    std::vector<bool> needles = fg_hud_match(list.prims, other.prims, SAME_THING);
    std::fill_n(needles.begin(), first_element(list, fit), false);
    return needles;
}

// Returns what the picture shows where the guest drew nothing: the sky, or an image that was copied there.
static std::array<float, 4> background_of(const FgList& list, const FgCamFit& fit) {
    int main = -1;
    for (u32 i = 0; i < fit.views; i++)
        if (fit.view[i].ok && (main < 0 || fit.view[i].area() > fit.view[main].area())) main = int(i);
    if (list.painted || main < 0) return {};
    return {UNKNOWN_DEPTH, FAR, float(main), 1};
}

PairMap map_pair(const FgPair& frames, bool with_reference) {
    const std::vector<bool> needles = find_needles(frames.placed, frames.reference, frames.fit),
                            other_needles = find_needles(frames.reference, frames.placed, frames.fit);
    std::vector<Corner> corners;
    for (size_t i = 0; i < frames.places.size(); i++) corners.push_back(corner_of(frames, i));
    const Things things(frames, corners);
    PairMap pair = {};
    pair.unplaced = unplaced_share(frames.placed, frames.fit);
    const auto map = [&](PictureMap& picture, const FgList& list, const std::vector<Classified>& classified) {
        const bool is_placed = &list == &frames.placed;
        add_shapes(picture.triangles, list, classified);
        add_elements(picture.triangles, is_placed ? frames.reference : frames.placed, frames.fit,
                     is_placed ? other_needles : needles);
        picture.background = background_of(list, frames.fit);
    };
    const std::vector<Classified> classified = classify_placed(frames, needles, things, corners);
    map(pair.placed, frames.placed, classified);
    if (with_reference)
        map(pair.reference, frames.reference, classify_reference(frames, other_needles, things, {frames, corners}));

    const auto all_of = [&](Kind kind, std::vector<bool>& which) {
        for (const Classified& c : classified) which.push_back(c.kind == kind);
        return std::find(which.begin(), which.end(), true) != which.end();
    };
    pair.any_mover = all_of(MOVES, pair.movers);
    pair.any_needle = all_of(NEEDLE, pair.needles);
    return pair;
}
